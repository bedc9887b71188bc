// Seams: the ways from below a clump to above it that cut the least ink.
//
// Pairs of corners miss places where letters meet without one, and where a cut must wind through several strokes. A
// seam climbs along pixel edges; each pixel of ink that it parts costs, and so does each step aside. Every place where
// the cost has a low point between two high ones is a cut worth trying.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <utility>

#include "Engine/chop/chop_passes.h"

namespace zenk {

namespace {

// Costs of a seam: for a pixel of ink that it cuts, for one between two strokes that lie side by side, and how much a
// seam must save against those on both sides of it.
constexpr i32 INK = 16, EASY_INK = 0;
constexpr i32 LEAST_SAVING = 16;

// The ink of an outline, pushed upright: column u of row y is the page's column u + lean(y).
class UPRIGHT_INK {
 public:
  UPRIGHT_INK(const POLY_STEP& outline, I2COORD slant)
      : height(outline.box.height()), box_(outline.box), rise_(slant.x > 0 ? -slant.y : 0) {
    left_ = box_.x0 - (rise_ ? height / rise_ + 1 : 0);
    width = box_.x1 - left_;
    ink_.assign(static_cast<std::size_t>(width + 2) * static_cast<std::size_t>(height), 0);
    poly_tree_visit(outline, [this](const POLY_BASE& node) {
      const POLY_STEP* part = as_outline(&node);
      if (!part) return false;
      for_each_step(*part, [this](i32 x, i32 y, int code) {
        if (code % 2 == 0) return;
        const i32 row = (code == 1 ? y - 1 : y) - box_.y0;
        ink_[at(x - left_ - lean(row), row)] ^= 1;
      });
      return true;
    });
    for (i32 y = 0; y < height; ++y)
      for (i32 u = 0; u < width; ++u) ink_[at(u + 1, y)] ^= ink_[at(u, y)];
  }

  // Two strokes side by side make a run of ink twice as long as others, and leave no corner where they meet. Marks the
  // middle of such runs.
  void mark_double_strokes(i32 unit) {
    std::vector<i32> lengths;
    visit_runs([&](i32, i32 from, i32 to) {
      if (2 * (to - from) <= unit) lengths.push_back(to - from);
    });
    if (lengths.empty()) return;
    const auto place = lengths.begin() + static_cast<std::ptrdiff_t>(lengths.size() / 2);
    std::nth_element(lengths.begin(), place, lengths.end());
    const i32 stroke = *place;
    visit_runs([&](i32 y, i32 from, i32 to) {
      const i32 length = to - from;
      if (2 * length < 3 * stroke || 5 * length > 14 * stroke) return;
      ink_[at(from + length / 2, y)] |= DOUBLE;
      ink_[at(from + (length + 1) / 2, y)] |= DOUBLE;
    });
  }

  const i32 height;
  i32 width = 0;
  // What it costs to go up along the left edge of a pixel, or to the right along its upper edge.
  i32 cost_up(i32 u, i32 y) const { return !cuts_up(u, y) ? 0 : ink_[at(u, y)] & DOUBLE ? EASY_INK : INK; }
  bool cuts_up(i32 u, i32 y) const { return ink_[at(u - 1, y)] & ink_[at(u, y)] & 1; }
  bool cuts_aside(i32 u, i32 y) const { return y > 0 && y < height && (ink_[at(u, y - 1)] & ink_[at(u, y)] & 1); }
  I2COORD corner(i32 u, i32 y) const {
    return {static_cast<i16>(u + left_ + lean(std::min(y, height - 1))), static_cast<i16>(y + box_.y0)};
  }

 private:
  static constexpr u8 DOUBLE = 2;
  template <class VISIT>
  void visit_runs(VISIT&& visit) {
    for (i32 y = 0; y < height; ++y)
      for (i32 from = 0; from < width; ++from) {
        if (!(ink_[at(from, y)] & 1)) continue;
        i32 to = from;
        while (ink_[at(to, y)] & 1) ++to;
        visit(y, from, to);
        from = to;
      }
  }
  i32 lean(i32 y) const { return rise_ ? (height - 1 - y) / rise_ : 0; }
  std::size_t at(i32 u, i32 y) const {
    return static_cast<std::size_t>(y) * static_cast<std::size_t>(width + 2) + static_cast<std::size_t>(u + 1);
  }

