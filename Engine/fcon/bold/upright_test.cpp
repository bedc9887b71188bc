/*
 * Finds upright letters by tracing their outline and counting long vertical pieces, then lets them
 * vote on the slant of their word. letter_upright_test leaves its result in slant_mark, which
 * word_upright_vote reads, so it has to run first. word_set_slant is the one place here that
 * writes a slant to a whole word, its letters and its flags together.
 */
#include "Engine/fcon/bold/upright_test.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "Engine/fcon/records/letter_measures.h"
#include "host/image/image_ops.h"
#include "host/page/letters.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {
namespace {

// How many long straight edges an upright letter has.
constexpr std::string_view WITH_EDGES = "014569BDEFGHIJKLMNPTUabdghijklmnpqrtu";
// Read at the position of the character in WITH_EDGES, so both must change together: 'b' needs 1,
// 'l' 2 and 'm' 4.
constexpr u8 EDGES[] = {1, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 1, 2, 2, 2, 1,
                        2, 2, 2, 1, 1, 2, 2, 2, 2, 1, 2, 4, 4, 1, 1, 2, 2, 4};
static_assert(std::size(EDGES) == WITH_EDGES.size());

// How much an upright letter says about its word.
constexpr std::string_view VOTERS = "014569BDEFGHIJKLMNPTU[]abdghijklmnpqrtu";
// Parallel to VOTERS. '1', 'I' and 'l' have 3, enough to carry a word by themselves.
constexpr u8 WEIGHTS[] = {2, 3, 2, 1, 1, 1, 2, 2, 2, 2, 2, 2, 3, 2, 2, 2, 2, 2, 2, 2,
                          2, 2, 2, 1, 2, 2, 1, 2, 1, 2, 2, 3, 1, 1, 2, 2, 1, 2, 1};
static_assert(std::size(WEIGHTS) == VOTERS.size());

std::size_t place_in(std::string_view list, i32 code) {
  return code > 0 && code < 128 ? list.find(static_cast<char>(code)) : list.npos;
}
// 0 for a character that has no vote.
i32 italic_weight(const GALLEY_LETTER& letter) {
  const std::size_t at = place_in(VOTERS, letter.code);
  return at == VOTERS.npos ? 0 : WEIGHTS[at];
}

// Vertical pieces of the outline that are longer than half the letter.
i32 straight_edges(const GALLEY_LETTER& letter, const PIXELS& image, I2COORD corner) {
  constexpr int MOST_STEPS = 1000;
  std::array<u8, MOST_STEPS> steps;
  const I2BOX box(letter.left - 1, letter.top, letter.right(), letter.top + letter.height);
  const int count = ImageContur(image, corner, steps.data(), MOST_STEPS, &box);
  // A negative count is taken as a full buffer. At height 30 the 16th vertical step in a row makes
  // an edge and the run starts anew, so a side no longer than the letter counts once.
  i32 edges = 0, run = 0;
  for (int i = 0; i < (count < 0 ? MOST_STEPS : count); ++i) {
    const bool is_vertical = steps[i] % 2 == 1;
    run = is_vertical ? run + 1 : 0;
    if (run > letter.height / 2) ++edges, run = 0;
  }
  return edges;
}

}  // namespace

void letter_upright_test(FCON_BOLD_CTX& context) {
  const PIXELS& image = *context.galley.image;
  for (GALLEY_LETTER& letter : context.galley.letters) {
    const std::size_t at = place_in(WITH_EDGES, letter.code);
    // Tracing all others would cost more than the rest.
    const bool is_in_doubt = fcon_bold_new == 1 || letter.recognised & LETTER_ITALIC;
    if (at == WITH_EDGES.npos || !is_in_doubt) continue;
    // Earlier marks are replaced; letters passed over above keep theirs.
    letter.slant_mark = GALLEY_LETTER::TESTABLE | GALLEY_LETTER::SLANT_UNKNOWN;
    letter.straight_runs = EDGES[at];
    const std::optional<I2COORD> corner = letter_corner_run(letter, image);
    if (!corner) {
      // Without TESTABLE the letter has no part in the vote of its word.
      letter.slant_mark = GALLEY_LETTER::SLANT_UNKNOWN;
      continue;
    }
    // Dense letters have short edges within.
    const i32 edges = straight_edges(letter, image, *corner) + (letter.density >= 81) + (letter.density >= 86);
    // IS_UPRIGHT is added to SLANT_UNKNOWN, which stays set; readers must test IS_UPRIGHT.
    letter.slant_mark |= edges < letter.straight_runs ? GALLEY_LETTER::SLANT_UNKNOWN : GALLEY_LETTER::IS_UPRIGHT;
  }
}

void word_upright_vote(GALLEY_WORD& word, GALLEY& galley) {
  i32 testable = 0, sum = 0;
  for (const GALLEY_LETTER& letter : galley.of(word)) {
    const i32 weight = italic_weight(letter);
    if (!weight || !(letter.slant_mark & GALLEY_LETTER::TESTABLE)) continue;
    ++testable;
    if (letter.slant_mark & GALLEY_LETTER::IS_UPRIGHT && !(letter.slant_mark & GALLEY_LETTER::IS_ITALIC)) sum += weight;
  }
  // One testable letter decides alone. With more, 'a' and 'n' give 1 + 1 and fail, while 'h' and
  // 'n' give 2 + 1 and pass. A word that fails keeps its slant.
  if ((testable == 1 && sum > 0) || (testable >= 2 && sum >= 3)) word_set_slant(word, SLANT_STATE::upright, galley);
}

void word_set_slant(GALLEY_WORD& word, SLANT_STATE state, GALLEY& galley) {
  // TESTABLE is not among them and so survives, which the letter counts of later rules rely on.
  constexpr u8 MARKS = GALLEY_LETTER::SLANT_UNKNOWN | GALLEY_LETTER::IS_ITALIC | GALLEY_LETTER::IS_UPRIGHT;
  const u8 mark = state == SLANT_STATE::unknown  ? GALLEY_LETTER::SLANT_UNKNOWN
                  : state == SLANT_STATE::italic ? GALLEY_LETTER::IS_ITALIC
                                                 : GALLEY_LETTER::IS_UPRIGHT;
  for (GALLEY_LETTER& letter : galley.of(word)) {
    letter.slant_mark = static_cast<u8>((letter.slant_mark & ~MARKS) | mark);
    if (state == SLANT_STATE::unknown) continue;
    for (u16* bits : {&letter.recognised, &letter.line_style})
      *bits = static_cast<u16>(state == SLANT_STATE::italic ? *bits | LETTER_ITALIC : *bits & ~LETTER_ITALIC);
  }
  // An unknown slant touches just the letter marks. UPRIGHT, once set, is not taken back by a
  // later italic.
  if (state == SLANT_STATE::unknown) return;
  word.set(GALLEY_WORD::ITALIC, state == SLANT_STATE::italic);
  if (state == SLANT_STATE::upright) word.set(GALLEY_WORD::UPRIGHT, true);
}

}  // namespace zenk
