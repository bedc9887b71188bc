#include "Core/ocrclass/regions/reading_order.h"

#include <algorithm>
#include <functional>
#include <tuple>
#include <utility>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/reading/block_reader.h"
#include "Core/ocrclass/regions/reading/inserts.h"
#include "Core/ocrclass/regions/reading/page_divisions.h"
#include "Core/ocrclass/regions/ruled_frames.h"
#include "Core/ocrclass/regions/turned_text.h"

namespace zenk {

namespace {

// The region's box without what sticks out on its sides: in large texts some dirt is taken for letters, and pieces of
// rules, which are flat, in any.
I2BOX column_of(const POLY_REGN& region, i32 letter_height, TURN turn) {
  constexpr std::ptrdiff_t FEW = 100;  // one in so many
  constexpr i32 FLAT = 8;              // times lower than letters
  std::vector<i16> left, right;
  bool has_flat = false;
  for (const CLUMP* clump : region.clumps) {
    if (clump_space_kind(*clump)) continue;
    const I2BOX letter = turned(clump->box, turn);
    if (FLAT * letter.height() < letter_height) {
      has_flat = true;
      continue;
    }
    left.push_back(letter.x0), right.push_back(letter.x1);
  }
  const std::ptrdiff_t few = std::ssize(left) / FEW;
  const I2BOX whole = turned(region.box, turn);
  I2BOX box = whole;
  if (left.empty() || (few == 0 && !has_flat)) return box;
  std::ranges::nth_element(left, left.begin() + few);
  std::ranges::nth_element(right, right.end() - 1 - few);
  box.x0 = std::max(box.x0, left[few]);
  box.x1 = std::min(box.x1, right[right.size() - 1 - few]);
  return box.is_empty() ? whole : box;
}

void measure_letters(const POLY_REGN& region, BLOCK& block) {
  const bool runs_down = region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
  std::vector<i32> heights;
  for (const CLUMP* clump : region.clumps)
    if (clump_space_kind(*clump) == 0) heights.push_back(runs_down ? clump->box.width() : clump->box.height());
  if (heights.empty()) return;
  // That of capitals and tall letters: in a short text, half of the letters may be either.
  const auto tall = heights.begin() + static_cast<std::ptrdiff_t>(4 * heights.size() / 5);
  std::ranges::nth_element(heights, tall);
  block.letter_height = *tall;
  block.letters = heights.size();
}

// Whether most lines are long and end at one edge. Addresses and tables are no such text.
bool fills_its_column(const POLY_REGN& region, std::size_t letters, TURN turn) {
  constexpr std::size_t LEAST_LINES = 4, LEAST_LETTERS = 20;  // in a line
  const std::size_t lines = region.lines.size();
  if (lines == 0) return true;
  const I2BOX box = turned(region.box, turn);
  const auto is_full = [&](const LINE_REC* line) { return 8 * (box.x1 - turned(line->box, turn).x1) <= box.width(); };
  return lines >= LEAST_LINES && letters >= LEAST_LETTERS * lines &&
         2 * std::ranges::count_if(region.lines, is_full) > static_cast<std::ptrdiff_t>(lines);
}

// Who has made its lines knows better than its letters, which may all be capitals.
bool runs_up(const POLY_REGN& text) {
  return text.lines.empty() ? vertical_text_runs_up(text) : region_test_flags(text, POLY_REGN::RUNS_UP);
}

// `text` is what its letters stand in: the region itself, or one inside it.
BLOCK text_block(POLY_REGN& region, const POLY_REGN& text, TURN turn) {
  BLOCK block{.region = &region};
  measure_letters(text, block);
  block.box = column_of(text, block.letter_height, turn);
  block.is_prose = fills_its_column(text, block.letters, turn);
  const bool is_vertical = region_test_flags(text, POLY_REGN::VERTICAL_TEXT);
  // A single line, such as the label of an axis, has no next one on either side.
  if (is_vertical == (turn != TURN::NONE) || block.box.width() <= 2 * block.letter_height) return block;
  block.runs_up = turn == TURN::NONE ? runs_up(text) : turn == TURN::LEFT;
  block.runs_down = !block.runs_up;
  return block;
}

// Where all text runs up, or all runs down, the sheet is read as if it lay the other way. Lines across the page among
// it have places of their own, which the reader of blocks knows.
TURN turn_of_level(const std::vector<POLY_REGN*>& regions) {
  constexpr i64 NEARLY_ALL = 4;
  i64 up = 0, down = 0;  // letters
  for (const POLY_REGN* region : regions) {
    if (region->type != TEXT_REGN) continue;
    if (!region_test_flags(*region, POLY_REGN::VERTICAL_TEXT)) return TURN::NONE;
    (runs_up(*region) ? up : down) += region->clumps.size();
  }
  if (up > NEARLY_ALL * down) return TURN::RIGHT;
  return down > NEARLY_ALL * up ? TURN::LEFT : TURN::NONE;
}

// A dark band with light letters is noise that holds text. Its edges may look like some more, so the largest text
// counts.
const POLY_REGN* text_in_noise(const POLY_REGN& noise) {
  constexpr int MOST_LEVELS = 3;  // of regions one inside the other
  const POLY_REGN* largest = nullptr;
  const auto area = [](const POLY_REGN& region) { return i64{region.box.width()} * region.box.height(); };
  std::vector<const POLY_REGN*> level{&noise};
  for (int depth = 0; depth < MOST_LEVELS && !level.empty(); ++depth) {
    std::vector<const POLY_REGN*> inner;
    for (const POLY_REGN* around : level)
      for (const POLY_BASE* node : around->children)
        if (const POLY_REGN* region = as_region(node)) inner.push_back(region);
    for (const POLY_REGN* region : inner)
      if (region->type == TEXT_REGN && (!largest || area(*region) > area(*largest))) largest = region;
    level.swap(inner);
  }
  return largest;
}

// Where a picture is read. A dark band with a title may have grown together with a picture further on: what is read
// there is the title.
I2BOX place_of(const POLY_REGN& region, TURN turn) {
  constexpr i32 LOW = 8;  // times lower than both together
  I2BOX title;
  poly_tree_visit(region, [&title](const POLY_BASE& node) {
    const POLY_REGN* inner = as_region(&node);
    if (inner && inner->type == TEXT_REGN && region_test_flags(*inner, POLY_REGN::INVERSE)) title |= inner->box;
    return inner != nullptr;
  });
  if (!title.is_empty()) title = turned(title, turn);
  const I2BOX box = turned(region.box, turn);
  const bool is_band = !title.is_empty() && LOW * title.height() <= box.height() &&
                       std::min(title.y0 - box.y0, box.y1 - title.y1) <= title.height();
  return is_band ? title : box;
}

enum ROLE { TEXT, INSERT, NOISE };
ROLE role_of(const POLY_REGN& region) {
  switch (region.type) {
    case TABLE_REGN:
    case GRAPHIC_REGN:
    case PICTURE_REGN:
    case BOX_REGN:
    case NONBOX_REGN:
    case CONT_TABLE_REGN:
    case CONT_GR_REGN:
    case SIGN_REGN:
      return INSERT;
    case NOISE_REGN:
    case NOPARSE_REGN:
      return NOISE;
    default:
      return TEXT;
  }
}

struct RULE_LINE {
  I2BOX box;
  bool divides = false;  // what stands above it from what follows; all may be sides of a frame
};

// A level, or what stands in a frame on it.
class LEVEL {
 public:
  // All boxes are turned, those of the rules by the caller.
  LEVEL(const std::vector<POLY_REGN*>& regions, std::vector<RULE_LINE> rules, TURN turn)
      : rules_(std::move(rules)), turn_(turn) {
    for (POLY_REGN* region : regions) {
      const ROLE role = role_of(*region);
      const POLY_REGN* text = role == TEXT ? region : role == NOISE ? text_in_noise(*region) : nullptr;
      if (text)
        text_.push_back(text_block(*region, *text, turn));
      else if (role == NOISE)
        noise_.push_back(region);
      else
        inserts_.push_back({place_of(*region, turn), region, region->type != BOX_REGN});
    }
    if (text_.empty()) text_.swap(inserts_);
    box_ = bounds_of(text_);
    box_ |= bounds_of(inserts_);
  }

