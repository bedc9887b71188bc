// Finding and erasing rules: long thin strokes of ink along one axis.
//
// The search looks for long runs of ink in the rows. What belongs to thick ink (borders of a scan, pictures, black
// boxes) does not count, so that a rule that ends in it is still found; a rule that crosses another one goes on. Runs
// that touch make a piece, and pieces in line make a stroke. Vertical rules are the horizontal ones of the turned
// image.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <numeric>
#include <span>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

constexpr i32 RUNS_AN_INCH = 12;        // a run is at least a twelfth of an inch long
constexpr i32 GAPS_AN_INCH = 20;        // the gap between pieces of a stroke is at most a 20th
constexpr i32 BROKEN_GAPS_AN_INCH = 6;  // or a 6th with some ink in it
constexpr i32 MAX_OFFSET = 2;           // pixels across, between pieces of a stroke
constexpr i32 ROUGHNESS = 2;            // pixels by which the edge of a rule may miss its line
constexpr i32 SIMPLE_LINE = 1;          // a style

// An image area in which rules are searched along x. With `turned` its columns are the rows, the last one first.
class Ink {
 public:
  Ink(const CImage& image, const tagRECT& area, bool turned)
      : width(turned ? area.height() : area.width()),
        height(turned ? area.width() : area.height()),
        image_(image),
        area_(area),
        turned_(turned),
        step_x_(turned ? 8 * std::ptrdiff_t{image.stride} : 1),
        step_y_(turned ? -1 : 8 * std::ptrdiff_t{image.stride}),
        origin_(8 * std::ptrdiff_t{image.stride} * area.top + (turned ? area.right - 1 : area.left)) {}

  bool has(i32 x, i32 y) const {
    const std::ptrdiff_t bit = origin_ + x * step_x_ + y * step_y_;
    return image_.data[bit >> 3] << (bit & 7) & 0x80;
  }
  const CImage& image() const { return image_; }
  // Where those rows lie.
  tagRECT rows(i32 from, i32 to) const {
    return turned_ ? tagRECT{area_.right - to, area_.top, area_.right - from, area_.bottom}
                   : tagRECT{area_.left, area_.top + from, area_.right, area_.top + to};
  }
  bool is_turned() const { return turned_; }

  const i32 width, height;

 private:
  const CImage& image_;
  const tagRECT area_;
  const bool turned_;
  const std::ptrdiff_t step_x_, step_y_, origin_;  // bits of the image
};

// Some of its rows as words.
class Rows {
 public:
  i32 height = 0, words = 0;
  // Rows are that much longer, so that whole ones can be worked on four words at a time.
  static constexpr i32 AT_ONCE = 4;
  i32 room() const { return (words + AT_ONCE - 1) / AT_ONCE * AT_ONCE; }

  void read(const Ink& ink, i32 from, i32 to) {
    height = to - from;
    words = words_for(ink.width);
    bits_.resize(static_cast<std::size_t>(room()) * static_cast<std::size_t>(height));
    const tagRECT area = ink.rows(from, to);
    if (ink.is_turned())
      read_columns(ink.image(), area);
    else
      for (i32 y = 0; y < height; ++y) read_bits(ink.image().row(area.top + y), area.left, ink.width, row(y));
  }
  u64* row(i32 y) { return bits_.data() + static_cast<std::ptrdiff_t>(y) * room(); }
  const u64* row(i32 y) const { return bits_.data() + static_cast<std::ptrdiff_t>(y) * room(); }

 private:
  void read_columns(const CImage& image, const tagRECT& area) {
    for (i32 y = 0; y < height; y += 64) {
      const i32 count = std::min(64, height - y), left = area.right - y - count;
      for (i32 word = 0; word < words; ++word) {
        u64 block[64] = {};
        const i32 top = area.top + 64 * word, pixels = std::min(64, area.bottom - top);
        u64 any = 0;
        for (i32 k = 0; k < pixels; ++k) {
          read_bits(image.row(top + k), left, count, &block[k]);
          any |= block[k];
        }
        if (any) transpose(block);
        for (i32 k = 0; k < count; ++k) row(y + k)[word] = block[count - 1 - k];
      }
    }
  }

  std::vector<u64> bits_;
};

