/*
 * Keeps the list of text pieces that a pass still has to try, and wakes a piece when something
 * changes in an area it has looked at. Time is counted in now_, which put_in_order() moves on at
 * the start and at the end of a pass; comparing it with woken_at tells what is due. The list is
 * open_, sorted by rank. Pieces woken during a pass wait in late_ to be tried by that pass, or in
 * awake_ until put_in_order() merges them into open_.
 */
#include "Engine/pparse/text_lines/join_agenda.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace zenk {

namespace {

constexpr i64 BEFORE_ALL = std::numeric_limits<i64>::min(), AFTER_ALL = std::numeric_limits<i64>::max();

bool by_rank(const TEXT_PIECE* a, const TEXT_PIECE* b) { return a->rank < b->rank; }
bool comes_later(const TEXT_PIECE* a, const TEXT_PIECE* b) { return a->rank > b->rank; }

}  // namespace

void JoinAgenda::assign(std::vector<TEXT_PIECE*> pieces, const BoxIndex& boxes) {
  clear();
  looked_at_ = boxes;
  states_.resize(static_cast<u32>(boxes.size()));
  for (TEXT_PIECE* piece : pieces) state(*piece) = {.piece = piece, .looked_at = piece->box};
  highest_ = boxes.size();
  open_ = std::move(pieces);
}

void JoinAgenda::start(std::string_view pass, Order order) {
  const auto [last_run, is_new] = last_run_.try_emplace(std::string(pass), 0);
  if (is_new) list_all();  // what the others have done with may be something for this one
  put_in_order();
  // A piece woken while this pass last ran is due again, as next() compares with >=. Say pass A
  // runs at times 1 and 5, and B at 3: in the run at 5, a piece woken at 1 is due, while one last
  // woken at 0 is dropped, since B has run after that too.
  since_ = std::exchange(last_run->second, now_);
  oldest_ = now_;
  for (const auto& [name, time] : last_run_) oldest_ = std::min(oldest_, time);
  order_ = order;
  at_ = kept_ = 0;
  turn_ = BEFORE_ALL;
}

void JoinAgenda::list_all() {
  if (!std::exchange(has_dropped_, false)) return;
  for (STATE& its : states_) {
    if (!its.piece || its.piece->merged() || std::exchange(its.listed, true)) continue;
    awake_.push_back(its.piece);
  }
}

TEXT_PIECE* JoinAgenda::next() {
  for (;;) {
    TEXT_PIECE* piece = nullptr;
    // A woken piece takes its turn by rank among those of open_, as if it had stood there all
    // along.
    if (!late_.empty() && (at_ == open_.size() || late_.front()->rank < open_[at_]->rank)) {
      std::ranges::pop_heap(late_, comes_later);
      piece = late_.back();
      late_.pop_back();
      if (piece->merged()) continue;
      STATE& its = state(*piece);
      its.queued = false;
      if (!std::exchange(its.listed, true)) awake_.push_back(piece);
    } else if (at_ < open_.size()) {
      piece = open_[at_++];
      if (piece->merged()) continue;
      STATE& its = state(*piece);
      const bool is_due = its.woken_at >= since_;
      its.listed = is_due || its.woken_at >= oldest_;
      has_dropped_ |= !its.listed;
      // Closes the gaps in place: kept_ never overtakes at_, so nothing unread is overwritten.
      if (its.listed) open_[kept_++] = piece;
      if (!is_due) continue;
    } else {
      open_.resize(kept_);
      put_in_order();
      return nullptr;
    }
    state(*piece).tried_at = now_;
    turn_ = piece->rank;
    return piece;
  }
}

void JoinAgenda::tried(const TEXT_PIECE& piece, const I2BOX& looked_at) {
  STATE& its = state(piece);
  if (piece.merged() || its.looked_at.contains(looked_at)) return;
  its.looked_at |= looked_at;
  looked_at_.set(piece.place, its.looked_at);
}

void JoinAgenda::absorbed(const TEXT_PIECE& piece, TEXT_PIECE& by) {
  if (empty()) return;
  looked_at_.set(piece.place, {});
  if (!by.box.contains(piece.box)) changed(piece.box);
  // Who knows that the one has changed need not be told of the other.
  const STATE &its = state(piece), &survivor = state(by);
  // The survivor takes over the area only if it loses nothing by that: its own is out of date or
  // lies inside.
  if (its.told_at == now_ && (survivor.told_at != now_ || its.told.contains(survivor.told))) tell(by, its.told);
}

