/*
 * Hands each pass, by rank, the lines that were woken since it last ran. assign() comes first; a
 * pass then runs start() and next() until null, and reports through tried(), changed() and
 * absorbed(). The areas that tries have looked at are the link: changed() finds the lines whose
 * area meets the altered box and stamps them with now_. Those not yet listed go to late_ when
 * their turn is still ahead, otherwise to awake_, which put_in_order() merges into open_ between
 * passes.
 */
#include "Engine/pparse/line_agenda.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "Engine/pparse/text_line_records.h"

namespace zenk {

namespace {

constexpr i64 BEFORE_ALL = std::numeric_limits<i64>::min(), AFTER_ALL = std::numeric_limits<i64>::max();

bool by_rank(const CL_LINE* a, const CL_LINE* b) { return a->rank < b->rank; }
bool comes_later(const CL_LINE* a, const CL_LINE* b) { return a->rank > b->rank; }

}  // namespace

void LineAgenda::assign(std::span<const std::unique_ptr<CL_LINE>> lines) {
  clear();
  states_.resize(lines.size());
  for (std::size_t i = 0; i < lines.size(); ++i) {
    states_[i].line = lines[i].get();
    states_[i].looked_at = lines[i]->box;
    open_.push_back(lines[i].get());
  }
  looked_at_.assign(static_cast<i32>(lines.size()), [&lines](i32 i) { return lines[static_cast<u32>(i)]->box; });
}

LineAgenda::STATE& LineAgenda::state(const CL_LINE& line) { return states_[static_cast<u32>(line.place)]; }

void LineAgenda::start(std::string_view pass) {
  put_in_order();
  // A new name yields 0, the initial woken_at, so a first run finds every open, unmerged line due.
  // If a pass ran at 3 and starts again at 5, lines stamped 3 or later are due.
  since_ = std::exchange(last_run_[std::string(pass)], now_);
  oldest_ = now_;
  for (const auto& [name, time] : last_run_) oldest_ = std::min(oldest_, time);
  at_ = kept_ = 0;
  turn_ = BEFORE_ALL;
}

CL_LINE* LineAgenda::next() {
  for (;;) {
    if (!late_.empty() && (at_ == open_.size() || late_.front()->rank < open_[at_]->rank)) {
      std::ranges::pop_heap(late_, comes_later);
      CL_LINE* line = late_.back();
      late_.pop_back();
      if (line->merged()) continue;
      awake_.push_back(line);
      turn_ = line->rank;
      return line;
    }
    if (at_ == open_.size()) {
      // Only reaching the end trims open_ to the lines compacted at its front; a pass that stopped
      // earlier would leave stale entries behind them.
      open_.resize(kept_);
      put_in_order();
      return nullptr;
    }
    CL_LINE* line = open_[at_++];
    if (line->merged()) continue;
    STATE& its = state(*line);
    turn_ = line->rank;
    const bool is_due = its.woken_at >= since_;
    // With since_ 5 and oldest_ 3, a line woken at 4 is not due here but stays listed for the pass
    // that last ran at 3.
    its.listed = is_due || its.woken_at >= oldest_;
    if (its.listed) open_[kept_++] = line;
    if (is_due) return line;
  }
}

void LineAgenda::tried(const CL_LINE& line, const I2BOX& looked_at) {
  STATE& its = state(line);
  if (line.merged() || its.looked_at.contains(looked_at)) return;
  its.looked_at |= looked_at;
  looked_at_.set(line.place, its.looked_at);
}

void LineAgenda::absorbed(CL_LINE& line, CL_LINE& by) {
  if (states_.empty()) return;
  STATE& its = state(line);
  looked_at_.set(line.place, {});
  // Who knows that the one has changed need not be told of the other.
  const STATE& survivor = state(by);
  if (its.told_at == now_ && (survivor.told_at != now_ || its.told.contains(survivor.told))) tell(by, its.told);
}

void LineAgenda::changed(CL_LINE& line) {
  if (states_.empty()) return;
  const STATE& its = state(line);
  const I2BOX &box = line.box, told = its.told;
  if (its.told_at != now_) {
    wake(box);
  } else {
    // A line may take in thousands of others, one by one: only where it has grown somebody may not know it yet.
    wake({box.x0, box.y0, told.x0, box.y1});
    // If told spans 10 to 50 across and the box 10 to 80 in the same rows, only this strip, 50 to
    // 80, is not flat.
    wake({told.x1, box.y0, box.x1, box.y1});
    wake({box.x0, box.y0, box.x1, told.y0});
    wake({box.x0, told.y1, box.x1, box.y1});
  }
  tell(line, box);
}

void LineAgenda::tell(CL_LINE& line, const I2BOX& box) {
  STATE& its = state(line);
  if (its.told_at != now_) changed_.push_back(&line);
  its.told = box;
  its.told_at = now_;
}

void LineAgenda::wake(const I2BOX& area) {
  looked_at_.for_each(area, [this](i32 place) {
    STATE& its = states_[static_cast<u32>(place)];
    its.woken_at = now_;
    if (its.listed) return;
    its.listed = true;
    if (its.line->rank > turn_) {
      late_.push_back(its.line);
      std::ranges::push_heap(late_, comes_later);
    } else {
      awake_.push_back(its.line);
    }
  });
}

// Gives lines that have grown downwards their new ranks, and sorts what is open.
void LineAgenda::put_in_order() {
  // No rank lies beyond this, so the wakes below fill awake_ and not late_, which is not drained
  // here.
  turn_ = AFTER_ALL;
  std::erase_if(changed_, [](const CL_LINE* line) { return line->merged(); });
  // Somebody may have looked at these between two of their changes.
  for (const CL_LINE* line : changed_) wake(line->box);
  std::erase_if(changed_, [this](const CL_LINE* line) { return line->rank >= line_rank(line->box.y1, newest_); });
  // Highest old rank first, as newest_ counts down: two lines that now both end at row 130 may get
  // -1 and -2, and the one that came first still does.
  std::ranges::sort(changed_, comes_later);
  // They leave both lists before their ranks change, or the sorting of open_ would no longer hold.
  for (const CL_LINE* line : changed_) state(*line).listed = false;
  const auto is_out = [this](const CL_LINE* line) { return line->merged() || !state(*line).listed; };
  std::erase_if(open_, is_out);
  std::erase_if(awake_, is_out);
  for (CL_LINE* line : changed_) {
    line->rank = line_rank(line->box.y1, --newest_);
    state(*line).listed = true;
    awake_.push_back(line);
  }
  changed_.clear();
  ++now_;
  if (awake_.empty()) return;

  std::ranges::sort(awake_, by_rank);
  std::vector<CL_LINE*> all;
  all.reserve(open_.size() + awake_.size());
  auto from = open_.begin();
  for (CL_LINE* line : awake_) {
    const auto to = std::upper_bound(from, open_.end(), line, by_rank);
    all.insert(all.end(), from, to);
    all.push_back(line);
    from = to;
  }
  all.insert(all.end(), from, open_.end());
  open_.swap(all);
  awake_.clear();
}

}  // namespace zenk