// Replaces each row by what `join` makes of it and the `count` - 1 rows after it (or before it, with `up`); beyond the
// last row is paper. Doubles the rows that a bit stands for until they are enough.
template <class F>
void join_rows(Rows& rows, i32 count, bool up, F join) {
  const std::vector<u64> paper(static_cast<std::size_t>(rows.room()));
  for (i32 known = 1, step; known < count; known += step) {
    step = std::min(known, count - known);
    for (i32 i = 0; i < rows.height; ++i) {
      const i32 y = up ? rows.height - 1 - i : i, other = up ? y - step : y + step;
      const u64* from = other >= 0 && other < rows.height ? rows.row(other) : paper.data();
      u64 *to = rows.row(y), *const end = to + rows.room();
      for (; to < end; to += Rows::AT_ONCE, from += Rows::AT_ONCE) {
        u64 joined[Rows::AT_ONCE];
        for (i32 k = 0; k < Rows::AT_ONCE; ++k) joined[k] = join(to[k], from[k]);
        std::memcpy(to, joined, sizeof joined);
      }
    }
  }
}

// Keeps the ink that is at least `least` pixels high, where a gap of up to `gap` pixels is none: halftone is thick ink.
void keep_high_ink(Rows& rows, i32 least, i32 gap) {
  const auto either = [](u64 a, u64 b) { return a | b; };
  const auto both = [](u64 a, u64 b) { return a & b; };
  join_rows(rows, gap + 1, false, either);
  join_rows(rows, gap + 1, true, both);
  join_rows(rows, least, false, both);
  join_rows(rows, least, true, either);
}

struct Run {
  i32 y, from, to;
};

// Which runs belong together: they touch, or follow each other in line. A piece is known by its first run.
class Pieces {
 public:
  explicit Pieces(std::size_t runs) : towards_(runs) { std::iota(towards_.begin(), towards_.end(), 0u); }
  u32 find(u32 run) {
    while (towards_[run] != run) run = towards_[run] = towards_[towards_[run]];
    return run;
  }
  void join(u32 a, u32 b) {
    a = find(a), b = find(b);
    towards_[std::max(a, b)] = std::min(a, b);
  }

 private:
  std::vector<u32> towards_;
};

// A piece, or the stroke that several make, or a part of one.
struct RuleStroke {
  u32 piece = 0;
  i32 from = 0, to = 0;
  i32 at_from = 0, at_to = 0;  // rows, from the means over the first and the last tenth
  std::span<const Run> runs;   // by their start
};

i32 mean_row(std::span<const Run> runs, i32 from, i32 to) {
  i64 sum = 0, weight = 0;
  for (const Run& run : runs) {
    if (run.from >= to) break;
    const i32 common = std::min(run.to, to) - std::max(run.from, from);
    if (common > 0) sum += i64{common} * run.y, weight += common;
  }
  return weight ? static_cast<i32>((2 * sum + weight) / (2 * weight)) : runs.front().y;
}

RuleStroke stroke_between(const RuleStroke& whole, i32 from, i32 to) {
  const i32 tenth = std::max(1, (to - from) / 10), between = std::max(1, to - from - tenth);
  const i32 first = mean_row(whole.runs, from, from + tenth), last = mean_row(whole.runs, to - tenth, to);
  const i32 rise = static_cast<i32>(i64{last - first} * tenth / 2 / between);  // from the middle of a tenth to the end
  return {whole.piece, from, to, first - rise, last + rise, whole.runs};
}

// Sorts the runs by piece and start, and gives the strokes they make.
std::vector<RuleStroke> make_strokes(const std::vector<Run>& runs, Pieces& pieces, std::vector<Run>& sorted) {
  std::vector<std::pair<u32, Run>> order;
  for (u32 i = 0; i < runs.size(); ++i) order.emplace_back(pieces.find(i), runs[i]);
  std::stable_sort(order.begin(), order.end(), [](const auto& a, const auto& b) {
    return a.first != b.first ? a.first < b.first : a.second.from < b.second.from;
  });
  sorted.clear();
  for (const auto& [piece, run] : order) sorted.push_back(run);
  std::vector<RuleStroke> strokes;
  for (std::size_t first = 0, last; first < order.size(); first = last) {
    RuleStroke stroke{order[first].first, sorted[first].from, 0, 0, 0, {}};
    for (last = first; last < order.size() && order[last].first == stroke.piece; ++last)
      stroke.to = std::max(stroke.to, sorted[last].to);
    stroke.runs = {sorted.data() + first, last - first};
    strokes.push_back(stroke_between(stroke, stroke.from, stroke.to));
  }
  return strokes;
}

