/*
 * Compares letter bitmaps by counting pixels, and keeps the page's templates in one store for the
 * whole process. Lookup, storing and thinning are passed on to that store, with the predicates
 * given here. The nearest match walks the stored templates itself: it first asks whether one of
 * the two letters lies within the other, and only then measures how many pixels separate them.
 */
#include "Engine/classifiers/stpm/glyph_templates.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "host/base/bit_rows.h"
#include "host/image/image.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

ProcessObject<TEMPLATE_STORE> page_templates;

// Equality, not a bit test: a template with KEPT and another flag counts as unkept, and
// stpm_drop_unkept removes it.
bool is_kept(const GLYPH_TEMPLATE& letter) { return letter.flags == GLYPH_TEMPLATE::KEPT; }

// Counts the pixels that `combine` leaves of a's ink and a plane of b, which has so many rows.
template <class COMBINE>
i32 count_pixels(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b, const std::vector<u8>& plane, i32 rows,
                 COMBINE combine) {
  i32 count = 0;
  const i32 bytes = std::min(a.row_bytes, b.row_bytes);
  // Only rows and bytes that both letters have are compared, and what lies beyond the smaller one
  // is not counted. The sizes therefore have to be tested first, as stpm_best_match does.
  for (i32 y = 0; y < std::min<i32>(a.height, rows); ++y)
    for (i32 i = 0; i < bytes; i += 8) {
      // A row of 12 bytes is taken as parts of 8 and 4, so the last load asks for no more than the
      // row has.
      const i32 part = std::min(bytes - i, 8);
      count += std::popcount(
          combine(load_part(&a.ink[y * a.row_bytes + i], part), load_part(&plane[y * b.row_bytes + i], part)));
    }
  return count;
}

bool lies_within(const GLYPH_TEMPLATE& inner, const GLYPH_TEMPLATE& outer) {
  return stpm_count_outside(inner, outer) == 0 && stpm_count_uncovered_core(outer, inner) == 0;
}

// Of the outer letter's core what the inner one lacks, and what it has too far out.
i32 distance_between(const GLYPH_TEMPLATE& inner, const GLYPH_TEMPLATE& outer) {
  return stpm_count_uncovered_core(inner, outer) + stpm_count_outside(outer, inner);
}

}  // namespace

std::optional<GLYPH_TEMPLATE> stpm_template_from_image(const PIXELS& image) {
  return make_glyph_template(image, 0, 0, image.x_size(), image.y_size());
}

TEMPLATE_STORE& stpm_store() { return page_templates.get(); }
void stpm_clear_templates() { stpm_store().clear(); }

const GLYPH_TEMPLATE* stpm_find_template(const GLYPH_TEMPLATE& letter, u8 flag_mask) {
  return stpm_store().find(letter, flag_mask);
}
const GLYPH_TEMPLATE& stpm_store_template(GLYPH_TEMPLATE letter) { return stpm_store().store(std::move(letter)); }

const GLYPH_TEMPLATE* stpm_template_by_id(i32 id) {
  const auto& templates = stpm_store().templates();
  const auto at = std::ranges::find(templates, id, &GLYPH_TEMPLATE::index);
  return at == templates.end() ? nullptr : &*at;
}

void stpm_drop_kept() { stpm_store().remove_if(is_kept); }
void stpm_drop_unkept() {
  stpm_store().remove_if([](const GLYPH_TEMPLATE& letter) { return !is_kept(letter); });
}
void stpm_drop_rare() {
  stpm_store().remove_if([](const GLYPH_TEMPLATE& letter) { return letter.hits < 2; });
}
void stpm_renumber() { stpm_store().renumber(); }

i32 stpm_count_outside(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b) {
  return count_pixels(a, b, b.outside, b.height + 1, [](u64 ink, u64 outside) { return ink & outside; });
}
i32 stpm_count_uncovered_core(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b) {
  return count_pixels(a, b, b.core, b.height - 1, [](u64 ink, u64 core) { return ~ink & core; });
}

STPM_MATCH stpm_best_match(const GLYPH_TEMPLATE& letter) {
  STPM_MATCH best;
  for (const GLYPH_TEMPLATE& stored : stpm_store().templates()) {
    if (!glyph_sizes_match(stored, letter)) continue;
    const bool is_inner = lies_within(letter, stored);
    if (!is_inner && !lies_within(stored, letter)) continue;
    // When each lies within the other, the letter counts as the inner one. The measure is not
    // symmetrical, so the inner letter has to go first.
    const i32 distance = is_inner ? distance_between(letter, stored) : distance_between(stored, letter);
    // The sign only tells which of the two is inside, so sizes are compared without it. A tie
    // stays with the template nearer the front: after -5, a distance of 5 is passed over.
    if (best.stored && distance >= std::abs(best.distance)) continue;
    best = {&stored, is_inner ? -distance : distance};
  }
  return best;
}

}  // namespace zenk