  I2BOX box_;
  i32 rise_, left_;
  std::vector<u8> ink_;
};

struct STEP {
  i16 u, y;
};
struct SEAM {
  i32 cost;
  std::vector<STEP> steps;  // corners, from below to above
  bool at_next = false;     // as far right as it may run for that cost
};

// Adds seams where the cost of a way through a column is lower than on both sides.
template <class COST, class TRACE>
void find_low_points(i32 columns, COST&& cost_of, TRACE&& trace, std::vector<SEAM>& seams) {
  constexpr i32 WIDE = 2, RAGGED = 8;
  const auto saving = [](i32 cost) { return std::max(LEAST_SAVING, cost / RAGGED); };  // ragged edges are no low points
  i32 least = 0, first = 0, last = 0, most = cost_of(0);
  bool falling = false;
  for (i32 u = 1; u < columns; ++u) {
    const i32 cost = cost_of(u);
    if (!falling) {
      most = std::max(most, cost);
      if (cost > most - saving(most)) continue;
      falling = true;
      least = cost, first = last = u;
    } else if (cost < least) {
      least = cost, first = last = u;
    } else if (cost == least && last == u - 1) {
      last = u;
    } else if (cost >= least + saving(least)) {
      seams.push_back({least, trace((first + last) / 2)});
      // A bar that reaches over to the next letter mostly belongs to the one before it.
      if (last - first > WIDE) seams.push_back({least, trace(last), true});
      falling = false;
      most = cost;
    }
  }
}

// Seams that go straight up. Through strokes that touch all along any other would leave them for the paper beside.
void find_straight_seams(const UPRIGHT_INK& ink, std::vector<SEAM>& seams) {
  const i32 columns = ink.width + 1;
  std::vector<i32> costs(static_cast<std::size_t>(columns));
  for (i32 y = 0; y < ink.height; ++y)
    for (i32 u = 0; u < columns; ++u) costs[u] += ink.cost_up(u, y);
  find_low_points(
      columns, [&](i32 u) { return costs[u]; },
      [&](i32 u) {
        std::vector<STEP> steps;
        for (i32 y = ink.height; y >= 0; --y) steps.push_back({static_cast<i16>(u), static_cast<i16>(y)});
        return steps;
      },
      seams);
}

// The cheapest ways from below the ink to above it.
class SEAM_FIELD {
 public:
  SEAM_FIELD(const UPRIGHT_INK& ink, i32 aside, i32 top, i32 bottom)
      : ink_(ink), aside_(aside), top_(top), bottom_(bottom), columns_(ink.width + 1) {
    const auto size = static_cast<std::size_t>(columns_) * static_cast<std::size_t>(ink.height + 1);
    below_.assign(size, 0);
    above_.assign(size, 0);
    for (i32 y = ink.height - 1; y >= 0; --y) spread(below_, y, y + 1, y);
    for (i32 y = 1; y <= ink.height; ++y) spread(above_, y, y - 1, y - 1);
  }

  // Seams through a row that cost less than those beside them.
  void find(i32 y, std::vector<SEAM>& seams) const {
    find_low_points(
        columns_, [&](i32 u) { return below_[at(u, y)] + above_[at(u, y)]; }, [&](i32 u) { return trace(u, y); },
        seams);
  }