// Copies a row of words, and closes gaps of a pixel.
void close_gaps(const u64* bits, std::vector<u64>& row) {
  u64 before = 0;
  for (std::size_t i = 0; i < row.size(); ++i) {
    const u64 word = bits[i], after = i + 1 < row.size() ? bits[i + 1] : 0;
    row[i] = word ? word | ((word >> 1 | before << 63) & (word << 1 | after >> 63)) : 0;
    before = word;
  }
}

std::vector<Run> runs_in_rows(const Ink& ink, i32 min_run) {
  std::vector<Run> runs;
  std::vector<u64> bits(static_cast<std::size_t>(words_for(ink.width))), row(bits.size());
  const tagRECT area = ink.rows(0, ink.height);
  for (i32 y = 0; y < ink.height; ++y) {
    read_bits(ink.image().row(area.top + y), area.left, ink.width, bits.data());
    close_gaps(bits.data(), row);
    for_each_long_run(row.data(), static_cast<i32>(row.size()), min_run, [&](i32 from, i32 to) {
      runs.push_back({y, from, to});
    });
  }
  return runs;
}

// The same where rows are the columns of the image: 64 of them at a time, which go the other way in a word. A long run
// fills several groups of pixels one after the other, and few others do.
std::vector<Run> runs_in_columns(const Ink& ink, i32 min_run) {
  const i32 size = min_run >= 8 ? 4 : 1, many = (min_run - size + 1) / size;
  std::vector<Run> runs;
  std::vector<u64> bits(static_cast<std::size_t>(ink.width) + 2), closed(bits.size());
  std::vector<u64> groups(static_cast<std::size_t>(ink.width / size));
  for (i32 y = 0; y < ink.height; y += 64) {
    const i32 columns = std::min(64, ink.height - y);
    const tagRECT area = ink.rows(y, y + columns);
    for (i32 x = 0; x < ink.width; ++x) read_bits(ink.image().row(area.top + x), area.left, columns, &bits[x + 1]);
    for (i32 x = 1; x <= ink.width; ++x) closed[x] = bits[x] | (bits[x - 1] & bits[x + 1]);
    for (std::size_t k = 0; k < groups.size(); ++k) {
      const auto first = closed.begin() + 1 + size * static_cast<std::ptrdiff_t>(k);
      groups[k] = std::accumulate(first, first + size, ~u64{0}, std::bit_and());
    }
    const std::size_t known = runs.size();
    std::array<i32, 64> ends{};  // of the latest run in each column
    i32 filled = 0;              // groups in a row with any
    for (i32 k = 0; k < static_cast<i32>(groups.size()); ++k) {
      u64 group = groups[k];
      filled = group ? filled + 1 : 0;
      if (filled < many) continue;
      for (i32 before = 1; before < many && group; ++before) group &= groups[k - before];
      for (; group; group &= group - 1) {
        const i32 column = std::countl_zero(group & -group);
        if (ends[column] > size * k) continue;
        const auto has_ink = [&](i32 x) { return closed[x + 1] << column >> 63; };
        i32 from = size * (k - many + 1), to = size * (k + 1);
        while (from > 0 && has_ink(from - 1)) --from;
        for (std::size_t next = k + 1; next < groups.size() && groups[next] << column >> 63; ++next) to += size;
        while (to < ink.width && has_ink(to)) ++to;
        ends[column] = to;
        if (to - from >= min_run) runs.push_back({y + columns - 1 - column, from, to});
      }
    }
    std::sort(runs.begin() + static_cast<std::ptrdiff_t>(known), runs.end(),
              [](const Run& a, const Run& b) { return a.y != b.y ? a.y < b.y : a.from < b.from; });
  }
  return runs;
}

// Looks for high ink in some columns. What is known of a column holds for all rows of its ink.
class HighColumns {
 public:
  HighColumns(const Ink& ink, i32 least, i32 spacing)
      : ink_(ink), least_(least), spacing_(spacing), columns_(static_cast<std::size_t>(ink.width / spacing + 1)) {}

  static constexpr i32 WIDE = 4;  // neighbours

