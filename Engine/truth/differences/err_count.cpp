/*
 * Compares a list of true items with the list that the engine read, and turns the links between
 * them into counts of errors. A comparison has a fixed order: the items are copied, linked ones
 * are gathered into groups that give each item a state, and the states are then judged and
 * counted, with virtual checks through which a derived class can explain an error away. The
 * judging leaves two lists of pointers into the copies; the list of shown errors, the zooming and
 * the drawing work from these until the next comparison. A counter that is switched off still
 * counts, but its errors are not shown.
 */
#include "Engine/truth/differences/err_count.h"

#include <cstdlib>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/truth/differences/diff_display.h"
#include "Engine/truth/texts/gt_page.h"
#include "host/image/debug_window.h"

namespace zenk {

// The number of names fixes the number of counters, so names, counts and switches share one index.
// Only a view of the names is kept: the array behind it must outlive the object.
ERR_COUNT::ERR_COUNT(std::span<const char* const> names, i32 common_counters)
    : names_(names), common_counters_(common_counters), counts_(names.size()), enabled_(names.size(), 1) {}

void ERR_COUNT::compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, const DIFF_ITEMS& gt_items,
                        const DIFF_ITEMS& engine_items) {
  // The steps below rewrite links, states and errors, so they get copies, and the caller's items
  // can serve for another comparison.
  copy_items(gt_items, engine_items, gt_items_, engine_items_);
  compare_own_items(gt_page, engine_page);
}

void ERR_COUNT::compare_own_items(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page) {
  // Only the addresses are kept, and display reads them later, so both pages must live as long as
  // errors are to be drawn.
  gt_page_ = &gt_page;
  engine_page_ = &engine_page;
  match_items();
  count_errors();
}

// Finds the groups. The first engine item of a group gets the links to all of its true items, and that item's first
// partner those to all engine items; the other items of the group are left without links.
void ERR_COUNT::match_items() {
  for (const auto& item : gt_items_) item->state = DIFF_ITEM::ALONE;
  for (const auto& item : engine_items_) item->state = DIFF_ITEM::ALONE;
  std::vector<DIFF_ITEM*> gt_group, engine_group;
  std::vector<u8> gt_seen(gt_items_.size()), engine_seen(engine_items_.size());
  // The place of an item indexes these flags, so it must be unique in its list and below the
  // list's size.
  const auto enter = [](DIFF_ITEM* item, std::vector<DIFF_ITEM*>& group, std::vector<u8>& seen) {
    u8& known = seen[item->place];
    if (!known) group.push_back(item);
    known = 1;
  };
  const auto link_all = [](DIFF_ITEM& item, std::vector<DIFF_ITEM*>& partners) {
    // Sorted by where the partners end, with the place to decide ties, so that their order does
    // not depend on how the search came upon them.
    std::ranges::sort(partners, [](const DIFF_ITEM* a, const DIFF_ITEM* b) {
      return std::pair(a->range.end, a->place) < std::pair(b->range.end, b->place);
    });
    item.links.clear();
    for (DIFF_ITEM* partner : partners) item.links.push_back({&item, partner, item.range, partner->range});
  };
  for (const auto& item : engine_items_) {
    // Items without links stay ALONE, and those reached from an earlier item already belong to a
    // group.
    if (item->links.empty() || engine_seen[item->place]) continue;
    DIFF_ITEM& first_gt = *item->links.front().partner;
    gt_group.clear();
    engine_group.clear();
    enter(item.get(), engine_group, engine_seen);
    // Widens the group from both sides until no member's links are left to follow. With the links
    // E1-T1, T1-E2 and E2-T2, a start at E1 finds T1, then E2, then T2: a tangle of two and two.
    for (std::size_t e = 0, g = 0; e < engine_group.size() || g < gt_group.size();) {
      if (e < engine_group.size())
        for (const DIFF_LINK& link : engine_group[e++]->links) enter(link.partner, gt_group, gt_seen);
      else
        for (const DIFF_LINK& link : gt_group[g++]->links) enter(link.partner, engine_group, engine_seen);
    }
    const bool one_gt = gt_group.size() == 1, one_engine = engine_group.size() == 1;
    // The two sides get mirrored states. One true word read as three items is WHOLE and the three
    // are PIECE; two true words read as one item are PIECE and that item is WHOLE.
    const i32 gt_state = one_gt       ? one_engine ? DIFF_ITEM::PAIR : DIFF_ITEM::WHOLE
                         : one_engine ? DIFF_ITEM::PIECE
                                      : DIFF_ITEM::TANGLE;
    const i32 engine_state = one_engine ? one_gt ? DIFF_ITEM::PAIR : DIFF_ITEM::WHOLE
                             : one_gt   ? DIFF_ITEM::PIECE
                                        : DIFF_ITEM::TANGLE;
    for (DIFF_ITEM* member : gt_group) member->state = gt_state, member->links.clear();
    for (DIFF_ITEM* member : engine_group) member->state = engine_state, member->links.clear();
    link_all(*item, gt_group);
    link_all(first_gt, engine_group);
  }
}

