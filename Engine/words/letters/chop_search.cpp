#include "Engine/words/letters/chop_search.h"

#include <algorithm>
#include <array>
#include <deque>
#include <limits>
#include <memory>
#include <unordered_map>
#include <vector>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/chop_point_finder.h"
#include "Engine/chop/separation_chopper.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/segmentation_scores.h"

namespace zenk {

namespace {

constexpr i32 NARROWEST_PIECE = 4;  // pixels

// One way to cut the clump so far: pieces to the right, and a rest to the left that is still to be cut.
struct CHOP_NODE {
  CHOP_NODE* parent = nullptr;
  i32 cost = 0;
  CHOP_PT* pending_cut = nullptr;  // of the parent's rest; made when the node's turn comes
  CLUMP* position = nullptr;       // the rest; null: it was taken whole
  TRIAL_PIECES pieces;             // of the parent's rest

  bool is_complete() const { return !position && !pending_cut; }
};

class CHOP_SEARCH {
 public:
  CHOP_SEARCH(CLUMP& start, POLY_REGN& region)
      : region_(region), start_(start), max_width_(static_cast<i32>(region.x_height * WIDEST_PIECE + 0.5f)) {}
  ~CHOP_SEARCH() {
    // Pieces refer to the clumps that they were cut from.
    while (!nodes_.empty()) nodes_.pop_back();
  }
  CHOP_SEARCH(const CHOP_SEARCH&) = delete;
  CHOP_SEARCH& operator=(const CHOP_SEARCH&) = delete;

  CLUMP* chop_search_run() {
    if (static_cast<f32>(start_.box.width()) < region_.x_height * NARROWEST_PAIR) return nullptr;
    CHOP_NODE& first = nodes_.emplace_back();
    first.position = &start_;
    queue(first);
    CHOP_NODE* best = find_complete();
    if (!best) return nullptr;
    const CLUMP* const end = region_.clumps.get_next(&start_);
    CLUMP* const piece = commit(*best);
    if (piece) finish_readings(*piece, end);
    return piece;
  }

 private:
  static constexpr f32 WIDEST_PIECE = 1.85f, NARROWEST_PAIR = 0.5f;  // x-heights
  static constexpr std::size_t MOST_NODES = 500, RING = 8;

  DLIST<CLUMP>& clumps_of(CHOP_NODE& node) { return node.parent ? node.pieces.clumps : region_.clumps; }

  // --- The queue: a ring of costs ---

  // What costs as much as a complete way from the start could only end behind it.
  void queue_if_cheaper(CHOP_NODE& node) {
    if (node.cost < best_complete_) queue(node);
  }
  void queue(CHOP_NODE& node) {
    buckets_[static_cast<std::size_t>(std::clamp(node.cost - level_, 0, 7) + level_) % RING].push_back(&node);
    ++queued_;
  }
  CHOP_NODE* take() {
    while (buckets_[static_cast<std::size_t>(level_) % RING].empty()) ++level_;
    std::deque<CHOP_NODE*>& bucket = buckets_[static_cast<std::size_t>(level_) % RING];
    CHOP_NODE* node = bucket.front();
    bucket.pop_front();
    --queued_;
    return node;
  }

  CHOP_NODE* find_complete() {
    while (queued_ > 0 && !engine_state().cancelled()) {
      CHOP_NODE& node = *take();
      if (node.cost > level_) {
        queue(node);
      } else if (!node.is_complete() && node.cost >= best_complete_) {
        continue;
      } else if (node.pending_cut) {
        if (apply_cut(node)) queue_if_cheaper(node);
      } else if (node.is_complete()) {
        return &node;
      } else if (nodes_.size() < MOST_NODES) {
        expand(node);
      }
    }
    return nullptr;
  }

  // --- Cuts ---

  void expand(CHOP_NODE& node) {
    CLUMP& rest = *node.position;
    if (node.parent) read_piece(rest);
    const i32 cost = node.cost + cost_as_letter(rest);
    const i32 lo = std::max(rest.box.x0 + NARROWEST_PIECE, rest.box.x1 - max_width_);
    const i32 hi = rest.box.x1 - NARROWEST_PIECE;
    const bool is_best = cost <= best_complete_;
    if (is_best) best_complete_ = cost;
    // A rest that reads well is not cut: no way through it would cost less.
    if (lo <= hi && cost > node.cost) cut_rest(node, rest, lo, hi);
    if (!is_best) return;
    CHOP_NODE& whole = nodes_.emplace_back();
    whole.parent = &node;
    whole.cost = cost;
    queue(whole);
  }