  // Whether that many neighbours hold some, all or in part within a run. Asked for rows from top to bottom.
  bool are_wide(const Run& run) {
    const i32 first = std::max(run.from / spacing_ - WIDE, 0);
    const i32 end = std::min(run.to / spacing_ + WIDE + 1, static_cast<i32>(columns_.size()));
    for (i32 k = first + WIDE - 1; k < end; k += WIDE) {
      if (!is_high(k, run.y)) continue;
      i32 left = k, right = k + 1;
      while (left > first && right - left < WIDE && is_high(left - 1, run.y)) --left;
      while (right < end && right - left < WIDE && is_high(right, run.y)) ++right;
      if (right - left >= WIDE) return true;
    }
    return false;
  }

 private:
  struct Column {
    i32 known = -1;  // up to this row
    bool high = false;
  };

  bool is_high(i32 k, i32 y) {
    Column& column = columns_[k];
    if (y > column.known) {
      const i32 x = k * spacing_;
      // Over gaps, which are none.
      const auto end_of_ink = [&](i32 way) {
        i32 row = y;
        for (i32 gap = 1; gap <= ROUGHNESS + 1 && std::abs(row - y) < least_; ++gap)
          if (const i32 next = row + way * gap; next >= 0 && next < ink_.height && x < ink_.width && ink_.has(x, next))
            row = next, gap = 0;
        return row;
      };
      column.known = end_of_ink(1);
      column.high = column.known - end_of_ink(-1) + 1 >= least_;
    }
    return column.high;
  }

  const Ink& ink_;
  const i32 least_, spacing_;
  std::vector<Column> columns_;
};

// Long runs of ink; a thick place in one is a rule that crosses, unless it is too wide for that. Rows with such places
// are looked at again, in bands that the processor keeps at hand.
std::vector<Run> find_runs(const Ink& ink, i32 min_run, i32 max_width) {
  constexpr i32 BAND = 256;
  const i32 around = max_width + 1 + 2 * ROUGHNESS;  // what high ink in a row depends on
  const std::vector<Run> found = ink.is_turned() ? runs_in_columns(ink, min_run) : runs_in_rows(ink, min_run);
  HighColumns columns(ink, max_width + 1, std::max(1, (max_width + ROUGHNESS + 1) / HighColumns::WIDE));
  std::vector<Run> runs;
  runs.reserve(found.size());
  std::vector<u64> row(static_cast<std::size_t>(words_for(ink.width)));
  Rows band, high;
  i32 first = 0, bottom = 0;  // of the band, and the end of the rows that it is for
  for (auto run = found.begin(), end = run; run != found.end(); run = end) {
    bool are_wide = false;
    for (; end != found.end() && end->y == run->y; ++end) are_wide = are_wide || columns.are_wide(*end);
    if (!are_wide) {
      runs.insert(runs.end(), run, end);
      continue;
    }
    const i32 y = run->y;
    if (y >= bottom) {
      first = std::max(0, y - around), bottom = std::min(y + BAND, ink.height);
      band.read(ink, first, std::min(bottom + around, ink.height));
      high = band;
      keep_high_ink(high, max_width + 1, ROUGHNESS);
    }
    close_gaps(band.row(y - first), row);
    for_each_long_run(high.row(y - first), high.words, max_width + ROUGHNESS + 1, [&](i32 from, i32 to) {
      for (i32 i = from / 64; 64 * i < to; ++i)
        row[i] &= leading_ones(from - 64 * i) | ~leading_ones(std::min(to - 64 * i, 64));
    });
    for_each_long_run(row.data(), band.words, min_run, [&](i32 from, i32 to) { runs.push_back({y, from, to}); });
  }
  return runs;
}

void join_touching(const std::vector<Run>& runs, Pieces& pieces) {
  u32 above = 0;  // the first run of the row above that may touch
  for (u32 i = 0; i < runs.size(); ++i) {
    while (runs[above].y < runs[i].y - 1 || (runs[above].y == runs[i].y - 1 && runs[above].to < runs[i].from)) ++above;
    for (u32 k = above; runs[k].y == runs[i].y - 1 && runs[k].from <= runs[i].to; ++k) pieces.join(k, i);
  }
}

// The height of the ink in a column, at the pixel next to `y` that has any; 0 when there is none within `reach`.
i32 height_near(const Ink& ink, i32 x, i32 y, i32 reach, i32 limit) {
  for (i32 away = 0; away <= reach; ++away) {
    for (const i32 start : {y - away, y + away}) {
      if (start < 0 || start >= ink.height || !ink.has(x, start)) continue;
      i32 top = start, bottom = start + 1;
      while (top > 0 && start - top < limit && ink.has(x, top - 1)) --top;
      while (bottom < ink.height && bottom - start < limit && ink.has(x, bottom)) ++bottom;
      return bottom - top;
    }
  }
  return 0;
}