  const I2BOX& box() const { return box_; }

  // The view shows how the level is divided; what stands in a frame comes in it as one part.
  std::vector<POLY_REGN*> in_order(READING_VIEW* view = nullptr, int frames_left = MOST_DIVISIONS) {
    std::vector<POLY_REGN*> ordered;
    const bool is_small = text_.size() + inserts_.size() + noise_.size() <= TOO_MANY;
    if (is_small && frames_left > 0) close_frames(frames_left - 1);
    const PLACES places(box_);
    BLOCK_READER reader(box_, ordered, view);
    const auto is_cell = [](const BLOCK& b) { return b.region && b.region->type == CELL_REGN; };
    // A worn table has open cells, whose text stands by itself.
    const bool is_table = !text_.empty() && 4 * std::ranges::count_if(text_, is_cell) >= 3 * std::ssize(text_);
    if (is_small && inserts_.empty() && is_table) {
      reader.read_cells(std::move(text_));
      ordered.insert(ordered.end(), noise_.begin(), noise_.end());
      return ordered;
    }
    BLOCKS head, foot, specks;
    if (is_small) {
      head = take_running_line(places, text_, false);
      foot = take_running_line(places, text_, true);
      specks = take_specks();
      std::vector<I2BOX> upright;
      for (const RULE_LINE& rule : rules_) {
        if (rule.divides)
          text_.push_back({rule.box});
        else
          upright.push_back(rule.box);
      }
      constexpr std::size_t MOST_COLUMNS = 200;  // a drawing has more rules
      if (upright.size() <= MOST_COLUMNS) reader.set_upright_rules(std::move(upright));
      sort_out_inserts(places, text_, inserts_);
    }
    reader.read(std::move(head), {});
    reader.read(std::move(text_), std::move(inserts_));
    reader.read(std::move(foot), {});
    put_back(specks, ordered);
    ordered.insert(ordered.end(), noise_.begin(), noise_.end());
    return ordered;
  }

