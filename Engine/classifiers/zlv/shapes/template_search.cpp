/*
 * Measures how far a glyph's bitmap lies from templates and turns near ones into scored matches. A
 * set with a tree is searched best first: the glyph's ink gives each branch a share of
 * probability, and the likeliest leaves are scanned until enough matches or leaves are reached; a
 * set without a tree is measured whole. Built-in templates follow in both cases. Ranking is a
 * separate step after all sets are done: it adjusts scores by width, keeps the best match for each
 * code and sorts. Trees are read and written in one fixed order, parent before children.
 */
#include "Engine/classifiers/zlv/shapes/template_search.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <utility>

#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/shapes/network_files.h"
#include "host/base/wide_code.h"

namespace zenk {

namespace {

// --- The distance ---

// A bitmap as nine blocks of 4 x 4 pixels, each in 16 bits with its top row first.
struct BLOCKS {
  u64 first_four, next_four, last;

  explicit BLOCKS(const ZLV_TEMPLATE_ENTRY& entry)
      : first_four(load(entry, 0)), next_four(load(entry, 8)), last(load(entry, 10) & 0xffff) {}

 private:
  static u64 load(const ZLV_TEMPLATE_ENTRY& entry, std::size_t from) {
    static_assert(std::endian::native == std::endian::little);
    u64 word;
    std::memcpy(&word, &entry.bits[from], sizeof word);
    // Bytes are swapped so that the first one is the highest, which puts each block's rows in
    // order from the top bits down.
    return __builtin_bswap64(word);
  }
};

// The library's function for it is a call and a table on processors that cannot do it. In this form compilers see what
// is meant where they can.
inline i32 count_bits(u64 word) {
  // Counts in fields of two bits, then four, then eight; the multiplication adds the eight byte
  // sums into the top byte. Two set bits, 11, become 11 - 01 = 10, that is 2.
  word -= word >> 1 & 0x5555555555555555;
  word = (word & 0x3333333333333333) + (word >> 2 & 0x3333333333333333);
  return static_cast<i32>(((word + (word >> 4)) & 0x0f0f0f0f0f0f0f0f) * 0x0101010101010101 >> 56);
}

// Pixels, pairs of them side by side, and pairs one above the other.
inline i32 weight_of(u64 differing) {
  // The masks take away the pixels that a shift would carry into another row or block. Clustered
  // differences cost more than scattered ones: a 2 x 2 square within a block weighs 4 + 2 + 2 = 8,
  // four lone pixels weigh 4. Pairs across a block's border do not count.
  constexpr u64 NOT_LEFTMOST = 0x7777777777777777, NOT_TOP = 0x0fff0fff0fff0fff;
  return count_bits(differing) + count_bits(differing & (differing & NOT_LEFTMOST) << 1) +
         count_bits(differing & (differing & NOT_TOP) << 4);
}
inline i32 distance_of(const BLOCKS& a, const BLOCKS& b) {
  return weight_of(a.first_four ^ b.first_four) + weight_of(a.next_four ^ b.next_four) + weight_of(a.last ^ b.last);
}

// Without a branch this is quicker than any test for what need not be measured.
ZENK_WIDE
void measure_all(const std::vector<ZLV_TEMPLATE_ENTRY>& templates, const BLOCKS& sample, std::vector<u16>& distances) {
  const std::size_t count = templates.size();
  // `distances` must already be as long as `templates`. A block weighs at most 16 + 12 + 12 = 40,
  // nine of them 360, so u16 is wide enough.
  for (std::size_t i = 0; i < count; ++i) distances[i] = static_cast<u16>(distance_of(BLOCKS(templates[i]), sample));
}

// --- One set ---

// How thoroughly each level searches.
struct LEVEL {
  std::size_t fewest_leaves, most_leaves;
  i32 slack;              // beyond a template's own limit
  i32 least_likely_leaf;  // in 1/512 of the first one's probability
};
// Levels 0 to 2 serve ordinary pages, 3 to 5 those of low resolution. A limit of 51 is about a
// tenth of the first leaf's probability, 26 about a twentieth.
constexpr std::array<LEVEL, 6> LEVELS{
    {{2, 5, 0, 51}, {3, 5, 8, 51}, {4, 5, 12, 51}, {5, 6, 10, 26}, {7, 7, 16, 26}, {8, 8, 20, 26}}};
constexpr std::array<LEVEL, 6> LEVELS_WITHOUT_NETWORKS{
    {{1, 1, 0, 51}, {1, 1, 6, 51}, {1, 1, 10, 51}, {1, 1, 6, 26}, {1, 1, 12, 26}, {1, 1, 16, 26}}};

constexpr i32 NARROWEST_DASH = 5;        // pixels
constexpr std::size_t UPRIGHT_BAR = 59;  // place of the template that stands for one

// One search of one set. It holds references to the caller's objects and must not outlive them.
// The queue starts empty and is filled for a single walk through the tree, so each search needs a
// new object.
class SET_SEARCH {
 public:
  SET_SEARCH(const ZLV_SEARCH& search, ZLV_TEMPLATE_SET& set, i32 level, ZLV_MATCH_LIST& list)
      : search_(search), set_(set), list_(list), sample_(search.sample.entry), aspect_(search.sample.aspect()) {
    const bool uses_networks = search.engine.page_params[ZLV_USES_NETWORKS] != 0;
    level_ = (uses_networks ? LEVELS : LEVELS_WITHOUT_NETWORKS)[static_cast<std::size_t>(std::min(level, 5))];
  }