 private:
  std::size_t at(i32 u, i32 y) const {
    return static_cast<std::size_t>(y) * static_cast<std::size_t>(columns_) + static_cast<std::size_t>(u);
  }
  i32 aside(i32 u, i32 y) const {
    return (y < top_ || y > bottom_ ? AROUND : aside_) + (ink_.cuts_aside(u, y) ? INK : 0);
  }
  void spread(std::vector<i32>& field, i32 y, i32 from, i32 pixel_row) const {
    for (i32 u = 0; u < columns_; ++u) field[at(u, y)] = field[at(u, from)] + ink_.cost_up(u, pixel_row);
    for (i32 u = 1; u < columns_; ++u)
      field[at(u, y)] = std::min(field[at(u, y)], field[at(u - 1, y)] + aside(u - 1, y));
    for (i32 u = columns_ - 2; u >= 0; --u)
      field[at(u, y)] = std::min(field[at(u, y)], field[at(u + 1, y)] + aside(u, y));
  }
  std::vector<STEP> trace(i32 u, i32 y) const {
    std::vector<STEP> steps;
    walk(below_, u, y, 1, steps);
    std::ranges::reverse(steps);
    steps.pop_back();
    walk(above_, u, y, -1, steps);
    return steps;
  }
  void walk(const std::vector<i32>& field, i32 u, i32 y, i32 way, std::vector<STEP>& steps) const {
    const i32 end = way > 0 ? ink_.height : 0;
    while (true) {
      steps.push_back({static_cast<i16>(u), static_cast<i16>(y)});
      if (y == end) return;
      const i32 cost = field[at(u, y)];
      if (cost == field[at(u, y + way)] + ink_.cost_up(u, way > 0 ? y : y - 1))
        y += way;
      else if (u > 0 && cost == field[at(u - 1, y)] + aside(u - 1, y))
        --u;
      else
        ++u;
    }
  }

  const UPRIGHT_INK& ink_;
  static constexpr i32 AROUND = 1;  // above and below the small letters seams may go round what reaches there
  i32 aside_, top_, bottom_, columns_;
  std::vector<i32> below_, above_;
};

// Where the outlines run: for each corner of the box the last place that comes by.
class RIM_PLACES {
 public:
  struct PLACE {
    I2COORD at;
    i32 index;
    POLY_STEP* rim;
  };

  explicit RIM_PLACES(const CHOP_JOB& job) : box_(job.outline.box) {
    number_at_.assign(static_cast<std::size_t>(box_.width() + 1) * static_cast<std::size_t>(box_.height() + 1), NONE);
    for (POLY_STEP* rim : job.rims) {
      i32 i = 0;
      for_each_step(*rim, [&](i32 x, i32 y, int) {
        number_at_[corner(x, y)] = static_cast<u32>(places_.size());
        places_.push_back({{static_cast<i16>(x), static_cast<i16>(y)}, i++, rim});
      });
    }
  }
  // Also beside the corner: pushing the ink upright has moved it.
  const PLACE* find(I2COORD p) const {
    for (const int dx : {0, 1, -1}) {
      if (!box_.contains({static_cast<i16>(p.x + dx), p.y})) continue;
      const u32 number = number_at_[corner(p.x + dx, p.y)];
      if (number != NONE) return &places_[number];
    }
    return nullptr;
  }