  void cut_rest(CHOP_NODE& node, CLUMP& rest, i32 lo, i32 hi) {
    i32 best = std::numeric_limits<i32>::max(), best_value = 0;
    if (CHOP_NODE* child = separate(node, rest)) {
      best = child->cost;
      queue_if_cheaper(*child);
    }
    find_postponed_cuts(rest);
    for (POLY_STEP* outline : rest.outlines) {
      outline_chop_list(*outline).sort(compare_chop_pts);
      for (CHOP_PT* chop : outline_chop_list(*outline)) {
        if (!is_chain_start(*chop) || !chain_lies_between(*chop, lo, hi)) continue;
        // A cut that is worse than the best one is made only when nothing cheaper is left.
        const i32 estimate = node.cost + (best_value - chop->value) / VALUE_PER_COST;
        CHOP_NODE& child = nodes_.emplace_back();
        child.parent = &node;
        child.cost = std::max(estimate, node.cost);
        child.pending_cut = chop;
        if (best > child.cost) {
          if (!apply_cut(child)) continue;
          if (child.cost < best) best = child.cost, best_value = chop->value;
        }
        queue_if_cheaper(child);
        if (nodes_.size() >= MOST_NODES) return;
      }
    }
  }

  // False: nothing came of the cut, or nothing that could be the best.
  bool apply_cut(CHOP_NODE& node) {
    CLUMP& rest = *node.parent->position;
    DLIST<CLUMP>& clumps = clumps_of(*node.parent);
    OWNED_DLIST<CHOP_PT> chain;
    copy_chop_chain(*node.pending_cut, chain);
    node.pending_cut = nullptr;
    const std::optional<PIECE_PAIR> cut = clump_cut_at_chops(rest, chain, clump_slant(rest), clumps, node.pieces);
    return cut && read_pieces(node, *cut);
  }

  CHOP_NODE* separate(CHOP_NODE& node, CLUMP& rest) {
    LETTER_REC* letter = rest.letters.front();
    DLIST<CLUMP>& clumps = clumps_of(node);
    const std::optional<CHOP_CUT> cut = letter ? sepchop_find(*letter, clumps) : std::nullopt;
    if (!cut) return nullptr;
    CHOP_NODE& child = nodes_.emplace_back();
    child.parent = &node;
    const std::optional<PIECE_PAIR> pieces = sepchop_split_copy(rest, *cut, clumps, child.pieces);
    return pieces && read_pieces(child, *pieces) ? &child : nullptr;
  }

  // --- Reading ---

  // The right piece tells what the cut costs. The rest is read when its turn comes, which is seldom.
  bool read_pieces(CHOP_NODE& node, const PIECE_PAIR& cut) {
    bool all_known = true;
    for (CLUMP* piece : {cut.left, cut.right}) {
      if (piece->line_link) clump_adjust_baseline(*piece, *piece->line_link->owner);
      if (LETTER_REC* letter = piece->letters.front()) all_known &= remember(*letter);
    }
    read_piece(*cut.right);
    node.cost = node.parent->cost + cost_as_letter(*cut.right);
    node.position = cut.left;
    return !(all_known && node.cost > best_complete_);
  }

  void read_piece(CLUMP& piece) {
    LETTER_REC* letter = piece.letters.front();
    if (!letter) return;
    if (read(*letter))
      lp_letter_seg_scores(language_pack(), *letter, region_);
    else
      letter->own_confidence = letter->confidence = NO_LETTER;
  }

  static i32 cost_as_letter(const CLUMP& clump) {
    const LETTER_REC* letter = clump.letters.front();
    return letter ? chop_cost_of_score(letter->own_confidence + letter->next_confidence) : IMPOSSIBLE;
  }

  // Pieces are known by their boxes: of those that share one only the first is read.
  static u64 key_of(const I2BOX& box) {
    return static_cast<u64>(static_cast<u16>(box.x0)) << 48 | static_cast<u64>(static_cast<u16>(box.y0)) << 32 |
           static_cast<u64>(static_cast<u16>(box.x1)) << 16 | static_cast<u16>(box.y1);
  }