  void scan_likely_leaves(std::size_t enough) {
    // A new stamp makes all marks of earlier searches invalid without clearing them. When the
    // counter wraps to 0, old marks could look current, so they are wiped and counting starts at
    // 1.
    if (++set_.stamp == 0) {
      set_.stamp = 1;
      std::ranges::fill(set_.visited, u8{0});
    }
    queue_.push_back({WHOLE, 0});
    const NODE first = zlv_tree_next_leaf();
    if (first.probability == 0) return;
    zlv_scan_tree_leaf(first);
    // With a first leaf of 60000 and a limit of 51, later leaves need 51 * 60000 >> 9 = 5976.
    const u32 cut = static_cast<u32>(level_.least_likely_leaf) * first.probability >> 9;
    for (std::size_t leaves = 1;; ++leaves) {
      // At level 0 with networks, two leaves are scanned even if there are enough matches, and
      // five at most. A leaf below the cut ends the search sooner, since leaves come in falling
      // order of probability.
      if (leaves >= level_.fewest_leaves && (list_.matches.size() >= enough || leaves >= level_.most_leaves)) return;
      const NODE leaf = zlv_tree_next_leaf();
      if (leaf.probability == 0 || leaf.probability < cut) return;
      zlv_scan_tree_leaf(leaf);
    }
  }

  void scan_all() {
    std::vector<u16> distances(set_.templates.size());
    measure_all(set_.templates, sample_, distances);
    // Aspects 2 and 3 are glyphs from a quarter to just under half as wide as high.
    const bool is_half_as_wide = aspect_ == 2 || aspect_ == 3;
    for (std::size_t i = 0; i < distances.size(); ++i) {
      const ZLV_TEMPLATE_ENTRY& entry = set_.templates[i];
      const i32 distance = distances[i], limit = entry.limit + level_.slack;
      if (distance < limit && is_present(entry) && zlv_size_class_fits(entry))
        zlv_add_match_candidate(entry, distance);
      else if (is_half_as_wide && 2 * distance <= 3 * limit && is_present(entry))
        add_as_bar(entry, distance, limit);
    }
  }

  void zlv_scan_extra_templates() {
    // These are in no tree and carry no visited mark, so each searched set tries them anew. The
    // ranking later removes repeated codes.
    for (const ZLV_TEMPLATE_ENTRY& entry : search_.engine.extra_templates)
      if (is_present(entry) && !is_misleading(entry)) try_template(entry);
  }

 private:
  struct NODE {
    u32 probability, place;
  };
  // Probabilities are whole numbers out of this. Multiplied by 1024, they still fit 32 bits.
  static constexpr u32 WHOLE = 100000;

  bool is_present(const ZLV_TEMPLATE_ENTRY& entry) const { return search_.engine.charset->present[entry.character()]; }

  // Whether the glyph is about as wide, for its height, as the template.
  bool zlv_size_class_fits(const ZLV_TEMPLATE_ENTRY& entry) const {
    if (entry.character() == '-' && search_.glyph_width < NARROWEST_DASH) return false;
    const bool is_wide = entry.aspect & 0x80;
    // Templates pack three things into `aspect`: the width class in the low four bits, a least
    // tolerance in bits 4 to 6, and in bit 7 a usual tolerance of 4 instead of 5. A template with
    // 0x61 accepts a glyph of class 7: the difference is 6, and max(5, 6) = 6.
    const i32 usual = aspect_ < 3 || aspect_ > 13 ? 3 : is_wide ? 4 : 5;
    return std::abs(aspect_ - (entry.aspect & 15)) <= std::max(usual, entry.aspect >> 4 & 7);
  }

