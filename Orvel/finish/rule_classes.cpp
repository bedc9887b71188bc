// What the host's rules stand for, told by the lines of the recognised text.
#include <algorithm>
#include <cstdlib>
#include <functional>

#include "Orvel/finish/page_rules.h"
#include "host/base/statistics.h"
#include "host/image/debug_window.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

// A run of letters, and the line that they stand on.
struct TEXT_LINE_FIT {
  tagRECT box;
  f64 slope = 0, intercept = 0;
  i32 first_letter = 0, end_letter = 0;
};

// Letters with a direction mark are left out, as are those that continue another; both end a run
// in fit_text_lines.
bool is_upright(const LETTER& letter) {
  return !(letter.marks & MARK_DIRECTION) && !(letter.attributes & LETTER_CONTINUATION);
}

class RULE_CONTEXT {
 public:
  // The binary search in meets_vertical relies on vertical_ being in ascending order of x1, so the
  // order in which the rules are collected matters here.
  RULE_CONTEXT(CPage& page, tagSIZE dpi) : page_(page), dpi_(dpi), letters_(page.GetLetters().letters()) {
    collect_page_rules(page, horizontal_, vertical_);
  }

  // Good for one call only, since the result is moved out of horizontal_. The fits come first
  // because both searches for text read them. In the result the horizontal rules stand before the
  // vertical ones.
  std::vector<PAGE_RULE> run() {
    fit_text_lines();
    mark_ends_at_rules();
    mark_strokes_in_text();
    mark_ends_at_rules();  // strokes of letters no longer count
    // Has to follow the search for meeting rules, because it passes over each rule that has a mark
    // from there.
    mark_ends_under_text();
    if (underline_display_classifyrules) show();
    horizontal_.insert(horizontal_.end(), vertical_.begin(), vertical_.end());
    return std::move(horizontal_);
  }

 private:
  // Cuts the letters into runs and lays a straight baseline through each. A run ends with its
  // line, before a letter that is not upright, or before a very wide space, so that columns or
  // cells side by side get boxes of their own.
  void fit_text_lines() {
    constexpr u16 SPACE = ' ';
    constexpr i32 WIDEST_SPACE = 100;  // pixels
    constexpr i32 LEAST_LETTERS = 3;
    const i32 count = static_cast<i32>(letters_.size());
    for (i32 i = 0; i < count;) {
      const LETTER& first = letter(i);
      if (first.code == SPACE || !is_upright(first)) {
        ++i;
        continue;
      }
      // The flat line through the first baseline stays in force for runs that are too short to be
      // fitted.
      TEXT_LINE_FIT fit{.box = rect_of(first), .intercept = static_cast<f64>(first.baseline), .first_letter = i};
      LINLSQ line;
      const auto add_point = [&line](const LETTER& l) { line.add(l.left + l.width / 2, l.baseline); };
      add_point(first);
      // The test looks at the letter before, so the last letter of a line still belongs to its
      // run.
      for (++i; i < count && !ends_line(letter(i - 1)); ++i) {
        const LETTER& next = letter(i);
        // A space of 100 pixels stays inside the run and one of 101 ends it. The index then rests
        // on that space, and the outer loop steps over it.
        if (!is_upright(next) || (next.code == SPACE && next.width > WIDEST_SPACE)) break;
        if (next.code == SPACE) continue;
        // Letters of a group widen the box but give no point, so their baselines cannot tilt the
        // line.
        if (!(next.attributes & LETTER_GROUP)) add_point(next);
        fit.box = united(fit.box, rect_of(next));
      }
      fit.end_letter = i;
      // The count goes by indexes and takes in spaces: "a b" makes three.
      if (fit.end_letter - fit.first_letter >= LEAST_LETTERS) {
        fit.slope = line.m();
        fit.intercept = line.c(fit.slope);
      }
      fits_.push_back(fit);
    }
    // The searches by bottom_of are binary and need this order.
    std::ranges::stable_sort(fits_, {}, [](const TEXT_LINE_FIT& fit) { return fit.box.bottom; });
  }

  void mark_ends_at_rules() {
    for (PAGE_RULE& rule : horizontal_) {
      if (meets_vertical(rule.x1, rule.y1, rule.width)) rule.flags |= PAGE_RULE::LEFT_MEETS;
      if (meets_vertical(rule.x2, rule.y2, rule.width)) rule.flags |= PAGE_RULE::RIGHT_MEETS;
    }
  }

