/*
 * Decides which letters of a page are underlined and by which rules, and runs the whole search for
 * leaders. FindLeaders collects the rules from the outlines and hands them from step to step; each
 * step gives roles to rules, and later ones heed them. Underlines walks through the letters once,
 * ties them to rules, then releases rules that run through letters and evens out words underlined
 * in part. Finally the page's own lines that match an underline are marked. Letters may be split
 * or inserted on the way, so indices are followed with care.
 */
#include "Orvel/finish/underline.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Orvel/finish/leaders.h"
#include "Orvel/finish/typed_rows.h"
#include "host/base/log.h"
#include "host/image/debug_window.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

bool is_underlined(const LETTER& letter) { return letter.attributes & LETTER_UNDERLINED; }
bool ends_word_or_line(const LETTER& letter) { return letter.marks & (MARK_LINE_END | MARK_WORD_END); }

void set_underline(LETTER& letter, u8 size, u8 gap) {
  letter.attributes |= LETTER_UNDERLINED;
  letter.underline_size = size, letter.underline_gap = gap;
}
void drop_underline(LETTER& letter) {
  letter.attributes &= static_cast<u16>(~LETTER_UNDERLINED);
  letter.underline_size = letter.underline_gap = 0;
}

// The letters that this engine has read know already whether they are underlined: it has seen their outlines. They only
// learn by which rule. Others are judged here by the rules alone.
class Underlines {
 public:
  Underlines(CPage& page, LEADER_RULES& rules, const LEADER_SEARCH& search)
      : page_(page), rules_(rules), search_(search), letters_(page.GetLetters()) {}

  void run() {
    bool is_known = false;
    for (i32 i = 0; i < letters_.Count(); ++i) {
      // A space takes over the answer of the letter before it.
      if (at(i).code != SPACE_CODE)
        is_known = (at(i).status & STATUS_MODULE_MASK) == ENGINE_MODULE << STATUS_MODULE_SHIFT;
      // Outside textual PDFs, the mark that a letter in a table brings along is dropped first. A
      // letter known to the engine then takes no rule, while others can still get an underline
      // from judge.
      if (!search_.textual_pdf && is_underlined(at(i)) && is_in_table(at(i))) drop_underline(at(i));
      if (!is_known)
        i = judge(i);
      else if (is_underlined(at(i)))
        for (const i32 rule : rules_below(i, ABOVE_KNOWN * at(i).height)) take(rules_.all[rule], i);
      known_.resize(static_cast<std::size_t>(i) + 1, is_known);
    }
    // Waits for the end of the walk, since last_letter is not settled before. A rule whose first
    // letter is known is left alone.
    for (LEADER_RULE& rule : rules_.all)
      if (rule.first_letter >= 0 && !known_[rule.first_letter] && runs_through(rule)) release(rule);
    if (!search_.keep_partial_underlines && !search_.from_input_image) underline_runs();
  }

 private:
  LETTER& at(i32 i) { return letters_.letters()[i]; }
  const LETTER& at(i32 i) const { return letters_.letters()[i]; }
  bool has(i32 i) const { return i < letters_.Count(); }
  bool is_in_table(const LETTER& letter) const {
    return letter.zone < page_.OCRZoneCount() && page_.OCRZone(letter.zone).type == WT_TABLE;
  }

  // How far above a baseline its rule may run. Letters that are known to be underlined may stand a little too low; what
  // strikes others out runs at a third of their size.
  static constexpr f64 ABOVE_KNOWN = 0.4;  // heights of the letter
  static constexpr f64 ABOVE = 0.2;        // sizes

  // Those of which the letter may be underlined: `above` its baseline, at most, or below it.
  std::vector<i32> rules_below(i32 index, f64 above) const {
    constexpr f64 DEPTH = 0.6;    // sizes
    constexpr f64 COVERED = 0.6;  // letters
    const LETTER& letter = at(index);
    const f64 highest = letter.baseline - above;
    // At size 40 and baseline 500, a rule must run above 524, and for judge, with 0.2 sizes, below
    // 492.
    const f64 limit = letter.baseline + DEPTH * local_letter_metrics(letters_.letters(), index).size;
    std::vector<i32> found =
        rules_.near({letter.left, static_cast<i32>(highest), right_of(letter), static_cast<i32>(limit) + 1});
    std::erase_if(found, [&](i32 i) {
      const LEADER_RULE& rule = rules_.all[i];
      // Taken at the middle of the letter, as rules may slant.
      const i32 y = rule.y_at((letter.left + right_of(letter)) / 2);
      const bool is_dot_of_mark = letter.code == '!' && rule.style == RULE_DOTTED;
      // The rule must begin in the first 60 % of the letter's width and end in the last 60 %.
      // Under a letter from 100 to 120 it starts before 112 and ends after 108.
      return rule.role & RULE_IS_SPLITTER || is_dot_of_mark || y <= highest || y >= limit ||
             rule.x1 >= letter.left + COVERED * letter.width || rule.x2 <= right_of(letter) - COVERED * letter.width;
    });
    return found;
  }

