/*
 * Rebuilds a page's letters as text zones in reading order. LetterClumps makes clumps of the
 * visible letters, moved to where they would lie on a straight page, and compute_block_map()
 * groups them into lines and blocks. write_text_zones() turns these back into lists of letter
 * indices and sorts the zones, and LetterWriter replaces the page's zones and letters. All indices
 * refer to the copy of the old letters made in segment_text(). Boxes come in two kinds:
 * straightened ones from the clumps, and those on the page as it is from box_of().
 */
#include "Engine/pparse/text_lines/letter_zones.h"

#include <algorithm>
#include <array>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/text_lines/block_map.h"
#include "Engine/pparse/text_lines/letter_slope.h"
#include "Engine/pparse/text_lines/zone_order.h"

namespace zenk {

namespace {

// --- Which way text runs ---

u16 direction_of(const LETTER& letter) { return letter.marks & MARK_DIRECTION; }
bool runs_vertically(u16 direction) {
  return direction == VERTICAL || direction == TURNED_LEFT || direction == TURNED_RIGHT;
}
// Vertical text whose next line lies to the left.
bool runs_down(u16 direction) { return direction == VERTICAL || direction == TURNED_RIGHT; }
i32 zone_type(u16 direction) {
  switch (direction) {
    case VERTICAL:
      return WT_VERTTEXT;
    case TURNED_LEFT:
      return WT_LEFTTEXT;
    case TURNED_RIGHT:
      return WT_RIGHTTEXT;
    default:
      return WT_FLOW;
  }
}

// What most of some letters say.
class DirectionVote {
 public:
  // Directions count in steps of 0x100, so VERTICAL goes to slot 1 and RIGHT_TO_LEFT to slot 4.
  void add(u16 direction) { ++counts_[direction >> 8]; }
  // The first of equal counts wins, so a tie with ACROSS, or no vote at all, gives ACROSS.
  u16 winner() const { return static_cast<u16>((std::ranges::max_element(counts_) - counts_.begin()) << 8); }

 private:
  std::array<i32, 8> counts_{};
};

// --- Letters as clumps ---

// Each letter that can be seen stands for a clump. The others, spaces first of all, follow the letter before them.
class LetterClumps {
 public:
  explicit LetterClumps(const std::vector<LETTER>& letters) : straightened(letters), letters_(letters) {
    for (i32 i = 0; i < static_cast<i32>(letters.size()); ++i) {
      const LETTER& letter = letters[static_cast<u32>(i)];
      const I2BOX box = box_of(i);
      if (letter.code == CODE_SPACE || box.is_empty()) continue;
      auto clump = std::make_unique<CLUMP>();
      clump->box = straightened(box);
      clump->quarter_height = letter.size;
      clump_set_aux(*clump, CELL_TEXT);
      clump_set_flags(*clump, CLUMP::VERTICAL, runs_vertically(direction_of(letter)));
      choice_list_add(letter_for_clump(*clump, nullptr)->candidates, choice_init(CHOICE::UNKNOWN, 0, letter.code));
      letter_of_.emplace(clump.get(), i);
      clumps.append_at_end(clump.release());
    }
  }

  const Straightened straightened;  // the clumps lie where the letters were on a straight page
  OWNED_DLIST<CLUMP> clumps;

  // The clump's address is the only way back to its letter, so blocks must hold these same
  // objects; at() throws for others.
  i32 letter_of(const CLUMP& clump) const { return letter_of_.at(&clump); }
  const std::vector<LETTER>& letters() const { return letters_; }
  I2BOX box_of(i32 i) const {
    const LETTER& letter = letters_[static_cast<u32>(i)];
    // A letter without height gets a height of 1, so that it is not taken for an empty one.
    return {letter.left, letter.top, letter.left + letter.width, letter.top + std::max<i32>(letter.height, 1)};
  }
  I2BOX box_of(const std::vector<i32>& line) const {
    I2BOX box;
    for (const i32 i : line) box |= box_of(i);
    return box;
  }