void ERR_COUNT::count_errors() {
  std::ranges::fill(counts_, 0);
  gt_errors_.clear();
  engine_errors_.clear();
  counter(COUNT_GT_TOTAL) = -static_cast<i32>(gt_items_.size());
  // In a class that shares only the first three counters, the numbers from 3 on, where COUNT_ADD
  // stands, are its own, so segmentation must not be counted there.
  const bool counts_segmentation = common_counters_ == SEGMENTATION_COUNTERS;
  const auto is_error = [&](i32 state) {
    return state == DIFF_ITEM::PAIR ||
           (counts_segmentation && (state == DIFF_ITEM::ALONE || state >= DIFF_ITEM::PIECE));
  };

  for (const auto& item : engine_items_) {
    const auto partners = static_cast<i32>(item->links.size());
    DIFF_ITEM* partner = partners ? item->links.front().partner : nullptr;
    // Only the first engine item of a group has links and so a partner; the others pass null. When
    // the check_match of this class has marked a whole group RIGHT, those others fit no case of
    // the switch below, and the group counts once.
    if (item->state != DIFF_ITEM::ALONE && check_match(partner, *item)) {
      --counter(COUNT_OK);
      item->error = COUNT_OK;
      continue;
    }
    if (counts_segmentation) switch (item->state) {
        case DIFF_ITEM::ALONE:
          item->error = COUNT_ADD;
          if (!check_added(*item)) ++counter(COUNT_ADD);
          break;
        case DIFF_ITEM::PIECE:
          item->error = COUNT_SPLIT_OUT;
          // Each piece counts on the engine's side, but only the first one has the partner, so the
          // true word counts once: a word split in three gives -3 here and 1 for COUNT_SPLIT_IN.
          --counter(COUNT_SPLIT_OUT);
          if (partner && !check_split(*partner)) ++counter(COUNT_SPLIT_IN);
          break;
        case DIFF_ITEM::WHOLE:
          item->error = COUNT_JOIN_OUT;
          if (check_join(*item)) break;
          --counter(COUNT_JOIN_OUT);
          // Two words read as one give -1 for the engine's side and 2 for the true side.
          counter(COUNT_JOIN_IN) += partners;
          break;
        case DIFF_ITEM::TANGLE:
          item->error = COUNT_MISCLV_OUT;
          --counter(COUNT_MISCLV_OUT);
          if (!partner) break;
          ++counter(COUNT_MISCLV_GRP);
          counter(COUNT_MISCLV_IN) += partners;
          break;
        default:
          break;
      }
    if (is_error(item->state)) engine_errors_.push_back(item.get());
  }

  for (const auto& item : gt_items_) {
    // Regrouped items were counted from the engine's side above, so here they only get the name of
    // their error; lost items have no engine item and are counted now.
    if (counts_segmentation) switch (item->state) {
        case DIFF_ITEM::ALONE:
          item->error = COUNT_DROP;
          if (!check_dropped(*item)) ++counter(COUNT_DROP);
          break;
        case DIFF_ITEM::PIECE:
          item->error = COUNT_JOIN_IN;
          break;
        case DIFF_ITEM::WHOLE:
          item->error = COUNT_SPLIT_IN;
          break;
        case DIFF_ITEM::TANGLE:
          item->error = COUNT_MISCLV_IN;
          break;
        default:
          break;
      }
    if (is_error(item->state)) gt_errors_.push_back(item.get());
  }
  if (!counts_segmentation) return;
  // The sum takes the true side of each regrouping and leaves out the engine's. One item added,
  // one dropped, one split and two joined make -5; with a COUNT_MATCH_TOTAL of -3 the next line
  // gives -8, which is why that total must be held as a negative number too.
  counter(COUNT_SEG_TOTAL) = -(counter(COUNT_ADD) + counter(COUNT_DROP) + counter(COUNT_SPLIT_IN) +
                               counter(COUNT_JOIN_IN) + counter(COUNT_MISCLV_IN));
  counter(COUNT_ERR_TOTAL) = counter(COUNT_SEG_TOTAL) + counter(COUNT_MATCH_TOTAL);
}