  void take(LEADER_RULE& rule, i32 i) {
    rules_.add_role(rule, RULE_IS_UNDERLINE);
    set_underline(at(i), rule.stroke_size, rule.stroke_gap);
    // Letters come from left to right, so the first one to take the rule stays its first, and
    // last_letter moves along.
    if (rule.first_letter < 0) rule.first_letter = i;
    rule.last_letter = i;
  }

  // The letter's index, when spaces were put before it.
  i32 judge(i32 i) {
    if (at(i).code == SPACE_CODE && ends_line(at(i))) return i;
    const tagRECT zone = letter_zone_rect(page_, at(i));
    // A textual PDF may say itself that the letter is underlined; the rule then need not meet the
    // letter's zone.
    const bool is_told = search_.textual_pdf && is_underlined(at(i));
    for (const i32 index : rules_below(i, ABOVE * local_letter_metrics(letters_.letters(), i).size)) {
      LEADER_RULE& rule = rules_.all[index];
      if (!is_told && !segment_meets_rect({rule.x1, rule.y1, rule.x2, rule.y2}, zone)) continue;
      // Between 100 and 120, a rule from 102 to 118 belongs to the letter alone. It loses its
      // role, and the letter its underline.
      if (rule.x1 >= at(i).left && rule.x2 <= right_of(at(i))) {  // a stroke of the letter
        rules_.remove_role(rule, RULE_IS_UNDERLINE);
        drop_underline(at(i));
        continue;
      }
      if (is_gap(i)) {
        // The rule has to reach under the next letter by 0.4 of the space's width; a space at the
        // line's end does not count as one.
        const bool reaches_on = has(i + 1) && !(at(i + 1).code == SPACE_CODE && ends_line(at(i + 1))) &&
                                rule.x2 > at(i + 1).left + 0.4 * at(i).width;
        // A space needs an underlined letter before it or a rule that goes on behind it.
        if (!is_underlined(at(i - 1)) && !reaches_on) break;
        i = cut_space(i, rule, reaches_on);
      }
      take(rule, i);
    }
    return i;
  }

  // The first space of a line has no letter to continue from, and the cutting works with left and
  // right edges as they lie in text from left to right.
  bool is_gap(i32 i) const {
    return i > 0 && at(i).code == SPACE_CODE && !(at(i).marks & MARK_RIGHT_TO_LEFT) && !ends_line(at(i - 1));
  }

  // Leaves the space as long as it is underlined, and puts another one in the place of the rest.
  i32 cut_space(i32 i, const LEADER_RULE& rule, bool reaches_on) {
    const i32 right = right_of(at(i));
    // The rule ends within the space: from 200 to 230 with a rule up to 212, the space keeps 12
    // pixels, and a second one follows it.
    if (is_underlined(at(i - 1)) && !reaches_on && right > rule.x2) {
      at(i).width = static_cast<u16>(std::max(rule.x2 - at(i).left, 0));
      letters_.InsertSpace(i + 1, has(i + 1) ? at(i + 1).left : static_cast<u16>(rule.x2), 1, false);
    } else if (!is_underlined(at(i - 1)) && rule.x1 > at(i).left) {
      at(i).left = static_cast<u16>(rule.x1), at(i).width = static_cast<u16>(right - rule.x1);
      letters_.InsertSpace(i, static_cast<u16>(rule.x1), 1, false);
      known_.resize(static_cast<std::size_t>(++i), false);
    }
    return i;
  }

