// The engine's files: one with the shapes of a code page, and one for each language.
//
// Both are rows of sections, each with a letter in front that says what it holds. What the trainer writes is made here,
// too, so that reader and writer agree.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "host/base/types.h"

namespace zenk {

// The number of the shapes' code page, as 1252; below 1 a ZLV_STATUS. A damaged file leaves nothing of itself behind.
i32 zlv_load_shape_file(ZLV_ENGINE& engine, CIoObj& stream);
// The engine's number of the language; below 1 a ZLV_STATUS.
i32 zlv_load_language_file(ZLV_ENGINE& engine, CIoObj& stream);

// Forgets all that the files have brought.
void zlv_release_language_data(ZLV_ENGINE& engine);

// --- To make such files ---

struct ZLV_CHARACTERS {
  std::span<const ZLV_TEXT> strings;  // which the variants of the characters name
  std::span<const ZLV_GROUP_ROW> groups;
  std::span<const ZLV_CHAR_INFO> infos;
};
std::vector<u8> zlv_shape_file(u16 code_page, const ZLV_CHARACTERS& characters,
                               std::span<const ZLV_TEMPLATE_SET> templates, const ZLV_NETWORKS& networks);
std::vector<u8> zlv_language_file(u16 language, const std::string& name, const ZLV_CHARACTERS& characters);

}  // namespace zenk