  // Whether the same piece came before.
  bool remember(LETTER_REC& letter) {
    // Room beside a letter is measured only to neighbours with a candidate.
    letter.chosen = &choice_list_add(letter.candidates, choice_fallback_reject());
    return !first_of_box_.try_emplace(key_of(letter.box), FIRST_OF_BOX{&letter}).second;
  }

  // False when it can be none.
  bool read(LETTER_REC& letter) {
    FIRST_OF_BOX& first = first_of_box_.at(key_of(letter.box));
    if (!first.is_read) {
      first.is_read = true;
      first.may_be_letter = may_be_letter(*first.letter);
      if (first.may_be_letter) read_in_full(*first.letter);
    }
    if (first.letter != &letter) {
      forget_candidates(letter);
      letter_copy_choices(*first.letter, letter);
    }
    return first.may_be_letter;
  }
  // Most pieces are no letter, and pcc alone tells it.
  bool may_be_letter(LETTER_REC& letter) {
    constexpr bool ALSO_UNREAD = true;
    forget_candidates(letter);
    classset_classify_line_letter(classifier_set(), letter, 0, region_, ALSO_UNREAD, LINE_PASS::PCC);
    const CHOICE* first = letter.candidates.front();
    return !first || choice_code(*first, 0) != CODE_REJECT;
  }
  void read_in_full(LETTER_REC& letter) {
    forget_candidates(letter);
    classset_classify_line_letter(classifier_set(), letter, 0, region_);
  }
  static void forget_candidates(LETTER_REC& letter) {
    letter.chosen = nullptr;
    letter.candidates.delete_all();
    letter_set_flags(letter, LETTER_REC::PCC_RESULT | LETTER_REC::PCC_CERTAIN, false);
  }

  // --- The end ---

  // Brings the pieces of the path into the region, the last ones first. The first piece.
  CLUMP* commit(CHOP_NODE& complete) {
    CLUMP* first = nullptr;
    for (CHOP_NODE* node = &complete; node->parent; node = node->parent) {
      if (!node->position) continue;
      CHOP_NODE& parent = *node->parent;
      CLUMP& cut = *parent.position;
      // The rest of the last cut is the leftmost piece of all.
      if (!first) first = node->position;
      if (parent.parent) {
        line_install_pieces(node->pieces, cut, parent.pieces.clumps, parent.pieces.outlines, nullptr);
      } else {
        POLY_BASE* above = cut.outlines.empty() ? nullptr : cut.outlines.front()->parent;
        if (!above) above = &region_;
        line_install_pieces(node->pieces, cut, region_.clumps, above->children, above);
      }
    }
    return first;
  }

  // Where nothing could be read, pieces that are no letter may stay, too.
  void finish_readings(CLUMP& first, const CLUMP* end) {
    for (CLUMP* clump = &first; clump != end; clump = region_.clumps.get_next(clump)) {
      LETTER_REC* letter = clump->letters.front();
      if (!letter || letter->own_confidence != NO_LETTER) continue;
      read_in_full(*letter);
      lp_letter_seg_scores(language_pack(), *letter, region_);
    }
  }

  static constexpr i32 VALUE_PER_COST = 40, IMPOSSIBLE = 32;
  static constexpr i32 NO_LETTER = -185000;  // about what the language pack thinks of one that pcc refuses

  POLY_REGN& region_;
  CLUMP& start_;
  const i32 max_width_;
  std::deque<CHOP_NODE> nodes_;  // their places stay
  std::array<std::deque<CHOP_NODE*>, RING> buckets_;
  i32 queued_ = 0, level_ = 0;
  i32 best_complete_ = std::numeric_limits<i32>::max();

  struct FIRST_OF_BOX {
    LETTER_REC* letter;  // of a piece of some node
    bool is_read = false, may_be_letter = true;
  };
  std::unordered_map<u64, FIRST_OF_BOX> first_of_box_;  // looked up only
};

}  // namespace

CLUMP* try_chop(CLUMP& clump, POLY_REGN& region) { return CHOP_SEARCH(clump, region).chop_search_run(); }

i32 chop_cost_of_score(i32 score) {
  if (score > right_in(0.9)) return 0;
  if (score > right_in(0.75)) return 1;
  if (score > right_in(0.5)) return 2;
  if (score > right_in(0.25)) return 3;
  if (score > right_in(0.1)) return 4;
  return score <= NO_CONFIDENCE ? 32 : 16;
}

}  // namespace zenk
