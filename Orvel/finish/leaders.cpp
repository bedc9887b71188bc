#include "Orvel/finish/leaders.h"

#include <algorithm>
#include <cstdlib>

#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr i32 NO_NEIGHBOUR = 9'999'999;  // pixels

// --- Rules ---

class RuleLeaders {
 public:
  RuleLeaders(CPage& page, LEADER_RULES& rules) : page_(page), rules_(rules), letters_(page.GetLetters()) {}

  void run() {
    for (i32 i = 0; i < letters_.Count(); ++i)
      if (may_lead_on(i)) i = put_behind(i);
    for (i32 i = 0; i < letters_.Count(); ++i)
      if (may_be_led_to(i)) i = put_before(i);
    underline_gap_spaces();
  }

 private:
  LETTER& at(i32 i) { return letters_.letters()[i]; }
  const LETTER& at(i32 i) const { return letters_.letters()[i]; }
  bool has(i32 i) const { return i >= 0 && i < letters_.Count(); }

  // No space, and not of text that runs up or down the page.
  static bool runs_across(const LETTER& letter) {
    return letter.code != SPACE_CODE && !(letter.marks & MARK_DIRECTION & ~MARK_RIGHT_TO_LEFT);
  }
  bool may_lead_on(i32 i) const {
    return runs_across(at(i)) && (at(i).marks & (MARK_LINE_END | MARK_WORD_END) || !has(i + 1));
  }
  bool may_be_led_to(i32 i) const {
    if (!runs_across(at(i))) return false;
    return i == 0 || ends_line(at(i - 1)) || (at(i - 1).code == SPACE_CODE && !is_leader(at(i - 1)));
  }

  // Rows of stars and dashes part what stands above from what stands below.
  bool stands_in_word(i32 i) const {
    i32 first = i, last = i;
    while (has(first - 1) && at(first - 1).code != SPACE_CODE && !ends_line(at(first - 1))) --first;
    while (has(last + 1) && at(last + 1).code != SPACE_CODE && !ends_line(at(last))) ++last;
    for (i32 k = first; k <= last; ++k)
      if (ChrUIsAlNum(at(k).code)) return true;
    return false;
  }

  i32 gap_behind(i32 i) const {
    for (i32 next = i + 1; has(next) && !ends_line(at(next - 1)); ++next)
      if (at(next).code != SPACE_CODE) return at(next).left - right_of(at(i));
    return NO_NEIGHBOUR;
  }
  i32 gap_before(i32 i) const {
    for (i32 before = i - 1; has(before) && !ends_line(at(before)); --before)
      if (at(before).code != SPACE_CODE) return at(i).left - right_of(at(before));
    return NO_NEIGHBOUR;
  }

  // How far from a word its leader may begin: up to the middle of the gap, or some letters away.
  static i32 reach_into(i32 gap, i32 letter_width) { return gap < 6 * letter_width ? gap / 2 : 4 * letter_width; }

  // What lies between a word and the next one on its line.
  struct GAP {
    i32 from, to;
  };
  // The first free rule in the strip that fills the gap of a letter's line, and nothing else: what runs on below the
  // words is the rule of a table.
  LEADER_RULE* rule_in(const tagRECT& strip, const GAP& gap, const LETTER& letter, i32 letter_width, tagRECT& box) {
    if (letter.zone >= page_.OCRZoneCount()) return nullptr;
    for (const i32 i : rules_.near(strip)) {
      LEADER_RULE& rule = rules_.all[i];
      const bool fits = rule.x1 >= gap.from - letter_width && rule.x2 <= gap.to + letter_width;
      if (rule.role || !fits || !segment_meets_rect({rule.x1, rule.y1, rule.x2, rule.y2}, strip) ||
          !may_lead(rule, letter, letter_width))
        continue;
      box = {std::max(rule.x1, gap.from), std::min(rule.y1, rule.y2) - LEADER_HEIGHT, std::min(rule.x2, gap.to),
             std::max(rule.y1, rule.y2)};
      if (!box.is_empty() && bring_into_zone(box, letter)) return &rule;
    }
    return nullptr;
  }