// Whether a stroke goes on after another. A longer gap must have ink in it: the rule is broken into short pieces there.
bool follows(const Ink& ink, const RuleStroke& before, const RuleStroke& after, i32 resolution) {
  const i32 gap = after.from - before.to;
  if (before.to >= after.to || std::abs(before.at_to - after.at_from) > MAX_OFFSET) return false;
  if (gap <= resolution / GAPS_AN_INCH) return gap >= -resolution / GAPS_AN_INCH;
  i32 filled = 0;
  for (i32 x = before.to; x < after.from; ++x) filled += height_near(ink, x, after.at_from, 1, 1) > 0;
  return 3 * filled >= 2 * gap;
}

// Takes the strokes by their start. Each bucket of rows holds the ends that a later one could continue.
void join_in_line(const Ink& ink, std::vector<RuleStroke> strokes, i32 resolution, Pieces& pieces) {
  constexpr i32 BUCKET = 4 * MAX_OFFSET;
  const i32 max_gap = resolution / BROKEN_GAPS_AN_INCH;
  std::vector<std::vector<const RuleStroke*>> ends(static_cast<std::size_t>(ink.height / BUCKET + 1));
  std::stable_sort(strokes.begin(), strokes.end(),
                   [](const RuleStroke& a, const RuleStroke& b) { return a.from < b.from; });
  for (const RuleStroke& stroke : strokes) {
    const i32 low = std::max(stroke.at_from - MAX_OFFSET, 0);
    const i32 high = std::min(stroke.at_from + MAX_OFFSET, ink.height - 1);
    for (i32 bucket = low / BUCKET; bucket <= high / BUCKET; ++bucket) {
      std::erase_if(ends[bucket], [&](const RuleStroke* end) { return end->to + max_gap < stroke.from; });
      for (const RuleStroke* end : ends[bucket])
        if (follows(ink, *end, stroke, resolution)) pieces.join(end->piece, stroke.piece);
    }
    ends[std::clamp(stroke.at_to, 0, ink.height - 1) / BUCKET].push_back(&stroke);  // a slanted one may end beyond
  }
}

struct Limits {
  i32 min_length, max_length, max_width;  // a maximum length of 0 is none
  i32 fill_percent;
};
struct SearchedRule {
  RuleStroke stroke;
  i32 width;
};

// The thickness of a stroke; 0 when it is no rule. A rule has the same height nearly everywhere: letters may stand on
// it here and there, but a line of touching letters is uneven throughout.
i32 thickness(const Ink& ink, const RuleStroke& stroke, const Limits& limits) {
  constexpr i32 MANY = 500, EVEN_PERCENT = 60;
  const i32 length = stroke.to - stroke.from;
  const i32 reach = ROUGHNESS + length / 200;  // paper bends
  const i32 step = 1 + length / MANY;          // fine enough not to fall into step with typewritten letters
  std::vector<i32> heights;
  i32 samples = 0;
  for (i32 x = stroke.from + step / 2; x < stroke.to; x += step, ++samples) {
    const i32 y = stroke.at_from + static_cast<i32>(i64{stroke.at_to - stroke.at_from} * (x - stroke.from) / length);
    if (const i32 height = height_near(ink, x, y, reach, 2 * limits.max_width)) heights.push_back(height);
  }
  const i32 filled = static_cast<i32>(heights.size());
  if (filled == 0 || 100 * filled < limits.fill_percent * samples) return 0;
  const auto middle = heights.begin() + filled / 2;
  std::nth_element(heights.begin(), middle, heights.end());
  const i32 median = *middle, tolerance = std::max(1, median / 4);
  const auto even =
      std::count_if(heights.begin(), heights.end(), [&](i32 h) { return std::abs(h - median) <= tolerance; });
  return median <= limits.max_width && 100 * even >= EVEN_PERCENT * filled ? median : 0;
}