  void try_template(const ZLV_TEMPLATE_ENTRY& entry) {
    const i32 limit = entry.limit + level_.slack;
    if (!zlv_size_class_fits(entry)) return;
    const i32 distance = distance_of(BLOCKS(entry), sample_);
    if (distance < limit) zlv_add_match_candidate(entry, distance);
  }

  // In the grid, a solid upright bar looks like a dash, and may look like a comma.
  void add_as_bar(const ZLV_TEMPLATE_ENTRY& entry, i32 distance, i32 limit) {
    // Distance limit - 1 is the weakest that still passes, so such a guess does not outrank real
    // likenesses. With a template limit of 40 and slack 8 it is 47 and scores 147.
    if (entry.character() == ',') zlv_add_match_candidate(entry, limit - 1);
    // The set must be large enough to have a template at UPRIGHT_BAR.
    if (entry.character() != '-' || distance >= 3 * limit / 2 || set_.templates.size() <= UPRIGHT_BAR) return;
    const ZLV_TEMPLATE_ENTRY& bar = set_.templates[UPRIGHT_BAR];
    if (zlv_template_distance(bar, search_.sample.entry) < 3 * limit / 2) zlv_add_match_candidate(bar, limit - 1);
  }

  // Two of the built-in templates look like foreign letters unless these pixels are as they should be.
  bool is_misleading(const ZLV_TEMPLATE_ENTRY& entry) const {
    const auto& bits = search_.sample.entry.bits;
    // Column 7 is the one inked among columns 4 to 7 of rows 0 and 1, and rows 2 and 3 have paper
    // there.
    if (entry.character() == 'n') return bits[2] == 0x11 && bits[3] == 0;
    if (entry.character() != 'J') return false;
    // Ink in the upper right corner, paper in the lower right one. The next line also turns away
    // glyphs less than half as wide as high.
    const bool has_hook = (bits[4] & 0x31) != 0 && (bits[17] & 0x13) == 0;
    return !has_hook || 2 * (search_.glyph_width - 1) < search_.glyph_height - 1;
  }

  void zlv_add_match_candidate(const ZLV_TEMPLATE_ENTRY& entry, i32 distance) {
    const i32 limit = entry.limit;
    i32 score = 240;
    // Distance 0 scores 1000 and the template's own limit 240; the slack beyond it leads down
    // towards 0. With limit 40 and slack 8, distance 10 gives 1000 - 190 = 810 and distance 45
    // gives 240 - 66 = 174.
    if (distance < limit)
      score = 1000 - distance * 760 / limit;
    else if (distance > limit)
      score = std::max(240 + (limit - distance) * 120 / (level_.slack + 1), 0);
    if (search_.is_core) {
      // A core has lost detail, so it counts for less: 810 becomes 750, and 675 if the glyph may
      // be an upright bar.
      score = score < 121 ? 60 : score - 60;
      if (search_.has_bar_on_top) score = score * 9 / 10;
    }
    list_.matches.push_back({.code = entry.code, .score = score, .aspect = entry.aspect});
  }

  void zlv_scan_tree_leaf(const NODE& leaf) {
    for (const u16 place : set_.tree[leaf.place].templates) {
      // Leaves may share templates; the stamp keeps one from entering the list twice.
      if (set_.visited[place] == set_.stamp) continue;
      set_.visited[place] = set_.stamp;
      if (is_present(set_.templates[place])) try_template(set_.templates[place]);
    }
  }

  // The most likely leaf that was not seen yet; probability 0 when there is none.
  NODE zlv_tree_next_leaf() {
    while (!queue_.empty()) {
      // The back of the queue is the likeliest node. A child cannot be likelier than its parent,
      // so the first leaf to appear here is the likeliest one left.
      const NODE next = queue_.back();
      queue_.pop_back();
      const ZLV_TREE_NODE& node = set_.tree[next.place];
      if (node.kind & ZLV_TREE_NODE::LEAF) return next;
      const u32 share = share_of_first(node);
      put_in_queue(node.children[0], share, next.probability);
      put_in_queue(node.children[1], 1024 - share, next.probability);
    }
    return {0, 0};
  }

  // Sorted, the most likely last; of equals the newest.
  void put_in_queue(u32 place, u32 share, u32 whole) {
    constexpr u32 NEGLIGIBLE = 101;  // of 1024
    // The two shares add up to 1024, so at most one child is dropped. A share of 900 keeps both,
    // at 87890 and 12109 of 100000; a share of 930 leaves 94 for the other, which goes.
    if (share < NEGLIGIBLE) return;
    const NODE node{share * whole / 1024, place};
    const auto is_less = [](const NODE& a, const NODE& b) { return a.probability < b.probability; };
    queue_.insert(std::upper_bound(queue_.begin(), queue_.end(), node, is_less), node);
  }

