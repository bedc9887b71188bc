// Seams: ways up through the ink where the network sees letters meet.
//
// Pairs of corners miss places where letters meet without one, and where a cut must wind through several strokes. A
// seam climbs along pixel edges: straight up, with small steps aside to where it cuts less ink, from corner to corner,
// and around the tips of feet. The network also judges the cuts between corners. What it holds for unlikely is dropped,
// all others are ranked by it.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/analysis/confidence.h"
#include "Engine/chop/chop_passes.h"
#include "Engine/chop/cut_network.h"
#include "Engine/chop/ink_seams.h"
#include "host/base/steady_math.h"

namespace zenk {

namespace {

constexpr f32 LEAST_ODDS = -3.7f;     // logarithm; of a hundred such places two or three are cuts
constexpr f32 LEAST_OF_CORNERS = -1;  // corners are frequent, and few of the cuts between them are right
constexpr f32 LEAST_FOR_CORNERS = LEAST_OF_CORNERS - 1;
constexpr f32 NOT_JUDGED = 1e9f;
constexpr f32 RARER = 6;  // logarithm; where the network learned, touching letters are far more frequent than on pages
// Rows of ink. Letters of print grow together over a pixel or two of paper, but never along the stems of a headline:
// there a long way through the ink cuts a heavy stem in two.
constexpr i32 LONGEST_JOINT = 44;

// Letters with feet meet twice: along a stem, and where the tip of the foot reaches the next letter. Between the two is
// a gap, and a straight seam leaves it at the root of the foot. Leads such a seam out at the gap's other end. False
// when there is nothing to change.
bool lead_around_feet(const UPRIGHT_INK& ink, i32 reach, std::vector<i32>& seam) {
  const auto cuts = [&ink](i32 u, i32 y) { return ink.is_ink(u - 1, y) && ink.is_ink(u, y); };
  bool any = false;
  for (const i32 way : {-1, 1}) {  // up from the lower end, and down from the upper one
    const i32 first = way < 0 ? ink.height - 1 : 0, end = way < 0 ? -1 : ink.height;
    i32 y = first, foot_rows = 0;
    while (y != end && !cuts(seam[y], y)) y += way;
    for (; y != end && cuts(seam[y], y); y += way) ++foot_rows;
    const i32 gap = y;
    while (y != end && !cuts(seam[y], y)) y += way;
    if (y == end) continue;  // the ink ended before the gap did

    const i32 u = seam[gap];
    i32 left = u, right = u;
    while (left > 0 && u - left <= reach && !ink.is_ink(left - 1, gap)) --left;
    while (right < ink.width && right - u <= reach && !ink.is_ink(right, gap)) ++right;
    const i32 tip = u - left > right - u ? left : right, length = std::abs(tip - u);
    if (length < 2 || length > reach || tip == 0 || tip == ink.width) continue;
    i32 tip_rows = 0;
    for (i32 row = first; row != gap; row += way) tip_rows += cuts(tip, row);
    if (tip_rows == 0 || tip_rows > foot_rows) continue;
    for (i32 row = first; row != gap; row += way) seam[row] = tip;
    any = true;
  }
  return any;
}

// Follows a seam from below to above. Pixels that only meet at a corner hang together, too: there a part of the cut
// starts and ends at one place.
class SEAM_WALK {
 public:
  SEAM_WALK(const std::vector<i32>& seam, const UPRIGHT_INK& ink)
      : ink_(ink), x_(ink.x_of(seam.back(), ink.height - 1)), y_(ink.y_of(ink.height)) {
    for (i32 row = ink.height - 1; row >= 0; --row) {
      const i32 x = ink.x_of(seam[row], row);
      while (x_ != x) step(x > x_ ? EAST : WEST);
      step(NORTH);
    }
    if (cuts_) add();
  }
  CUT_LINE line;

 private:
  enum WAY { NORTH, EAST, SOUTH, WEST };

