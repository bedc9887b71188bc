/*
 * Collects the clumps that begin rows of text, joins the pieces of one sign, and decides step by
 * step which of them can be bullets of a list. Candidates are tied to the page's letters by index,
 * either to those they were read as or to the text behind them. Signs repeated in a column are
 * named first, because a named sign is spared several later checks. Then the checks of shape,
 * size, place, zone, gap and reading run, and a candidate drops out at its first failing check.
 * The survivors are grouped by likeness at the end, and most that stand alone are refused.
 */
#include "Orvel/finish/bullet_candidates.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/finish/sign_shapes.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

using namespace list_signs;

constexpr u16 END_OF_PROOF = 0x220E;

// Letters, digits, and signs that are no bullets.
bool is_label(u16 code) {
  constexpr std::u16string_view SIGNS = u"[]{}!|%\"=_";
  return ChrUIsAlNum(code) || SIGNS.find(static_cast<char16_t>(code)) != SIGNS.npos;
}

bool is_hyphen_or_dash(u16 code) { return code == '-' || code == 0x2013 || code == 0x2014; }

I2BOX box_of(const LETTER& letter) {
  return {letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
}
bool ends_word(const LETTER& letter) { return letter.marks & MARK_WORD_END; }

// Serves for one run, as run() moves found_ out. Once collect() is done found_ must not grow: the
// later steps hold pointers to its elements.
class BULLET_SEARCH {
 public:
  BULLET_SEARCH(CPage& page, const BULLET_SIZES& sizes)
      : page_(page), letters_(page.GetLetters().letters()), sizes_(sizes) {
    // Spaces get an empty box instead of being left out, so that a number in the index is also the
    // index of the letter.
    index_.assign(static_cast<i32>(letters_.size()), [this](i32 i) {
      const LETTER& letter = letters_[static_cast<u32>(i)];
      return letter.code == SPACE_CODE ? I2BOX() : box_of(letter);
    });
  }

  std::vector<BULLET_CANDIDATE> run(std::span<POLY_REGN* const> text_blocks) {
    for (const POLY_REGN* region : text_blocks)
      if (!region_test_flags(*region, POLY_REGN::VERTICAL_TEXT)) collect(*region);
    // The order matters. Naming signs needs the letters and the next letter of each candidate, and
    // the checks need the signs. Pairs can be compared when the text behind the unread ones is
    // known. Grouping comes last, so that refused candidates support no others.
    for (BULLET_CANDIDATE& candidate : found_) find_letters(candidate);
    find_repeated_signs();
    for (BULLET_CANDIDATE& candidate : found_)
      for (const auto step : {&BULLET_SEARCH::check_shape, &BULLET_SEARCH::check_size, &BULLET_SEARCH::find_text_behind,
                              &BULLET_SEARCH::check_place_in_line})
        if (candidate.is_alive()) (this->*step)(candidate);
    refuse_pairs_on_one_letter();
    // Survivors of the earlier steps have a letter of their own or a next one: find_text_behind()
    // and check_place_in_line() refuse those with next below 0. These three use the indexes
    // without testing them again.
    for (BULLET_CANDIDATE& candidate : found_)
      for (const auto step : {&BULLET_SEARCH::check_zone, &BULLET_SEARCH::check_gap, &BULLET_SEARCH::check_reading})
        if (candidate.is_alive()) (this->*step)(candidate);
    group_alike();
    return std::move(found_);
  }

 private:
  // --- Where lines begin ---

  void collect(const POLY_REGN& region) {
    const CLUMP* before = nullptr;
    for (const CLUMP* clump = region.clumps.front(); clump; clump = region.clumps.get_next(clump)) {
      // A row starts at the first clump, below the whole of the clump before, at a label, or after
      // a space that ends a line.
      const bool starts_row = !before || before->box.y1 < clump->box.y0 || clump_test_flags(*clump, CLUMP::LABEL) ||
                              (clump_space_kind(*before) && clump_test_flags(*before, CLUMP::LINE_END));
      // Goes on from the last piece that was joined, so the pieces of one sign do not become
      // candidates of their own.
      if (starts_row && !clump_space_kind(*clump)) clump = add_candidate(*clump, region);
      before = clump;
    }
  }

  // A sign that nobody could read was cut into pieces, with no room between them. Returns the last one.
  const CLUMP* add_candidate(const CLUMP& clump, const POLY_REGN& region) {
    BULLET_CANDIDATE candidate{.clump = &clump, .region = &region, .box = clump.box};
    // Widens the box by the first letter flagged FIRST, which also sets how far right the next
    // piece may begin.
    for (const LETTER_REC* letter : clump.letters)
      if (letter_test_flags(*letter, LETTER_REC::FIRST)) {
        candidate.box |= letter->box;
        break;
      }
    i32 ink = clump_area(clump);
    const CLUMP* last = &clump;
    // The box grows with each piece, so the pieces may form a chain. With a box from 100 to 110, a
    // piece from 108 to 118 joins, then one that begins at 118, but not one at 120. A space ends
    // the chain.
    for (const CLUMP* next = region.clumps.get_next(last);
         next && !clump_space_kind(*next) && next->box.x0 >= clump.box.x0 && next->box.x0 <= candidate.box.x1;
         next = region.clumps.get_next(next)) {
      candidate.box |= next->box;
      ink += clump_area(*next);
      last = next;
    }
    const i32 area = candidate.box.width() * candidate.box.height();
    // Ink of 300 pixels in a box of 20 by 20 gives 0.75; an empty box gives 0 instead of a
    // division by zero.
    candidate.fill = area > 0 ? static_cast<f64>(ink) / area : 0;
    found_.push_back(candidate);
    return last;
  }

  void find_letters(BULLET_CANDIDATE& candidate) const {
    constexpr int MOST_LETTERS = 6;
    std::vector<i32> covering;
    index_.for_each(candidate.box, [&covering](i32 i) { covering.push_back(i); });
    if (covering.empty()) return;
    // The box may also touch letters of another line, whose indexes are far away. With 40, 41 and
    // 90 covered, first is 40, last is 41 and letters is 2, as 90 is not below 46. When nothing is
    // covered the indexes stay -1, which marks a sign that was not read.
    candidate.first = std::ranges::min(covering);
    for (const i32 i : covering)
      if (i < candidate.first + MOST_LETTERS) candidate.last = std::max(candidate.last, i), ++candidate.letters;
    candidate.next = next_on_line(candidate.last);
  }

  // The next letter to the right, or -1.
  int next_on_line(int from) const {
    const i32 right = right_of(letters_[static_cast<u32>(from)]);
    // Stops at the letter that ends the line, so the text of the following line is not taken. A
    // neighbour that begins left of this letter's right edge gives -1 and is not skipped.
    for (int i = from; !ends_line(letters_[static_cast<u32>(i)]) && i + 1 < static_cast<int>(letters_.size()); ++i) {
      const LETTER& next = letters_[static_cast<u32>(i + 1)];
      if (next.code == SPACE_CODE) continue;
      return next.left >= right ? i + 1 : -1;
    }
    return -1;
  }

  // --- Signs by their pictures ---

  struct SHOWN {
    BULLET_CANDIDATE* candidate;
    SIGN_PICTURE picture;
    SIGN_SHAPE shape;
  };

  void find_repeated_signs() {
    CImage* const image = page_.GetImage(IMAGE_OCR);
    // Candidates lie region by region in found_, so each run with the same region is handled by
    // itself and signs are compared within one region.
    for (std::size_t begin = 0, end = 0; begin < found_.size(); begin = end) {
      while (end < found_.size() && found_[end].region == found_[begin].region) ++end;
      std::vector<SHOWN> shown;
      for (std::size_t i = begin; i < end; ++i) {
        BULLET_CANDIDATE& candidate = found_[i];
        const CLUMP& clump = *candidate.clump;
        const i32 height = clump.baseline - clump.cap_line;
        const I2BOX& box = candidate.box;
        // The longer side may be up to one and a half times the height from cap line to baseline:
        // with 30, up to 45 pixels. Larger ink gets no picture and cannot be named.
        const bool has_size = box.width() >= sizes_.least_width && box.height() >= sizes_.least_height &&
                              4 * std::max(box.width(), box.height()) <= 6 * height;
        if (!has_size) continue;
        if (const auto picture = SIGN_PICTURE::take(*image, box))
          shown.push_back({&candidate, *picture, shape_of_sign(*picture, {box.width(), box.height()}, height)});
      }
      name_repeated(shown, std::span(found_).subspan(begin, end - begin));
    }
  }

  // Place and size must agree, and then either the same known shape or a small difference of the
  // pictures will do. Two shapes of code 0 do not count as the same.
  bool are_equal(const SHOWN& a, const SHOWN& b) const {
    constexpr f32 MOST_DIFFERENCE = 0.25f;
    const I2BOX &first = a.candidate->box, &second = b.candidate->box;
    return std::abs(first.x0 - second.x0) <= 2 * sizes_.x_tolerance &&
           std::abs(first.width() - second.width()) <= sizes_.x_tolerance &&
           std::abs(first.height() - second.height()) <= sizes_.y_tolerance &&
           ((a.shape.code != 0 && a.shape.code == b.shape.code) || a.picture.difference(b.picture) <= MOST_DIFFERENCE);
  }

  // The groups hold pointers into shown, so it must not be resized here. Three like signs are
  // enough for a name; two are enough if both show the same known shape.
  void name_repeated(std::vector<SHOWN>& shown, std::span<const BULLET_CANDIDATE> starts) const {
    constexpr std::size_t LEAST = 3, PAIR = 2, KEPT_GROUPS = 16;
    std::vector<std::vector<SHOWN*>> groups;
    const auto settle = [&](const std::vector<SHOWN*>& group) {
      const auto shows_sign = [&](const SHOWN* one) {
        return one->shape.code != 0 && one->shape.code == group.front()->shape.code;
      };
      if (group.size() < LEAST && !(group.size() == PAIR && std::ranges::all_of(group, shows_sign))) return;
      const u16 sign = sign_of(group, starts);
      for (SHOWN* member : group) member->candidate->sign = sign;
    };
    for (SHOWN& one : shown) {
      // Compares with the latest member and not the first, so a column on a tilted page may drift.
      // With a tolerance of 3, the left edge may move by 6 pixels from one sign to the next.
      const auto like = std::ranges::find_if(groups, [&](const auto& group) { return are_equal(*group.back(), one); });
      if (like != groups.end()) {
        like->push_back(&one);
        continue;
      }
      // The group that was begun first is settled and dropped, however recently it grew. If its
      // sign comes again, it starts a new group.
      if (groups.size() == KEPT_GROUPS) {  // a list does not go on after so many other signs
        settle(groups.front());
        groups.erase(groups.begin());
      }
      groups.push_back({&one});
    }
    std::ranges::for_each(groups, settle);
  }

  // What most of them were read as, if that is a bullet, or show. What resembles a letter must have the column for
  // itself: lines of a text may begin with "o" now and then.
  u16 sign_of(const std::vector<SHOWN*>& group, std::span<const BULLET_CANDIDATE> starts) const {
    const auto read_as_bullet = std::ranges::count_if(group, [this](const SHOWN* member) {
      const BULLET_CANDIDATE& candidate = *member->candidate;
      return candidate.letters == 1 && letters_[static_cast<u32>(candidate.first)].code == BULLET;
    });
    // Half is enough: two of four read as BULLET name all four.
    if (2 * read_as_bullet >= std::ssize(group)) return BULLET;
    SIGN_SHAPE shape;
    std::ptrdiff_t most = 0;
    for (const SHOWN* member : group) {
      // Code 0 takes part in the count, so a majority of unknown shapes leaves shape.code at 0. On
      // a tie the shape that came first stays.
      const auto alike = std::ranges::count(group, member->shape.code, [](const SHOWN* s) { return s->shape.code; });
      if (alike > most) most = alike, shape = member->shape;
    }
    if (shape.code != 0 && !shape.like_letter) return shape.code;
    const I2BOX &top = group.front()->candidate->box, &bottom = group.back()->candidate->box;
    // Counts all starts of the region between the first and the last member, the group's own among
    // them. Three signs like "o" and a line between them that begins with a word at the same left
    // edge give 4 against 3, and the group gets no sign.
    const auto in_column = std::ranges::count_if(starts, [&](const BULLET_CANDIDATE& start) {
      return start.box.y0 >= top.y0 && start.box.y0 <= bottom.y0 &&
             std::abs(start.box.x0 - top.x0) <= 4 * sizes_.x_tolerance;
    });
    if (in_column != std::ssize(group)) return 0;
    // The text must begin at least three quarters of the capital height behind the sign: 21 pixels
    // for a height of 28. A sign with no next letter on its line fails.
    const bool stand_apart = std::ranges::all_of(group, [&](const SHOWN* member) {
      const BULLET_CANDIDATE& candidate = *member->candidate;
      const CLUMP& clump = *candidate.clump;
      return candidate.next >= 0 && 4 * (letters_[static_cast<u32>(candidate.next)].left - candidate.box.x1) >=
                                        3 * (clump.baseline - clump.cap_line);
    });
    if (!stand_apart) return 0;
    if (shape.code != 0) return shape.code;
    return nobody_knows(group) && !is_capital_stroke(*group.front()->candidate) ? BULLET : u16{0};
  }

  // An "I" or "1" in a column of its own. Alone it is read with doubt, but no bullet is so tall and slim.
  static bool is_capital_stroke(const BULLET_CANDIDATE& candidate) {
    const CLUMP& clump = *candidate.clump;
    const i32 width = candidate.box.width(), height = candidate.box.height();
    // At least four fifths of the capital height, and 1.8 times as high as wide. With capitals of
    // 30, a box 13 wide and 24 high is still a stroke.
    return 5 * height >= 4 * (clump.baseline - clump.cap_line) && 5 * height >= 9 * width;
  }

  // Whether all were read with doubt.
  bool nobody_knows(const std::vector<SHOWN*>& group) const {
    constexpr int DOUBTFUL = 30, WITHOUT_WORD = 0x7f;
    // One letter with a value of 30 or more in the lower seven bits makes a member doubtful. A
    // member without letters has first at -1, so the loop does not run and the whole group fails.
    return std::ranges::all_of(group, [&](const SHOWN* member) {
      const BULLET_CANDIDATE& candidate = *member->candidate;
      for (int i = candidate.first; i >= 0 && i <= candidate.last; ++i)
        if ((letters_[static_cast<u32>(i)].confidence & WITHOUT_WORD) >= DOUBTFUL) return true;
      return false;
    });
  }

  // --- Each by itself ---

  void check_shape(BULLET_CANDIDATE& candidate) const {
    const auto class_of = [this](const I2BOX& box) {
      return bullet_shape_class({box.width(), box.height()}, sizes_.x_tolerance, sizes_.y_tolerance);
    };
    // Set for named signs too, as are_alike() compares the shapes later.
    candidate.shape = class_of(candidate.box);
    if (candidate.sign != 0) return;
    const LETTER* const letter = candidate.letters > 0 ? &letters_[static_cast<u32>(candidate.first)] : nullptr;
    if (candidate.shape == -1)
      candidate.refusal = REFUSAL::NO_SHAPE;
    else if (candidate.shape == SLIM_SHAPE && candidate.letters > 1)
      candidate.refusal = REFUSAL::SLIM_OF_LETTERS;
    else if (candidate.shape == SLIM_SHAPE && letter && letter->code != TRIANGLE)
      candidate.refusal = REFUSAL::SLIM_LETTER;
    // Second chance for a refused candidate: if its first letter was read as a bullet sign, ends a
    // word and has the same top left corner as the box, the ink behind it is left out. The
    // candidate is then judged by that letter's shape and counts as one letter.
    if (candidate.is_alive() || !letter || !ends_word(*letter)) return;
    const bool is_bullet =
        letter->code == LOZENGE || letter->code == TRIANGLE || letter->code == BULLET || letter->code == END_OF_PROOF;
    const I2BOX box = box_of(*letter);
    if (!is_bullet || box.top_left() != candidate.box.top_left() || class_of(box) == -1) return;
    candidate.shape = class_of(box);
    candidate.last = candidate.first;
    candidate.letters = 1;
    candidate.refusal = REFUSAL::NONE;
  }

  void check_size(BULLET_CANDIDATE& candidate) const {
    constexpr i32 LEAST = 6;  // pixels, of what may be a worn bullet
    const i32 width = candidate.box.width(), height = candidate.box.height();
    const bool is_large = width >= sizes_.least_width && height >= sizes_.least_height;
    if (is_large || candidate.sign != 0 || candidate.shape == DASH_SHAPE) return;
    // Below the least size, which is 8 at 300 dpi, a sign must be near to a square. Ink of 7 by 7
    // that nobody read passes; 7 by 5 does not, being lower than LEAST.
    const bool is_small_square = width >= LEAST && height >= LEAST && candidate.shape == 0;
    const bool is_read = candidate.letters == 1 && [&] {
      const LETTER& letter = letters_[static_cast<u32>(candidate.first)];
      return letter.top + letter.height > candidate.box.y1;
    }();
    const bool is_round = candidate.letters == 0 && std::abs(width - height) < 2;
    if (!is_small_square || (!is_read && !is_round)) candidate.refusal = REFUSAL::TOO_SMALL;
  }

  // For those that nobody has read.
  void find_text_behind(BULLET_CANDIDATE& candidate) const {
    if (candidate.letters > 0) return;
    constexpr i32 LEAST_REACH = 3200, MOST_SPACE = 9;
    const I2BOX& box = candidate.box;
    // At 300 dpi this is 10000 + 3200 = 13200. A letter level with the sign costs half the square
    // of its distance, so far becomes 163 and the search box reaches just beyond what can still
    // win.
    const i32 reach = sizes_.dpi.cx * sizes_.dpi.cx / 9 + LEAST_REACH;
    const i32 far = static_cast<i32>(std::sqrt(2.0 * reach)) + 1;
    i32 least = reach;
    index_.for_each({box.x1, box.y0 - far, box.x0 + far, box.y1 + far}, [&](i32 i) {
      const LETTER& letter = letters_[static_cast<u32>(i)];
      if (letter.left <= box.x1) return;
      const i32 top = letter.top - box.y0, bottom = letter.top + letter.height - box.y1, left = letter.left - box.x0;
      const i32 weight = top < 0 && bottom > 0 ? 2 : 4;
      // Differences of top and bottom weigh more than distance to the right, which keeps the
      // search on the sign's own line. They weigh half as much for a letter that reaches beyond
      // the sign above and below: 10 and 10 beyond it and 40 to the right give 200 * 2 + 800 =
      // 1200. Ties go to the lower index, so the order of the visits does not matter.
      const i32 distance = (top * top + bottom * bottom) * weight + left * left / 2;
      if (distance < least || (distance == least && i < candidate.next)) least = distance, candidate.next = i;
    });
    if (candidate.next < 0) {
      candidate.refusal = REFUSAL::FAR_FROM_TEXT;
      return;
    }
    // The nearest letter may be the second of its word. One step back is taken if the letter
    // before belongs to the same word, also lies right of the sign and is at most 9 pixels away.
    if (candidate.next > 0) {
      const LETTER& before = letters_[static_cast<u32>(candidate.next - 1)];
      const LETTER& next = letters_[static_cast<u32>(candidate.next)];
      if (before.code != SPACE_CODE && before.left > box.x1 && !ends_word(before) && right_of(before) <= next.left &&
          right_of(before) + MOST_SPACE >= next.left)
        --candidate.next;
    }
    candidate.gap = letters_[static_cast<u32>(candidate.next)].left - box.x1;
    // The text found must begin a line; otherwise the ink stands in the middle of one.
    if (candidate.next > 0 && !ends_line(letters_[static_cast<u32>(candidate.next - 1)]))
      candidate.refusal = REFUSAL::WITHIN_LINE;
    else if (candidate.next + 1 == static_cast<int>(letters_.size()))
      candidate.refusal = REFUSAL::BEFORE_NOTHING;
  }

  void check_place_in_line(BULLET_CANDIDATE& candidate) const {
    if (candidate.letters == 0) return;
    const LETTER& last = letters_[static_cast<u32>(candidate.last)];
    const bool is_one = candidate.letters == 1, is_first = candidate.first == 0;
    const bool starts_line = is_first || ends_line(letters_[static_cast<u32>(candidate.first - 1)]);
    // Several letters must end as a word to pass for one sign, unless the pictures have already
    // named it.
    const bool is_word = is_one || ends_word(last) || candidate.sign != 0;
    if (!starts_line || !is_word || ends_line(last))
      candidate.refusal = is_first ? (is_one ? REFUSAL::FIRST_ALONE : REFUSAL::FIRST_WORD_ALONE)
                                   : (is_one ? REFUSAL::WITHIN_LINE : REFUSAL::WORD_WITHIN_LINE);
    else if (candidate.next < 0)
      candidate.refusal = REFUSAL::BEFORE_NOTHING;
    else if (is_one && is_hyphen_or_dash(last.code) && !ends_word(last))
      candidate.refusal = REFUSAL::CLOSE_TO_TEXT;  // somebody speaks
    else
      candidate.gap = letters_[static_cast<u32>(candidate.next)].left - std::max<i32>(candidate.box.x1, right_of(last));
  }

  // Compares each living candidate with the living one before it and refuses both. The refused one
  // is still kept for comparison, so a third on the same letter falls as well.
  void refuse_pairs_on_one_letter() {
    BULLET_CANDIDATE* before = nullptr;
    for (BULLET_CANDIDATE& candidate : found_) {
      if (!candidate.is_alive()) continue;
      const auto letter_of = [](const BULLET_CANDIDATE& c) { return c.letters > 0 ? c.first : c.next; };
      if (before && letter_of(*before) == letter_of(candidate))
        before->refusal = REFUSAL::SAME_LETTER, candidate.refusal = REFUSAL::SAME_LETTER_AGAIN;
      before = &candidate;
    }
  }

  const CZone* zone_of(const BULLET_CANDIDATE& candidate) const {
    const u16 zone = letters_[static_cast<u32>(candidate.letters > 0 ? candidate.first : candidate.next)].zone;
    return zone < page_.OCRZoneCount() ? &page_.OCRZone(zone) : nullptr;
  }

  void check_zone(BULLET_CANDIDATE& candidate) const {
    const CZone* const zone = zone_of(candidate);
    // A letter whose zone number is out of range counts as IN_TABLE, too.
    if (!zone || zone->type == WT_TABLE)
      candidate.refusal = REFUSAL::IN_TABLE;
    else if (candidate.letters == 0 && !zone->RectInZone(candidate.box))
      candidate.refusal = REFUSAL::OUTSIDE_ZONE;
  }

  void check_gap(BULLET_CANDIDATE& candidate) const {
    // A serif makes an arrow of an "l", and a stem is as dense as a square: what was read as a letter is one, when the
    // next one stands as close as in a word. So is the first slash of "//", and the quote that opens a line where
    // somebody speaks.
    constexpr std::u16string_view QUOTES = u"'\"‘’‚“”„";
    const u16 read = candidate.letters == 1 ? letters_[static_cast<u32>(candidate.first)].code : u16{0};
    const bool is_repeated = read == '/' && letters_[static_cast<u32>(candidate.next)].code == '/';
    const bool belongs_to_word = ChrUIsAlNum(read) || is_one_of(read, QUOTES);
    // Comes before the test of sign, so even a named sign is refused here. At 300 dpi word_gap is
    // 15, and a letter, digit or quote with a gap of 7 or less belongs to the word.
    if ((belongs_to_word && candidate.gap <= sizes_.word_gap / 2) || is_repeated) {
      candidate.refusal = REFUSAL::CLOSE_TO_TEXT;
      return;
    }
    if (candidate.sign != 0) return;
    constexpr f64 DENSE = 0.82, VERY_DENSE = 0.85;
    constexpr i32 TOUCHING = 3, NEARLY = 5;  // pixels
    const LETTER& first = letters_[static_cast<u32>(candidate.letters > 0 ? candidate.first : candidate.next)];
    // Dense ink may stand closer to the text. At 300 dpi a gap of 10 passes with a fill of 0.83,
    // but a gap of 3 needs 0.85. What was read as BULLET passes from a gap of 11 on, whatever its
    // fill.
    const bool stands_apart = (candidate.gap > sizes_.word_gap || candidate.fill >= DENSE) &&
                              (candidate.gap > TOUCHING || candidate.fill >= VERY_DENSE);
    const bool is_bullet = candidate.letters == 1 && first.code == BULLET && candidate.gap + NEARLY > sizes_.word_gap;
    if (!stands_apart && !is_bullet) {
      candidate.refusal = REFUSAL::CLOSE_TO_TEXT;
      return;
    }
    if (candidate.box.y0 > first.baseline) candidate.refusal = REFUSAL::BELOW_BASELINE;
    if (candidate.letters != 1) return;
    const LETTER& next = letters_[static_cast<u32>(candidate.next)];
    if (next.code == '=' || next.code == BULLET) candidate.refusal = REFUSAL::BEFORE_SIGN;
    // The sign must be clearly taller than the full stop behind it. Against a stop of 6, a height
    // of 10 stays and 8 is refused, since 16 is less than 18.
    if (next.code == '.' && (2 * first.height < 3 * next.height || first.height < next.height + 3))
      candidate.refusal = REFUSAL::BEFORE_FULL_STOP;
  }

  void check_reading(BULLET_CANDIDATE& candidate) const {
    if (candidate.sign != 0 || candidate.letters == 0) return;
    // Takes the whole stretch from first to last, so one letter or digit in it is enough for a
    // refusal.
    const std::span read(letters_.begin() + candidate.first, letters_.begin() + candidate.last + 1);
    if (std::ranges::any_of(read, is_label, &LETTER::code))
      candidate.refusal = candidate.letters == 1 ? REFUSAL::LABEL : REFUSAL::LABELS;
  }

  // --- By what stands above and below ---

  bool are_alike(const BULLET_CANDIDATE& a, const BULLET_CANDIDATE& b, i32 tolerance) const {
    // The square makes the sign of the difference irrelevant. Two shapes from DASH_SHAPE on are
    // alike whatever their fill, if their edges and heights agree.
    const f64 difference = a.fill - b.fill;
    return std::abs(a.box.x0 - b.box.x0) <= tolerance && std::abs(a.box.x1 - b.box.x1) <= tolerance &&
           std::abs(a.box.height() - b.box.height()) <= 2 * sizes_.x_tolerance &&
           (difference * difference < postprocess_bullets_similarity ||
            (a.shape >= DASH_SHAPE && b.shape >= DASH_SHAPE));
  }

  void group_alike() {
    std::vector<BULLET_CANDIDATE*> alive;
    for (BULLET_CANDIDATE& candidate : found_)
      if (candidate.is_alive()) alive.push_back(&candidate);
    std::vector<std::vector<BULLET_CANDIDATE*>> groups(alive.size());
    // Group numbers count the living candidates, not the places in found_.
    for (std::size_t i = 0; i < alive.size(); ++i) alive[i]->group = static_cast<int>(i), groups[i] = {alive[i]};
    // A longer list may lean more.
    constexpr std::size_t LONG = 6;
    for (std::size_t i = 0; i < alive.size(); ++i)
      for (std::size_t j = i + 1; j < alive.size(); ++j) {
        const auto group = static_cast<std::size_t>(alive[i]->group);
        // The allowance grows with the logarithm of the group's size, up to 64 members. With a
        // tolerance of 3, a single candidate allows 2 * 3 = 6 pixels and a group of eight allows 2
        // * (3 + 3) = 12.
        const i32 lean = static_cast<i32>(std::log2(std::min(groups[group].size(), std::size_t{1} << LONG)));
        // Candidates still alone in their group can move; two groups with several members are not
        // merged. The comparison is with member i, so likeness may pass along a chain.
        if (alive[j]->group == alive[i]->group || groups[static_cast<std::size_t>(alive[j]->group)].size() > 1 ||
            !are_alike(*alive[i], *alive[j], 2 * (lean + sizes_.x_tolerance)))
          continue;
        groups[static_cast<std::size_t>(alive[j]->group)].clear();
        groups[group].push_back(alive[j]);
        alive[j]->group = alive[i]->group;
      }
    for (const auto& group : groups)
      if (!group.empty()) check_group(group);
  }

  // Quotation marks before each line of a quotation. The items of a list leave lines without a sign, or short ones.
  bool is_running_quotation(const std::vector<BULLET_CANDIDATE*>& group) const {
    constexpr std::u16string_view QUOTES = u"\"\u00AB\u00BB\u201C\u201D\u201E";
    const auto is_quote = [&](const BULLET_CANDIDATE* one) {
      return one->letters == 1 && is_one_of(letters_[static_cast<u32>(one->first)].code, QUOTES);
    };
    if (group.size() < 2 || !std::ranges::all_of(group, is_quote)) return false;
    for (std::size_t i = 0; i + 1 < group.size(); ++i) {
      auto end = letters_.begin() + group[i]->first;
      while (!ends_line(*end) && end + 1 != letters_.end()) ++end;
      const I2BOX& text = group[i]->region->box;
      // The line must end less than a fifth of the region's width before its right edge: within
      // 200 pixels if the region is 1000 wide. The letter after it must be the next mark, so a
      // line without a mark shows that this is no running quotation.
      const bool is_full = 5 * (text.x1 - right_of(*end)) < text.width();
      if (!is_full || end + 1 != letters_.begin() + group[i + 1]->first) return false;
    }
    return true;
  }

  // Groups of three or more stay unless they are a running quotation. A single one needs a clump
  // flagged as LABEL and enough ink. An unnamed, thinly filled pair falls when it is far apart: at
  // a height of 10, from 61 pixels between the tops.
  void check_group(const std::vector<BULLET_CANDIDATE*>& group) const {
    constexpr f64 HALF_FULL = 0.501, RATHER_FULL = 0.6;
    constexpr i32 FAR = 6;  // heights
    BULLET_CANDIDATE& first = *group.front();
    if (is_running_quotation(group)) {
      for (BULLET_CANDIDATE* const mark : group) mark->refusal = REFUSAL::WITHIN_LINE;
    } else if (group.size() == 1) {
      const bool is_label = clump_test_flags(*first.clump, CLUMP::LABEL) && first.fill >= RATHER_FULL;
      if (!is_label) first.refusal = REFUSAL::SINGLE;
    } else if (group.size() == 2 && first.sign == 0 && first.fill < HALF_FULL &&
               std::abs(group[1]->box.y0 - first.box.y0) > FAR * group[1]->box.height()) {
      first.refusal = REFUSAL::FAR_PAIR, group[1]->refusal = REFUSAL::FAR_PAIR_AGAIN;
    }
  }

  CPage& page_;
  // Not a copy: first, last and next in the candidates are indexes into this vector, so its order
  // must hold as long as they are used.
  const std::vector<LETTER>& letters_;
  const BULLET_SIZES sizes_;
  BoxIndex index_;  // of the letters, without spaces
  std::vector<BULLET_CANDIDATE> found_;
};

}  // namespace

