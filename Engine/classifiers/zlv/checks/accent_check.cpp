/*
 * Settles which accented form of a letter was printed, by showing a network only the mark cut from
 * the glyph. zlv_group_ambiguity_test decides whether the candidates leave that open, and changes
 * nothing. zlv_resolve_marks then collects the candidates that belong to a letter group, turns the
 * network's answers into one score per mark, and lets the winning mark raise, strike out or add
 * candidates before sorting them. A group row links the two sides: its slot 0 holds the base
 * letter, and the other slots are indexed by mark.
 */
#include "Engine/classifiers/zlv/checks/accent_check.h"

#include <algorithm>
#include <array>
#include <vector>

#include "Engine/classifiers/zlv/checks/candidate_list.h"
#include "Engine/classifiers/zlv/checks/primary_recognition.h"
#include "Engine/classifiers/zlv/shapes/mark_cut.h"

namespace zenk {

namespace {

// Built-in codes of Vietnamese letters whose group is settled by its marks, or whose mark hangs at the right.
constexpr u8 U_HORN = 21, O_HORN = 135, A_BREVE = 155, E_CIRCUMFLEX = 234, O_CIRCUMFLEX = 244;

// Null for group 0, for a base letter the language lacks, and when no row starts with that letter.
const ZLV_GROUP_ROW* group_row(const ZLV_ENGINE& engine, u8 base) {
  if (base == 0 || !engine.charset->has(base)) return nullptr;
  const auto row = std::ranges::find(engine.groups, base, [](const ZLV_GROUP_ROW& group) { return group[0]; });
  return row == engine.groups.end() ? nullptr : &*row;
}

// The code's record when the language has it.
const ZLV_CHAR_INFO* info_in_use(const ZLV_ENGINE& engine, u32 code) {
  return engine.charset->has(code) ? engine.charset->info(code) : nullptr;
}

// Greek and Cyrillic pages have these in their code page, yet not in their language.
bool is_foreign(const ZLV_ENGINE& engine, const ZLV_CHAR_INFO& info) {
  const bool is_latin_apart = engine.code_page() == 1251 || engine.code_page() == 1253;
  // Either flag counts on either of the two code pages.
  return is_latin_apart && info.class_flags & (ZLV_CHAR_INFO::NOT_IN_1251 | ZLV_CHAR_INFO::NOT_IN_1253);
}

// Slot 0 is not looked at, so the base letter is no sibling: a letter that is the only usable
// member behind it has none. The test for foreign letters applies to codes below 128 only.
bool has_siblings(const ZLV_ENGINE& engine, const ZLV_GROUP_ROW& row, u8 code) {
  return std::any_of(row.begin() + 1, row.end(), [&](u8 member) {
    if (member == 0 || member == code) return false;
    const ZLV_CHAR_INFO* info = info_in_use(engine, member);
    return info && !(info->class_flags & ZLV_CHAR_INFO::NO_SIBLING) && !(member < 128 && is_foreign(engine, *info));
  });
}

// --- The marks ---

constexpr std::size_t MARKS = 16;  // 0: none

// What the network sees: a score for each mark, and the one that wins.
struct MARK_OPINION {
  std::array<i32, MARKS> scores{};
  std::size_t winner = 0;
  i32 best = 0;
};

// Marks that the language has not lend their scores to those they resemble.
void fold_marks(const ZLV_ENGINE& engine, u8 base, std::array<i32, MARKS>& scores) {
  const auto& is_used = engine.charset->mark_classes;
  const auto raise = [&](std::size_t mark, std::initializer_list<std::size_t> others) {
    for (const std::size_t other : others) scores[mark] = std::max(scores[mark], scores[other]);
  };
  if (!is_used[13]) {
    raise(6, {13});
  } else {
    const ZLV_CHAR_INFO* i = info_in_use(engine, 'i');
    // Where a dotted i is itself a possible answer, mark 6 must stay apart from mark 13, or the
    // two letters could no longer be told from each other.
    const bool has_dotted_i =
        base == 'i' && i && !(i->class_flags & ZLV_CHAR_INFO::NO_SIBLING) && !is_foreign(engine, *i);
    raise(13, {1});
    if (!has_dotted_i) raise(13, {6});
  }
  if (!is_used[2]) raise(15, {2});
  if (is_used[3]) scores[3] = scores[4];
  if (!is_used[9]) raise(12, {9});
}

// False when no mark is seen.
bool choose_mark(const ZLV_ENGINE& engine, u8 base, MARK_OPINION& opinion) {
  auto& scores = opinion.scores;
  fold_marks(engine, base, scores);
  opinion.best = scores[0];
  // A mark has to beat the score for no mark, and a tie stays with the lower number.
  for (std::size_t mark = 1; mark < MARKS; ++mark)
    if (engine.charset->mark_classes[mark] && scores[mark] > opinion.best) {
      opinion.winner = mark;
      opinion.best = scores[mark];
    }
  if (opinion.best < 200 || opinion.winner == 0) {
    // A hook is told from other small marks by all of them together.
    constexpr std::array<u8, 8> WITH_HOOKS{U_HORN, 'a', 'o', 'u', O_HORN, A_BREVE, O_CIRCUMFLEX, E_CIRCUMFLEX};
    if (std::ranges::find(WITH_HOOKS, base) == WITH_HOOKS.end()) return false;
    scores[0] = std::max(scores[0], opinion.best);
    // With 150 for no mark, and 80, 90 and 70 for marks 6, 11 and 13, no single mark wins, but
    // their sum of 240 does. Mark 11 then takes that sum, provided marks 1 and 7 stay below it.
    // The field best keeps its earlier value.
    const i32 together = scores[6] + scores[11] + scores[13];
    if (together <= scores[0] || together <= scores[1] || together <= scores[7]) return false;
    scores[11] = together;
    opinion.winner = 11;
  }
  if (base == 'i' && opinion.winner == 12) {
    // The score moves along with the win, since candidates are judged by the score of their own
    // mark.
    scores[6] = scores[12];
    opinion.winner = 6;
  }
  return true;
}

}  // namespace

// True when the marks are worth a look. The first candidate with siblings decides alone: with a
// top score of 900, one at 650 is near enough and one at 550 is not, and later candidates are not
// asked.
bool zlv_group_ambiguity_test(const ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph) {
  constexpr i32 FARTHEST = 300;  // behind the best
  constexpr u16 LATIN = 1;
  if (glyph.candidates.empty() || !engine.charset->has_accents || engine.networks.marks.empty()) return false;
  const ZLV_CANDIDATE& top = glyph.candidates.front();
  if (top.codes.size() == 1) {
    const ZLV_CHAR_INFO* info = engine.charset->info(top.codes[0]);
    if (info && info->class_flags & ZLV_CHAR_INFO::NO_ACCENT_CHECK) return false;
  }
  for (const ZLV_CANDIDATE& candidate : glyph.candidates) {
    // Candidates that the mark network has already judged do not raise the question again.
    if (candidate.codes.size() != 1 || candidate.sources & ZLV_CANDIDATE::MARK_NETWORK) continue;
    const u8 code = candidate.codes[0];
    if (glyph.script == LATIN && code == '/') return false;
    if (glyph.script == LATIN && code == 'i') continue;
    const ZLV_CHAR_INFO* info = info_in_use(engine, code);
    const ZLV_GROUP_ROW* row = info ? group_row(engine, info->group) : nullptr;
    if (row && code != 5 && code != 10 && has_siblings(engine, *row, code))
      return top.score - candidate.score <= FARTHEST;
  }
  return false;
}

// The candidate list must not be empty, and its first entry needs at least one code. If no mark
// can be cut, no candidate has a group, the network gives no answer or no mark is chosen, the
// candidates stay as they were.
void zlv_resolve_marks(ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph) {
  constexpr i32 UNLIKELY = 100, FAR_BEHIND = 250;  // scores of marks
  const ZLV_CHAR_INFO* first = info_in_use(engine, glyph.candidates.front().codes[0]);
  const bool has_horn = first && (first->group == U_HORN || first->group == O_HORN);
  const ZLV_IMAGE mark = zlv_cut_mark_part(glyph.image, has_horn);
  if (mark.empty()) return;

  struct SIBLING {
    ZLV_CANDIDATE* candidate;
    const ZLV_CHAR_INFO* info;
  };
  // These point into the glyph's candidates, so adding and sorting have to wait until the loop
  // over them is done.
  std::vector<SIBLING> siblings;
  i32 first_score = 0;
  for (ZLV_CANDIDATE& candidate : glyph.candidates) {
    const ZLV_CHAR_INFO* info = candidate.codes.size() == 1 ? info_in_use(engine, candidate.codes[0]) : nullptr;
    if (!info || info->group == 0) continue;
    siblings.push_back({&candidate, info});
    // The reference for later scores is the first grouped candidate with a score above 0, which
    // need not be the top candidate.
    if (first_score == 0) first_score = candidate.score;
  }
  ZLV_NETWORK& network = engine.networks.marks;
  if (siblings.empty() || !zlv_ask_network(mark, network)) return;
  MARK_OPINION opinion;
  for (std::size_t i = 0; i < network.codes.size(); ++i)
    if (network.codes[i] < MARKS) opinion.scores[network.codes[i]] = zlv_network_score(network.activations[i]);
  const u8 base = siblings.front().info->group;
  if (!choose_mark(engine, base, opinion)) return;

  bool has_winner = false;
  for (const auto& [candidate, info] : siblings) {
    if (!group_row(engine, info->group)) continue;
    const i32 score = opinion.scores[info->mark_class];
    // With a best score of 700, a mark at 440 is out and one at 460 stays. When mark 6 wins, only
    // the lower limit of 100 applies.
    const bool is_out = score < UNLIKELY || (opinion.winner != 6 && score < opinion.best - FAR_BEHIND);
    if (is_out) {
      candidate->score = 0;
    } else if (info->mark_class != opinion.winner) {
      // A mark that is likely but did not win leaves its candidate untouched, and also without the
      // MARK_NETWORK source.
      continue;
    } else if (info->group != base) {
      // A letter of another group gains a little on its own score: 600 with a mark score of 500
      // becomes 630.
      candidate->score = static_cast<u16>(std::min(candidate->score + candidate->score * score / 10000, 1000));
    } else {
      // The winner in the base group starts from the first score instead of its own, which lifts
      // it over its siblings: a first score of 600 and a mark score of 500 give 650.
      candidate->score = static_cast<u16>(std::min(first_score + first_score * score / 6000, 1000));
      has_winner = true;
    }
    candidate->sources |= ZLV_CANDIDATE::MARK_NETWORK;
  }
  const ZLV_GROUP_ROW* row = group_row(engine, base);
  const u8 member = row ? (*row)[opinion.winner] : u8{0};
  // The classifier did not offer the letter that the mark calls for, so it is added just above the
  // first score, 642 after 640. A 0 in the row means that the group has no letter with this mark.
  if (!has_winner && member != 0)
    zlv_add_candidate(engine, glyph,
                      {.score = static_cast<u16>(std::min(first_score + 2, 1000)),
                       .sources = ZLV_CANDIDATE::MARK_NETWORK,
                       .attributes = glyph.candidates.front().attributes,
                       .codes = ZLV_TEXT(member)});
  zlv_sort_candidates(glyph);
}

}  // namespace zenk