  // Of the four pixels around the corner, clockwise from the one north-east of it.
  bool ink_around(i32 i) const { return ink_.is_ink_at(x_ - (i >= 2), y_ - (i == 0 || i == 3)); }
  void add() { line.push_back({static_cast<i16>(x_), static_cast<i16>(y_)}); }
  void step(WAY way) {
    const bool cuts = ink_around(way) && ink_around((way + 3) % 4);
    if (cuts != cuts_)
      add();
    else if (!cuts && parts_corners(way))
      add(), add();
    cuts_ = cuts;
    way_ = way;
    x_ += (way == EAST) - (way == WEST);
    y_ -= way == NORTH;
  }
  bool parts_corners(WAY way) const {
    const bool first = ink_around(0), second = ink_around(1);
    if (first == second || ink_around(2) != first || ink_around(3) != second) return false;
    return (way - (way_ + 2) + 8) % 4 % 2 == 1 ? is_cut_off(way, first) : true;
  }
  // A turn leaves one pixel on its inner side.
  bool is_cut_off(WAY way, bool first) const {
    const i32 from = (way_ + 2) % 4;
    const i32 inner = (from + 1) % 4 == way ? from : static_cast<i32>(way);
    return (inner % 2 == 0) == first;
  }

  const UPRIGHT_INK& ink_;
  i32 x_, y_;
  WAY way_ = NORTH;
  bool cuts_ = false;
};

// Where the outlines run.
class RIM_PLACES {
 public:
  struct PLACE {
    I2COORD at;
    i32 index;
    POLY_STEP* rim;
    const PLACE* other;  // the outlines come by a corner twice where pixels only meet there
  };

  explicit RIM_PLACES(const CHOP_JOB& job) : box_(job.outline.box) {
    at_.assign(static_cast<std::size_t>(box_.width() + 1) * static_cast<std::size_t>(box_.height() + 1), nullptr);
    std::size_t count = 0;
    for (const POLY_STEP* rim : job.rims) count += static_cast<std::size_t>(rim->count);
    places_.reserve(count);
    for (POLY_STEP* rim : job.rims) {
      i32 i = 0;
      for_each_step(*rim, [&](i32 x, i32 y, int) {
        const PLACE*& at = at_[corner(x, y)];
        at = &places_.emplace_back(I2COORD{static_cast<i16>(x), static_cast<i16>(y)}, i++, rim, at);
      });
    }
  }
  const PLACE* find(I2COORD p) const { return box_.contains(p) ? at_[corner(p.x, p.y)] : nullptr; }
  const PLACE* find_on(const POLY_STEP* rim, I2COORD p, const PLACE* besides = nullptr) const {
    const PLACE* place = find(p);
    while (place && (place->rim != rim || place == besides)) place = place->other;
    return place;
  }