  // How likely the glyph belongs to the first child, of 1024.
  u32 share_of_first(const ZLV_TREE_NODE& node) const {
    i64 value = 0;
    // Weights are stored as bytes around 127: lower ones add to the sum, higher ones take from it.
    // Pixels of paper add nothing.
    for (const u8 pixel : search_.sample.positions) value += 127 - node.weights[pixel];
    if (node.kind & ZLV_TREE_NODE::TWO_LIMITS) {
      // A sum equal to `a` gives z = 500 and an even share of 512; one lower by half of `b` gives
      // z = 750 and 921. The reader has made sure that `b` is not 0, and z and 1000 - z cannot
      // both be 0 below.
      const i64 z = std::clamp<i64>((i64{node.a} - value) * 500 / node.b + 500, 0, 1000);
      return static_cast<u32>(z * z * 1024 / ((1000 - z) * (1000 - z) + z * z));
    }
    // Beyond 512 on either side the choice is certain and the other child is dropped. In between,
    // the curve's -499 to 499 becomes a share of 1 to 1022, and x = 0 gives 512.
    const i64 x = 2 * (i64{node.b} + value);
    if (x >= 512) return 1024;
    if (x <= -512) return 0;
    return static_cast<u32>((500 + zlv_activation(static_cast<i32>(x))) * 1024 / 1000);
  }