  // Beside running text stands another column, with rules of its own.
  bool is_prose(u16 zone) const {
    constexpr i32 LONG_ENTRY = 15, LEAST_LINES = 4;  // letters
    const std::vector<LETTER>& letters = letters_.letters();
    const auto first = std::ranges::find(letters, zone, &LETTER::zone);
    i32 length = 0, lines = 0, long_lines = 0;
    for (auto l = first; l != letters.end() && l->zone == zone; ++l) {
      length = is_leader(*l) || (l->code == SPACE_CODE && l->spaces > 1) ? 0 : length + 1;
      if (!ends_line(*l)) continue;
      ++lines, long_lines += length > LONG_ENTRY;
      length = 0;
    }
    return lines >= LEAST_LINES && 2 * long_lines > lines;
  }

  // The line behind a label often ends the zone: nothing that could be read is there. It grows where no other one is.
  bool bring_into_zone(const tagRECT& box, const LETTER& letter) {
    const CZone& zone = page_.OCRZone(letter.zone);
    if (zone.RectInZone(box)) return true;
    if (zone.type != WT_FLOW || is_prose(letter.zone)) return false;
    const tagRECT grown{box.left, std::min<i32>(box.top, letter.top), box.right,
                        std::max(box.bottom, letter.top + letter.height)};
    for (int i = 0; i < page_.OCRZoneCount(); ++i) {
      if (i == letter.zone || intersection(page_.OCRZone(i).rect, grown).is_empty()) continue;
      for (const tagRECT& r : page_.OCRZone(i).rects)
        if (!intersection(r, grown).is_empty()) return false;
    }
    return page_.AddOCRZoneRect(letter.zone, grown);
  }

  // A line to fill in runs along the foot of the letters. Higher up it is the side of a frame that a title interrupts,
  // or strikes something out; a short one is the side of a box to tick.
  static bool may_lead(const LEADER_RULE& rule, const LETTER& letter, i32 letter_width) {
    constexpr i32 HIGHEST = 4, SHORTEST = 3;  // parts of the size; letters
    const i32 y = (rule.y1 + rule.y2) / 2, half = letter.size / 2;
    const bool is_level =
        std::abs(rule.y1 - rule.y2) <= half && y >= letter.top - half && y <= letter.top + letter.height + half;
    if (!is_level) return false;
    return !(rule.style & RULE_SOLID) || (rule.x2 - rule.x1 >= SHORTEST * letter_width &&
                                          std::max(rule.y1, rule.y2) >= letter.baseline - letter.size / HIGHEST);
  }

  static constexpr i32 LEADER_HEIGHT = 5;  // pixels

  // Takes the rule for a leader before the letter `index`.
  void insert(i32 index, i32 reference, LEADER_RULE& rule, const tagRECT& box, i32 letter_width) {
    const u32 style = rule.style & ~RULE_DOUBLE;
    const u8 kind = style == RULE_SOLID ? LEADER_LINE : style == RULE_DOTTED ? LEADER_DOTTED : LEADER_DASHED;
    const i32 count = style == RULE_SOLID ? (box.width() - 1 + letter_width) / letter_width : rule.stroke_count;
    const bool goes_on = style == RULE_SOLID && at(reference).attributes & LETTER_UNDERLINED;
    letters_.InsertLeader(index, reference, box, count, kind);
    if (goes_on) at(index).attributes |= LETTER_UNDERLINED;
    at(index).underline_size = rule.stroke_size, at(index).underline_gap = rule.stroke_gap;
    rules_.add_role(rule, RULE_IS_LEADER);
  }

  // The space that now lies between two neighbours goes when they are close.
  void fit_space(i32 space, i32 from, i32 to, i32 letter_width) {
    if (to - from < letter_width) return letters_.DeleteLetter(space);
    at(space).left = static_cast<u16>(from), at(space).width = static_cast<u16>(std::max(to - from, 1));
    at(space).spaces = 1;
  }

  // The index from which the search goes on.
  i32 put_behind(i32 i) {
    const LETTER letter = at(i);
    const LETTER_METRICS metrics = local_letter_metrics(letters_.letters(), i);
    const i32 gap = gap_behind(i), right = right_of(letter);
    if (gap < 1 || !stands_in_word(i)) return i;
    const i32 reach = reach_into(gap, metrics.width);
    const tagRECT strip{right, letter.baseline - metrics.size, right + reach, letter.baseline + metrics.size / 2};
    tagRECT box;
    LEADER_RULE* rule = rule_in(strip, {right, right + gap}, letter, metrics.width, box);
    if (!rule) return i;
    insert(i + 1, i, *rule, box, metrics.width);
    i32 leader = i + 1;
    if (!ends_line(at(leader)) && has(leader + 2) && at(leader + 1).code == SPACE_CODE && !is_leader(at(leader + 1))) {
      const bool is_underlined = at(leader + 2).attributes & LETTER_UNDERLINED;
      fit_space(leader + 1, box.right, is_underlined ? box.right : at(leader + 2).left, metrics.width);
    }
    if (box.left - right >= metrics.width && !(letter.marks & MARK_RIGHT_TO_LEFT)) {
      letters_.InsertSpace(leader, static_cast<u16>(box.left), 1, false);
      ++leader;
    }
    return leader;
  }

