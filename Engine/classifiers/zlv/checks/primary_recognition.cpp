/*
 * Makes the first list of answers for a glyph, in two steps. Recognition compares the glyph with
 * templates; then, if the page's parameters allow it, a network picked by the glyph's height or
 * its first match raises, lowers or adds matches. Expansion turns the matches into candidates: the
 * character itself, its alternatives and the strings it may stand for, each with a score derived
 * from the match. Between the steps the result carries the matches and the measured slant.
 */
#include "Engine/classifiers/zlv/checks/primary_recognition.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

#include "Engine/classifiers/zlv/checks/candidate_list.h"
#include "Engine/classifiers/zlv/shapes/gap_features.h"
#include "Engine/classifiers/zlv/shapes/network_files.h"
#include "Engine/classifiers/zlv/shapes/template_match.h"

namespace zenk {

namespace {

constexpr u16 SECTION_SIGN = 0xa7;
// Below any score of the network, so the caller can tell it apart and keep the templates' score.
constexpr i32 NO_DECISION = -1;

// In languages that write it, what looks like a section sign is one.
bool is_section_sign(const ZLV_ENGINE& engine, const ZLV_PRIMARY_RESULT& result) {
  // Looks at the first match alone. When it holds, the networks are not asked and the matches go
  // into the list without being expanded.
  return engine.section_signs && !result.matches.empty() && result.matches.front().character() == SECTION_SIGN;
}

// --- The network's say ---

// Whether a network that answers `b` supports a template's `a`: they look alike but for their size.
bool supports(u32 a, u32 b) {
  // Not symmetric: an "O" from the network supports a template's "o", but an "o" does not support
  // an "O". Of these letters only "p" and "P" support each other both ways.
  if (a == b) return true;
  if (a == '1' || a == 'I') return b == '1' || b == 'I' || b == '|';
  return (a == 'o' && b == 'O') || (a == 'p' && b == 'P') || (a == 'P' && b == 'p') || (a == 'u' && b == 'U');
}

struct CHOICE_OF_NETWORK {
  u16 code = 0;  // 0: none
  i32 value = -1000;
};

// Answers the network's score for its best choice, which the matches now agree with.
i32 zlv_merge_network_choices(ZLV_PRIMARY_RESULT& result, u16 group, CHOICE_OF_NETWORK best, CHOICE_OF_NETWORK second) {
  constexpr i32 WEAK = 250, MIDDLING = 300;  // scores of templates
  constexpr i32 WIDE_WINDOW = 300;
  // A copy, because the loop below changes the scores and add() puts new matches in front.
  const ZLV_MATCH_CANDIDATE first = result.matches.front();
  i32 best_score = zlv_network_score(best.value), second_score = zlv_network_score(second.value);
  const bool is_supported = supports(first.character(), best.code);
  // A middling template that the network supports pulls the score to the mean: 280 and 600 give
  // 440.
  if (first.score < MIDDLING && is_supported) best_score = (best_score + first.score) / 2;
  // A weak template that the network contradicts means a doubtful glyph. The network's choice then
  // gets no more than the template had, 230 instead of 900 for instance, and its second choice is
  // dropped.
  if (first.score < WEAK && !is_supported) {
    best_score = std::min(first.score, best_score);
    second = {};
    second_score = 0;
  }
  if (best_score < 200) return first.score;

  for (ZLV_MATCH_CANDIDATE& match : result.matches) {
    const u16 code = match.character();
    // Match and choice both take the higher of their scores. A match with the very same code uses
    // the choice up, so it is not added again below; a mere look-alike leaves it open.
    const auto raise = [&](CHOICE_OF_NETWORK& choice, i32& score) {
      if (choice.code == 0 || !supports(code, choice.code)) return false;
      match.score = score = std::max(match.score, score);
      if (code == choice.code) choice.code = 0;
      return true;
    };
    if (!raise(best, best_score) && !raise(second, second_score))
      match.score = std::min(best_score * 9 / 10, match.score * 3 / 4);
    match.network_group = group;
  }
  const auto add = [&](u16 code, i32 score) {
    // The new match inherits the upper bits of the first one, among them those that
    // slant_attribute() reads as italic or upright.
    const u16 marks = first.code & 0xf000;
    result.matches.insert(result.matches.begin(),
                          {.code = static_cast<u16>(marks | code), .score = score, .network_group = group});
  };
  // A second choice is worth adding while it is close: 650 behind 900 is, 600 behind 900 is not.
  // It goes in before the best one, which thus ends up in front of it.
  const bool is_far_behind = best_score - second_score >= 300 || second_score <= 200;
  if (second.code != 0 && (first.character() == second.code || !is_far_behind)) {
    add(second.code, second_score);
    result.window = WIDE_WINDOW;
  }
  if (best.code != 0) add(best.code, best_score);
  return best_score;
}

i32 zlv_network_decide(ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, ZLV_PRIMARY_RESULT& result) {
  constexpr i32 SMALL_BELOW = 12;  // rows
  constexpr u16 GROUP_OF_SMALL = 1;
  ZLV_NETWORKS& networks = engine.networks;
  const ZLV_MATCH_CANDIDATE& first = result.matches.front();
  const bool is_small = glyph.height() < SMALL_BELOW;
  // Small glyphs share one network whatever the templates say. For others the first match's
  // character names the group, and group 0 has no network.
  const u16 group = is_small ? GROUP_OF_SMALL : networks.group_of[first.character()];
  if (!is_small && (group == 0 || group >= networks.by_group.size())) return NO_DECISION;
  ZLV_NETWORK& network = is_small ? networks.small_glyphs : networks.by_group[group];
  if (!zlv_ask_network(glyph.image, network)) return NO_DECISION;

  CHOICE_OF_NETWORK best, second;
  for (std::size_t i = 0; i < network.codes.size(); ++i) {
    const CHOICE_OF_NETWORK choice{network.codes[i], network.activations[i]};
    if (!engine.charset->has(choice.code)) continue;
    if (choice.value > best.value)
      second = best, best = choice;
    else if (choice.value > second.value)
      second = choice;
  }
  // The network sees more than one character here. The flag tells the caller so, and the matches
  // keep their scores.
  if (best.code == ZLV_SPLIT) result.is_split = true;
  if (best.code == 0 || best.code == ZLV_SPLIT) return NO_DECISION;
  if (first.score < 200) return first.score;
  return second.code == 0 ? NO_DECISION : zlv_merge_network_choices(result, group, best, second);
}

// --- What a character may stand for ---

// Slants above these are those of a character's italic form. 127: it looks the same.
constexpr auto ITALIC_SLANTS = [] {
  constexpr i16 NONE = 127;
  constexpr i16 DIGITS[] = {24, 24, 24, 25, 23, 26, 25, 27, 24, 25};
  constexpr i16 CAPITALS[] = {24, 23, 24, 23, 24, 30, 23, 24, 27, 30, 24, 19, 23,
                              24, 23, 30, 21, 22, 25, 23, 23, 23, 23, 24, 24, 24};
  constexpr i16 SMALL[] = {23, 17, 24, 30, 23, 30, 26, 16, 25, 30, 17, 24, 22,
                           21, 23, 30, 18, 28, 25, 22, 21, 23, 23, 24, 28, 24};
  constexpr i16 FRACTIONS[] = {19, 19, 19};                                                            // from 0xbc on
  constexpr i16 ACCENTED[] = {22,   24, 23, 22, 22, 23, 27, 25,   21, 25, 23, 22, 22, 29,   25,   23,  // from 0xc0 on
                              NONE, 23, 21, 24, 23, 22, 22, NONE, 27, 22, 25, 23, 22, NONE, NONE, 25,
                              21,   26, 23, 23, 23, 24, 23, 26,   20, 26, 23, 23, 20, 28,   24,   24,
                              NONE, 23, 21, 26, 23, 23, 23, NONE, 33, 20, 25, 22, 22};
  std::array<i16, 256> slants{};
  // Codes that no table covers keep 127, for which slant_attribute() answers that nobody can tell.
  slants.fill(NONE);
  const auto put = [&](std::size_t from, std::span<const i16> values) {
    std::copy(values.begin(), values.end(), slants.begin() + static_cast<std::ptrdiff_t>(from));
  };
  put('0', DIGITS);
  put('A', CAPITALS);
  put('a', SMALL);
  put(0xbc, FRACTIONS);
  put(0xc0, ACCENTED);
  return slants;
}();

// 1 for italic characters, 255 for upright ones, 0 when nobody can tell.
u8 slant_attribute(const ZLV_MATCH_CANDIDATE& match, i16 slant) {
  constexpr u16 IS_ITALIC = 0x4000, IS_UPRIGHT = 0x8000;
  constexpr u8 ITALIC = 1, UPRIGHT = 255;
  // Marks on the template go before the measured slant. Without them the character's limit
  // decides: for "a" it is 23, so a slant of 24 is italic and 23 is upright.
  if (match.code & IS_UPRIGHT) return UPRIGHT;
  if (match.code & IS_ITALIC) return ITALIC;
  const i16 limit = match.character() < ITALIC_SLANTS.size() ? ITALIC_SLANTS[match.character()] : i16{127};
  if (limit == 127) return 0;
  return slant > limit ? ITALIC : UPRIGHT;
}

// Turns the matches of one glyph into candidates, one add() after the other. add() prepares the
// report and the score that the private methods then use and lower. The floor and the best score
// last over all matches, so their order matters: a match that is no character raises the floor for
// those that follow.
class EXPANSION {
 public:
  EXPANSION(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, i16 slant, i32 lowest)
      : engine_(engine), set_(*engine.charset), glyph_(glyph), slant_(slant), lowest_(lowest) {
    has_marked_part_ = std::ranges::any_of(
        glyph.parts, [](const ZLV_GLYPH_PART& part) { return (part.flags & ZLV_GLYPH_PART::MARKED) != 0; });
  }