void ERR_COUNT::mark(DIFF_ITEM& gt_item, DIFF_ITEM& engine_item, i32 state, i32 error) {
  // After match_items the first item of each side holds the links to all members of the other, so
  // a call with these two reaches the whole group.
  for (DIFF_ITEM* item : {&gt_item, &engine_item}) {
    item->state = state, item->error = error;
    for (const DIFF_LINK& link : item->links) link.partner->state = state, link.partner->error = error;
  }
}

bool ERR_COUNT::check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item) {
  if (!gt_item) return false;
  mark(*gt_item, engine_item, DIFF_ITEM::RIGHT, COUNT_OK);
  return true;
}

std::string ERR_COUNT::counts_text() const {
  std::string text;
  for (const i32 value : counts_) text.append("\t").append(std::to_string(std::abs(value)));
  return text;
}

std::string ERR_COUNT::names_text() const {
  std::string text;
  for (const char* name : names_) text.append("\t").append(name);
  return text;
}

// An engine item with partners is shown with them.
std::vector<const DIFF_ITEM*> ERR_COUNT::shown_errors() const {
  std::vector<const DIFF_ITEM*> shown;
  for (const DIFF_ITEM* item : gt_errors_)
    if (is_enabled(item->error)) shown.push_back(item);
  for (const DIFF_ITEM* item : engine_errors_)
    if (item->state == DIFF_ITEM::ALONE && is_enabled(item->error)) shown.push_back(item);
  return shown;
}

// Valid indexes for show_error lie below this number. They shift when a counter is switched on or
// off, since the list is built anew at each call.
i32 ERR_COUNT::error_count() const { return static_cast<i32>(shown_errors().size()); }

std::string ERR_COUNT::show_error(i32 index, MANWIN& window, MANWIN* gt_window) const {
  const std::vector<const DIFF_ITEM*> errors = shown_errors();
  if (index < 0 || index >= static_cast<i32>(errors.size())) return {};
  const DIFF_ITEM& item = *errors[index];
  // Items of both lists can have the same place, so the address tells which list this one belongs
  // to.
  const bool of_truth = item_at(gt_items_, item.place) == &item;
  const auto zoom = [](MANWIN& to, I2BOX box) {
    constexpr i32 AROUND = 20;
    if (box.is_empty()) return;  // what is lost has no place there
    box.outset(AROUND);
    to.zoom_rectangle(box);
  };
  const I2BOX& on_page = of_truth ? item.partner_box : item.box;
  // With a single window, an item that has no place on the engine's page is shown at its own box.
  zoom(window, on_page.is_empty() && !gt_window ? item.box : on_page);
  if (gt_window) zoom(*gt_window, of_truth ? item.box : item.partner_box);
  if (!on_page.is_empty()) engine_state().debug_focus_box = on_page;
  // The error is a valid index, as shown_errors takes only items that passed is_enabled, which
  // checks it against as many entries as there are names.
  return std::string("Error type = ") + names_[item.error];
}

void ERR_COUNT::display(MANWIN& window, MANWIN* gt_window) const {
  constexpr i32 DIFFERS = 3, REGROUPED = 6, MISSING = 7, TRUE_TEXT = 6, READ_TEXT = 3;
  const auto pen = [](const DIFF_ITEM& item) {
    return item.state == DIFF_ITEM::PAIR ? DIFFERS : item.state >= DIFF_ITEM::PIECE ? REGROUPED : MISSING;
  };
  const auto show = [&](MANWIN& to, const DIFF_PAGE& page, const DIFF_ITEM& item, bool at_partner, i32 row,
                        i32 colour) {
    to.pen_color(pen(item));
    to.brush_color(MANWIN::HOLLOW);
    to.text_color(colour);
    to.text_size(20);
    to.rectangle(at_partner ? item.partner_box : item.box);
    draw_item_text(page, to, item, row, at_partner);
  };
  for (const DIFF_ITEM* item : gt_errors_) {
    if (!is_enabled(item->error)) continue;
    if (gt_window) show(*gt_window, *gt_page_, *item, false, 1, TRUE_TEXT);
    if (!item->partner_box.is_empty()) show(window, *gt_page_, *item, true, 1, TRUE_TEXT);
  }
  for (const DIFF_ITEM* item : engine_errors_) {
    if (!is_enabled(item->error)) continue;
    show(window, *engine_page_, *item, false, 0, READ_TEXT);
    if (gt_window && !item->partner_box.is_empty()) show(*gt_window, *engine_page_, *item, true, 0, READ_TEXT);
  }
  window.update();
  if (gt_window) gt_window->update();
}

}  // namespace zenk