 private:
  const std::vector<LETTER>& letters_;
  std::unordered_map<const CLUMP*, i32> letter_of_;
};

// --- Blocks as zones ---

struct TEXT_ZONE {
  I2BOX box;  // on a straight page
  i32 line_height = 0;
  bool vertical = false;
  u16 direction = ACROSS;
  std::vector<std::vector<i32>> lines;  // letters, in reading order
};

// Letters that run to the left read from the right, but for the numbers and foreign words among them.
void turn_to_the_left(std::vector<i32>& line, const std::vector<LETTER>& letters) {
  // Letters that stand as C B 1 2 A from left to right become A 2 1 B C here; the loop then turns
  // the run 2 1 back, which gives A 1 2 B C.
  std::ranges::reverse(line);
  const auto runs_left = [&](i32 i) { return direction_of(letters[static_cast<u32>(i)]) == RIGHT_TO_LEFT; };
  for (auto at = line.begin(); at != line.end();) {
    const auto start = std::find_if_not(at, line.end(), runs_left);
    at = std::find_if(start, line.end(), runs_left);
    std::reverse(start, at);
  }
}

std::vector<i32> letters_of_line(const CL_LINE& line, bool vertical, const LetterClumps& source) {
  std::vector<i32> result;
  std::vector<const CLUMP*> clumps;
  for (const CL_CHAR* character : line.chars) {
    clumps.assign(character->clumps.begin(), character->clumps.end());
    // A character may hold several letters, which are put in order along the line here.
    std::ranges::stable_sort(clumps, {}, [=](const CLUMP* clump) { return vertical ? clump->box.y0 : clump->box.x0; });
    for (const CLUMP* clump : clumps) result.push_back(source.letter_of(*clump));
  }
  return result;
}

// A column of a table that is wide enough for a paragraph: the lines are further apart than those of text, and most of
// them have another cell beside them.
bool is_table_column(const CL_SET& set, const CL_BLOCK& block) {
  constexpr i32 MIN_ROWS = 3;
  // With a line height of 20, a gap of 11 is spaced and one of 10 is not. A single line has no gap
  // to judge by, so it passes.
  const auto is_spaced = [](const CL_BLOCK& b) { return b.line_total() == 1 || 2 * b.line_gap > b.line_height; };
  const auto has_cell_beside = [&](const CL_LINE* line) {
    const auto is_cell = [&](const CL_LINE* other) {
      return other && other->block != &block && is_spaced(*other->block) &&
             2 * other->box.v_overlap(line->box) > std::max(other->box.height(), line->box.height());
    };
    return is_cell(find_right_line(set, *line)) || is_cell(find_left_line(set, *line));
  };
  // Three quarters of the lines need a neighbour: 6 of 8 are enough, but 2 of 3 are not, as 4 * 2
  // is less than 9.
  return block.line_total() >= MIN_ROWS && is_spaced(block) &&
         4 * std::ranges::count_if(block.lines, has_cell_beside) >= 3 * block.line_total();
}

// Collects the letters line by line and counts their directions. Only then does it turn lines and
// letters into reading order, since the winner is not known before. Lines without characters are
// left out, so a zone can come out with no lines; write_text_zones() removes those.
TEXT_ZONE make_zone(const CL_BLOCK& block, std::span<CL_LINE* const> lines, const LetterClumps& source) {
  TEXT_ZONE zone{.line_height = block.line_height, .vertical = (block.flags & CL_BLOCK_VERTICAL) != 0};
  DirectionVote vote;
  for (const CL_LINE* line : lines) {
    if (line->chars.empty()) continue;
    zone.box |= line->box;
    zone.lines.push_back(letters_of_line(*line, zone.vertical, source));
    for (const i32 i : zone.lines.back()) vote.add(direction_of(source.letters()[static_cast<u32>(i)]));
  }
  zone.direction = vote.winner();
  if (runs_down(zone.direction)) std::ranges::reverse(zone.lines);
  for (std::vector<i32>& line : zone.lines) {
    if (zone.direction == TURNED_LEFT) std::ranges::reverse(line);
    if (zone.direction == RIGHT_TO_LEFT) turn_to_the_left(line, source.letters());
  }
  return zone;
}

std::vector<TEXT_ZONE> in_reading_order(std::vector<TEXT_ZONE> zones, const LetterClumps& source, const PIXELS& image,
                                        bool from_right) {
  std::vector<ZONE_PLACE> places;
  for (const TEXT_ZONE& zone : zones) {
    places.push_back({.box = zone.box, .line_height = zone.line_height, .runs_down = runs_down(zone.direction)});
    // These boxes lie where the letters stand on the page, unlike zone.box, which is straightened.
    for (const std::vector<i32>& line : zone.lines) places.back().lines.push_back(source.box_of(line));
  }
  std::vector<TEXT_ZONE> sorted;
  // The result is read as indices into zones, so places must keep their order. No index may come
  // twice, as its zone is moved out.
  for (const i32 i : zones_reading_order(places, image, from_right, source.straightened))
    sorted.push_back(std::move(zones[static_cast<u32>(i)]));
  return sorted;
}

// --- The page's new letters ---

class LetterWriter {
 public:
  explicit LetterWriter(const LetterClumps& source)
      : source_(source), letters_(source.letters()), is_placed_(letters_.size()) {}

