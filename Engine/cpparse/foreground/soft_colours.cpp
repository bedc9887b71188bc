#include "Engine/cpparse/foreground/soft_colours.h"

#include <algorithm>
#include <map>
#include <vector>

#include "Engine/cpparse/foreground/colour_groups.h"

namespace zenk {
namespace {

constexpr i32 PLAINLY_COLOURED = 35;

// What all components have in common is a matter of light.
i32 difference_in_tone(RGB8 a, RGB8 b) {
  const i32 red = a.r - b.r, green = a.g - b.g, blue = a.b - b.b;
  return std::max({red, green, blue}) - std::min({red, green, blue});
}

// The tones of words, each as often as the word has letters: specks are words of one.
class TONES {
 public:
  void add(const PrintedItem& word) {
    tones_.insert(tones_.end(), word.letters, as_on_white(word.smeared, word.ground));
  }
  std::ptrdiff_t letters() const { return std::ssize(tones_); }
  RGB8 median() {
    const auto of = [this](u8 RGB8::*component) {
      const auto middle = tones_.begin() + std::ssize(tones_) / 2;
      std::ranges::nth_element(tones_, middle, {}, component);
      return (*middle).*component;
    };
    return {of(&RGB8::r), of(&RGB8::g), of(&RGB8::b)};
  }

 private:
  std::vector<RGB8> tones_;
};

}  // namespace

void find_soft_colours(std::span<PrintedItem> words) {
  constexpr i32 DARK = 150;
  constexpr std::ptrdiff_t ENOUGH_LETTERS = 100;
  TONES of_page;
  std::map<i32, TONES> of_zones;
  for (const PrintedItem& word : words)
    if (word.has_ground) of_page.add(word), of_zones[word.zone].add(word);
  if (of_page.letters() == 0) return;
  const RGB8 usual = of_page.median();
  if (luminance(usual) > DARK || chroma(usual) > PLAINLY_COLOURED) return;
  // Where the sheet bends the light is another one: there the words of the same zone tell what is black, unless they
  // are coloured, too.
  std::map<i32, RGB8> blacks;
  for (auto& [zone, tones] : of_zones) {
    const RGB8 own = tones.median();
    const bool is_black = tones.letters() >= ENOUGH_LETTERS && 2 * difference_in_tone(own, usual) <= PLAINLY_COLOURED;
    blacks[zone] = is_black ? own : usual;
  }
  for (PrintedItem& word : words) {
    if (!word.has_ground) continue;
    const RGB8 own = as_on_white(word.smeared, word.ground), black = blacks[word.zone];
    // From what is black there to what is white.
    const auto level = [](i32 tone, i32 darkest) {
      return static_cast<u8>(std::clamp(255 * (tone - darkest) / std::max(255 - darkest, 1), 0, 255));
    };
    if (difference_in_tone(own, black) > PLAINLY_COLOURED)
      word.text = {level(own.r, black.r), level(own.g, black.g), level(own.b, black.b)};
  }
}

}  // namespace zenk