  i32 put_before(i32 i) {
    const LETTER letter = at(i);
    const LETTER_METRICS metrics = local_letter_metrics(letters_.letters(), i);
    const i32 gap = gap_before(i);
    if (gap < 1 || !stands_in_word(i)) return i;
    const i32 reach = reach_into(gap, metrics.width);
    const tagRECT strip{letter.left - reach, letter.baseline - metrics.size, letter.left,
                        letter.baseline + metrics.size / 2};
    tagRECT box;
    LEADER_RULE* rule = rule_in(strip, {letter.left - gap, letter.left}, letter, metrics.width, box);
    if (!rule) return i;
    insert(i, i, *rule, box, metrics.width);
    letter_cell(page_, letters_.letters(), i);
    i32 word = i + 1;
    const bool is_right_to_left = at(i).marks & MARK_RIGHT_TO_LEFT;
    if (at(i).cell != at(word).cell) {
      if (is_right_to_left)
        letters_.InsertBiDiSpace(word, 0, 1, false);
      else
        letters_.InsertSpace(word, 0, 1, false);
      ++word;
    } else if (letter.left - rule->x2 >= metrics.width && !is_right_to_left) {
      letters_.InsertSpace(word, letter.left, 1, false);
      ++word;
    }
    if (i > 1 && at(i - 1).code == SPACE_CODE && !is_leader(at(i - 1)) && !ends_line(at(i - 1))) {
      const i32 count = letters_.Count();
      fit_space(i - 1, right_of(at(i - 2)), rule->x1, metrics.width);
      word -= count - letters_.Count();
    }
    return word;
  }

  // Between an underlined word and the line that goes on behind it.
  void underline_gap_spaces() {
    constexpr f64 WIDEST = 2.5;  // letters
    tagSIZE resolution;
    if (GetImgDPI(page_, IMAGE_OCR, resolution)) return;
    for (i32 i = 0; i + 1 < letters_.Count(); ++i) {
      const LETTER &letter = at(i), &next = at(i + 1);
      const bool both = letter.attributes & next.attributes & LETTER_UNDERLINED;
      if (!both || letter.code == SPACE_CODE || !is_leader(next) || next.leader_kind != LEADER_LINE) continue;
      const i32 from = right_of(letter), width = next.left - from;
      if (width <= 0 || width >= WIDEST * local_letter_metrics(letters_.letters(), i).width) continue;
      letters_.InsertSpace(i + 1, static_cast<u16>(from), 1, true);
      at(i + 1).width = static_cast<u16>(width);
      at(i + 1).size = static_cast<i16>((resolution.cy + 5) / 10);
      ++i;
    }
  }

  CPage& page_;
  LEADER_RULES& rules_;
  CLetterCont& letters_;
};

}  // namespace

void find_rule_leaders(CPage& page, LEADER_RULES& rules) {
  if (!rules.all.empty()) RuleLeaders(page, rules).run();
}

// --- Runs of letters ---

namespace {

// Where the leaders of a zone end.
struct LEADER_COLUMN {
  u16 zone;
  u8 kind;
  i32 ends = 0, count = 0;     // sum, number
  bool space_follows = false;  // its latest leader

  i32 end() const { return ends / count; }
};
constexpr i32 CLOSE_ENDS = 10;  // pixels

u8 run_kind(u16 code) {
  switch (code) {
    case '.':
      return LEADER_DOTTED;
    case '-':
    case '_':
    case 0xAD:
    case 0x2013:
    case 0x2014:
      return LEADER_DASHED;
    default:
      return 0;
  }
}

class TextLeaders {
 public:
  explicit TextLeaders(CPage& page) : letters_(page.GetLetters()) {}