  // Marks all placed letters before it writes any zone, because add_with_followers() stops at the
  // next placed one. The page's letters are replaced last, when all marks are set.
  void write(const std::vector<TEXT_ZONE>& zones, CPage& page) {
    for (const TEXT_ZONE& zone : zones)
      for (const std::vector<i32>& line : zone.lines)
        for (const i32 i : line) is_placed_[static_cast<u32>(i)] = true;
    first_placed_ = static_cast<std::size_t>(std::ranges::find(is_placed_, true) - is_placed_.begin());
    page.FreeOCRZoneBuffer();
    for (const TEXT_ZONE& zone : zones) add_zone(zone, page);
    if (!out_.empty()) out_.back().marks |= MARK_PAGE_END;
    mark_word_ends();
    page.GetLetters().Attach(std::move(out_));
  }

 private:
  void add_zone(const TEXT_ZONE& zone, CPage& page) {
    I2BOX box;
    for (const std::vector<i32>& line : zone.lines) box |= source_.box_of(line);
    CZone made;
    made.type = zone_type(zone.direction);
    made.AddRect(box.x0, box.y0, box.x1, box.y1);
    page.InsertOCRZone(page.OCRZoneCount(), made);
    // A zone outside the page is refused; its letters go with the one before.
    zone_ = static_cast<u16>(std::max(page.OCRZoneCount() - 1, 0));
    const i32 room = zone.vertical ? zone.box.height() : zone.box.width();
    for (const std::vector<i32>& line : zone.lines) {
      const std::size_t first = out_.size();
      for (const i32 i : line) add_with_followers(i);
      out_[first].line_start |= 1;
      const I2BOX extent = source_.box_of(line);
      const i32 free = room - (zone.vertical ? extent.height() : extent.width());
      // With a room of 800, a line of 690 leaves 110, more than 100, and ends a paragraph; one of
      // 720 leaves 80 and ends only a line.
      out_.back().marks |= free > room / 8 ? MARK_LINE_END | MARK_PARAGRAPH_END : MARK_LINE_END;
    }
    out_.back().marks |= MARK_PARAGRAPH_END | MARK_ZONE_END;
  }

  // The letter, and what belongs to it: all up to the next letter with a place of its own. What stands before the
  // page's first letter goes with that one.
  void add_with_followers(i32 letter) {
    // Take a space, a, a space and b, with a and b placed: a is the first placed letter and writes
    // 0, 1 and 2, and b writes 3. So each letter goes out once, as long as no index stands in two
    // lines.
    auto at = static_cast<std::size_t>(letter);
    if (at == first_placed_)
      for (std::size_t i = 0; i < at; ++i) add(letters_[i]);
    do {
      add(letters_[at++]);
    } while (at < letters_.size() && !is_placed_[at]);
  }