 private:
  // Dirt that passes for a few letters stands anywhere, and says nothing of columns and rows. Without running text they
  // may be a table's.
  BLOCKS take_specks() {
    constexpr std::size_t RUNNING_TEXT = 200;  // letters
    if (text_.empty()) return {};
    const BLOCK& longest = std::ranges::max(text_, {}, &BLOCK::letters);
    if (!longest.is_prose || longest.letters < RUNNING_TEXT) return {};
    const i32 height = longest.letter_height;
    const auto is_speck = [height](const BLOCK& b) {
      if (!b.region || b.letters == 0) return false;
      if (5 * b.letter_height <= 4 * height) return b.letters <= 8;
      if (b.letters > 2) return false;
      const bool is_piece_of_rule = 3 * b.box.width() < b.box.height() && b.box.height() < 3 * height;
      return is_piece_of_rule || (2 * b.box.height() <= 3 * height && b.box.width() <= 2 * height);
    };
    const auto specks = std::ranges::stable_partition(text_, std::not_fn(is_speck));
    if (specks.size() == text_.size()) return {};
    BLOCKS taken(specks.begin(), specks.end());
    text_.erase(specks.begin(), specks.end());
    return taken;
  }

  // Each beside what is nearest: a number before the text on its right.
  void put_back(const BLOCKS& specks, std::vector<POLY_REGN*>& ordered) const {
    std::vector<std::vector<POLY_REGN*>> before(ordered.size() + 1);
    for (const BLOCK& speck : specks) {
      const auto distance = [&](const POLY_REGN* region) {
        const I2BOX box = turned(region->box, turn_);
        return std::max(0, -i32{box.h_overlap(speck.box)}) + std::max(0, -i32{box.v_overlap(speck.box)});
      };
      const auto nearest = std::ranges::min_element(ordered, {}, distance);
      const I2BOX box = turned((*nearest)->box, turn_);
      const bool is_first = speck.box.x1 <= box.x0 || speck.box.y1 <= box.y0;
      before[nearest - ordered.begin() + !is_first].push_back(speck.region);
    }
    std::vector<POLY_REGN*> all = std::move(before[0]);
    for (std::size_t i = 0; i < ordered.size(); ++i) {
      all.push_back(ordered[i]);
      all.insert(all.end(), before[i + 1].begin(), before[i + 1].end());
    }
    ordered = std::move(all);
  }