  // Tells whether an upright rule passes close to the point. The search goes by the upper ends, so
  // it reaches 30 pixels further to each side for rules that lean: a width of 4 gives a reach of
  // 32.
  bool meets_vertical(i32 x, i32 y, i32 width) const {
    constexpr i32 LEAN = 30, NEAR = 4;  // pixels
    const i32 half = (width + 1) / 2, reach = half + LEAN;
    for (auto other = std::ranges::lower_bound(vertical_, x - reach, {}, &PAGE_RULE::x1);
         other != vertical_.end() && other->x1 <= x + reach; ++other) {
      // Strokes of letters are passed over, and so are rules that end clearly above the point or
      // begin clearly below it.
      if (other->flags & PAGE_RULE::FAKE || other->y1 >= y + half + NEAR || other->y2 <= y - half - NEAR) continue;
      const i32 height = other->y2 - other->y1;
      // Where the leaning rule stands at this height: one from (100, 0) to (110, 200) is at 105
      // for y = 100. The product is taken in 64 bits so that it cannot overflow.
      const i32 at_y =
          height > 0 ? other->x1 + static_cast<i32>(i64{other->x2 - other->x1} * (y - other->y1) / height) : other->x1;
      if (std::abs(at_y - x) <= (other->width + 1) / 2 + NEAR) return true;
    }
    return false;
  }

  // Upright ones of less than an inch.
  void mark_strokes_in_text() {
    for (PAGE_RULE& rule : vertical_) {
      const i32 length = rule.flags & PAGE_RULE::HORIZONTAL ? rule.x2 - rule.x1 : rule.y2 - rule.y1;
      // Whatever is an inch long or more stays a rule, even if a text box surrounds it.
      if (length >= dpi_.cy) continue;
      // Runs that end above the top of the rule cannot hold it, so the search starts behind them.
      // It stops an inch below the rule. To count as a stroke, the rule must lie within the height
      // of the box and strictly between its sides.
      for (auto fit = std::ranges::lower_bound(fits_, rule.y1, {}, bottom_of);
           fit != fits_.end() && fit->box.bottom <= rule.y2 + dpi_.cy; ++fit)
        if (fit->box.left < rule.x1 && rule.x1 < fit->box.right && fit->box.top <= rule.y1 &&
            fit->box.bottom >= rule.y2) {
          rule.flags |= PAGE_RULE::FAKE;
          break;
        }
    }
  }

  void mark_ends_under_text() {
    constexpr i32 BELOW = 30, ABOVE = 60;  // pixels, from a rule to the bottom of its text
    for (PAGE_RULE& rule : horizontal_) {
      // One end at an upright rule is enough to leave the rule out, for then it gets no marks from
      // text at either end.
      if (rule.flags & (PAGE_RULE::LEFT_MEETS | PAGE_RULE::RIGHT_MEETS)) continue;
      const i32 y = std::max(rule.y1, rule.y2);
      // Starts behind the last run whose bottom is at most 30 pixels below the rule and walks
      // upwards, until bottoms are more than 60 pixels above it.
      auto fit = std::ranges::upper_bound(fits_, y + BELOW, {}, bottom_of);
      while (fit != fits_.begin() && (--fit)->box.bottom >= y - ABOVE) {
        const tagRECT& box = fit->box;
        // The point half a text height above the rule must fall into the box. For a box from 100
        // to 140 this admits rules from 120 up to 159, that is, from the middle of the text to
        // just under half its height below it.
        const i32 inside = y - box.height() / 2;
        if (box.left < rule.x2 && box.right > rule.x1 && inside >= box.top && inside < box.bottom)
          mark_by_letters(rule, *fit);
      }
    }
  }