void JoinAgenda::changed(TEXT_PIECE& piece) {
  if (empty()) return;
  const STATE& its = state(piece);
  const I2BOX &box = piece.box, told = its.told;
  if (its.told_at != now_ || order_ == Order::from_first) {
    changed(box);
  } else {
    // One may absorb thousands of others, one by one: only where it has grown somebody may not know it yet.
    changed(I2BOX(box.x0, box.y0, told.x0, box.y1));
    // If told is (10, 10, 50, 20) and the box has grown to (10, 10, 80, 20), only this strip, from
    // 50 to 80, has an area.
    changed(I2BOX(told.x1, box.y0, box.x1, box.y1));
    changed(I2BOX(box.x0, box.y0, box.x1, told.y0));
    changed(I2BOX(box.x0, told.y1, box.x1, box.y1));
  }
  tell(piece, box);
}

void JoinAgenda::tell(TEXT_PIECE& piece, const I2BOX& box) {
  STATE& its = state(piece);
  if (its.told_at != now_) changed_.push_back(&piece);
  its.told = box;
  its.told_at = now_;
}

void JoinAgenda::changed(const I2BOX& area) {
  looked_at_.for_each(area, [this](i32 place) {
    STATE& its = states_[static_cast<u32>(place)];
    its.woken_at = now_;
    // Only from_first gives a second try within one pass. Otherwise a listed piece stays where it
    // is, and the new woken_at makes it due.
    const bool again = order_ == Order::from_first && its.tried_at == now_;
    if (its.queued || (its.listed && !again)) return;
    if (its.piece->rank > turn_ || order_ == Order::from_first) {
      its.queued = true;
      late_.push_back(its.piece);
      std::ranges::push_heap(late_, comes_later);
    } else {
      its.listed = true;
      awake_.push_back(its.piece);
    }
  });
}

// Gives pieces whose bottoms have moved their new ranks, and sorts what is open.
void JoinAgenda::put_in_order() {
  // Past all ranks and onwards, so that changed() puts what it wakes below into awake_, which is
  // merged here, and not into late_.
  turn_ = AFTER_ALL;
  order_ = Order::onwards;
  std::erase_if(changed_, [](const TEXT_PIECE* piece) { return piece->merged(); });
  // Somebody may have looked at these between two of their changes.
  for (const TEXT_PIECE* piece : changed_) changed(piece->box);
  const auto kept_bottom = [this](const TEXT_PIECE* piece) {
    return rank_at(piece->box.y1, lowest_) <= piece->rank && piece->rank <= rank_at(piece->box.y1, highest_);
  };
  std::erase_if(changed_, kept_bottom);
  // Unlisting takes them out of open_ and awake_ below; they come back once, with their new ranks.
  for (const TEXT_PIECE* piece : changed_) state(*piece).listed = false;
  const auto is_out = [this](const TEXT_PIECE* piece) { return piece->merged() || !state(*piece).listed; };
  std::erase_if(open_, is_out);
  std::erase_if(awake_, is_out);
  // As a stable sort by the bottoms puts them: one that has moved down comes before its equals, others behind them.
  std::ranges::sort(changed_, by_rank);
  const auto moves_down = [](const TEXT_PIECE* piece) { return piece->rank < rank_at(piece->box.y1, 0); };
  const auto up = std::stable_partition(changed_.begin(), changed_.end(), moves_down);
  for (auto at = up; at != changed_.begin();) {
    // Going backwards keeps their order: with lowest_ at 0, the later of two gets -1 and the
    // earlier -2, both before equals numbered from 0.
    TEXT_PIECE& piece = **--at;
    piece.rank = rank_at(piece.box.y1, --lowest_);
  }
  for (auto at = up; at != changed_.end(); ++at) (*at)->rank = rank_at((*at)->box.y1, ++highest_);
  for (TEXT_PIECE* piece : changed_) {
    state(*piece).listed = true;
    awake_.push_back(piece);
  }
  changed_.clear();
  // Puts told_at and tried_at of all pieces out of date at once, without touching them.
  ++now_;
  if (awake_.empty()) return;

  std::ranges::sort(awake_, by_rank);
  std::vector<TEXT_PIECE*> all;
  all.reserve(open_.size() + awake_.size());
  auto from = open_.begin();
  for (TEXT_PIECE* piece : awake_) {
    const auto to = std::upper_bound(from, open_.end(), piece, by_rank);
    all.insert(all.end(), from, to);
    all.push_back(piece);
    from = to;
  }
  all.insert(all.end(), from, open_.end());
  open_.swap(all);
  awake_.clear();
}

}  // namespace zenk
