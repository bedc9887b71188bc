/*
 * Turns signs at the start of lines into list bullets in a page's letters and marks them with
 * STATUS_BULLET. The candidates are accepted or refused as one list, a lone misreading in a long
 * group is corrected, and BULLET_WRITER then inserts or replaces letters. Two passes over the
 * letters follow: one gives a written bullet's code to lines above and below that were read alike,
 * the other marks known bullet codes that lead a line. Candidates point into the text by index, so
 * whatever uses those indices has to run before the text shifts, and the writing goes from the
 * last bullet to the first.
 */
#include "Orvel/finish/bullets.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Orvel/finish/bullet_candidates.h"
#include "Orvel/finish/sign_shapes.h"
#include "host/base/log.h"
#include "host/image/debug_window.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

using namespace list_signs;

constexpr u16 MIDDLE_DOT = 0xB7, DEGREE = 0xB0;

bool is_bullet(const LETTER& letter) { return letter.status & STATUS_BULLET; }

// --- Which are accepted ---

// In the order of the text; none when they do not stand in it one after the other.
std::vector<BULLET_CANDIDATE> accepted_bullets(const std::vector<BULLET_CANDIDATE>& candidates, i32 dpi) {
  constexpr f64 RATHER_FULL = 0.6;
  std::vector<BULLET_CANDIDATE> accepted;
  std::ranges::copy_if(candidates, std::back_inserter(accepted), &BULLET_CANDIDATE::is_alive);
  // One bullet alone makes no list, so nothing is accepted with fewer than two live candidates.
  if (accepted.size() < 2) return {};
  const BULLET_CANDIDATE &first = accepted[0], &second = accepted[1];
  const bool is_known = first.sign != 0 && second.sign != 0;
  // Two candidates on their own are thin evidence unless both signs are known. Each then needs a
  // fill of at least 0.6, and their tops may differ by one and a half inches at most: at 300 dpi a
  // difference of 450 pixels passes, since 900 > 900 is false, and 451 fails.
  const bool is_weak_pair =
      accepted.size() == 2 && !is_known &&
      (first.fill < RATHER_FULL || second.fill < RATHER_FULL || 2 * std::abs(first.box.y0 - second.box.y0) > 3 * dpi);
  if (is_weak_pair) return {};
  // One that nobody has read stands before the letter that follows it.
  const auto place = [](const BULLET_CANDIDATE& bullet) { return bullet.letters > 0 ? bullet.first : bullet.next; };
  std::ranges::stable_sort(accepted, {}, place);
  for (std::size_t i = 1; i < accepted.size(); ++i) {
    const BULLET_CANDIDATE& before = accepted[i - 1];
    // Two bullets that claim the same letter, or one that begins inside another, spoil the whole
    // list and not just the pair. The backward writing in signbullets depends on this strict
    // order. The max covers an unread bullet, whose place is the letter it stands before.
    if (std::max(before.last, place(before)) >= place(accepted[i])) return {};
  }
  return accepted;
}

// In a long list, one that was read as another sign than all others is misread.
void correct_odd_sign(const std::vector<BULLET_CANDIDATE>& bullets, std::vector<LETTER>& letters) {
  constexpr std::size_t LONG = 5;
  std::map<int, std::pair<std::size_t, std::map<u16, std::vector<int>>>> groups;  // members, and their readings
  for (const BULLET_CANDIDATE& bullet : bullets) {
    auto& [members, readings] = groups[bullet.group];
    ++members;
    // Unread bullets and those of several letters count as members of the group but add no
    // reading.
    if (bullet.letters == 1) readings[letters[static_cast<u32>(bullet.first)].code].push_back(bullet.first);
  }
  for (auto& [number, group] : groups) {
    auto& [members, readings] = group;
    if (members < LONG || readings.size() != 2) continue;
    // Example: a group of five with one 'e', three '*' and an unread member has two readings of
    // sizes 1 and 3. As 3 + 2 >= 5, the 'e' becomes '*'. When both readings occur once, 1 + 2
    // falls short and nothing changes.
    const auto &first = *readings.begin(), &second = *readings.rbegin();
    const auto& [odd, usual] = first.second.size() == 1 ? std::tie(first, second) : std::tie(second, first);
    if (odd.second.size() == 1 && usual.second.size() + 2 >= LONG)
      letters[static_cast<u32>(odd.second.front())].code = usual.first;
  }
}