  void add(const ZLV_MATCH_CANDIDATE& match) {
    if (match.score < lowest_) return;
    const u16 code = match.character();
    const ZLV_CHAR_INFO* info = set_.info(code);
    if (info && set_.has(code) && info->class_flags & ZLV_CHAR_INFO::DROPPED &&
        !(info->class_flags & ZLV_CHAR_INFO::KEPT))
      return;
    if (code == 4 || code == 5) {  // the glyph is no character: what is worse than that says nothing
      lowest_ = match.score;
      return;
    }
    // Started afresh for each match, so that no source or attribute of the one before lingers. The
    // first attribute stays undecided.
    report_ = {.sources = ZLV_CANDIDATE::TEMPLATES, .attributes = {0, slant_attribute(match, slant_)}};
    if (match.network_group != 0) report_.sources |= ZLV_CANDIDATE::NETWORK;
    if (!info) return;
    score_ = match.score;
    // Codes from 256 on are no answers themselves; they merely lead to their strings.
    if (code < 256)
      add_character(code, *info);
    else if (!glyph_.no_strings)
      add_strings(*info, info->script);
  }

 private:
  void add_character(u16 code, const ZLV_CHAR_INFO& info) {
    if (set_.has(code) && info.class_flags & ZLV_CHAR_INFO::MAY_ANSWER) report(ZLV_TEXT(code), score_, info.script);
    if (has_marked_part_ && info.offers & ZLV_CHAR_INFO::OFFERS_MARKED_STRINGS)
      for (const ZLV_CHAR_INFO::VARIANT& variant : info.variants)
        if (variant.in_use() & ZLV_CHAR_INFO::VARIANT::MARKED) {
          const ZLV_TEXT& text = engine_.strings[variant.text];
          // One above the best so far, so that the marked reading takes the lead, unless report()
          // lowers it for its script.
          report(text, best_ + 1, script_of(text));
        }
    if (info.offers & ZLV_CHAR_INFO::OFFERS_OTHER) add_next(info.other);
    if (info.offers & ZLV_CHAR_INFO::OFFERS_STRINGS) add_strings(info, {});
    if (info.offers & ZLV_CHAR_INFO::OFFERS_SHARED)
      for (const u8 shared : set_.shared_codes) add_next(shared);
  }