 private:
  std::size_t corner(i32 x, i32 y) const {
    return static_cast<std::size_t>(y - box_.y0) * static_cast<std::size_t>(box_.width() + 1) +
           static_cast<std::size_t>(x - box_.x0);
  }
  I2BOX box_;
  std::vector<PLACE> places_;
  std::vector<const PLACE*> at_;
};

// Start and end of each part, on the outlines. Nothing when the line does not lead from the outline to itself.
std::vector<const RIM_PLACES::PLACE*> ends_of(const CUT_LINE& line, const RIM_PLACES& places,
                                              const POLY_STEP& outline) {
  std::vector<const RIM_PLACES::PLACE*> ends;
  const POLY_STEP* rim = &outline;
  for (std::size_t i = 0; i < line.size(); i += 2) {
    const RIM_PLACES::PLACE* start = places.find_on(rim, line[i]);
    if (!start) return {};
    // It ends on the rim that the next part starts from.
    const RIM_PLACES::PLACE* end = places.find(line[i + 1]);
    const bool is_last = i + 2 == line.size();
    const auto leads_on = [&](const RIM_PLACES::PLACE& place) {
      return &place != start && (is_last ? place.rim == &outline : places.find_on(place.rim, line[i + 2]) != nullptr);
    };
    while (end && !leads_on(*end)) end = end->other;
    if (!end) return {};
    ends.push_back(start), ends.push_back(end);
    rim = end->rim;
  }
  return ends;
}

// Makes the line a chain of chop points.
CHOP_PT& enter_chain(const std::vector<const RIM_PLACES::PLACE*>& ends) {
  const u32 flag = ends.size() > 2 ? CHOP_PT::ACCEPTED_CHAIN : CHOP_PT::ACCEPTED;
  CHOP_PT *first = nullptr, *before = nullptr;
  for (std::size_t i = 0; i < ends.size(); ++i) {
    const RIM_PLACES::PLACE& place = *ends[i];
    const bool starts_part = i % 2 == 0;
    CHOP_PT& chop = chop_pt_create(place.at, starts_part ? -1 : 1, false, *place.rim, place.index, place.rim->chops);
    chop_pt_set_flag(chop, flag);
    if (!first) first = &chop;
    if (before) {
      (starts_part ? chop.next_chop : chop.partner) = before;
      (starts_part ? before->next_chop : before->partner) = &chop;
    }
    before = &chop;
  }
  return *first;
}

// --- Cuts beside each other ---

f32 place_at(const CUT_LINE& line, i32 y) {
  for (std::size_t i = 1; i < line.size(); ++i) {
    const I2COORD a = line[i - 1], b = line[i];
    if (y <= a.y && y >= b.y && a.y != b.y)
      return static_cast<f32>(a.x) + static_cast<f32>((a.y - y) * (b.x - a.x)) / static_cast<f32>(a.y - b.y);
  }
  return y > line.front().y ? line.front().x : line.back().x;
}
i32 ink_rows(const CUT_LINE& line) {
  i32 rows = 0;
  for (std::size_t i = 1; i < line.size(); i += 2) rows += std::abs(line[i - 1].y - line[i].y);
  return rows;
}
// Of two that do, one may still lead around a tail that the other cuts off.
bool run_together(const CUT_LINE& a, const CUT_LINE& b, i32 unit) {
  constexpr f32 NEAR = 0.05f;  // x-heights
  constexpr i32 SAME = 2;
  if (std::abs(ink_rows(a) - ink_rows(b)) > SAME) return false;
  const f32 apart = std::max(1.f, NEAR * static_cast<f32>(unit));
  const auto follows = [apart](const CUT_LINE& points, const CUT_LINE& line) {
    return std::ranges::all_of(
        points, [&](I2COORD p) { return std::abs(place_at(line, p.y) - static_cast<f32>(p.x)) <= apart; });
  };
  return follows(a, b) && follows(b, a);
}

void rank(CHOP_PT& start, f32 odds) {
  constexpr f64 BEST = 160;  // on the scale of cuts between corners
  constexpr i32 LIKELY = right_in(0.7);
  const f64 share = 1 / (1 + steady_exp(-odds));
  const i32 score = confidence_of_share(1 / (1 + steady_exp(RARER - odds)));
  visit_chain(start, [&](CHOP_PT& chop) {
    chop.value = static_cast<i16>(1 + BEST * share);
    chop.model_score = score;
    chop_pt_set_flag(chop, CHOP_PT::SURE, score >= LIKELY);
  });
}

}  // namespace

std::optional<CUT_PLACES> find_cut_places(const CHOP_JOB& job) {
  constexpr i64 MOST_PIXELS = 4'000'000;
  constexpr i32 HIGHEST = 6;  // x-heights; what is higher is no text
  const I2BOX& box = job.outline.box;
  if (!cut_network().loaded || box.height() > HIGHEST * job.scale.unit ||
      static_cast<i64>(box.width()) * box.height() > MOST_PIXELS || job.clump.baseline == NOT_SET ||
      job.clump.x_line == NOT_SET)
    return {};
  return std::optional<CUT_PLACES>(std::in_place, job);
}

CUT_PLACES::CUT_PLACES(const CHOP_JOB& job)
    : ink_(job.rims, job.scale.slant),
      view_(ink_, ink_.row_of(job.clump.baseline), job.scale.unit),
      odds_(static_cast<std::size_t>(ink_.width) + 2, NOT_JUDGED) {
  constexpr i32 STEP = 8, APART = 12;  // parts of an x-height
  const i32 unit = job.scale.unit, step = std::max(1, (unit + STEP / 2) / STEP);
  std::vector<PLACE> all, best;
  for (i32 u = step; u < ink_.width; u += step) all.push_back({u});
  judge(all);
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (all[i].odds < LEAST_ODDS || (i > 0 && all[i - 1].odds >= all[i].odds) ||
        (i + 1 < all.size() && all[i + 1].odds > all[i].odds))
      continue;
    std::vector<PLACE> near;
    for (i32 u = all[i].u - step + 1; u < std::min(all[i].u + step, ink_.width); ++u)
      if (u != all[i].u) near.push_back({u});
    judge(near);
    near.insert(near.begin(), all[i]);
    best.push_back(*std::ranges::max_element(near, {}, &PLACE::odds));
  }
  std::ranges::stable_sort(best, std::greater(), &PLACE::odds);
  for (const PLACE& place : best)
    if (std::ranges::none_of(places_, [&](const PLACE& p) { return std::abs(p.u - place.u) * APART < unit; }))
      places_.push_back(place);
}

bool CUT_PLACES::may_lead_by_corners() const { return !places_.empty() && places_[0].odds >= LEAST_FOR_CORNERS; }