  // Text flows past a frame as it does past a picture, whatever stands in it.
  void close_frames(int frames_left) {
    const i32 slack = PLACES(box_).slack();
    std::vector<I2BOX> lines;
    for (const RULE_LINE& rule : rules_) lines.push_back(rule.box);
    for (const I2BOX& frame : ruled_frames(lines, slack)) {
      I2BOX reach = frame;
      reach.outset(slack);
      // But for some dirt that a text has taken in.
      const auto is_inside = [&reach](const I2BOX& box) {
        return reach.overlaps(box) &&
               10 * i64{reach.h_overlap(box)} * reach.v_overlap(box) >= 9 * i64{box.width()} * box.height();
      };
      const auto crosses = [&](const BLOCK& b) { return b.box.overlaps(frame) && !is_inside(b.box); };
      if (std::ranges::any_of(text_, crosses)) continue;
      std::vector<POLY_REGN*> framed;
      for (BLOCKS* blocks : {&text_, &inserts_})
        std::erase_if(*blocks, [&](const BLOCK& b) {
          if (!is_inside(b.box)) return false;
          if (b.region) framed.push_back(b.region);
          framed.insert(framed.end(), b.framed.begin(), b.framed.end());
          return true;
        });
      std::vector<RULE_LINE> rules;  // those of the frame itself are none of its content
      I2BOX inner = frame;
      inner.outset(-slack);
      std::erase_if(rules_, [&](const RULE_LINE& rule) {
        if (inner.contains(rule.box)) rules.push_back(rule);
        return is_inside(rule.box);
      });
      if (framed.empty()) continue;
      framed = LEVEL(framed, std::move(rules), turn_).in_order(nullptr, frames_left);
      inserts_.push_back({.box = frame, .framed = std::move(framed)});
    }
    if (text_.empty()) text_.swap(inserts_);
  }

