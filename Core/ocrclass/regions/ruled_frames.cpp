#include "Core/ocrclass/regions/ruled_frames.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace zenk {

namespace {

// A line that runs along one axis; `at` is its place on the other one.
struct RULE {
  i32 at, from, to;

  i32 length() const { return to - from; }
};

class FRAMES {
 public:
  FRAMES(std::span<const I2BOX> rules, i32 slack) : slack_(slack) {
    for (const I2BOX& rule : rules) {
      const bool is_upright = rule.height() > rule.width();
      if (is_upright)
        upright_.push_back({(rule.x0 + rule.x1) / 2, rule.y0, rule.y1});
      else
        level_.push_back({(rule.y0 + rule.y1) / 2, rule.x0, rule.x1});
    }
  }

  std::vector<I2BOX> upright_rules() const {
    std::vector<I2BOX> rules;
    for (const RULE& rule : whole_rules(upright_)) rules.emplace_back(rule.at, rule.from, rule.at + 1, rule.to);
    return rules;
  }

  std::vector<I2BOX> find() const {
    std::vector<I2BOX> frames;
    const std::vector<RULE> sides = whole_rules(upright_);
    for (const RULE& one : sides)
      for (const RULE& other : sides) {
        if (other.at - one.at < LEAST_SIDE * slack_) continue;
        const auto [left, right] = with_worn_ends(one, other);
        if (std::abs(left.from - right.from) > 2 * slack_ || std::abs(left.to - right.to) > 2 * slack_) continue;
        const i32 top = thirds_closed(corner(left, left.from), corner(right, right.from)),
                  bottom = thirds_closed(corner(left, left.to), corner(right, right.to));
        if (top > 0 && bottom > 0 && top + bottom >= LEAST_THIRDS)
          frames.emplace_back(left.at, (left.from + right.from) / 2, right.at, (left.to + right.to) / 2);
      }
    std::ranges::stable_sort(frames, {}, [](const I2BOX& f) { return -i64{f.width()} * f.height(); });
    std::vector<I2BOX> outermost;
    for (const I2BOX& frame : frames)
      if (std::ranges::none_of(outermost, [&frame](const I2BOX& other) { return other.overlaps(frame); }))
        outermost.push_back(frame);
    return outermost;
  }

 private:
  static constexpr i32 LEAST_SIDE = 6;      // slacks
  static constexpr i32 LEAST_THIRDS = 3;    // of the upper and lower side together, the rest may be worn
  static constexpr std::size_t MANY = 300;  // a page of tables and forms has so many: nobody reads these by frames

  // A side that lacks a little at one end is as long as the other one.
  std::pair<RULE, RULE> with_worn_ends(RULE one, RULE other) const {
    constexpr i32 MOST = 10;  // a 10th of its length
    const i32 worn = std::min(one.length(), other.length()) / MOST;
    const auto is_worn = [=, this](i32 a, i32 b) { return std::abs(a - b) > 2 * slack_ && std::abs(a - b) <= worn; };
    if (is_worn(one.from, other.from))
      one.from = other.from = std::min(one.from, other.from);
    else if (is_worn(one.to, other.to))
      one.to = other.to = std::max(one.to, other.to);
    return {one, other};
  }

  static I2COORD corner(const RULE& side, i32 end) { return {clamp_i16(side.at), clamp_i16(end)}; }

  // Long enough for a side, with the gaps in it closed.
  std::vector<RULE> whole_rules(std::vector<RULE> pieces) const {
    std::ranges::stable_sort(pieces, {}, &RULE::from);
    std::vector<RULE> rules;
    for (const RULE& piece : pieces) {
      const auto goes_on = [&](const RULE& rule) {
        const i32 gap = piece.from - rule.to;
        const bool run_side_by_side = -gap > std::max(slack_, std::min(rule.length(), piece.length()) / 5);
        return 2 * std::abs(rule.at - piece.at) <= slack_ && !run_side_by_side &&
               5 * gap <= rule.length() + piece.length();
      };
      if (const auto rule = std::ranges::find_if(rules, goes_on); rule != rules.end()) {
        if (piece.length() > rule->length()) rule->at = piece.at;
        rule->to = std::max(rule->to, piece.to);
      } else {
        rules.push_back(piece);
      }
      if (rules.size() > MANY) return {};
    }
    std::erase_if(rules, [this](const RULE& rule) { return rule.length() < LEAST_SIDE * slack_; });
    return rules;
  }

  // How much of a stretch the level rules near that height cover.
  i32 covered(i32 y, i32 reach, i32 from, i32 to) const {
    std::vector<RULE> near;
    for (const RULE& rule : level_)
      if (std::abs(rule.at - y) <= reach && rule.from < to && rule.to > from) near.push_back(rule);
    std::ranges::sort(near, {}, &RULE::from);
    i32 sum = 0, end = from;
    for (const RULE& rule : near) {
      sum += std::max(0, std::min(rule.to, to) - std::max(rule.from, end));
      end = std::max(end, rule.to);
    }
    return sum;
  }

  // How much of the way between two corners has rules, in thirds; none when they run on past a corner, or are missing
  // at both.
  i32 thirds_closed(I2COORD left, I2COORD right) const {
    const CORNER first = corner_at(left, -1), last = corner_at(right, 1);
    if (first == CORNER::CROSSED || last == CORNER::CROSSED || (first == CORNER::WORN && last == CORNER::WORN))
      return 0;
    const i32 reach = slack_ + std::abs(left.y - right.y) / 2;  // the corners may lie on both sides of the rule
    return 3 * covered((left.y + right.y) / 2, reach, left.x, right.x) / (right.x - left.x);
  }

  enum class CORNER { CLOSED, WORN, CROSSED };

  // Whether the rule next to a corner stops there. Others may run on a little above or below it.
  CORNER corner_at(I2COORD corner, i32 outwards) const {
    const RULE* nearest = nullptr;
    const auto distance = [corner](const RULE& rule) { return std::abs(rule.at - corner.y); };
    for (const RULE& rule : level_)
      if (distance(rule) <= 2 * slack_ && rule.from <= corner.x + 2 * slack_ && rule.to >= corner.x - 2 * slack_ &&
          (!nearest || distance(rule) < distance(*nearest)))
        nearest = &rule;
    if (!nearest) return CORNER::WORN;
    const i32 near = corner.x + outwards * slack_, far = near + outwards * 3 * slack_;
    const bool runs_on =
        2 * covered(nearest->at, slack_ / 2, std::min(near, far), std::max(near, far)) >= std::abs(far - near);
    return runs_on ? CORNER::CROSSED : CORNER::CLOSED;
  }

  i32 slack_;
  std::vector<RULE> upright_, level_;
};

}  // namespace

std::vector<I2BOX> ruled_frames(std::span<const I2BOX> rules, i32 slack) {
  return FRAMES(rules, std::max(slack, 1)).find();
}

std::vector<I2BOX> whole_upright_rules(std::span<const I2BOX> rules, i32 slack) {
  return FRAMES(rules, std::max(slack, 1)).upright_rules();
}

}  // namespace zenk
