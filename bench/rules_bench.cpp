// How many drawn rules a host gets as one line of their style, and how many page parse has seen as such.
//
//   rules_bench [FOLDER FOR PICTURES]
//
// A line for each pattern, clean and worn. With a folder, each rule that page parse does not know is listed, too.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_context.h"
#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/image/leptonica_bridge.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

constexpr const char* TEXT =
    "The treasurer repaired the old bridge behind the town hall, until the money ran out. Later, Mrs Alder built a "
    "small workshop behind the house within three weeks. Miss Quill promised to lower the price of coal.";

// Their numbers as a pattern of `drawn`, a style of the host's lines, and one of the engine's.
struct STYLE {
  const char* name;
  drawn::Pattern pattern;
  u32 of_line;
  i32 of_part;
};
// Solid and double share the engine's style 0, so page parse is credited with a double rule when
// it reports a plain one. Only the host's styles tell the two apart.
constexpr STYLE STYLES[] = {{"solid", drawn::Pattern::solid, 1, 0},
                            {"dashed", drawn::Pattern::dashed, 3, 1},
                            {"dotted", drawn::Pattern::dotted, 4, 2},
                            {"double", drawn::Pattern::doubled, 2, 0}};

// In points on the page as it was laid out, before skew and resolution. The ends run from left to
// right or from top to bottom, as covers needs them.
struct PRINTED_RULE {
  drawn::Point from, to;
  f64 width;
};

// Each of the six widths gives one flat rule below a paragraph and one upright rule to the right
// of the text, 12 in all. They are appended to rules in the form in which judge looks for them
// later.
drawn::Page ruled_page(const STYLE& style, f64 broken, std::vector<PRINTED_RULE>& rules) {
  drawn::Page page;
  f64 y = 60;
  for (const f64 unit : {0.5, 0.75, 1.0, 1.5, 2.0, 3.0}) {
    // Two lines stand three widths apart.
    const f64 width = style.pattern == drawn::Pattern::doubled ? 0.25 + 0.28 * unit : unit;
    // The smaller width keeps the two lines of a double rule together: a unit of 3 gives strokes
    // of 1.09 points that stand about 3.3 apart, not 9.
    const drawn::Stroke stroke{.width = width, .pattern = style.pattern, .broken = broken};
    page.add(drawn::Text{.paragraphs = {{.text = TEXT}}, .columns = {{60, y, 300, 40}}});
    rules.push_back({{60, y + 52}, {360, y + 52}, width});
    rules.push_back({{400 + y / 4, 60}, {400 + y / 4, 600}, width});
    // The two rules just added, flat and upright, share one stroke.
    for (std::size_t i = rules.size() - 2; i < rules.size(); ++i)
      page.add(drawn::Rule{rules[i].from, rules[i].to, stroke});
    // Moves the next flat rule down by 90 points and the next upright one right by 22.5, from 415
    // to 527.5, clear of the text that ends at 360.
    y += 90;
  }
  return page;
}

// A line that was found, by its ends.
struct FOUND {
  // has_style says whether the line has the style looked for. covers sets used on a line that lies
  // along some rule; those without it at the end are the "others".
  F4COORD from, to;
  bool has_style = false, used = false;
};

// Whether one of them covers the rule from end to end.
bool covers(std::vector<FOUND>& lines, const drawn::Point& from, const drawn::Point& to, f64 width) {
  // One line alone must cover more than this share of the rule, as pieces are not added up. For a
  // rule from 100 to 1100, a line from 110 to 1095 is whole with 985, one from 110 to 1070 is not
  // with 960.
  constexpr f64 WHOLE = 0.97;
  const bool is_flat = std::abs(to.x - from.x) > std::abs(to.y - from.y);
  const auto along = [is_flat](const auto& p) -> f64 { return is_flat ? p.x : p.y; };
  const auto across = [is_flat](const auto& p) -> f64 { return is_flat ? p.y : p.x; };
  bool is_whole = false;
  for (FOUND& line : lines) {
    // Compares the middles of the two across their direction, so a common skew does not matter. A
    // width of 2 allows a distance of 26.
    const bool lies_there =
        std::abs((across(line.from) + across(line.to) - across(from) - across(to)) / 2) <= 10 + 8 * width;
    const f64 common = std::min(along(to), along(line.to)) - std::max(along(from), along(line.from));
    // Lines that only touch the rule's range or run the other way are passed over, such as an
    // upright rule near the end of a flat one.
    if (!lies_there || common <= 0 ||
        (std::abs(line.to.x - line.from.x) > std::abs(line.to.y - line.from.y)) != is_flat)
      continue;
    // Set before style and length are tested, so the pieces of a broken rule, or a rule in the
    // wrong style, count as not found but not as others, too.
    line.used = true;
    is_whole |= line.has_style && common > WHOLE * (along(to) - along(from));
  }
  return is_whole;
}