// Adds the rule that a stroke is. One that is none may have a part that is: a rule that runs into the edge of a
// picture.
void add_rules(const Ink& ink, const RuleStroke& stroke, const Limits& limits, std::vector<SearchedRule>& rules) {
  const i32 length = stroke.to - stroke.from;
  if (length < limits.min_length || (limits.max_length > 0 && length > limits.max_length)) return;
  if (const i32 width = thickness(ink, stroke, limits)) {
    rules.push_back({stroke, width});
  } else if (limits.max_length == 0 && length > 1) {
    const i32 middle = stroke.from + length / 2;
    add_rules(ink, stroke_between(stroke, stroke.from, middle), limits, rules);
    add_rules(ink, stroke_between(stroke, middle, stroke.to), limits, rules);
  }
}

}  // namespace

RECERR ImgSearchLine(const CImage& bw, int direction, const tagRECT* area, std::vector<RECLINE>& out, i32 min_length,
                     i32 max_length, i32 max_width, i32 fill_percent) {
  const tagRECT cut = area ? intersection(*area, bw.bounds()) : bw.bounds();
  if (bw.empty() || bw.bpp != 1 || cut.is_empty()) return SetImgErrorCode(ERR_NO_IMAGE);
  const Limits limits{std::max(min_length, 1), max_length, std::clamp(max_width, 1, MAX_IMAGE_SIDE), fill_percent};
  const Ink ink(bw, cut, direction != 0);
  const i32 resolution = direction ? bw.y_res : bw.x_res;
  const i32 min_run = std::clamp(resolution / RUNS_AN_INCH, 1, limits.min_length);
  const std::vector<Run> runs = find_runs(ink, min_run, limits.max_width);
  std::vector<Run> sorted;
  Pieces pieces(runs.size());
  join_touching(runs, pieces);
  join_in_line(ink, make_strokes(runs, pieces, sorted), resolution, pieces);
  std::vector<SearchedRule> rules;
  for (const RuleStroke& stroke : make_strokes(runs, pieces, sorted)) add_rules(ink, stroke, limits, rules);

  out.clear();
  for (const auto& [stroke, width] : rules) {
    RECLINE line;
    if (direction) {
      line.x1 = cut.right - 1 - stroke.at_from, line.y1 = cut.top + stroke.from;
      line.x2 = cut.right - 1 - stroke.at_to, line.y2 = cut.top + stroke.to;
    } else {
      line.x1 = cut.left + stroke.from, line.y1 = cut.top + stroke.at_from;
      line.x2 = cut.left + stroke.to, line.y2 = cut.top + stroke.at_to;
    }
    line.width = static_cast<u16>(width);
    line.style = SIMPLE_LINE;
    out.push_back(line);
  }
  return ERR_OK;
}

RECERR ImgRemoveLine(CImage& image, I2COORD p1, I2COORD p2) {
  if (image.empty() || image.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  const bool steep = std::abs(p2.y - p1.y) > std::abs(p2.x - p1.x);
  // `along` runs with the line, `across` over it.
  const auto is_ink = [&](i32 along, i32 across) {
    return (steep ? image.GetPixel(across, along) : image.GetPixel(along, across)) != 0;
  };
  if (steep ? p1.y > p2.y : p1.x > p2.x) std::swap(p1, p2);
  const i32 from = steep ? p1.y : p1.x, to = steep ? p2.y : p2.x;
  const i32 at_from = steep ? p1.x : p1.y, at_to = steep ? p2.x : p2.y;

  struct Crossing {
    i32 along, start, end;
  };
  std::vector<Crossing> crossings;
  std::vector<i32> heights;
  for (i32 along = from; along <= to; ++along) {
    const i32 at = at_from + (at_to - at_from) * (along - from) / std::max(1, to - from);
    for (const i32 away : {0, -1, 1, -2, 2}) {
      if (!is_ink(along, at + away)) continue;
      i32 start = at + away, end = start + 1;
      while (is_ink(along, start - 1)) --start;
      while (is_ink(along, end)) ++end;
      crossings.push_back({along, start, end});
      heights.push_back(end - start);
      break;
    }
  }
  if (crossings.empty()) return ERR_OK;
  const auto middle = heights.begin() + static_cast<std::ptrdiff_t>(heights.size() / 2);
  std::nth_element(heights.begin(), middle, heights.end());
  const i32 highest = *middle + *middle / 2 + 1;  // what is higher is a stroke that crosses the line
  for (const Crossing& c : crossings) {
    if (c.end - c.start > highest) continue;
    const tagRECT ink =
        steep ? tagRECT{c.start, c.along, c.end, c.along + 1} : tagRECT{c.along, c.start, c.along + 1, c.end};
    image.ClearRect(&ink);
  }
  return ERR_OK;
}

}  // namespace zenk
