// What the sections of the engine's files hold. Readers throw ZLV_ERROR for a damaged one.
#pragma once

#include <span>
#include <string>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/zlv_files.h"
#include "host/base/types.h"

namespace zenk {

// --- Word machines ---
// They are read because the files hold them, and nothing asks them: ours accept no word. Words are looked up in the
// dictionaries.
// The shape file has one; a language file has several, the last of which has the key 12, and strings behind them. One
// of the key 48 tells that the files are made for ordinary print.
void zlv_read_models(ZLV_ENGINE& engine, CIoObj& stream, bool is_shape_file);
void zlv_release_models_and_strings(ZLV_ENGINE& engine);
void zlv_write_models(ZLV_WRITER& out, bool is_shape_file);  // which accept no word

// --- Characters ---
// The shape file's are those of language 0.
void zlv_read_char_section(ZLV_ENGINE& engine, i32 language, CIoObj& stream);
void zlv_write_char_section(ZLV_WRITER& out, const ZLV_CHARACTERS& characters);

// --- Shapes ---
void zlv_read_template_section(ZLV_ENGINE& engine, CIoObj& stream);
void zlv_write_template_section(ZLV_WRITER& out, std::span<const ZLV_TEMPLATE_SET> sets);
// In this order: two that nobody asks, one for digits, one for accents, one for small glyphs, and those of the groups.
void zlv_read_network_section(ZLV_ENGINE& engine, CIoObj& stream);
void zlv_write_network_section(ZLV_WRITER& out, const ZLV_NETWORKS& networks);

}  // namespace zenk