F4COORD point(i32 x, i32 y) { return {static_cast<f32>(x), static_cast<f32>(y)}; }

std::vector<FOUND> lines_of(const CPage& page, u32 style) {
  std::vector<FOUND> lines;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    lines.push_back({point(line.x1, line.y1), point(line.x2, line.y2), line.style == style});
  }
  return lines;
}

// Collects the rule parts of regions at any depth of the outline trees, as copies in the form that
// covers tests.
std::vector<FOUND> parts_of(const LocateOrvelCtx& context, i32 style) {
  std::vector<FOUND> lines;
  for (const POLY_BASE* top : context.outline_tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      if (const POLY_REGN* const region = as_region(&node))
        for (const ZONE_PART* part : region->rule_parts) lines.push_back({part->p1, part->p2, part->style == style});
      return true;
    });
  return lines;
}

// Draws the same rules at three skews and adds up the results, at most 36 rules. A page that fails
// at any step is left out before its rules are counted, so a total below 36 shows that pages are
// missing.
void judge(const STYLE& style, f64 broken, const char* folder) {
  int all = 0, found = 0, seen = 0, others = 0;
  for (const f64 skew : {0.0, 0.7, -1.3}) {
    std::vector<PRINTED_RULE> rules;
    const drawn::Drawing drawing = drawn::draw(ruled_page(style, broken, rules), {.skew = skew});
    // Tenths of a degree keep the names apart without a point in them: "dashed worn 7", "dashed
    // -13".
    const std::string name =
        std::string(style.name) + (broken > 0 ? " worn " : " ") + std::to_string(static_cast<int>(10 * skew));
    if (folder) pixWrite((std::string(folder) + "/" + name + ".png").c_str(), to_pix(drawing.bw).get(), IFF_PNG);
    std::unique_ptr<CPage> page;
    if (LoadPage(drawing.bw, {}, page) || locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr)) continue;
    // Taken before recognition, so that it shows what page parse alone has found; the host's lines
    // are read only after post-processing.
    std::vector<FOUND> parts = parts_of(*page->engine_ctx, style.of_part);
    if (__OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) ||
        __OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0))
      continue;
    std::vector<FOUND> lines = lines_of(*page, style.of_line);
    const auto& m = page->transform;
    // Takes a point of the layout to its place in the drawn image, and then through the page's
    // transform, so that rules and found lines are compared in the same coordinates.
    const auto place = [&](drawn::Point p) {
      const drawn::Point q = drawing.placing(p);
      return drawn::Point{q.x * m[0] + q.y * m[3] + m[6], q.x * m[1] + q.y * m[4] + m[7]};
    };
    for (const PRINTED_RULE& rule : rules) {
      const drawn::Point from = place(rule.from), to = place(rule.to);
      const bool is_seen = covers(parts, from, to, rule.width);
      ++all, found += covers(lines, from, to, rule.width), seen += is_seen;
      if (folder && !is_seen)
        std::printf("  %s: rule of %.2f points from %.0f,%.0f to %.0f,%.0f\n", name.c_str(), rule.width, from.x, from.y,
                    to.x, to.y);
    }
    // Only valid once all rules have been tried, since covers marks the lines as it goes.
    others += static_cast<int>(std::ranges::count(lines, false, &FOUND::used));
  }
  std::printf("%-6s %s: %d of %d are one line, %d others; page parse sees %d\n", style.name,
              broken > 0 ? "worn " : "clean", found, all, others, seen);
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  // Four styles, each clean and worn, make eight lines of results.
  for (const STYLE& style : STYLES)
    for (const f64 broken : {0.0, 0.05}) judge(style, broken, argc > 1 ? argv[1] : nullptr);
}