  void mark_by_letters(PAGE_RULE& rule, const TEXT_LINE_FIT& fit) const {
    // Both searches share this index, so the one for the right end goes on from the letter found
    // at the left end.
    i32 i = fit.first_letter;
    const auto skip_to = [&](auto x_of) {
      while (i < fit.end_letter && rect_of(letter(i)).right < x_of(letter(i))) ++i;
      return i < fit.end_letter;
    };
    if (!skip_to([&rule](const LETTER&) { return rule.x1; })) return;
    // The rule may stick out by less than half a letter: with x1 = 100 and a width of 20, the
    // letter must begin before 110.
    if (letter(i).left < rule.x1 + letter(i).width / 2) rule.flags |= PAGE_RULE::STARTS_UNDER_TEXT;
    // The same tolerance at the right end: with x2 = 500 and a width of 20, the first letter that
    // reaches 490 is taken, and it must begin before 500.
    if (!skip_to([&rule](const LETTER& l) { return rule.x2 - l.width / 2; })) return;
    if (letter(i).left < rule.x2) rule.flags |= PAGE_RULE::ENDS_UNDER_TEXT;
  }

  // Draws the outcome for debugging and changes no marks. Without a page image or a window it does
  // nothing.
  void show() const {
    constexpr i32 RED = 3, YELLOW = 5, GREEN = 6, BLUE = 7, MAGENTA = 8, BASELINE = 2, MARK = 10;
    const CImage* const image = page_.GetImage(IMAGE_PAGE_PARSE);
    const auto window = image ? MANWIN::create_window("Rulelines", {0, 0, image->width, image->height}) : nullptr;
    if (!window) return;
    window->image(0, 0, *image);
    window->brush_color(MANWIN::HOLLOW);
    const auto draw = [&window](i32 colour, f64 x0, f64 y0, f64 x1, f64 y1) {
      window->pen_color(colour);
      window->move(static_cast<f32>(x0), static_cast<f32>(y0));
      window->draw(static_cast<f32>(x1), static_cast<f32>(y1));
    };
    for (const TEXT_LINE_FIT& fit : fits_) {
      window->pen_color(BLUE);
      window->rectangle(to_box(fit.box));
      const auto y_at = [&fit](i32 x) { return fit.slope * x + fit.intercept; };
      draw(BASELINE, fit.box.left, y_at(fit.box.left), fit.box.right, y_at(fit.box.right));
    }
    for (const PAGE_RULE& rule : horizontal_) {
      constexpr u32 AT_TEXT = PAGE_RULE::STARTS_UNDER_TEXT | PAGE_RULE::ENDS_UNDER_TEXT;
      constexpr u32 AT_RULES = PAGE_RULE::LEFT_MEETS | PAGE_RULE::RIGHT_MEETS;
      draw(rule.flags & (AT_TEXT | AT_RULES) ? MAGENTA : YELLOW, rule.x1, rule.y1, rule.x2, rule.y2);
      const auto mark = [&](u32 flag, i32 colour, i32 x, i32 y) {
        if (rule.flags & flag) draw(colour, x, y - MARK, x, y + MARK);
      };
      mark(PAGE_RULE::LEFT_MEETS, RED, rule.x1, rule.y1);
      mark(PAGE_RULE::RIGHT_MEETS, RED, rule.x2, rule.y2);
      mark(PAGE_RULE::STARTS_UNDER_TEXT, GREEN, rule.x1, rule.y1);
      mark(PAGE_RULE::ENDS_UNDER_TEXT, GREEN, rule.x2, rule.y2);
    }
    for (const PAGE_RULE& rule : vertical_)
      draw(rule.flags & PAGE_RULE::FAKE ? RED : GREEN, rule.x1, rule.y1, rule.x2, rule.y2);
    window->update();
  }

  static i32 bottom_of(const TEXT_LINE_FIT& fit) { return fit.box.bottom; }
  const LETTER& letter(i32 i) const { return letters_[static_cast<u32>(i)]; }

  const CPage& page_;
  const tagSIZE dpi_;
  // A reference into the page, which must outlive this object and keep its letters unchanged
  // meanwhile.
  const std::vector<LETTER>& letters_;
  std::vector<TEXT_LINE_FIT> fits_;  // by their bottoms
  std::vector<PAGE_RULE> horizontal_, vertical_;
};

}  // namespace

std::vector<PAGE_RULE> classify_page_rules(CPage& page) {
  tagSIZE dpi;
  // Several limits are shares of an inch, so without a resolution there is no result at all.
  return GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) == ERR_OK ? RULE_CONTEXT(page, dpi).run() : std::vector<PAGE_RULE>();
}

}  // namespace zenk