  std::vector<RULE_LINE> rules_;
  TURN turn_;
  BLOCKS text_, inserts_;
  std::vector<POLY_REGN*> noise_;
  I2BOX box_;
};

// A worn rule comes in pieces, none of which may reach over two columns. Those of tables side by side end where these
// do.
void join_worn_rules(std::vector<RULE_LINE>& rules, const std::vector<I2BOX>& texts) {
  constexpr i32 SAME_LINE = 8, SLOPE = 60;  // pixels; one in so many
  constexpr i32 BESIDE = 80, INSIDE = 30;   // pixels from a text, and from its edges
  constexpr std::size_t MOST_RULES = 500;   // a drawing has more
  if (rules.size() > MOST_RULES) return;
  std::ranges::stable_sort(rules, {}, [](const RULE_LINE& rule) { return rule.box.x0; });
  for (std::size_t i = 0; i < rules.size(); ++i) {
    I2BOX& line = rules[i].box;
    const auto goes_on = [&](const I2BOX& piece) {
      const i32 gap = piece.x0 - line.x1, way = (piece.x0 + piece.x1 - line.x0 - line.x1) / 2,
                rise = std::abs(piece.y0 + piece.y1 - line.y0 - line.y1) / 2;
      if (gap < 0 || gap > std::max(line.width(), piece.width()) || rise > SAME_LINE + way / SLOPE) return false;
      const I2BOX between(line.x1, std::min(line.y0, piece.y0), piece.x0, std::max(line.y1, piece.y1));
      const auto breaks_off = [&](const I2BOX& text) {
        const auto is_inside = [&text](i32 x) { return x - text.x0 > INSIDE && text.x1 - x > INSIDE; };
        return -text.v_overlap(between) < BESIDE && (is_inside(between.x0) || is_inside(between.x1));
      };
      return std::ranges::any_of(texts, breaks_off) &&
             std::ranges::none_of(texts, [&between](const I2BOX& text) { return text.overlaps(between); });
    };
    for (std::size_t next = i + 1; rules[i].divides && next < rules.size(); ++next) {
      if (!rules[next].divides || !goes_on(rules[next].box)) continue;
      line |= rules[next].box;
      rules.erase(rules.begin() + static_cast<std::ptrdiff_t>(next--));
    }
  }
}

// The rules below two items side by side may lie in one line, and be taken for one. The rule between the columns runs
// on through it.
void part_at_column_rules(std::vector<RULE_LINE>& rules) {
  constexpr i32 MARGIN = 8;                 // pixels
  constexpr std::size_t MOST_RULES = 2000;  // a drawing has more
  if (rules.size() > MOST_RULES) return;
  for (std::size_t i = 0; i < rules.size(); ++i) {
    const I2BOX line = rules[i].box;
    if (!rules[i].divides) continue;
    const auto parts = [&line](const RULE_LINE& rule) {
      const I2BOX& box = rule.box;
      const i32 runs_on = std::max<i32>(40, box.height() / 20);  // a worn one is followed a little too far
      return !rule.divides && box.x0 > line.x0 + MARGIN && box.x1 < line.x1 - MARGIN && box.y0 < line.y0 - runs_on &&
             box.y1 > line.y1 + runs_on;
    };
    const auto column_rule = std::ranges::find_if(rules, parts);
    if (column_rule == rules.end()) continue;
    const I2BOX between = column_rule->box;
    rules[i].box.x1 = static_cast<i16>(between.x0 - MARGIN);
    rules.push_back({I2BOX(between.x1 + MARGIN, line.y0, line.x1, line.y1), true});  // may cross another one
  }
}

}  // namespace

void regions_sort_reading_order(std::vector<POLY_REGN*>& regions, const POLY_REGN* around) {
  std::ranges::stable_sort(
      regions, {}, [](const POLY_REGN* r) { return std::tuple(r->box.y0, r->box.x0, r->box.y1, r->box.x1, r->type); });
  const TURN turn = turn_of_level(regions);
  std::vector<RULE_LINE> rules;
  if (around && regions.size() <= TOO_MANY)
    for (const ZONE_PART* part : around->rule_parts) {
      const bool is_level = part->kind == PART_HORIZONTAL || part->kind == PART_GRID_HORIZONTAL;
      if (!part->box.is_empty()) rules.push_back({turned(part->box, turn), is_level == (turn == TURN::NONE)});
    }
  std::vector<I2BOX> texts;
  for (const POLY_REGN* region : regions) texts.push_back(turned(region->box, turn));
  join_worn_rules(rules, texts);
  part_at_column_rules(rules);
  LEVEL level(regions, std::move(rules), turn);
  const bool is_page = !around || !around->parent;
  const std::unique_ptr<READING_VIEW> view =
      is_page && regions.size() > 1 ? READING_VIEW::create(turned(level.box(), opposite(turn))) : nullptr;
  regions = level.in_order(view.get());
}

i32 region_compare_position(const POLY_BASE& a, const POLY_BASE& b) { return compare_position(a.box, b.box); }

}  // namespace zenk