void CUT_PLACES::keep_near(DLIST<CHOP_PT>& points, i32 unit) const {
  constexpr f32 REACH = 0.5f;  // x-heights
  const i32 reach = static_cast<i32>(REACH * static_cast<f32>(unit));
  std::vector<u8> is_near(static_cast<std::size_t>(ink_.width) + 1);
  for (const PLACE& place : places_) {
    if (place.odds < LEAST_FOR_CORNERS) break;  // the likeliest come first
    const auto from = is_near.begin() + std::max(0, place.u - reach);
    std::fill(from, is_near.begin() + std::min(ink_.width, place.u + reach) + 1, u8{1});
  }
  for (DLIST_ITERATOR<CHOP_PT> at(points); *at;) {
    if (is_near[std::clamp(ink_.column_of(at->position.x, at->position.y), 0, ink_.width)])
      ++at;
    else
      delete at.remove();
  }
}

bool CUT_PLACES::is_sure() const { return !places_.empty() && places_[0].odds >= RARER; }

// Most columns are asked about more than once.
void CUT_PLACES::judge(std::span<PLACE> places) const {
  std::vector<i32> columns;
  for (const PLACE& place : places)
    if (odds_[place.u] == NOT_JUDGED) columns.push_back(place.u);
  judge_columns(columns);
  for (PLACE& place : places) place.odds = odds_[place.u];
}

void CUT_PLACES::judge_columns(std::span<const i32> columns) const {
  constexpr i32 WIDTH = CUT_VIEW::STRIP_WIDTH;
  while (!columns.empty()) {
    const auto is_seen = [this](i32 u) { return u >= strip_at_ && u < strip_at_ + WIDTH; };
    if (!is_seen(columns[0])) {
      strip_at_ = columns[0] / (WIDTH / 2) * (WIDTH / 2);  // most letters fit into the first one
      view_.look(strip_at_, strip_);
    }
    CUT_NETWORK::PLACES places{};
    std::size_t count = 0;
    for (; count < std::min(columns.size(), places.size()) && is_seen(columns[count]); ++count)
      places[count] = columns[count] - strip_at_;
    const auto odds = cut_network().judge(strip_, places);
    for (std::size_t i = 0; i < count; ++i) odds_[columns[i]] = odds[i];
    columns = columns.subspan(count);
  }
}

std::vector<f32> CUT_PLACES::odds_along(std::span<const std::vector<i32>> seams) const {
  std::vector<f32> found;
  while (found.size() < seams.size()) {
    CUT_NETWORK::PLACES places{};
    const std::size_t count = std::min(places.size(), seams.size() - found.size());
    for (std::size_t i = 0; i < count; ++i) {
      places[i] = static_cast<i32>(i);
      view_.look_along(seams[found.size() + i], places[i], strip_);
    }
    const auto odds = cut_network().judge(strip_, places);
    found.insert(found.end(), odds.begin(), odds.begin() + static_cast<std::ptrdiff_t>(count));
    strip_at_ = -CUT_VIEW::STRIP_WIDTH;  // its first columns are of seams now
  }
  return found;
}

// Where letters run into each other no column is much likelier than those beside it, and the true one may be among
// these: further places beside the likeliest, as far apart as makes a difference to a letter.
std::vector<CUT_PLACES::PLACE> CUT_PLACES::places_beside(i32 unit) const {
  constexpr f32 LIKELY = -2.3f, APART = 0.1f, REACH = 0.35f;  // logarithm; x-heights
  const f32 apart = std::max(1.5f, APART * static_cast<f32>(unit));
  const i32 reach = static_cast<i32>(REACH * static_cast<f32>(unit));
  std::vector<PLACE> near, found;
  for (i32 u = 1; u < ink_.width; ++u)
    if (std::ranges::any_of(places_, [&](const PLACE& place) { return std::abs(place.u - u) <= reach; }))
      near.push_back({u});
  judge(near);
  std::ranges::stable_sort(near, std::greater(), &PLACE::odds);
  for (const PLACE& place : near) {
    if (place.odds < LIKELY) break;
    const auto is_close = [&](const PLACE& other) { return static_cast<f32>(std::abs(other.u - place.u)) < apart; };
    if (std::ranges::none_of(places_, is_close) && std::ranges::none_of(found, is_close)) found.push_back(place);
  }
  return found;
}

