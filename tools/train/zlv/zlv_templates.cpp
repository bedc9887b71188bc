#include "tools/train/zlv/zlv_templates.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "Engine/classifiers/zlv/shapes/template_search.h"

namespace zenk::train {
namespace {

constexpr u8 LIMIT = 72;  // beyond it a letter is more likely another one; the search allows some slack

// In the grid an upright bar looks like a dash; the search takes the template at this place for it instead.
void put_bar_in_place(ZLV_TEMPLATE_SET& set) {
  constexpr size_t PLACE_OF_BAR = 59;
  const auto ink = [](const ZLV_TEMPLATE_ENTRY& entry) {
    int sum = 0;
    for (const u8 bits : entry.bits) sum += std::popcount(bits);
    return entry.character() == 'l' ? sum : -1;
  };
  if (set.templates.size() > PLACE_OF_BAR)
    std::iter_swap(set.templates.begin() + PLACE_OF_BAR, std::ranges::max_element(set.templates, {}, ink));
}

}  // namespace

std::array<ZLV_TEMPLATE_SET, 2> choose_zlv_templates(const std::vector<ZlvSample>& letters, i32 near) {
  std::array<ZLV_TEMPLATE_SET, 2> sets;
  for (const ZlvSample& letter : letters) {
    if (letter.code == ZLV_SPLIT) continue;
    auto& templates = sets[letter.is_small].templates;
    const bool is_known = std::ranges::any_of(templates, [&](const ZLV_TEMPLATE_ENTRY& entry) {
      return entry.code == letter.code && std::abs(entry.aspect - letter.entry.aspect) < 2 &&
             zlv_template_distance(entry, letter.entry) < near;
    });
    if (is_known) continue;
    ZLV_TEMPLATE_ENTRY& entry = templates.emplace_back(letter.entry);
    entry.code = letter.code;
    entry.limit = LIMIT;
  }
  for (ZLV_TEMPLATE_SET& set : sets) put_bar_in_place(set);
  return sets;
}

}  // namespace zenk::train
