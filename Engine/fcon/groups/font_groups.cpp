/*
 * Sorts the letters of a page into groups of words by a flood fill: two words belong together when
 * they hold letters of the same template. TWINS collects such letters in rings, one stroke test
 * per ring gives its letters slant and style, and WORD_GROUPS then runs from word to word along
 * the rings. Meanwhile a letter's `font` holds its group number, 0 meaning none. Each group is
 * measured as a whole, and MISSING_SIZES lends heights to those that tell none. The fill empties
 * the rings it walks, so whatever reads them has to come before it.
 */
#include "Engine/fcon/groups/font_groups.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <unordered_map>

#include "Engine/fcon/groups/class_rings.h"
#include "Engine/fcon/records/code_classes.h"
#include "Engine/fcon/records/galley_lines.h"
#include "Engine/fcon/strokes/stroke_tests.h"

namespace zenk {
namespace {

constexpr i32 SLANTED = 3;  // slant codes from here on are surely no upright type

// Only upright against surely slanted counts: 1 and 3 differ, while 0 and 2 go with anything.
bool slants_differ(i32 a, i32 b) { return (a == 1 && b >= SLANTED) || (b == 1 && a >= SLANTED); }

// Prints of the same letter.
class TWINS {
 public:
  TWINS(GALLEY& galley) : of_letter_(galley.letters.size(), -1) {
    std::vector<LETTER_RING> classes = class_rings_build(galley, RING_LETTERS::plain);
    // The wider choice is a fallback for pages without one plain letter.
    if (std::ranges::all_of(classes, &LETTER_RING::empty)) classes = class_rings_build(galley, RING_LETTERS::in_groups);
    for (const LETTER_RING& ring : classes) {
      // The map starts anew with each class, so a template number that turns up in two classes
      // makes two rings.
      std::unordered_map<i32, i32> of_template;
      for (const i32 i : ring) {
        const i32 index = galley.letters[i].template_index;
        const auto [known, is_new] = of_template.try_emplace(index, static_cast<i32>(rings_.size()));
        // Template 0 ties no letters together: each of them opens a ring of its own. For other
        // numbers the new ring lands on the place that try_emplace has just stored, since the size
        // was read before the ring was added.
        if (is_new || index == 0) rings_.emplace_back();
        const i32 place = index == 0 ? static_cast<i32>(rings_.size()) - 1 : known->second;
        rings_[place].push_back(i);
        of_letter_[i] = place;
      }
    }
  }
  std::vector<LETTER_RING>& rings() { return rings_; }
  LETTER_RING* of(i32 letter) {
    const i32 place = of_letter_[letter];
    return place < 0 ? nullptr : &rings_[place];
  }

 private:
  std::vector<LETTER_RING> rings_;
  std::vector<i32> of_letter_;
};

// Words that hang together by their letters' twins.
class WORD_GROUPS {
 public:
  WORD_GROUPS(GALLEY& galley, TWINS& twins) : galley_(galley), twins_(twins), slants_(galley.words.size()) {
    for (std::size_t i = 0; i < slants_.size(); ++i) slants_[i] = word_slant_class(galley.of(galley.words[i]));
  }

  i32 build() {
    i32 groups = 0;
    for (std::size_t i = 0; i < galley_.words.size(); ++i) {
      const GALLEY_LETTER& first = galley_.of(galley_.words[i])[0];
      if (first.font == 0 && !first.has(GALLEY_LETTER::LEFT_OUT) && tells_size(galley_.words[i]))
        gather(static_cast<i32>(i), ++groups);
    }
    return groups;
  }