  // Each further reading counts a little less than the one before it.
  void add_next(u8 code) {
    // The deduction stays in the member, so readings of a match of 900 come at 898, 896 and so on.
    // A code that the language has not costs nothing.
    const ZLV_CHAR_INFO* info = set_.info(code);
    if (set_.has(code) && info) report(ZLV_TEXT(code), score_ -= 2, info->script);
  }
  // Without a script, each string has its own.
  void add_strings(const ZLV_CHAR_INFO& info, std::optional<i32> script) {
    for (const ZLV_CHAR_INFO::VARIANT& variant : info.variants) {
      if (!(variant.in_use() & ZLV_CHAR_INFO::VARIANT::PLAIN)) continue;
      const ZLV_TEXT& text = engine_.strings[variant.text];
      score_ -= 2;
      if (!script && text[0] == '0' && is_wide_g()) continue;
      report(text, score_, script ? *script : script_of(text));
    }
  }
  // It would otherwise be read as a zero with something behind it.
  bool is_wide_g() const {
    // Wide means at least 82 hundredths of the height: 41 columns on 50 rows are enough.
    return !glyph_.candidates.empty() && glyph_.candidates.front().codes[0] == 'G' &&
           100 * glyph_.width() >= 82 * glyph_.height();
  }

  i32 script_of(const ZLV_TEXT& text) const {
    i32 sum = 0;
    for (const u8 code : text)
      if (const ZLV_CHAR_INFO* info = set_.info(code)) sum += info->script;
    return sum;
  }