  const ZLV_SEARCH& search_;
  ZLV_TEMPLATE_SET& set_;
  ZLV_MATCH_LIST& list_;
  const BLOCKS sample_;
  const i32 aspect_;
  LEVEL level_;
  std::vector<NODE> queue_;
};

// --- Ranking ---

// Matches of another width than the nearest ones lose a part of their score.
void lower_unlike_widths(const ZLV_SEARCH& search, ZLV_MATCH_LIST& list) {
  constexpr std::array<i32, 8> THOUSANDTHS{1000, 885, 840, 790, 745, 560, 500, 400};
  const auto difference = [&](const ZLV_MATCH_CANDIDATE& match) {
    return std::abs(search.sample.aspect() - (match.aspect & 15));
  };
  i32 least = 16;
  for (const ZLV_MATCH_CANDIDATE& match : list.matches) least = std::min(least, difference(match));
  for (ZLV_MATCH_CANDIDATE& match : list.matches) {
    // Bits 5 and 6 of the template's aspect allow some difference for free. If the nearest match
    // differs by 1 and this one by 3, with no allowance, the excess is 2 and a score of 800 falls
    // to 672.
    const i32 excess = difference(match) - std::max(least, match.aspect >> 5 & 3);
    if (excess > 0) match.score = match.score * THOUSANDTHS[static_cast<std::size_t>(std::min(excess, 7))] / 1000;
  }
}

constexpr i32 LOW = 6, LOWEST = 4;  // rows; lower glyphs are small marks

void leave_small_marks(const ZLV_SEARCH& search, ZLV_MATCH_LIST& list) {
  constexpr u32 TALL_CLASSES = ZLV_CHAR_INFO::NOT_IN_1251 | ZLV_CHAR_INFO::NOT_IN_1253 | ZLV_CHAR_INFO::READ_AGAIN;
  std::erase_if(list.matches, [&](const ZLV_MATCH_CANDIDATE& match) {
    const u16 code = match.character();
    const ZLV_CHAR_INFO* info = search.engine.charset->info(code);
    // Codes unknown to the charset have no flags to be judged by and stay. Below four rows, just
    // the dash and the full stop remain.
    return (info && info->class_flags & TALL_CLASSES) || (search.glyph_height < LOWEST && code != '-' && code != '.');
  });
}

}  // namespace

i32 zlv_template_distance(const ZLV_TEMPLATE_ENTRY& a, const ZLV_TEMPLATE_ENTRY& b) {
  return distance_of(BLOCKS(a), BLOCKS(b));
}

void zlv_search_template_set(const ZLV_SEARCH& search, ZLV_TEMPLATE_SET& set, i32 level, std::size_t enough,
                             ZLV_MATCH_LIST& list) {
  // `enough` bounds the tree walk alone; a set without a tree is measured to its end.
  SET_SEARCH in_set(search, set, level, list);
  if (set.tree.empty())
    in_set.scan_all();
  else
    in_set.scan_likely_leaves(enough);
  in_set.zlv_scan_extra_templates();
}

// Changes scores and drops matches, so it belongs after the last set has been searched. Widths
// come first, because the top score that decides what stays must be the adjusted one.
void zlv_rank_match_candidates(const ZLV_SEARCH& search, ZLV_MATCH_LIST& list) {
  lower_unlike_widths(search, list);
  if (search.glyph_height < LOW) leave_small_marks(search, list);
  const auto by_score = [](const ZLV_MATCH_CANDIDATE& a, const ZLV_MATCH_CANDIDATE& b) { return a.score < b.score; };
  const auto best = std::ranges::max_element(list.matches, by_score);
  const i32 top = best == list.matches.end() ? 0 : best->score;
  constexpr i32 NARROWEST_WINDOW = 160;
  // A quarter of the top score, but no less than 160: 900 gives 225, 500 gives 160. An empty list
  // has top 0.
  list.window = std::max(top / 4, NARROWEST_WINDOW);

  // Hundreds of templates match, and few codes: only the best of each is put in order.
  std::array<const ZLV_MATCH_CANDIDATE*, 1 << 9> best_of{};
  for (const ZLV_MATCH_CANDIDATE& match : list.matches)
    if (const auto*& known = best_of[match.character()]; !known || known->score < match.score) known = &match;
  std::vector<ZLV_MATCH_CANDIDATE> ranked;
  // The pointers lead into list.matches, which therefore stays untouched until the move below. Of
  // equal scores for one code the earlier match is kept, and scores under half the top are
  // dropped.
  for (const ZLV_MATCH_CANDIDATE& match : list.matches)
    if (best_of[match.character()] == &match && match.score >= top / 2) ranked.push_back(match);
  std::ranges::stable_sort(ranked, std::greater{}, &ZLV_MATCH_CANDIDATE::score);
  list.matches = std::move(ranked);
}

std::vector<ZLV_TREE_NODE> zlv_read_tree_node(CIoObj& stream) {
  // A split takes a node from `open` and puts its two children there: no depth can exhaust the stack.
  struct PARENT {
    std::size_t node, child;
  };
  std::vector<ZLV_TREE_NODE> tree;
  std::vector<PARENT> open{{0, 0}};
  while (!open.empty()) {
    const PARENT parent = open.back();
    open.pop_back();
    if (!tree.empty()) tree[parent.node].children[parent.child] = static_cast<u32>(tree.size());
    ZLV_TREE_NODE node;
    node.kind = stream.read_byte();
    if (node.kind & ZLV_TREE_NODE::LEAF) {
      node.templates = zlv_read_be16_array(stream, zlv_read_be16(stream));
    } else {
      const auto weights = stream.read(ZLV_GRID_PIXELS);
      node.weights.assign(weights.begin(), weights.end());
      node.b = static_cast<i32>(zlv_read_be32(stream));
      if (node.kind & ZLV_TREE_NODE::TWO_LIMITS) {
        node.a = static_cast<i32>(zlv_read_be32(stream));
        // share_of_first divides by `b` for such nodes.
        stream.require(node.b != 0);
      }
      // tree.size() is the place this node is about to take. Child 1 is put in first, so that
      // child 0 with its whole branch is read before it.
      open.push_back({tree.size(), 1});
      open.push_back({tree.size(), 0});
    }
    tree.push_back(std::move(node));
  }
  return tree;
}

void zlv_write_tree_node(ZLV_WRITER& out, const std::vector<ZLV_TREE_NODE>& tree) {
  // In the order in which they were read.
  std::vector<u32> open{0};
  while (!open.empty()) {
    // The tree must have at least a root. The reference points into `tree`, so taking the place
    // off `open` does not harm it.
    const ZLV_TREE_NODE& node = tree[open.back()];
    open.pop_back();
    out.byte(node.kind);
    if (node.kind & ZLV_TREE_NODE::LEAF) {
      out.be16(static_cast<u32>(node.templates.size()));
      for (const u16 place : node.templates) out.be16(place);
      continue;
    }
    out.write(node.weights);
    out.be32(static_cast<u32>(node.b));
    if (node.kind & ZLV_TREE_NODE::TWO_LIMITS) out.be32(static_cast<u32>(node.a));
    // Same order as in reading: child 0 ends on top and is written next. Places are not stored, as
    // the reader rebuilds them from this order.
    open.push_back(node.children[1]);
    open.push_back(node.children[0]);
  }
}

}  // namespace zenk