 private:
  // A letter alone may be too little. What was read as small though it is as large as any capital is a capital.
  bool tells_size(const GALLEY_WORD& word) {
    if (word.length > 1) return true;
    GALLEY_LETTER& letter = galley_.of(word)[0];
    const LETTER_RING* twins = twins_.of(word.first);
    if (is_cap_high(letter.code) || is_x_high(letter.code) || (twins && twins->size() > 1)) return true;
    // With a resolution of 300, heights from 61 on are large. The new code stays in the galley for
    // the measuring that follows.
    const bool is_large = letter.height > galley_.resolution / 5;
    if (letter.code == 'p' && is_large) letter.code = 'P';
    if (letter.code == 'y' && is_large && letter.width > letter.height) letter.code = 'Y';
    return letter.code == 'P' || letter.code == 'Y';
  }

  void gather(i32 start, i32 group) {
    // The slant of the first word holds for the whole fill. If each word brought its own, a chain
    // from slant 1 over 0 to 4 would join upright and slanted words.
    const i32 slant = slants_[start];
    std::vector<i32> waiting{start};
    join(start, group);
    while (!waiting.empty()) {
      const GALLEY_WORD& word = galley_.words[waiting.back()];
      waiting.pop_back();
      for (i32 i = word.first; i < word.first + word.length; ++i) {
        LETTER_RING* twins = twins_.of(i);
        if (!twins || galley_.letters[i].has(GALLEY_LETTER::SMALL_CAPS_START)) continue;
        for (const i32 twin : *twins) {
          const i32 other = galley_.letters[twin].word;
          if (other < 0 || !is_free(other)) continue;
          if (slants_differ(slant, slants_[other])) {
            // Such a word keeps font 0 and can neither start a group nor join one later.
            leave_out(other);
          } else {
            join(other, group);
            waiting.push_back(other);
          }
        }
        twins->clear();  // all their words are settled now
      }
    }
  }

  bool is_free(i32 word) const {
    const GALLEY_LETTER& first = galley_.letters[galley_.words[word].first];
    return first.font == 0 && !first.has(GALLEY_LETTER::LEFT_OUT);
  }
  void join(i32 word, i32 group) {
    for (GALLEY_LETTER& letter : galley_.of(galley_.words[word])) letter.font = group;
  }
  void leave_out(i32 word) {
    for (GALLEY_LETTER& letter : galley_.of(galley_.words[word])) letter.set(GALLEY_LETTER::LEFT_OUT, true);
  }

  GALLEY& galley_;
  TWINS& twins_;
  std::vector<i32> slants_;
};

// Groups that tell no size take it from words beside theirs.
class MISSING_SIZES {
 public:
  MISSING_SIZES(FCON_PAGE_CTX& page, const GALLEY& galley) : page_(page), galley_(galley) {}

  void fill() {
    // Lenders are chosen for all groups before the first height is lent, so that a borrowed height
    // is not handed on.
    std::vector<NEAREST> nearest(page_.groups.size());
    for (std::size_t k = 0; k < galley_.words.size(); ++k) {
      const i32 group = galley_.words[k].font_group;
      if (group <= 0 || page_.groups[group].has_size()) continue;
      if (k > 0 && !galley_.words[k].has(GALLEY_WORD::STARTS_SENTENCE)) consider(nearest[group], group, k - 1);
      if (k + 1 < galley_.words.size() && !galley_.words[k].has(GALLEY_WORD::ENDS_SENTENCE))
        consider(nearest[group], group, k + 1);
    }
    const FCON_FONT* usual = largest_group();
    for (std::size_t i = 1; i < page_.groups.size(); ++i) {
      FCON_FONT& group = page_.groups[i];
      if (group.has_size()) continue;
      // Without a neighbour the largest group lends its heights and also its style; with neither,
      // the group stays without a size.
      const FCON_FONT* source = nearest[i].group ? &page_.groups[nearest[i].group] : usual;
      if (!source) continue;
      group.cap_height = source->cap_height, group.x_height = source->x_height;
      if (!nearest[i].group) group.style = source->style, group.style_is_sure = source->style_is_sure;
      // The count is positive, as for real capitals, so the lent height has weight when fonts are
      // compared and merged.
      group.cap_count = std::max(group.letters, 1);
      group.pitch = 0;
    }
  }