// A rule of a table or a form parts it from the text.
bool is_behind_rule(const CPage& page, const BULLET_CANDIDATE& bullet, const std::vector<LETTER>& letters) {
  if (bullet.letters > 1) return false;
  const i32 text = letters[static_cast<u32>(bullet.next)].left;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    // The rule must reach past the bullet above and below and lie wholly between it and the text.
    // For a bullet that ends at x 120 and text from x 160, a rule running from 138 to 141 counts,
    // while a slanted one that reaches 165 does not.
    if ((line.flags & RLINE_DIRECTION) != RLINE_HORIZONTAL && line.y1 < bullet.box.y0 && line.y2 > bullet.box.y1 &&
        std::min(line.x1, line.x2) >= bullet.box.x1 && std::max(line.x1, line.x2) <= text)
      return true;
  }
  return false;
}

// --- Writing them into the text ---

class BULLET_WRITER {
 public:
  explicit BULLET_WRITER(CLetterCont& letters) : letters_(letters) {}

  // Letters behind the bullet move.
  void write(const BULLET_CANDIDATE& bullet) {
    // Several letters are merged only when the sign is known or they form a check mark. Any others
    // stay as they were read.
    if (bullet.letters == 0)
      insert(bullet);
    else if (bullet.letters == 1 || bullet.sign != 0 || is_check_mark(bullet))
      replace(bullet);
  }

 private:
  // Fetch letters anew after an insertion or deletion: a reference into the vector may dangle by
  // then.
  LETTER& at(int i) { return letters_.letters()[static_cast<u32>(i)]; }

  void insert(const BULLET_CANDIDATE& bullet) {
    constexpr f64 SQUARE_FILL = 0.807;  // more than a disc has
    LETTER& next = at(bullet.next);
    // The new sign starts as a copy of the letter it precedes, taken before line_start is cleared
    // below. It thus takes over the start of the line, and the old first letter gives it up.
    LETTER sign = next;
    sign.alternatives = 0;
    sign.status |= STATUS_BULLET;
    sign.marks = static_cast<u16>((next.marks & MARK_DIRECTION) | MARK_WORD_END);
    next.line_start = 0;
    place(sign, bullet.box);
    // A known sign wins. Otherwise the form decides, slimness before fill: a slim mark becomes '-'
    // however full it is, then a fill of 0.85 gives the small square and one of 0.78 the round
    // bullet.
    sign.code = bullet.sign != 0             ? bullet.sign
                : bullet.shape >= SLIM_SHAPE ? u16{'-'}
                : bullet.fill > SQUARE_FILL  ? SMALL_SQUARE
                                             : BULLET;
    letters_.InsertLetter(bullet.next, sign);
    // Nothing was read here, so BULLET is noted as the reading, even where another sign was
    // written. spread_down_columns looks bullets up by that first code.
    finish(bullet.next, {BULLET});
  }

  // A check mark falls apart into its two strokes.
  bool is_check_mark(const BULLET_CANDIDATE& bullet) {
    return bullet.letters == 2 && at(bullet.first).code == ',' && at(bullet.last).code == '/';
  }

  // A degree sign is taken for a small 'o', which mark_bullets later accepts only under its
  // stricter conditions.
  static u16 sign_for(u16 code) { return code == DEGREE ? u16{'o'} : code == MIDDLE_DOT ? BULLET : code; }

  void replace(const BULLET_CANDIDATE& bullet) {
    // The old reading is gathered first, because the code is overwritten and the letters behind
    // the first one are deleted further down.
    std::u16string read;
    for (int i = bullet.first; i <= bullet.last; ++i)
      if (at(i).code != SPACE_CODE) read += static_cast<char16_t>(at(i).code);
    const u16 first = at(bullet.first).code;
    // Several letters without a known sign can only be the two strokes here, since write lets no
    // others through.
    const u16 code = bullet.sign != 0 ? bullet.sign : bullet.letters > 1 ? CHECK_MARK : sign_for(first);
    at(bullet.first).status |= STATUS_BULLET;
    // A letter that already has the right code keeps its box, its marks and its alternatives.
    if (code == first) return;
    LETTER& letter = at(bullet.first);
    letter.code = code;
    // The last letter's marks are merged in before that letter is deleted, or they would be lost
    // with it. For a single letter the deletion below has a count of 0.
    letter.marks = static_cast<u16>(letter.marks | at(bullet.last).marks | MARK_WORD_END);
    place(letter, bullet.box);
    letters_.DeleteLetters(bullet.first + 1, bullet.last - bullet.first);
    finish(bullet.first, read);
  }