 private:
  static constexpr u32 NONE = 0xffffffff;
  std::size_t corner(i32 x, i32 y) const {
    return static_cast<std::size_t>(y - box_.y0) * static_cast<std::size_t>(box_.width() + 1) +
           static_cast<std::size_t>(x - box_.x0);
  }
  I2BOX box_;
  std::vector<PLACE> places_;
  std::vector<u32> number_at_;
};

// The way of a cut from below to above: start and end of each part that goes through ink.
using CUT_LINE = std::vector<I2COORD>;

CUT_LINE line_of(const SEAM& seam, const UPRIGHT_INK& ink) {
  CUT_LINE line;
  bool in_ink = false;
  for (std::size_t i = 1; i < seam.steps.size(); ++i) {
    const STEP a = seam.steps[i - 1], b = seam.steps[i];
    const bool cuts = a.u == b.u ? ink.cuts_up(a.u, b.y) : ink.cuts_aside(std::min(a.u, b.u), a.y);
    if (cuts != in_ink) line.push_back(ink.corner(a.u, a.y));
    in_ink = cuts;
  }
  if (in_ink) line.push_back(ink.corner(seam.steps.back().u, seam.steps.back().y));
  return line;
}

f32 place_at(const std::vector<I2COORD>& line, i32 y) {
  for (std::size_t i = 1; i < line.size(); ++i) {
    const I2COORD a = line[i - 1], b = line[i];
    if (y <= a.y && y >= b.y && a.y != b.y)
      return static_cast<f32>(a.x) + static_cast<f32>((a.y - y) * (b.x - a.x)) / static_cast<f32>(a.y - b.y);
  }
  return y > line.front().y ? line.front().x : line.back().x;
}

struct FOUND_SEAM {
  i32 cost;
  CUT_LINE line;
  bool at_next;
};

std::vector<FOUND_SEAM> find_seams(const CHOP_JOB& job) {
  const I2BOX& box = job.outline.box;
  const i32 unit = job.scale.unit;
  std::vector<I2COORD> slants{{0, -1}};
  if (job.scale.slant.x > 0) slants.push_back(job.scale.slant);  // which joined letters may only seem to have
  std::vector<FOUND_SEAM> found;
  for (const I2COORD slant : slants) {
    UPRIGHT_INK ink(job.outline, slant);
    ink.mark_double_strokes(unit);
    const i32 top = std::clamp(job.clump.x_line - box.y0, 0, ink.height);
    const i32 bottom = std::clamp(job.clump.baseline - box.y0, top, ink.height);
    std::vector<SEAM> seams;
    find_straight_seams(ink, seams);
    constexpr i32 ASIDE = 4;  // lets a cut wind between letters whose edges bend
    const SEAM_FIELD field(ink, ASIDE, top, bottom);
    for (const i32 y : {top + unit / 8, (top + bottom) / 2, bottom - unit / 8})
      if (y >= 0 && y <= ink.height) field.find(y, seams);
    for (const SEAM& seam : seams)
      if (CUT_LINE line = line_of(seam, ink); !line.empty())
        found.push_back({seam.cost, std::move(line), seam.at_next});
  }
  std::ranges::stable_sort(found, {}, &FOUND_SEAM::cost);
  return found;
}

// The cuts that the outline has so far.
class KNOWN_CUTS {
 public:
  explicit KNOWN_CUTS(const CHOP_JOB& job)
      : box_(job.outline.box),
        unit_(static_cast<f32>(job.scale.unit)),
        ink_(static_cast<std::size_t>(box_.width()) + 1) {
    for (const POLY_STEP* rim : job.rims)
      for_each_step(*rim, [this](i32 x, i32 y, int code) {
        if (code == 0) ink_[place(x + 1)] += y - box_.y0;
        if (code == 2) ink_[place(x)] -= y - box_.y0;
      });
    for (std::size_t i = 1; i < ink_.size(); ++i) ink_[i] += ink_[i - 1];
    for (CHOP_PT* chop : job.outline.chops) {
      if (chop->direction != -1 || chop->next_chop || !chop->partner) continue;
      CUT_LINE line;
      visit_chain(*chop, [&line](const CHOP_PT& end) { line.push_back(end.position); });
      add(std::move(line));
    }
  }

  void add(CUT_LINE line) {
    const i32 middle = middle_of(line);
    cuts_.push_back({std::move(line), middle});
  }
  // Not when it only cuts off a serif, nor when hardly any ink lies between it and another cut. Where that ink is a bar
  // that reaches over to the next letter, both ends of it count.
  bool is_new(const FOUND_SEAM& seam) const {
    constexpr f32 NEAR = 0.1f, LEAST_SIDE = 0.17f, LEAST_INK = 0.05f;
    const i32 middle = middle_of(seam.line);
    const f32 side = LEAST_SIDE * unit_, near = std::max(1.0f, NEAR * unit_);
    if (static_cast<f32>(middle - box_.x0) < side || static_cast<f32>(box_.x1 - middle) < side) return false;
    return std::ranges::none_of(cuts_, [&](const CUT& cut) {
      const i32 between = std::abs(ink_[place(middle)] - ink_[place(cut.middle)]);
      if (static_cast<f32>(between) < LEAST_INK * unit_ * unit_ && !(seam.at_next && cut.middle < middle)) return true;
      return std::ranges::all_of(
          seam.line, [&](I2COORD p) { return std::abs(place_at(cut.line, p.y) - static_cast<f32>(p.x)) <= near; });
    });
  }

