// The classifier that lays pictures of known letters over a new one. Nothing but a print of the same letter matches.
//
// It learns from letters that the others have read surely, and starts empty with every page. What was learned or found
// last stands first and is tried first; when there is no room left, what was not found for longest goes.
//
// Off by default: `stpm_debug_control` starts it.
#pragma once

#include <optional>

#include "Engine/classifiers/records/glyph_template.h"
#include "host/base/types.h"

namespace zenk {

class PIXELS;

inline constexpr u8 STPM_ANY_KIND = 7;  // flags of the templates to look at

// The whole image as a template that is not stored yet; nothing for one that is 192 pixels wide or 128 high.
std::optional<GLYPH_TEMPLATE> stpm_template_from_image(const PIXELS& image);

// --- The templates of the page ---

TEMPLATE_STORE& stpm_store();
void stpm_clear_templates();  // the next one has id 1 again

// The first one that shows the same letter, which goes to the front; or null.
const GLYPH_TEMPLATE* stpm_find_template(const GLYPH_TEMPLATE& letter, u8 flag_mask);
const GLYPH_TEMPLATE& stpm_store_template(GLYPH_TEMPLATE letter);
const GLYPH_TEMPLATE* stpm_template_by_id(i32 id);                  // or null
inline u16 stpm_current_id() { return stpm_store().last_index(); }  // the last one given, 0 none

// Who keeps the templates of a batch of pages thins them out in between. Kept ones have the flag KEPT alone.
void stpm_drop_kept();
void stpm_drop_unkept();
void stpm_drop_rare();  // those that were found less than twice
void stpm_renumber();   // 1, 2, ... from the front

// --- How far two letters are apart, when one of them lies within the other ---

i32 stpm_count_outside(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b);         // ink of a, off b by a pixel or more
i32 stpm_count_uncovered_core(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b);  // b's core where a has no ink

struct STPM_MATCH {
  const GLYPH_TEMPLATE* stored = nullptr;  // null: none lies within the letter or around it
  i32 distance = 0;                        // pixels; below 0 the letter lies within the template
};
// The nearest template; unlike stpm_find_template it counts no hit.
STPM_MATCH stpm_best_match(const GLYPH_TEMPLATE& letter);

}  // namespace zenk