  static void place(LETTER& letter, const I2BOX& box) {
    letter.left = static_cast<u16>(box.x0), letter.top = static_cast<u16>(box.y0);
    letter.width = static_cast<u16>(box.width()), letter.height = static_cast<u16>(box.height());
  }

  void finish(int i, const std::u16string& read) {
    letters_.insertAltern(i, reinterpret_cast<const u16*>(read.c_str()));
    // A space is added only between the bullet and a letter that follows on the same line with
    // room before it. Where the two touch or overlap, none is put in.
    if (i + 1 == letters_.Count() || at(i + 1).code == SPACE_CODE || ends_line(at(i))) return;
    const i32 right = at(i).left + at(i).width;
    if (at(i + 1).left > right) letters_.InsertSpace(i + 1, static_cast<u16>(right), 1, false);
  }

  CLetterCont& letters_;
};

// --- What the bullets say about other lines ---

bool starts_line(const std::vector<LETTER>& letters, std::size_t i) { return i == 0 || ends_line(letters[i - 1]); }

// The room between a letter and the next one of its line; 0 without one.
i32 gap_behind(const std::vector<LETTER>& letters, std::size_t i) {
  // Spaces are skipped and the search stops at the line's end. A letter at 100 with width 12 whose
  // next letter starts at 140 has a gap of 28; overlapping letters give a negative one.
  for (std::size_t next = i + 1; next < letters.size() && !ends_line(letters[next - 1]); ++next)
    if (letters[next].code != SPACE_CODE) return letters[next].left - letters[i].left - letters[i].width;
  return 0;
}

// Gives the code of a bullet to what was read as the bullet first was, and stands above or below it in the same way.
void spread_down_columns(CLetterCont& container, const BULLET_SIZES& sizes) {
  constexpr i32 FAR = 1000;  // pixels
  std::vector<LETTER>& letters = container.letters();
  std::map<std::pair<u16, i32>, std::size_t> bullets;  // by what they were read as, and their tops
  // The map is filled before any code changes, so a line marked below does not become a model for
  // further lines.
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (is_bullet(letters[i]))
      if (const u16* const read = container.Alternatives(letters[i]))
        bullets.emplace(std::pair(read[0], letters[i].top), i);
  if (bullets.empty()) return;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    LETTER& letter = letters[i];
    if (!starts_line(letters, i) || !(letter.marks & MARK_WORD_END) || is_bullet(letter)) continue;
    const LETTER* nearest = nullptr;
    i32 least = FAR;
    // Keys are ordered by code and then top, so this visits just the bullets first read as this
    // letter and less than 1000 pixels away. For a letter with top 1500 those are the tops from
    // 501 to 2499.
    for (auto at = bullets.lower_bound({letter.code, letter.top - FAR + 1});
         at != bullets.end() && at->first < std::pair(letter.code, letter.top + FAR); ++at) {
      const LETTER& bullet = letters[at->second];
      const i32 gap = gap_behind(letters, i), distance = std::abs(letter.top - bullet.top);
      const bool stands_alike = std::abs(letter.left - bullet.left) <= sizes.x_tolerance && gap > sizes.word_gap &&
                                std::abs(gap - gap_behind(letters, at->second)) <= 2 * sizes.x_tolerance &&
                                std::abs(letter.height - bullet.height) <= sizes.y_tolerance;
      // The comparison is strict, so of two equally near bullets the upper one, which comes first
      // in the map, is kept.
      if (stands_alike && distance < least) nearest = &bullet, least = distance;
    }
    if (nearest) letter.code = nearest->code, letter.status |= STATUS_BULLET;
  }
}

// Signs that are bullets wherever a line begins with them. An "o" is one when it stands apart, and not alone.
struct BULLET_CODE {
  u16 code;
  // How many must count on the page before one of them is marked.
  int least = 1;
  bool stands_apart = false;
};
constexpr std::array<BULLET_CODE, 17> BULLET_CODES{{{0x2756},
                                                    {0x2713},
                                                    {0x2666},
                                                    {0x21D2},
                                                    {0x25CA},
                                                    {0x25BA},
                                                    {0x2022},
                                                    {0x2751},
                                                    {'o', 2, true},
                                                    {0xB7},
                                                    {0x30FB},
                                                    {0x25CF},
                                                    {0x25CB},
                                                    {0x220E},
                                                    {0x25A0},
                                                    {0x25AA},
                                                    {0x27A2}}};

