/*
 * Makes, copies, links and compares the points at which outlines may be cut. A cut joins a point
 * to its partner, and the partner's next_chop leads to the start of the following cut, so a walk
 * along a chain alternates between the two links. Copying takes two passes: the first leaves a
 * pointer to the copy in each source point, the second uses these pointers to redirect the links.
 * Links may be one-sided, because a linked point answers only if it is free or the new cost is
 * lower.
 */
#include "Core/ocrclass/records/chop_point.h"

#include <algorithm>
#include <cstdio>

#include "Core/ocrclass/records/chain_outline.h"

namespace zenk {

namespace {

i32 cross(I2COORD a, I2COORD b) { return a.x * b.y - a.y * b.x; }

// Folds one box edge of every point from a up to, but without, b into acc; b itself counts only by
// its position. On different outlines, or without one, acc is ignored and the result comes from
// the two positions alone.
template <class PICK, class EDGE>
i32 fold_between(const CHOP_PT& a, const CHOP_PT& b, i32 acc, PICK pick, EDGE edge) {
  const i32 ends = pick(a.position.x, b.position.x);
  if (a.outline != b.outline || !a.outline) return ends;
  acc = pick(acc, ends);
  const DLIST<CHOP_PT>& list = a.outline->chops;
  const CHOP_PT* c = &a;
  // The test stands at the end so that a's own box is counted even when b is a. The walk wraps
  // from the back of the list to its front, and coming back to a ends it when b is not in the
  // list.
  do {
    acc = pick(acc, edge(c->box));
    c = c == list.back() ? list.front() : list.get_next(c);
  } while (c != &b && c != &a);
  return acc;
}

}  // namespace

CHOP_PT& chop_pt_create(I2COORD position, int direction, bool run_end, POLY_STEP& outline, i32 index,
                        DLIST<CHOP_PT>& list) {
  auto* chop = new CHOP_PT;
  chop->position = position;
  chop->direction = static_cast<i8>(direction);
  chop->flags = CHOP_PT::EXTENDED | (run_end ? CHOP_PT::RUN_END : 0u);
  chop->outline = &outline;
  // With 10 points, -1 becomes 9 and 10 becomes 0. An index more than one turn away stays out of
  // range: 20 gives 10.
  chop->index = index < 0 ? index + outline.count : index >= outline.count ? index - outline.count : index;
  list.append_at_end(chop);
  return *chop;
}

// The links still lead to the originals' targets until a relink function has run. A second copy of
// the same source takes over source.copy, so relink the first set before copying again.
void chop_pt_copy(CHOP_PT& dest, CHOP_PT& source) {
  dest.position = source.position;
  dest.partner = source.partner;
  dest.next_chop = source.next_chop;
  dest.copy = nullptr;
  dest.outline = source.outline;
  dest.index = source.index;
  dest.feature = source.feature;
  dest.model_score = source.model_score;
  dest.value = source.value;
  dest.direction = source.direction;
  dest.type = source.type;
  // Box, group, costs, incoming count and tangents are not copied, so the flag that vouches for
  // them must go.
  dest.flags = source.flags & ~static_cast<u32>(CHOP_PT::EXTENDED);
  source.copy = &dest;
}

// Relinking has to wait until the whole list is copied, since a partner may stand further on and
// have no copy yet.
void chop_list_copy(const DLIST<CHOP_PT>& source, DLIST<CHOP_PT>& dest) {
  for (CHOP_PT* chop : source) {
    auto* copy = new CHOP_PT;
    chop_pt_copy(*copy, *chop);
    dest.append_at_end(copy);
  }
}

void chop_pt_relink(CHOP_PT& chop) {
  if (chop.partner) {
    // If the partner was not copied, the copy takes the original's place in the pair: the partner
    // now points here, and the original's own link to it becomes one-sided.
    if (chop.partner->copy)
      chop.partner = chop.partner->copy;
    else
      chop.partner->partner = &chop;
  }
  if (chop.next_chop && chop.next_chop->copy) chop.next_chop = chop.next_chop->copy;
}

// Here a target without a copy yields null, so the link is cut instead of leading back to an
// original.
void chop_list_relink(DLIST<CHOP_PT>& list) {
  for (CHOP_PT* chop : list) {
    if (chop->partner) chop->partner = chop->partner->copy;
    if (chop->next_chop) chop->next_chop = chop->next_chop->copy;
  }
}

// If b is paired at cost 40, an offer of 30 replaces its partner, while one of 40 leaves it alone.
// Former partners are not told and keep their pointers; chop_pt_pair_kind sorts out such one-sided
// links.
void chop_pt_set_partner(CHOP_PT& a, CHOP_PT* b, i32 cost) {
  a.partner = b;
  a.partner_cost = cost;
  if (!b || (b->partner && cost >= b->partner_cost)) return;
  b->partner = &a;
  b->partner_cost = cost;
}

void chop_pt_set_next(CHOP_PT& a, CHOP_PT* b, i32 cost) {
  // The old target's count must fall before the pointer is overwritten, or incoming would no
  // longer match the links.
  if (a.next_chop) --a.next_chop->incoming;
  a.next_chop = b;
  a.next_cost = cost;
  if (!b) return;
  ++b->incoming;
  // The answering link is counted as well: b's former target loses one and a gains one. When b
  // keeps a cheaper link, only the link from a to b stands.
  if (b->next_chop) {
    if (cost >= b->next_cost) return;
    --b->next_chop->incoming;
  }
  b->next_chop = &a;
  ++a.incoming;
  b->next_cost = cost;
}

int chop_pt_pair_kind(const CHOP_PT& a) {
  const CHOP_PT* p = a.partner;
  if (!p) return -1;
  const CHOP_PT* c = p->partner;
  const bool dropped = chop_pt_test_flag(*p, CHOP_PT::DROPPED);
  if (c == &a) return dropped ? 1 : 0;
  if (!c) return dropped ? -1 : 4;
  if (chop_pt_test_flag(*c, CHOP_PT::SELECTED)) return -1;
  if (!dropped && c->outline == a.outline && c->group == a.group) return 2;
  // Doubling is done in 64 bits so that it cannot overflow. If a's link costs 50, p's own link
  // must cost more than 25 for kind 3; at exactly 25 the result is -1.
  return 2 * static_cast<i64>(p->partner_cost) > a.partner_cost ? 3 : -1;
}

// Preferred against avoided outranks the value; after that come higher value, lower partner cost,
// and a partner that leads on to a next chop. A full tie gives false both ways.
bool chop_pt_better(const CHOP_PT& a, const CHOP_PT& b) {
  if (chop_pt_test_flag(a, CHOP_PT::PREFERRED) && chop_pt_test_flag(b, CHOP_PT::AVOIDED)) return true;
  if (chop_pt_test_flag(a, CHOP_PT::AVOIDED) && chop_pt_test_flag(b, CHOP_PT::PREFERRED)) return false;
  if (a.value != b.value) return a.value > b.value;
  if (a.partner_cost != b.partner_cost) return a.partner_cost < b.partner_cost;
  return a.partner && a.partner->next_chop && !(b.partner && b.partner->next_chop);
}

// When the two edges turn by a non-negative cross product, the `true` side is the narrow wedge and
// needs both tests, while the other side is the wide one and needs either. Arriving (1,0), leaving
// (0,1) and vector (-1,1) give -1 and -1, so the cut lies on the `true` side.
bool chop_pt_cut_inside(const CHOP_PT& a, bool sign, I2COORD vector) {
  const POLY_STEP& outline = *a.outline;
  const I2COORD arriving = step_vector_at(outline, a.index == 0 ? outline.count - 1 : a.index - 1);
  const I2COORD leaving = step_vector_at(outline, a.index);
  const bool turns_left = cross(arriving, leaving) >= 0;
  const i32 to_leaving = cross(vector, leaving), to_arriving = cross(vector, arriving);
  if (sign) return turns_left ? to_leaving < 0 && to_arriving < 0 : to_leaving < 0 || to_arriving < 0;
  return turns_left ? to_leaving > 0 || to_arriving > 0 : to_leaving > 0 && to_arriving > 0;
}

i64 chop_chain_length2(const CHOP_PT* a) {
  i64 sum = 0;
  for (const CHOP_PT* c = a; c && c->partner;) {
    const i64 dx = c->partner->position.x - c->position.x, dy = c->partner->position.y - c->position.y;
    sum += dx * dx + dy * dy;
    c = c->partner->next_chop;
    // A closed chain ends on its return to a. Cuts of (3,4) and (0,5) add up to 25 + 25 = 50, not
    // to the square of the whole length.
    if (c == a) break;
  }
  return sum;
}

i32 chop_min_x_between(const CHOP_PT& a, const CHOP_PT& b, i32 acc) {
  return fold_between(
      a, b, acc, [](i32 p, i32 q) { return std::min(p, q); }, [](const I2BOX& box) { return box.x0; });
}

i32 chop_max_x_between(const CHOP_PT& a, const CHOP_PT& b, i32 acc) {
  return fold_between(
      a, b, acc, [](i32 p, i32 q) { return std::max(p, q); }, [](const I2BOX& box) { return box.x1; });
}

i32 compare_chop_dir_x(const CHOP_PT& a, const CHOP_PT& b) {
  const i32 by_direction = static_cast<u8>(a.direction) - static_cast<u8>(b.direction);
  return by_direction ? by_direction : compare_chop_x(a, b);
}

i32 compare_chop_group_x(const CHOP_PT& a, const CHOP_PT& b) {
  return a.group != b.group ? (a.group < b.group ? -1 : 1) : compare_chop_x(a, b);
}

i32 compare_chop_index(const CHOP_PT& a, const CHOP_PT& b) { return a.index < b.index ? -1 : a.index > b.index; }

// Each point enters its outline with its place in the list. After sorting by address and then
// place, dropping repeats leaves the earliest place: outlines B, A, B give B 0 and A 1. std::less
// is used because plain < gives no dependable order for unrelated pointers.
compare_chop_outline_index::compare_chop_outline_index(const DLIST<CHOP_PT>& list) {
  for (const CHOP_PT* chop : list) places_.emplace_back(chop->outline, static_cast<i32>(places_.size()));
  std::sort(places_.begin(), places_.end(), [](const auto& a, const auto& b) {
    return a.first != b.first ? std::less<>()(a.first, b.first) : a.second < b.second;
  });
  const auto same_outline = [](const auto& a, const auto& b) { return a.first == b.first; };
  places_.erase(std::unique(places_.begin(), places_.end(), same_outline), places_.end());
}

i32 compare_chop_outline_index::operator()(const CHOP_PT& a, const CHOP_PT& b) const {
  if (a.outline == b.outline) return compare_chop_index(a, b);
  const auto place = [this](const POLY_STEP* outline) {
    const auto at = std::lower_bound(places_.begin(), places_.end(), outline,
                                     [](const auto& p, const POLY_STEP* o) { return std::less<>()(p.first, o); });
    return at == places_.end() ? static_cast<i32>(places_.size()) : at->second;
  };
  return place(a.outline) - place(b.outline);
}

std::string chop_pt_string(const CHOP_PT& chop) {
  const auto place = [](const CHOP_PT* c) { return c ? c->position : I2COORD{-1, -1}; };
  const I2COORD partner = place(chop.partner), next = place(chop.next_chop);
  // A type outside 0 to 3 prints as '?', and a missing link as (-1,-1).
  const char type = chop.type >= 0 && chop.type < 4 ? "XMVP"[chop.type] : '?';
  char text[160];
  std::snprintf(text, sizeof text, "CHOP(%d,%d), p=(%d,%d), nc=(%d,%d), t=%c, v=%d, f=0x%x", chop.position.x,
                chop.position.y, partner.x, partner.y, next.x, next.y, type, chop.value, chop.flags);
  return text;
}

}  // namespace zenk