// At 300 dpi the tolerances are 3, the word gap 15 and the least sides 8. At 150 dpi they are 2, 7
// and 4. The lower bounds keep coarse scans from getting tolerances of 0 or 1.
BULLET_SIZES::BULLET_SIZES(tagSIZE resolution)
    : x_tolerance(resolution.cx < 300 ? 2 : resolution.cx / 100),
      y_tolerance(resolution.cy < 300 ? 2 : resolution.cy / 100),
      word_gap(resolution.cx / 20),
      least_width(2 * resolution.cx < 375 ? 4 : 2 * resolution.cx / 75),
      least_height(2 * resolution.cy < 375 ? 4 : 2 * resolution.cy / 75),
      dpi(resolution) {}

int bullet_shape_class(tagSIZE size, i32 x_tolerance, i32 y_tolerance) {
  constexpr std::array<tagSIZE, 10> PROPORTIONS{
      {{60, 60}, {24, 31}, {29, 28}, {30, 36}, {37, 18}, {59, 53}, {13, 26}, {41, 8}, {22, 8}, {15, 4}}};
  // Tested before the table, so long thin boxes do not depend on the tolerances. A height of 1 is
  // not accepted as a dash here.
  if (size.cy > 1 && size.cx > 5 * size.cy) return DASH_SHAPE;
  for (std::size_t i = 0; i < PROPORTIONS.size(); ++i) {
    const auto [width, height] = PROPORTIONS[i];
    // Zero for exactly these proportions. Divided by height it is the error of the width in
    // pixels, and divided by width that of the height, so both tolerances are kept without
    // fractions. For 20 by 21 and 60:60 it is 60, below 60 * 3, which gives class 0. The first
    // match wins, and SLIM_SHAPE and DASH_SHAPE are places in this table, so its order must stay.
    const i32 difference = std::abs(width * size.cy - height * size.cx);
    if (difference < height * x_tolerance && difference < width * y_tolerance) return static_cast<int>(i);
  }
  return -1;
}

std::vector<BULLET_CANDIDATE> find_bullet_candidates(std::span<POLY_REGN* const> text_blocks, CPage& page,
                                                     const BULLET_SIZES& sizes) {
  return BULLET_SEARCH(page, sizes).run(text_blocks);
}

}  // namespace zenk