  // Whether it strikes letters out, or is the bar of a few: an underline lies lower, or reaches beyond its letters.
  bool runs_through(const LEADER_RULE& rule) const {
    const i32 first = rule.first_letter, last = rule.last_letter;
    // A rule that dips below the baseline at either end is taken for an underline.
    if (std::max(rule.y1, rule.y2) > at(first).baseline) return false;
    // So is one that passes from one word to the next.
    for (i32 i = first; i < last; ++i)
      if (ends_word_or_line(at(i))) return false;
    // Reaching a little into the neighbour within a word is not enough. The rule must pass that
    // letter's far edge, or there must be a gap, a word's end, another baseline or no letter at
    // all.
    const bool begins_before =
        rule.x1 < at(first).left && (first == 0 || rule.x1 < at(first - 1).left || at(first - 1).code == SPACE_CODE ||
                                     ends_word_or_line(at(first - 1)) || at(first - 1).baseline != at(first).baseline);
    const bool ends_behind =
        rule.x2 > right_of(at(last)) && (!has(last + 1) || rule.x2 > right_of(at(last + 1)) ||
                                         at(last + 1).code == SPACE_CODE || ends_word_or_line(at(last)));
    return !begins_before && !ends_behind;
  }

  void release(LEADER_RULE& rule) {
    rules_.remove_role(rule, RULE_IS_UNDERLINE);
    // All letters in between are cleared, also those that had got their underline from another
    // rule.
    for (i32 i = rule.first_letter; i <= rule.last_letter; ++i) drop_underline(at(i));
    rule.first_letter = rule.last_letter = -1;
  }

  // A word is underlined as a whole, or not at all.
  void underline_runs() {
    for (i32 first = 0; first < letters_.Count(); ++first) {
      if (at(first).code == SPACE_CODE) continue;
      i32 last = first;
      while (has(last + 1) && !ends_word_or_line(at(last))) ++last;
      // The first letter speaks for its word. Words that the engine has read are left as they are.
      if (!known_[first]) even_out(first, last);
      first = last;
    }
  }
  void even_out(i32 first, i32 last) {
    constexpr f64 MOST_WITH_SERIFS = 0.6, MOST = 0.33;  // shares of letters that are underlined by chance
    i32 count = 0;
    bool all_have_serifs = true;
    u8 size = 0, gap = 0;
    for (i32 i = first; i <= last; ++i) {
      if (!is_underlined(at(i))) continue;
      ++count;
      all_have_serifs &= (at(i).attributes & LETTER_SERIF) != 0;
      // The first size and gap that are not 0 go to the whole word.
      if (size == 0) size = at(i).underline_size;
      if (gap == 0) gap = at(i).underline_gap;
    }
    // Words without an underline or with a complete one need no evening out.
    if (count == 0 || count == last - first + 1) return;
    // One less than the number of letters is multiplied, so for ten letters it is 9 * 0.33 = 2.97:
    // two underlined ones are chance, three underline the word. If all underlined ones have
    // serifs, 5.4 is the limit, and it takes six. Of two letters, one is enough.
    const bool is_chance = (last - first) * (all_have_serifs ? MOST_WITH_SERIFS : MOST) >= count;
    for (i32 i = first; i <= last; ++i) {
      if (is_chance)
        drop_underline(at(i));
      else
        set_underline(at(i), size, gap);
    }
  }

  CPage& page_;
  LEADER_RULES& rules_;
  const LEADER_SEARCH& search_;
  CLetterCont& letters_;
  std::vector<bool> known_;  // of each letter so far
};

// The page's own lines that these rules are become underlines, too.
void mark_page_underlines(CPage& page, const LEADER_RULES& rules) {
  struct STROKE {
    SEGMENT at;
    int line;
    // Twice the height of the middle, which spares a division and its rounding; limits compared
    // with it are doubled, too.
    i32 height() const { return at.y1 + at.y2; }
  };
  std::vector<STROKE> strokes;
  constexpr u32 DOUBLE = 2;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    if ((line.flags & RLINE_DIRECTION) != RLINE_HORIZONTAL) continue;
    // A double line counts as two strokes, half its width above and below: at 500 with width 6,
    // they lie at 497 and 503. Both lead back to the same line.
    const i32 apart = line.style == DOUBLE ? line.width / 2 : 0;
    strokes.push_back({{line.x1, line.y1 - apart, line.x2, line.y2 - apart}, i});
    if (line.style == DOUBLE) strokes.push_back({{line.x1, line.y1 + apart, line.x2, line.y2 + apart}, i});
  }
  // The search below starts with lower_bound and needs this order by height.
  std::ranges::stable_sort(strokes, {}, [](const STROKE& s) { return std::pair(s.height(), s.at.x1 + s.at.x2); });

  const auto y_at = [](const SEGMENT& s, i32 x) {
    // A stroke of no length has one height and would divide by zero.
    return s.x1 == s.x2
               ? s.y1
               : s.y1 + static_cast<i32>(std::lround(static_cast<f64>(s.y2 - s.y1) * (x - s.x1) / (s.x2 - s.x1)));
  };
  // FAR limits the search by the middles, CLOSE the true distance. The first is wider because
  // slanting strokes of unequal length may have middles far apart and still run together where
  // they overlap.
  constexpr i32 FAR = 50, CLOSE = 10;  // pixels
  for (const LEADER_RULE& rule : rules.all) {
    if (!(rule.role & RULE_IS_UNDERLINE)) continue;
    const SEGMENT own{rule.x1, rule.y1, rule.x2, rule.y2};
    const i32 height = rule.y1 + rule.y2;
    int best = -1;
    // Starting here lets only strokes nearer than 10 pixels win.
    i32 least = CLOSE;
    for (auto s = std::ranges::lower_bound(strokes, height - 2 * FAR, {}, &STROKE::height);
         s != strokes.end() && s->height() <= height + 2 * FAR; ++s) {
      const i32 from = std::max(own.x1, s->at.x1), to = std::min(own.x2, s->at.x2);
      if (from >= to) continue;
      // Compared at the middle of the stretch they share, not at their own middles.
      const i32 x = (from + to) / 2, distance = std::abs(y_at(s->at, x) - y_at(own, x));
      if (distance < least) least = distance, best = s->line;
    }
    constexpr u32 UNDERLINE = 2;
    if (best >= 0) page.Line(best).kind = UNDERLINE;
  }
}