f32 CUT_PLACES::odds_near(i32 u) const {
  std::vector<PLACE> near;
  for (i32 place = std::max(u - 1, 1); place <= std::min(u + 1, ink_.width - 1); ++place) near.push_back({place});
  if (near.empty()) near.push_back({std::clamp(u, 1, std::max(1, ink_.width - 1))});
  judge(near);
  return std::ranges::max(near, {}, &PLACE::odds).odds;
}

// Ranks the cuts between corners and drops those that lead through a letter. A cut is as likely as its own way, or as
// the column that it stands in: it may go around a part of a letter that hangs over the next one.
std::vector<CUT_PLACES::CUT> CUT_PLACES::judge_cuts(const CHOP_JOB& job) const {
  std::vector<CUT> cuts;
  std::vector<std::vector<i32>> seams;
  std::vector<i32> columns;
  for (CHOP_PT* chop : job.outline.chops) {
    if (chop->direction != -1 || chop->next_chop || !chop->partner) continue;
    CUT& cut = cuts.emplace_back(CUT{.start = chop});
    i32 sum = 0;
    visit_chain(*chop, [&](const CHOP_PT& end) {
      cut.line.push_back(end.position);
      sum += ink_.column_of(end.position.x, end.position.y);
    });
    columns.push_back(sum / static_cast<i32>(cut.line.size()));
    std::vector<i32>& seam = seams.emplace_back();
    for (i32 row = 0; row < ink_.height; ++row) {
      const i32 y = ink_.y_of(row), x = static_cast<i32>(std::lround(place_at(cut.line, y)));
      seam.push_back(std::clamp(ink_.column_of(x, y), 1, std::max(1, ink_.width - 1)));
    }
  }
  const std::vector<f32> along = odds_along(seams);
  for (std::size_t i = 0; i < cuts.size(); ++i) cuts[i].odds = std::max(along[i], odds_near(columns[i]));
  std::erase_if(cuts, [](const CUT& cut) {
    const bool is_none = cut.odds < LEAST_OF_CORNERS || ink_rows(cut.line) > LONGEST_JOINT;
    if (is_none) discard_chain(*cut.start);
    return is_none;
  });
  for (const CUT& cut : cuts) rank(*cut.start, cut.odds);
  return cuts;
}

void CUT_PLACES::add_seams(const CHOP_JOB& job) const {
  const i32 unit = job.scale.unit;
  std::vector<CUT> cuts = judge_cuts(job);
  drop_dead_chops(job);

  const RIM_PLACES rims(job);
  const DOUBLE_STROKES doubles(ink_, unit);
  // Of cuts that run together the likeliest stays.
  const auto add = [&](const std::vector<i32>& seam, f32 odds) {
    CUT cut{SEAM_WALK(seam, ink_).line, odds};
    if (cut.line.empty() || ink_rows(cut.line) > LONGEST_JOINT) return;
    const auto is_same = [&](const CUT& other) { return run_together(cut.line, other.line, unit); };
    if (std::ranges::any_of(cuts, [&](const CUT& other) { return other.odds >= odds && is_same(other); })) return;
    const auto ends = ends_of(cut.line, rims, job.outline);
    if (ends.empty()) return;
    std::erase_if(cuts, [&](const CUT& other) {
      if (!is_same(other)) return false;
      discard_chain(*other.start);
      return true;
    });
    cut.start = &enter_chain(ends);
    rank(*cut.start, odds);
    cuts.push_back(std::move(cut));
  };
  const auto column = [this](i32 u) { return std::vector<i32>(static_cast<std::size_t>(ink_.height), u); };
  for (const PLACE& place : places_beside(unit)) add(column(place.u), place.odds);
  constexpr f32 MUCH_LESS = 8;  // a way that leaves the true one
  const SEAM_WAY steps{unit / 8}, corners{.reach = unit / 5, .aside = 1, .flat = 24};
  // Where a place is unlikely, room for a bent way is better spent on the places beside the likely ones.
  constexpr f32 LIKELY = -1;
  for (const PLACE& place : places_) {
    if (engine_state().cancelled()) break;
    const auto add_bent = [&](const std::vector<i32>& seam) {
      if (odds_along({&seam, 1})[0] > place.odds - MUCH_LESS) add(seam, place.odds);
    };
    std::vector<i32> straight = column(place.u);
    add(straight, place.odds);
    if (place.odds < LIKELY) continue;
    add(find_seam(ink_, doubles, place.u, steps), place.odds);
    add_bent(find_seam(ink_, doubles, place.u, corners));
    if (lead_around_feet(ink_, unit / 3, straight)) add_bent(straight);
  }
  drop_dead_chops(job);
}

}  // namespace zenk