 private:
  struct CUT {
    CUT_LINE line;
    i32 middle;
  };
  std::size_t place(i32 x) const { return static_cast<std::size_t>(std::clamp<i32>(x - box_.x0, 0, box_.width())); }
  static i32 middle_of(const CUT_LINE& line) {
    i32 sum = 0;
    for (const I2COORD p : line) sum += p.x;
    return sum / static_cast<i32>(line.size());
  }

  I2BOX box_;
  f32 unit_;
  std::vector<i32> ink_;  // left of each column
  std::vector<CUT> cuts_;
};

// Makes the seam a chain of chop points; not when it does not lead from the outline to itself.
bool enter_chain(const FOUND_SEAM& seam, const RIM_PLACES& places, const POLY_STEP& outline) {
  constexpr i32 BEST = 160;  // on the scale of the other cuts
  std::vector<const RIM_PLACES::PLACE*> ends;
  for (const I2COORD p : seam.line) {
    const RIM_PLACES::PLACE* place = places.find(p);
    const bool starts_leg = ends.size() % 2 == 0;
    if (!place || (starts_leg && place->rim != (ends.empty() ? &outline : ends.back()->rim)) ||
        (!starts_leg && place == ends.back()))
      return false;
    ends.push_back(place);
  }
  if (ends.back()->rim != &outline) return false;

  i32 length = 0;
  for (std::size_t i = 0; i < seam.line.size(); i += 2) length += seam.line[i].y - seam.line[i + 1].y;
  const auto value = static_cast<i16>(std::max(1, BEST / (1 + std::max(0, length))));
  const u32 flag = ends.size() > 2 ? CHOP_PT::ACCEPTED_CHAIN : CHOP_PT::ACCEPTED;
  CHOP_PT* before = nullptr;
  for (std::size_t i = 0; i < ends.size(); ++i) {
    const RIM_PLACES::PLACE& place = *ends[i];
    const bool starts_leg = i % 2 == 0;
    CHOP_PT& chop = chop_pt_create(place.at, starts_leg ? -1 : 1, false, *place.rim, place.index, place.rim->chops);
    chop_pt_set_flag(chop, flag);
    chop.value = value;
    if (before) {
      (starts_leg ? chop.next_chop : chop.partner) = before;
      (starts_leg ? before->next_chop : before->partner) = &chop;
    }
    before = &chop;
  }
  return true;
}

}  // namespace

void add_seams(const CHOP_JOB& job) {
  constexpr i64 MOST_PIXELS = 4'000'000;
  constexpr f32 SEAMS_PER_HEIGHT = 3, LEAST_WIDTH = 1.2f;
  const I2BOX& box = job.outline.box;
  const i32 unit = job.scale.unit;
  // Most single letters are narrower, and what is that high is no text.
  if (static_cast<f32>(box.width()) < LEAST_WIDTH * static_cast<f32>(unit) || box.height() > 6 * unit ||
      static_cast<i64>(box.width()) * box.height() > MOST_PIXELS || job.clump.baseline == NOT_SET ||
      job.clump.x_line == NOT_SET)
    return;
  KNOWN_CUTS known(job);
  auto room = static_cast<i32>(SEAMS_PER_HEIGHT * static_cast<f32>(box.width()) / static_cast<f32>(unit));
  std::optional<RIM_PLACES> places;
  for (const FOUND_SEAM& seam : find_seams(job)) {
    if (room <= 0) break;
    if (!known.is_new(seam)) continue;
    if (!places) places.emplace(job);
    if (!enter_chain(seam, *places, job.outline)) continue;
    known.add(seam.line);
    --room;
  }
}

}  // namespace zenk