  void run() {
    find_columns();
    if (columns_.empty()) return;
    u8 last_kind = 0;
    for (i32 i = 0; i < letters_.Count(); ++i) {
      if (i > 0 && at(i).zone != at(i - 1).zone) last_kind = 0;
      if (is_leader(at(i))) last_kind = at(i).leader_kind;
      u8 kind = run_kind(at(i).code);
      if (!kind) continue;
      const i32 last = last_of_run(i, kind);
      if (kind == LEADER_DASHED && last_kind == LEADER_LINE) kind = LEADER_LINE;
      if (const LEADER_COLUMN* column = column_of(i, last, kind))
        replace(i, last, *column);
      else
        i = last;
    }
  }

 private:
  LETTER& at(i32 i) { return letters_.letters()[i]; }
  const LETTER& at(i32 i) const { return letters_.letters()[i]; }
  bool has(i32 i) const { return i < letters_.Count(); }
  bool is_space(i32 i) const { return has(i) && at(i).code == SPACE_CODE && !is_leader(at(i)); }

  void find_columns() {
    for (i32 i = 0; i < letters_.Count(); ++i) {
      if (!is_leader(at(i))) continue;
      const i32 right = right_of(at(i));
      auto column = std::ranges::find_if(columns_, [&](const LEADER_COLUMN& c) {
        return c.zone == at(i).zone && c.kind == at(i).leader_kind && std::abs(c.end() - right) <= CLOSE_ENDS;
      });
      if (column == columns_.end()) column = columns_.insert(column, {at(i).zone, at(i).leader_kind});
      column->ends += right, ++column->count;
      column->space_follows = is_space(i + 1);
    }
  }

  // Wide runs have spaces between their marks. A full stop that closes the word before them is none of these.
  i32 last_of_run(i32 first, u8 kind) const {
    const auto goes_on = [&](i32 i) { return has(i) && !ends_line(at(i - 1)) && run_kind(at(i).code) == kind; };
    i32 last = first;
    if (first > 0 && at(first - 1).code != SPACE_CODE && is_space(first + 1)) return last;
    while (goes_on(last + 1) || (!ends_line(at(last)) && is_space(last + 1) && goes_on(last + 2)))
      last += is_space(last + 1) ? 2 : 1;
    return last;
  }

  const LEADER_COLUMN* column_of(i32 first, i32 last, u8 kind) const {
    // One alone may be a full stop, or the point of a number.
    const bool stands_apart = first > 0 && at(first - 1).code == SPACE_CODE;
    if (first == last && (kind != LEADER_DOTTED || !stands_apart)) return nullptr;
    const auto column = std::ranges::find_if(columns_, [&](const LEADER_COLUMN& c) {
      return c.zone == at(first).zone && c.kind == kind && at(first).left < c.end() &&
             std::abs(c.end() - right_of(at(last))) <= CLOSE_ENDS;
    });
    return column == columns_.end() ? nullptr : &*column;
  }

  // The leader stands at `first` then.
  void replace(i32 first, i32 last, const LEADER_COLUMN& column) {
    const LETTER &begin = at(first), &end = at(last);
    i32 count = 0, widths = 0;
    for (i32 i = first; i <= last; ++i)
      if (at(i).code != SPACE_CODE) ++count, widths += at(i).width;
    const tagRECT box{begin.left, std::min(begin.top, end.top), right_of(end),
                      std::max(begin.top + begin.height, end.top + end.height)};
    const i32 stroke = widths / count, gap = count > 1 ? (box.width() - widths) / (count - 1) : 0;
    const bool absorbs_space = !ends_line(end) && is_space(last + 1) &&
                               (!column.space_follows || std::abs(right_of(at(last + 1)) - column.end()) <= CLOSE_ENDS);
    const i32 behind = last + 1 + absorbs_space;
    letters_.InsertLeader(behind, behind - 1, box, count, column.kind);
    at(behind).underline_size = static_cast<u8>(std::clamp(stroke, 0, 255));
    at(behind).underline_gap = static_cast<u8>(std::clamp(gap, 0, 255));
    letters_.DeleteLetters(first, behind - first);
    if (first > 0 && at(first - 1).code != SPACE_CODE) at(first - 1).marks |= MARK_WORD_END;
  }

  CLetterCont& letters_;
  std::vector<LEADER_COLUMN> columns_;
};

}  // namespace

void merge_text_leaders(CPage& page) { TextLeaders(page).run(); }

}  // namespace zenk
