// The character sets of the page's languages, made from that of the shape file.
#pragma once

#include <span>

#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "host/base/types.h"

namespace zenk {

// Makes a set for each selected language that the character-set table has lists for; the last one becomes current.
void zlv_build_language_charsets(ZLV_ENGINE& engine);
void zlv_select_charset(ZLV_ENGINE& engine, ZLV_CHARSET& set);
// The language's set, made empty when there is none.
ZLV_CHARSET& zlv_charset_slot(ZLV_ENGINE& engine, i32 language);
// What the language's lists include and exclude; without included codes all stays as it is.
std::unique_ptr<ZLV_CHARSET> zlv_charset_copy(const ZLV_ENGINE& engine, const ZLV_CHARSET& base,
                                              std::span<const u8> included, std::span<const u8> excluded);
// Finds the shapes that the enabled codes are made of.
void zlv_charset_enable(ZLV_CHARSET& set);
// Switches strings off that hold a code which the language has not.
void zlv_disable_unusable_variants(const ZLV_ENGINE& engine, ZLV_CHARSET& set);
void zlv_add_vietnamese_letters(ZLV_CHARSET& base);

}  // namespace zenk