  // A word that ended on the page still does.
  void add(const LETTER& letter) {
    LETTER& copy = out_.emplace_back(letter);
    const bool ended_word = letter.code != CODE_SPACE && letter.marks & (MARK_WORD_END | MARK_LINE_END);
    // The low five bits are set anew, while the direction, from 0x100 up, stays. An old line end
    // becomes a word end, because that letter may now stand in the middle of a line.
    copy.marks = static_cast<u16>((copy.marks & ~0x1f) | (ended_word ? MARK_WORD_END : 0));
    copy.line_start &= 0xfe;
    copy.zone = zone_;
  }

  // Runs when all letters are out, since a space shows that the letter before it ends a word. If a
  // line ends in a space, the line's mark sits on the space, and the second case marks the letter
  // before it.
  void mark_word_ends() {
    for (std::size_t i = 0; i < out_.size(); ++i) {
      if (out_[i].code != CODE_SPACE) {
        if (out_[i].marks & MARK_LINE_END) out_[i].marks |= MARK_WORD_END;
      } else if (i > 0 && out_[i - 1].code != CODE_SPACE) {
        out_[i - 1].marks |= MARK_WORD_END;
      }
    }
  }

  const LetterClumps& source_;
  const std::vector<LETTER>& letters_;
  std::vector<bool> is_placed_;  // stands in a line
  std::size_t first_placed_ = 0;
  std::vector<LETTER> out_;
  u16 zone_ = 0;
};

void write_text_zones(const CL_SET& page_set, const CL_SET& turned, const LetterClumps& source, const PIXELS& image,
                      CPage& page) {
  std::vector<TEXT_ZONE> zones;
  for (const CL_SET* set : {&page_set, &turned})
    for (const auto& block : set->blocks) {
      const std::span<CL_LINE* const> lines = block->lines;
      // A table reads row by row, so each of its cells is a zone.
      const bool by_line = set == &page_set && is_table_column(*set, *block);
      // A step of lines.size() takes the whole block as one zone; a block without lines gives
      // none.
      for (std::size_t i = 0; i < lines.size(); i += by_line ? 1 : lines.size())
        zones.push_back(make_zone(*block, by_line ? lines.subspan(i, 1) : lines, source));
    }
  std::erase_if(zones, [](const TEXT_ZONE& zone) { return zone.lines.empty(); });
  // Without zones the page keeps its old letters.
  if (zones.empty()) return;
  DirectionVote vote;
  for (const LETTER& letter : source.letters()) vote.add(direction_of(letter));
  zones = in_reading_order(std::move(zones), source, image, vote.winner() == RIGHT_TO_LEFT);
  LetterWriter(source).write(zones, page);
}

}  // namespace

RECERR segment_text(CPage& page) {
  tagSIZE dpi;
  if (const RECERR code = GetImgDPI(page, IMAGE_PAGE_PARSE, dpi)) return code;
  if (page.GetLetters().Count() == 0) return ERR_OK;
  PIXELS image;  // of 1 bit, or none
  // An image of any other depth is left out, and the views then get a null pointer.
  if (CImage& parsed = *page.GetImage(IMAGE_PAGE_PARSE); parsed.bpp == 1) image.assign(parsed);
  const ParseViews views(image.empty() ? nullptr : &image);

  const std::vector<LETTER> letters = page.GetLetters().letters();  // a copy: the page gets new ones
  LetterClumps source(letters);
  // The callback does the writing. It refers to local variables, so it must not be called after
  // this function returns.
  compute_block_map(source.clumps, {.dpi = dpi.cx, .page_parse = false, .on_blocks = [&](auto& across, auto& turned) {
                                      write_text_zones(across, turned, source, image, page);
                                    }});
  return ERR_OK;
}

}  // namespace zenk
