// The life of an engine: start it, have it read its files, choose languages, and then glyphs may come.
//
//     zlv_engine_init(engine, options);
//     zlv_load_charset_table(engine, table); zlv_load_shape_file(engine, shapes);
//     zlv_load_language_file(engine, english);                     // its number
//     const i32 chosen = zlv_select_languages(engine, numbers);
//     zlv_activate_languages(engine, chosen);
//     zlv_apply_resolution_options(engine);                        // from here on it reads no file
//
// Other languages, or another resolution, need a new start. An engine serves one thread at a time.
#pragma once

#include <span>

#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "host/base/types.h"

namespace zenk {

// ZLV_OK, or why not: the engine is as new then.
i32 zlv_engine_init(ZLV_ENGINE& engine, std::span<const ZLV_OPTION> options);
i32 zlv_engine_shutdown(ZLV_ENGINE& engine);  // forgets everything
// Forgets characters, shapes and words, so that other files can be read.
i32 zlv_reset_language_state(ZLV_ENGINE& engine);

// A selection of languages; one language is a selection of its own number.
i32 zlv_select_languages(ZLV_ENGINE& engine, std::span<const i32> languages);
// From now on only letters of the selection are answered.
void zlv_activate_languages(ZLV_ENGINE& engine, i32 selection);

// Pages below 230 dpi are looked at in another way. Then the character sets of the languages are made.
void zlv_apply_resolution_options(ZLV_ENGINE& engine);

}  // namespace zenk
