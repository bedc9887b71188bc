/*
 * Turns measured glyphs into the tables that csel compares letters with. `csel_shape_code` decides
 * which characters share a class, and `ShapeSamples::add` gathers the glyphs by that code.
 * `fit_csel_shapes` divides each class into clusters, lays these end to end in one table, sharpens
 * them and then fits the pair tests, which build on the sharpened distances. A class is known by
 * its place in the sorted list of samples, so that list must not change during a fit. The limits
 * are not set by the fit: `set_csel_limits` measures them afterwards on letters that the caller
 * chooses.
 */
#include "tools/train/csel_shapes.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <map>
#include <optional>
#include <random>

#include "Core/ocrclass/characters/character_classes.h"
#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/candidate.h"
#include "host/base/steady_math.h"
#include "tools/train/csel_pair_tests.h"
#include "tools/train/csel_sharpen.h"

namespace zenk::train {
namespace {

constexpr std::size_t VALUES = GLYPH_FEATURES::VALUES;
// Later glyphs are still counted in `seen`, but not kept.
constexpr std::size_t MOST_SAMPLES = 16000;  // of a class
// Means and spreads come from these as well, while zones and proportions are taken from all glyphs
// that were kept. The order in which samples are added therefore matters.
constexpr std::size_t CLUSTERED = 4000;      // of these, the first

// Ordinary characters get more clusters and may keep much smaller ones. From 127 on, only accented
// letters are ordinary; the table is not asked about lower codes.
bool is_ordinary(u16 code) {
  constexpr std::string_view MARKS = ".,-'\"";
  return code < 127 ? std::isalnum(code) || MARKS.find(static_cast<char>(code)) != MARKS.npos
                    : (class_type_table[code] & CLASS_IS_ACCENTED) != 0;
}

// --- Clusters ---

using Point = std::array<f32, VALUES>;

Point point_of(const GLYPH_FEATURES& glyph) {
  Point point;
  std::ranges::copy(glyph.values, point.begin());
  return point;
}

f32 square_distance(const Point& a, const Point& b) {
  f32 sum = 0;
  for (std::size_t i = 0; i < VALUES; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

// Starts that lie apart: each next one is drawn by its squared distance from those before.
std::vector<Point> spread_out_starts(const std::vector<Point>& points, std::size_t count, std::mt19937& random) {
  std::vector<Point> starts{points[random() % points.size()]};
  // Starts far above the distances between glyphs, so that the first round replaces it.
  std::vector<f32> nearest(points.size(), square_distance({}, points[0]) + 1e9f);
  while (starts.size() < count) {
    f64 sum = 0;
    for (std::size_t i = 0; i < points.size(); ++i) {
      // The earlier starts are already accounted for in `nearest`, so comparing with the newest is
      // enough.
      nearest[i] = std::min(nearest[i], square_distance(points[i], starts.back()));
      sum += nearest[i];
    }
    // The generator gives 32 bits, so `place` lies from 0 up to the sum. With distances 1, 3 and 6
    // and a draw of 0.35, it is 3.5: taking off 1 leaves 2.5, taking off 3 goes below 0, and the
    // second point is chosen. Checking `chosen` + 1 keeps rounding from running past the end. If
    // all points are the same, the first is chosen again.
    f64 place = sum * random() / 4294967296.0;
    std::size_t chosen = 0;
    while (chosen + 1 < points.size() && (place -= nearest[chosen]) > 0) ++chosen;
    starts.push_back(points[chosen]);
  }
  return starts;
}

// For each point the number of its cluster.
std::vector<std::size_t> divide(const std::vector<Point>& points, std::size_t count, u32 seed) {
  constexpr int ROUNDS = 12;
  // Seeded with the class code by `find_clusters`, so the same samples give the same clusters in
  // each run.
  std::mt19937 random(seed);
  std::vector<Point> centres = spread_out_starts(points, count, random);
  std::vector<std::size_t> cluster(points.size());
  for (int round = 0; round < ROUNDS; ++round) {
    std::vector<std::array<f64, VALUES>> sums(count);
    std::vector<std::size_t> sizes(count);
    for (std::size_t i = 0; i < points.size(); ++i) {
      // Begins with the cluster that the point is in, and only a smaller distance moves it, so
      // ties do not make points wander between equal centres.
      f32 least = square_distance(points[i], centres[cluster[i]]);
      for (std::size_t k = 0; k < count; ++k)
        if (const f32 distance = square_distance(points[i], centres[k]); distance < least)
          least = distance, cluster[i] = k;
      ++sizes[cluster[i]];
      for (std::size_t v = 0; v < VALUES; ++v) sums[cluster[i]][v] += points[i][v];
    }
    // A cluster that lost all its points keeps its old centre and may win some back in a later
    // round.
    for (std::size_t k = 0; k < count; ++k)
      if (sizes[k])
        for (std::size_t v = 0; v < VALUES; ++v)
          centres[k][v] = static_cast<f32>(sums[k][v] / static_cast<f64>(sizes[k]));
  }
  return cluster;
}

// `share_of_class` is that of the samples: odd shapes of a few fonts must fit well to count.
SHAPE_CLUSTER describe(const std::vector<const GLYPH_FEATURES*>& members, std::size_t shape_class, f64 share_of_class) {
  constexpr f64 LEAST_SPREAD = 6, HOLE_WEIGHT = 24, UNIT = SHAPE_LIBRARY::UNIT;
  // There must be at least one member, since the means divide by this.
  const f64 size = static_cast<f64>(members.size());
  SHAPE_CLUSTER cluster{.shape_class = static_cast<u8>(shape_class)};
  f64 logs = 0;
  for (std::size_t v = 0; v < VALUES; ++v) {
    f64 sum = 0, squares = 0;
    for (const GLYPH_FEATURES* glyph : members) sum += glyph->values[v], squares += glyph->values[v] * glyph->values[v];
    // The least spread is added in squares. Members that all agree get a spread of 6 and so a
    // weight of 256 / 6, rounded to 43; without it the weight would be infinite.
    const f64 mean = sum / size, spread = std::sqrt(squares / size - mean * mean + LEAST_SPREAD * LEAST_SPREAD);
    cluster.mean[v] = static_cast<u8>(std::lround(mean));
    // Never 0, for the next line divides by it. The logarithm is taken of the rounded weight, so
    // the constant fits the weight that is stored.
    cluster.weight[v] = static_cast<u8>(std::max(1l, std::lround(256 / spread)));
    logs += steady_log(256. / cluster.weight[v]);
  }
  // Twice the negative logarithm of how dense and how common the cluster is: wide clusters pay for
  // reaching far, small ones for being rare. One with a quarter of the class pays 2 * log 4 = 2.77
  // units more than one with all of it.
  cluster.constant = static_cast<u16>(std::lround(2 * UNIT * (logs - steady_log(share_of_class))));
  for (std::size_t holes = 0; holes < cluster.holes.size(); ++holes) {
    const auto with = std::ranges::count_if(members, [&](const GLYPH_FEATURES* g) { return g->holes == holes; });
    // Half a member is added for each number of holes, so one that did not occur costs much but
    // not infinitely. A share of one half costs 24 * 0.69, rounded to 17; the cap makes the cost
    // fit in a byte.
    const f64 share = (static_cast<f64>(with) + 0.5) / (size + 0.5 * static_cast<f64>(cluster.holes.size()));
    cluster.holes[holes] = static_cast<u8>(std::min(255l, std::lround(-HOLE_WEIGHT * steady_log(share))));
  }
  return cluster;
}

// Upright strokes of four characters share a class, and differ by fonts more than anything else.
std::size_t cluster_count(u16 code) {
  if (code == 'l') return 48;
  if (code < 127 && (std::islower(code) || std::isdigit(code))) return 24;
  return is_ordinary(code) ? 16 : 6;
}

std::vector<SHAPE_CLUSTER> find_clusters(const ShapeSamples::Class& samples, std::size_t shape_class) {
  // Few samples of a rare sign are broken ones, which would speak for any stroke.
  const std::size_t count = cluster_count(samples.code), one_of = is_ordinary(samples.code) ? 800 : 25;
  std::vector<Point> points;
  for (std::size_t i = 0; i < std::min(CLUSTERED, samples.glyphs.size()); ++i)
    points.push_back(point_of(samples.glyphs[i]));
  // Entry i belongs to glyph i, as the points were taken from the front in order.
  const std::vector<std::size_t> cluster = divide(points, count, samples.code);
  std::vector<SHAPE_CLUSTER> clusters;
  for (std::size_t k = 0; k < count; ++k) {
    std::vector<const GLYPH_FEATURES*> members;
    for (std::size_t i = 0; i < cluster.size(); ++i)
      if (cluster[i] == k) members.push_back(&samples.glyphs[i]);
    // Of 4000 points, an ordinary character's cluster needs 5 members and another sign's 160. This
    // also keeps empty clusters from `describe`. Shares still refer to all points, so dropping
    // some clusters does not make the others look more common.
    if (members.size() * one_of >= points.size())
      clusters.push_back(
          describe(members, shape_class, static_cast<f64>(members.size()) / static_cast<f64>(points.size())));
  }
  return clusters;
}

// The lines between which a class occurs, and its heights against its widths.
void describe_class(const std::vector<GLYPH_FEATURES>& glyphs, SHAPE_CLASS& shape_class) {
  constexpr std::size_t ONE_OF = 500;
  std::array<std::size_t, 16> zones{};
  std::vector<i32> heights;
  for (const GLYPH_FEATURES& glyph : glyphs) {
    if (glyph.has_lines) ++zones[glyph.zone];
    // Height in percent of the width: 30 by 20 gives 150. The width must not be 0, which
    // `draw_lesson` sees to. The cap makes very narrow glyphs fit the 16-bit fields.
    heights.push_back(std::min(100 * glyph.height / glyph.width, 0xffff));
  }
  // A zone needs one glyph in 500 to count, so a few badly placed ones do not open it for the
  // class: of 10000 glyphs, 20 must lie there. Glyphs without lines count in the total.
  for (std::size_t i = 0; i < zones.size(); ++i)
    if (zones[i] && zones[i] * ONE_OF >= glyphs.size()) shape_class.zones |= static_cast<u16>(1 << i);
  const auto [lowest, highest] = std::ranges::minmax(heights);
  shape_class.lowest = static_cast<u16>(lowest), shape_class.highest = static_cast<u16>(highest);
}

}  // namespace

// Characters that look alike once their size is ignored get one code. 0 means that the text has no
// class, and `draw_lesson` then leaves the letter out.
u16 csel_shape_code(std::u16string_view text) {
  CHOICE choice;
  choice_set_codes(choice, {reinterpret_cast<const u16*>(text.data()), text.size()});
  const CLASS_TEXT found = choice_text_in_codepage(choice, 0, true);
  if (found.left || found.code >= CLASS_CODES) return 0;
  constexpr std::pair<std::u16string_view, char> SAME[] = {
      {u"0Oo", 'o'},     {u"1I|l", 'l'},   {u"\"\u201c\u201d\u201e", '"'}, {u"'\u2018\u2019", '\''}, {u",\u201a", ','},
      {u"<\u2039", '<'}, {u">\u203a", '>'}};
  constexpr std::u16string_view BOTH_CASES = u"CPSUVWXZ", UNKNOWN = u"\\^_`~";
  constexpr std::u16string_view OTHERS =
      u"\u00df\u00e6\u00c6\u0153\u0152\u00f8\u00ab\u00bb\u2013\u2014\u2022\u00a9\u00a7\u00a3\u20ac";
  constexpr std::string_view WITH_MARKS = "aceinosuyzAEINY";
  // Capitals that are larger copies of their small letters take the small letter's code: 'C'
  // becomes 'c', while 'E' stays.
  const auto fold = [&](u16 code) {
    return BOTH_CASES.find(static_cast<char16_t>(code)) != BOTH_CASES.npos ? static_cast<u16>(code + 'a' - 'A') : code;
  };
  // The table of equals goes first, because '0' and '|' are below 127 and would otherwise keep
  // codes of their own.
  if (text.size() == 1) {
    for (const auto& [characters, code] : SAME)
      if (characters.find(text[0]) != characters.npos) return static_cast<u16>(code);
    if (text[0] < 127) return UNKNOWN.find(text[0]) == UNKNOWN.npos ? fold(found.code) : 0;
    if (OTHERS.find(text[0]) != OTHERS.npos) return found.code;
  } else {
    // Several characters printed as one, such as 'ffl', keep the code that was found.
    return found.code;
  }
  const CLASS_COMPOSITION parts = class_compose_table[found.code];
  // The cedilla hangs below the letter, so it is not merged with the marks above; both cases share
  // the small letter's code.
  if (parts.mark == mark::CEDILLA && (parts.base == 'c' || parts.base == 'C'))
    return accent_code_index('c', mark::CEDILLA);
  // 'O' needs its own case: unmarked it is handled by `SAME`, so `fold` does not know it.
  const u16 base = parts.base == 'O' ? 'o' : fold(parts.base);
  if (parts.mark == 0 || parts.mark == mark::STROKE || WITH_MARKS.find(static_cast<char>(base)) == WITH_MARKS.npos)
    return 0;
  // The acute stands for whichever mark was found: 'e' with a grave or a circumflex falls in the
  // class of 'e' with an acute.
  return accent_code_index(base, mark::ACUTE);
}

bool ShapeSamples::add(u16 code, const GLYPH_FEATURES& glyph) {
  // The list stays sorted by code. A new class moves those behind it, so places are fit to use as
  // class numbers only when all samples are in.
  auto place = std::ranges::lower_bound(classes, code, {}, &Class::code);
  if (place == classes.end() || place->code != code) place = classes.insert(place, Class{code, 0, {}});
  // Counted before the limit is checked, so that `fit_csel_shapes` sees how frequent a class
  // really is, even when it is full.
  ++place->seen;
  if (place->glyphs.size() >= MOST_SAMPLES) return false;
  place->glyphs.push_back(glyph);
  return true;
}

SHAPE_TABLES fit_csel_shapes(const ShapeSamples& samples, drawn::Crew& crew) {
  const std::size_t count = samples.classes.size();
  if (count == 0 || count > MOST_SHAPE_CLASSES)
    throw std::runtime_error("csel: letters of too few or too many classes");
  SHAPE_TABLES tables;
  std::vector<std::vector<SHAPE_CLUSTER>> clusters(count);
  crew.run(static_cast<i32>(count), [&](i32 item) {
    const auto c = static_cast<std::size_t>(item);
    clusters[c] = find_clusters(samples.classes[c], c);
  });
  std::size_t most_seen = 0;
  for (const ShapeSamples::Class& one : samples.classes) most_seen = std::max(most_seen, one.seen);
  for (std::size_t c = 0; c < count; ++c) {
    if (clusters[c].empty())
      throw std::runtime_error("csel: too few letters of class " + std::to_string(samples.classes[c].code));
    // The clusters of a class lie together, from the present end of the common table.
    SHAPE_CLASS shape_class{.code = samples.classes[c].code,
                            .first = static_cast<u16>(tables.clusters.size()),
                            .count = static_cast<u16>(clusters[c].size())};
    // Of two shapes as near, the letter that print has more of is the likelier one.
    const f64 rarity = steady_log(static_cast<f64>(most_seen) / static_cast<f64>(samples.classes[c].seen));
    for (SHAPE_CLUSTER& cluster : clusters[c])
      cluster.constant = static_cast<u16>(cluster.constant + std::lround(2 * SHAPE_LIBRARY::UNIT * rarity));
    describe_class(samples.classes[c].glyphs, shape_class);
    tables.classes.push_back(shape_class);
    tables.clusters.insert(tables.clusters.end(), clusters[c].begin(), clusters[c].end());
  }
  // Sharpening must come first: the pair tests start from the distances of the library built here,
  // and would fit others if the clusters changed afterwards.
  sharpen_shapes(samples, tables, crew);
  tables.tests = fit_pair_tests(samples, SHAPE_LIBRARY(tables), crew);
  return tables;
}

void set_csel_limits(const std::vector<GLYPH_FEATURES>& letters, SHAPE_TABLES& shapes) {
  const SHAPE_LIBRARY library(shapes);
  const SHAPE_SELECTION all = library.select(SHAPE_CLASS_MASK().set());
  std::vector<i32> distances;
  for (const GLYPH_FEATURES& glyph : letters) {
    SHAPE_MATCH nearest;
    // A letter that finds no match adds no distance, but at least one must find some, or there is
    // nothing to take the limits from.
    if (library.nearest(glyph, all, {&nearest, 1})) distances.push_back(nearest.distance);
  }
  // `kept_by` picks by rank, so this must be sorted. Of 1001 distances it takes numbers 600, 990
  // and 999, counted from 0, and the three limits cannot come out in falling order.
  std::ranges::sort(distances);
  const auto kept_by = [&](f64 share) {
    return static_cast<u16>(distances[share * static_cast<f64>(distances.size() - 1)]);
  };
  // The surer the first answer, the fewer others are listed beside it. Most letters are clear: if only the clearest had
  // the score 0, an 'I' would often come with an 'i', which the words may prefer.
  shapes.surest = kept_by(0.6), shapes.last = kept_by(0.99), shapes.limit = kept_by(0.999);
}

}  // namespace zenk::train