void show_leader_view(const char* title, CPage& page, const PIXELS& image, const LEADER_RULES& rules) {
  // Drawing is for debugging alone and costs nothing while the window is off.
  if (!leader_window) return;
  const auto window = MANWIN::create_window(title, {0, 0, image.x_size(), image.y_size()});
  if (!window) return;
  enum { RED = 3, YELLOW = 5, GREEN = 6, BLUE = 7, MAGENTA = 8, CYAN = 17 };
  window->image(0, 0, image);
  window->text_size(8);
  const auto box = [&](const tagRECT& r, i32 colour, int number) {
    window->pen_color(colour);
    window->text_color(colour);
    window->rectangle(to_box(r));
    window->move(static_cast<f32>(r.left), static_cast<f32>(r.top));
    window->textf("%d", number);
  };
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    for (const tagRECT& r : page.OCRZone(i).rects) box(r, RED, i);
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER& l = letters[i];
    box({l.left, l.top, right_of(l), l.top + l.height},
        is_leader(l)       ? CYAN
        : is_underlined(l) ? BLUE
                           : GREEN,
        static_cast<int>(i));
  }
  for (std::size_t i = 0; i < rules.all.size(); ++i) {
    const LEADER_RULE& rule = rules.all[i];
    // An underline hides the leader role here, while for letters the leader's colour comes first.
    window->pen_color(rule.role & RULE_IS_UNDERLINE ? BLUE : rule.role & RULE_IS_LEADER ? MAGENTA : YELLOW);
    window->move(static_cast<f32>(rule.x1), static_cast<f32>(rule.y1));
    window->draw(static_cast<f32>(rule.x2), static_cast<f32>(rule.y2));
    window->textf("%d", static_cast<int>(i));
  }
  window->update();
}

}  // namespace

void find_underlines(CPage& page, LEADER_RULES& rules, const LEADER_SEARCH& search) {
  Underlines(page, rules, search).run();
  // After the run, when rules that strike letters out have lost their role.
  mark_page_underlines(page, rules);
}

void FindLeaders(CPage& page, const PIXELS& image, const POLY_LIST* outline_tree, const LEADER_SEARCH& search) {
  LEADER_RULES rules = collect_leader_rules(outline_tree);
  show_leader_view("Original letters and lines", page, image, rules);
  // Must precede the underlines, because rules_below passes over splitters.
  mark_table_splitters(page, rules);
  show_leader_view("After finding splitters", page, image, rules);
  ZENK_LOG(LOG_JOB, 6, "find_underlines...");
  find_underlines(page, rules, search);
  ZENK_LOG(LOG_JOB, 6, "ok find_underlines");
  show_leader_view("After finding underlines", page, image, rules);
  ZENK_LOG(LOG_JOB, 6, "Find leaders...");
  find_rule_leaders(page, rules);
  merge_text_leaders(page);
  // Comes after the other searches, since it takes dashed rules that have no role yet.
  put_typed_rows(page, rules);
  ZENK_LOG(LOG_JOB, 6, "All leaders found.");
  show_leader_view("Final leaders and underlines", page, image, rules);
}

}  // namespace zenk