i32 mark_bullets(std::vector<LETTER>& letters, const BULLET_SIZES& sizes) {
  // Two passes are needed: the number of signs has to be known for the whole text before the first
  // one can be judged against its least.
  std::array<int, BULLET_CODES.size()> counts{};
  const auto stands_apart = [&](std::size_t i) {
    const i32 gap = gap_behind(letters, i);
    // The gap must also reach three quarters of the letter's size, so a letter of size 40 needs at
    // least 30 pixels behind it.
    return letters[i].marks & MARK_WORD_END && gap > sizes.word_gap && 4 * gap >= 3 * letters[i].size;
  };
  const auto row_of = [&](std::size_t i) {
    const auto row = std::ranges::find(BULLET_CODES, letters[i].code, &BULLET_CODE::code);
    const bool counts_here = row != BULLET_CODES.end() && (!row->stands_apart || stands_apart(i));
    // The size of the table stands for "no row", which both loops test before they index counts.
    return counts_here ? static_cast<std::size_t>(row - BULLET_CODES.begin()) : BULLET_CODES.size();
  };
  const auto leads_line = [&letters](std::size_t i) {
    // A sign followed by the same sign is part of a run, such as a row of dots, and not a bullet.
    return starts_line(letters, i) && (i + 1 == letters.size() || letters[i + 1].code != letters[i].code);
  };
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (const std::size_t row = row_of(i); row < counts.size() && (is_bullet(letters[i]) || leads_line(i)))
      ++counts[row];
  i32 marked = 0;
  // The last letter is left out, since a bullet needs text behind it. An empty text runs no round
  // either.
  for (std::size_t i = 0; i + 1 < letters.size(); ++i) {
    const std::size_t row = row_of(i);
    if (row == counts.size() || counts[row] < BULLET_CODES[row].least || !leads_line(i) || ends_line(letters[i]))
      continue;
    letters[i].status |= STATUS_BULLET;
    // Letters that already had the mark are counted again here.
    ++marked;
  }
  return marked;
}

void show_candidates(const std::vector<BULLET_CANDIDATE>& candidates, CPage& page) {
  constexpr i32 RED = 3, GREEN = 6;
  CImage* const image = page.GetImage(IMAGE_PAGE_PARSE);
  if (!postprocess_display_bullets || !image) return;
  const auto window = MANWIN::create_window("Bullets", {0, 0, image->width, image->height});
  if (!window) return;
  window->image(0, 0, *image);
  window->text_size(20);
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    const BULLET_CANDIDATE& candidate = candidates[i];
    // Green means alive only: accepted_bullets may still refuse the whole list afterwards.
    const i32 colour = candidate.is_alive() ? GREEN : RED;
    window->text_color(colour);
    window->pen_color(colour);
    window->move(candidate.box.x0, candidate.box.y0);
    if (!candidate.is_alive())
      window->textf("%zu,err: %d", i, static_cast<int>(candidate.refusal));
    else if (candidate.letters > 0)
      window->textf("%zu,c:0X%X,g:%d", i, letters[static_cast<u32>(candidate.first)].code, candidate.group);
    else
      window->textf("%zu,c:-,g:%d", i, candidate.group);
    window->rectangle(candidate.box);
  }
  window->update();
}

}  // namespace

i32 signbullets(std::span<POLY_REGN* const> text_blocks, CPage& page) {
  CImage* image = nullptr;
  if (ImgGetImg(&page, IMAGE_OCR, image) != ERR_OK || !image) {
    zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
    return 0;
  }
  const BULLET_SIZES sizes({image->x_res, image->y_res});
  CLetterCont& letters = page.GetLetters();
  // Old marks are cleared first, because mark_bullets counts a marked letter even where it does
  // not lead its line.
  for (LETTER& letter : letters.letters()) letter.status &= ~u32{STATUS_BULLET};
  const std::vector<BULLET_CANDIDATE> candidates = find_bullet_candidates(text_blocks, page, sizes);
  // The window looks letters up by the candidates' indices, so it is shown while the text is still
  // unchanged.
  show_candidates(candidates, page);
  const std::vector<BULLET_CANDIDATE> bullets = accepted_bullets(candidates, image->y_res);
  correct_odd_sign(bullets, letters.letters());
  BULLET_WRITER writer(letters);
  // Back to front, because an insertion or deletion moves the letters behind it. With bullets at
  // 10 and 50, writing at 10 first would shift the other one to 51.
  for (auto bullet = bullets.rbegin(); bullet != bullets.rend(); ++bullet)
    if (!is_behind_rule(page, *bullet, letters.letters())) writer.write(*bullet);
  if (!bullets.empty()) spread_down_columns(letters, sizes);
  return mark_bullets(letters.letters(), sizes);
}

}  // namespace zenk