 private:
  struct NEAREST {
    i32 group = 0, distance = INT_MAX;
  };

  void consider(NEAREST& nearest, i32 group, std::size_t neighbour) const {
    const i32 other = galley_.words[neighbour].font_group;
    if (other <= 0 || !page_.groups[other].has_size()) return;
    const FCON_FONT &a = page_.groups[group], &b = page_.groups[other];
    // A height that cannot be compared counts as INT_MAX - 1, just under the starting distance. So
    // the first neighbour with a size is taken even then, and a later one must be truly nearer.
    const i32 cap = a.cap_height && b.cap_height ? std::abs(a.cap_height - b.cap_height) : INT_MAX - 1;
    const i32 x = a.x_height && b.x_height ? std::abs(a.x_height - b.x_height) : INT_MAX - 1;
    if (std::min(cap, x) < nearest.distance) nearest = {other, std::min(cap, x)};
  }

  const FCON_FONT* largest_group() const {
    const FCON_FONT* largest = nullptr;
    for (const FCON_FONT& group : page_.groups)
      if (group.cap_height && group.x_height && group.cap_count && group.x_count &&
          (!largest || group.letters > largest->letters))
        largest = &group;
    return largest;
  }

  FCON_PAGE_CTX& page_;
  const GALLEY& galley_;
};

}  // namespace

i32 word_slant_class(std::span<const GALLEY_LETTER> word) {
  i32 upright = 0, slanted = 0, sum = 0;
  for (const GALLEY_LETTER& letter : word) {
    upright += letter.slant == 1;
    if (letter.slant >= SLANTED) ++slanted, sum += letter.slant;
  }
  // Slants 3, 4, 4 and 1 give 11 / 3 = 3, the mean of the slanted ones alone. A tie between
  // upright and slanted gives 0.
  if (slanted > upright) return sum / slanted;
  return upright > slanted ? 1 : 0;
}

i32 word_small_caps_test(std::span<const GALLEY_LETTER> word) {
  if (word[0].has(GALLEY_LETTER::SMALL_CAPS)) return 1;
  return std::ranges::any_of(word, [](const GALLEY_LETTER& l) { return code_class(l.code) & CODE_SMALL; }) ? -1 : 0;
}

void font_groups_build(FCON_PAGE_CTX& page, GALLEY& galley) {
  line_leader_scan(galley);
  TWINS twins(galley);
  for (const LETTER_RING& ring : twins.rings()) {
    GALLEY_LETTER& first = galley.letters[ring[0]];
    // Letters of a ring share one template, so the first is tested for all. This must precede
    // WORD_GROUPS, which reads the slants when it is made and empties rings while it builds.
    stroke_test_dispatch(first, *galley.image);
    for (const i32 i : ring) {
      GALLEY_LETTER& letter = galley.letters[i];
      letter.slant = first.slant, letter.style = first.style;
    }
  }
  i32 groups = WORD_GROUPS(galley, twins).build();
  // No word could start a group, so everything but breaks becomes group 1 and there is something
  // to measure.
  if (groups == 0 && !galley.letters.empty()) {
    groups = 1;
    for (GALLEY_LETTER& letter : galley.letters) letter.font = letter.is_break() ? 0 : 1;
  }
  std::vector<LETTER_RING> members(static_cast<std::size_t>(groups) + 1);
  for (std::size_t i = 0; i < galley.letters.size(); ++i)
    if (const i32 group = galley.letters[i].font) members[group].push_back(static_cast<i32>(i));
  page.groups.resize(members.size());
  for (std::size_t i = 1; i < members.size(); ++i) page.groups[i] = measure_letters(galley, members[i]);
  // MISSING_SIZES finds neighbours by this number, so it is set first. Words must have at least
  // one letter here.
  for (GALLEY_WORD& word : galley.words) word.font_group = galley.of(word).back().font;
  MISSING_SIZES(page, galley).fill();
}

}  // namespace zenk