  void report(const ZLV_TEXT& codes, i32 score, i32 script) {
    // A script other than the glyph's costs a sixteenth, 800 becoming 750. The floor is tested
    // after that, so a floor of 760 would drop this reading.
    if (script != glyph_.script) score -= score / 16;
    if (score < lowest_) return;
    report_.codes = codes;
    // Clamped before the cast, as a negative score would wrap to a high one.
    report_.score = static_cast<u16>(std::clamp(score, 0, 1000));
    zlv_add_candidate(engine_, glyph_, report_);
    best_ = std::max(best_, score);
  }

  const ZLV_ENGINE& engine_;
  const ZLV_CHARSET& set_;
  ZLV_GLYPH_CONTEXT& glyph_;
  const i16 slant_;
  bool has_marked_part_ = false;
  i32 lowest_, best_ = 0;
  ZLV_CANDIDATE report_;  // of the match at hand
  i32 score_ = 0;         // of its last reading
};

}  // namespace

// Rises in three pieces: -500 gives 100, 0 gives 200, 225 gives 450 and 450 gives 700. Just above
// that it jumps, 451 giving 767, and from 2000 on it stays at 1000. Thresholds between 701 and 767
// therefore all mean the same.
i32 zlv_network_score(i32 value) {
  if (value >= 2000) return 1000;
  if (value > 450) return 700 + value * 300 / 2000;
  if (value >= 0) return 200 + value * 500 / 450;
  return value > -1000 ? 200 + value * 200 / 1000 : 0;
}

// Only after true do the network's activations belong to this image. False means that there is no
// network, that the image gave no features or that the run failed.
bool zlv_ask_network(const ZLV_IMAGE& image, ZLV_NETWORK& network) {
  std::array<u8, ZLV_FEATURES> features;
  if (network.empty() || !zlv_make_feature_vector(image, features)) return false;
  std::array<i16, ZLV_FEATURES> input;
  std::ranges::transform(features, input.begin(), [](u8 feature) { return static_cast<i16>(2 * feature); });
  return zlv_network_forward(input, network) == ZLV_OK;
}

i32 zlv_primary_recognize(ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, i32 mode, ZLV_PRIMARY_RESULT& result) {
  constexpr i32 SURE = 700;
  constexpr u32 LOW_RESOLUTION = 3;
  i32 score = zlv_match_templates_checked(engine, glyph, mode, result);
  // The second comparison is made only when the first is not sure, and it can raise the score but
  // not lower it.
  if (score < SURE) score = std::max(score, zlv_match_templates(engine, glyph, mode, result));
  const bool uses_networks =
      engine.page_params[ZLV_USES_NETWORKS] != 0 && engine.page_params[ZLV_RESOLUTION_MODE] != LOW_RESOLUTION;
  if (result.matches.empty() || !uses_networks || is_section_sign(engine, result)) return score;
  const i32 decided = zlv_network_decide(engine, glyph, result);
  return decided == NO_DECISION ? score : decided;
}

void zlv_expand_primary_results(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, const ZLV_PRIMARY_RESULT& result,
                                i32 lowest) {
  EXPANSION expansion(engine, glyph, result.slant, lowest);
  // Matches below the floor go to add(), which drops them by the same floor or a higher one.
  for (const ZLV_MATCH_CANDIDATE& match : result.matches)
    if (match.score >= lowest && is_section_sign(engine, result))
      zlv_add_candidate(engine, glyph, {.score = static_cast<u16>(match.score), .codes = ZLV_TEXT(match.character())});
    else
      expansion.add(match);
}

}  // namespace zenk
