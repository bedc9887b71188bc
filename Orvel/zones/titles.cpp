/*
 * Finds large title lines on a page and makes zones of them. The page image is first cleared where
 * user zones rule titles out, then searched twice in reduced form with different stretch modes.
 * What the two searches agree on is scaled back to page pixels, widened and split into components.
 * A candidate becomes a title only if its components line up like a row of tall letters. Adding
 * the zones is a separate step, which drops titles that clash with zones already there.
 */
#include "Orvel/zones/titles.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <optional>

#include "Core/debug/debug_image.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/decomposition/decomposition.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

constexpr std::size_t MOST = 500;  // candidates, and components
constexpr i32 FOR_TITLES = 3;      // type of a user zone
constexpr u32 OPTIONS = 0x10101;
constexpr i32 LARGE_FROM = 220;  // dpi

bool is_restricted(u32 descriptor) { return (descriptor & FORM_PAGE) || (descriptor & TEXT_KIND) == NO_TEXT; }
// In 64 bits, as the product of two 32-bit sides may overflow.
i64 area_of(const tagRECT& r) { return i64{r.width()} * r.height(); }

bool is_mostly_paper(const CImage& image, const tagRECT& rect) {
  u32 counts[2] = {};
  // Passes when at least a third of the pixels fall into the first count: 400 against 800 is
  // enough, 399 is not. A failed histogram counts as no.
  return ImageHistogram(image, &rect, counts) == ERR_OK && 2 * u64{counts[0]} >= counts[1];
}

void show(const char* title, const CImage& image, std::span<const tagRECT> rects) {
  const auto window = MANWIN::create_window(title, {0, 0, image.width + 1, image.height + 1});
  if (!window) return;
  window->image(0, 0, image);
  window->pen_color(3);
  for (const tagRECT& r : rects) window->rectangle(to_box(r));
}

std::vector<tagRECT> paired(const std::vector<TITLE_CANDIDATE>& a, const std::vector<TITLE_CANDIDATE>& b, bool alike) {
  std::vector<tagRECT> found;
  // An empty first list vetoes everything, while candidates that are merely not kept do not.
  if (a.empty()) return found;
  for (const TITLE_CANDIDATE& one : b) {
    if (!one.keep) continue;
    // The searches ended at different reductions, so their coordinates cannot be compared, and the
    // second list passes on its own.
    if (!alike) {
      found.push_back(one.rect);
      continue;
    }
    tagRECT largest, common;
    // Results are in the scale of the second list, which is why the caller multiplies by the
    // factor of the second search.
    for (const TITLE_CANDIDATE& other : a)
      if (other.keep && intersect_title_rects(common, one.rect, other.rect) && area_of(common) > area_of(largest))
        largest = common;
    if (area_of(largest) >= 1) found.push_back(largest);
  }
  return found;
}

// At 300 dpi the factor is 8, so a page 2480 wide shrinks to 310; at 200 dpi it is 6. Below 80 dpi
// nothing is reduced.
i32 factor_for(i32 dpi) { return dpi >= 240 ? 8 : dpi >= 180 ? 6 : dpi >= 130 ? 4 : dpi >= 80 ? 3 : 1; }

// Runs the host's search on a page that holds nothing but the reduced image.
RECERR search_reduced(const CImage& image, u32 options, int stretch, i32 factor, std::unique_ptr<CPage>& page,
                      std::vector<tagRECT>& titles, std::vector<tagRECT>& more) {
  const tagSIZE size{std::max(image.width / factor, 1), std::max(image.height / factor, 1)};
  auto small = std::make_unique<CImage>();
  if (!image.GetImageArea(*small, nullptr, &size, stretch)) return ERR_NO_IMAGE;
  // The resolution stays that of the full page, although the pixels are fewer.
  small->x_res = image.x_res, small->y_res = image.y_res;
  page = std::make_unique<CPage>();
  // The clone has to be made before the next line gives up the pointer, since afterwards `small`
  // is null.
  page->Attach(IMAGE_PREPROCESSED, small->Clone());
  page->Attach(IMAGE_PAGE_PARSE, small.release());
  const SettingsScope settings;
  return DecompForTitle(*page, options, titles, more);
}

}  // namespace

bool no_title_search(const CPage& page) {
  if (!is_restricted(page.GetPageDescriptor())) return false;
  for (int i = 0; i < page.UserZoneCount(); ++i)
    if (page.UserZone(i).type == FOR_TITLES) return false;
  return true;
}

bool restrict_title_image(CImage& image, const CPage& page, u32 descriptor) {
  const bool restricted = is_restricted(descriptor);
  // Without zones and restrictions the image is left alone, and the whole of it is searched.
  if (!restricted && page.UserZoneCount() == 0) return false;
  CImage mask;
  if (!mask.Create(image.width, image.height, 1)) return false;
  if (restricted)
    mask.ClearRect(nullptr);
  else
    mask.SetRect(nullptr);
  bool has_place = !restricted;
  // Zones for titles come in the second pass, so that they win over others that they overlap,
  // whatever their order on the page.
  for (const bool places : {false, true})
    for (int i = 0; i < page.UserZoneCount(); ++i) {
      const CZone& zone = page.UserZone(i);
      if ((zone.type == FOR_TITLES) != places) continue;
      for (const tagRECT& rect : zone.rects) {
        // The first bad rectangle ends the zone; sound ones behind it are not used either.
        if (rect.is_empty() || intersection(rect, image.bounds()) != rect || intersection(rect, zone.rect) != rect)
          break;
        if (places)
          mask.SetRect(&rect), has_place = true;
        else
          mask.ClearRect(&rect);
      }
    }
  AndImgs(image, mask);
  if (zconv_debug_displaytempimage) show("Title image", image, {});
  // On a restricted page at least one accepted rectangle for titles is needed, not just a zone of
  // that type.
  return !has_place;
}

RECERR run_title_decomposition(const CImage& image, u32 options, int stretch, i32& factor,
                               std::vector<TITLE_CANDIDATE>& found) {
  found.clear();
  factor = factor_for(image.x_res);
  // Without a search the answer is success with no candidates, and the factor is already set.
  if (!DecompForTitle) return ERR_OK;
  std::unique_ptr<CPage> page;
  std::vector<tagRECT> titles, more;
  RECERR code = search_reduced(image, options, stretch, factor, page, titles, more);
  // The second try doubles the reduction, and the caller's `factor` with it, so that coordinates
  // are scaled back by what was really used. `page` is replaced too, which keeps the paper test
  // below on the image that the titles were found in.
  if (code == ERR_OK && titles.empty() && more.empty())
    code = search_reduced(image, options, stretch, factor *= 2, page, titles, more);
  if (code != ERR_OK) return code;
  titles.resize(std::min(titles.size(), MOST));
  const i32 r = image.x_res;
  for (const tagRECT& title : titles) {
    // Sizes are in reduced pixels but measured by the full resolution. At 300 dpi a title needs a
    // width of 50 and a height of 16 to 100, which at factor 8 means 400 pixels, and 128 to 800,
    // on the page.
    const bool fits = title.width() >= r / 6 && title.height() >= r / 18 && title.height() <= r / 3;
    found.push_back({title, fits && is_mostly_paper(*page->GetImage(IMAGE_PAGE_PARSE), title)});
  }
  return ERR_OK;
}

RECERR find_title_zones(CPage& page, std::vector<tagRECT>& titles) {
  constexpr i32 LEAST_SIDE = 256, BESIDE = 20, ABOVE = 10;  // pixels
  titles.clear();
  if (!DecompForTitle || no_title_search(page)) return ERR_OK;
  const CImage* parsed = page.CreateImage(IMAGE_PAGE_PARSE);
  if (!parsed || parsed->width < LEAST_SIDE || parsed->height < LEAST_SIDE) return ERR_OK;
  // A copy, because restrict_title_image erases parts of it and the page's own image must stay
  // whole.
  const std::unique_ptr<CImage> image(parsed->Clone());
  if (!image) return ERR_NO_MEMORY;
  if (restrict_title_image(*image, page, page.GetPageDescriptor())) return ERR_OK;

  std::vector<TITLE_CANDIDATE> sharp, smooth;
  i32 sharp_factor = 1, factor = 1;
  if (const RECERR code = run_title_decomposition(*image, OPTIONS, 0, sharp_factor, sharp)) return code;
  if (const RECERR code = run_title_decomposition(*image, OPTIONS, 2, factor, smooth)) return code;
  for (const tagRECT& found : paired(sharp, smooth, sharp_factor == factor)) {
    // At factor 8, a find from 10 to 60 across and 5 to 25 down becomes 60 to 500 and 30 to 210.
    // The margin takes in edges of letters that the reduction has cut off.
    const tagRECT grown{found.left * factor - BESIDE, found.top * factor - ABOVE, found.right * factor + BESIDE,
                        found.bottom * factor + ABOVE};
    const tagRECT candidate = intersection(grown, image->bounds());
    TITLE_COMPONENTS components;
    for (const tagRECT& rect : ImageSegmentation(*image, &candidate))
      if (!collect_title_component(rect, components)) break;
    if (title_components_test(*image, candidate, image->x_res >= LARGE_FROM, components)) titles.push_back(candidate);
  }
  if (title_displayrect) show("Title image", *image, titles);
  if (title_debug_log)
    if (std::FILE* log = fopenU8((debug_folder() + "title.txt").c_str(), "a")) {
      for (const tagRECT& t : titles) std::fprintf(log, "%d %d %d %d\n", t.left, t.top, t.right, t.bottom);
      std::fclose(log);
    }
  return ERR_OK;
}

RECERR add_title_zones(CPage& page, u8 kind, const std::vector<tagRECT>& titles) {
  const bool restrictive = kind == 1;
  if (restrictive && page.UserZoneCount() == 0) return ERR_OK;
  // Counted before the loop, so that titles added by this call are not tested against each other.
  const int known = page.OCRZoneCount();
  // Inside a zone for titles is the place for them; all others keep what is theirs.
  const auto clashes = [restrictive](const CZone& zone, const tagRECT& title) {
    if (zone.RectInZone(title)) return zone.type != FOR_TITLES;
    // On other pages a title is lost as soon as it shares a pixel with one of the zone's
    // rectangles.
    return restrictive ||
           std::ranges::any_of(zone.rects, [&](const tagRECT& r) { return !intersection(r, title).is_empty(); });
  };
  for (const tagRECT& title : titles) {
    bool keep = true;
    for (int i = 0; i < page.UserZoneCount() && keep; ++i) keep = !clashes(page.UserZone(i), title);
    for (int i = 0; i < known && keep; ++i) keep = !clashes(page.OCRZone(i), title);
    if (!keep) continue;
    CZone zone;
    // One pixel of margin on each side, where left and top stop at 0.
    zone.AddRect(std::max(title.left - 1, 0), std::max(title.top - 1, 0), title.right + 1, title.bottom + 1);
    // Appending at the end leaves the indexes of existing zones as they are.
    page.InsertOCRZone(page.OCRZoneCount(), zone);
  }
  return ERR_OK;
}

// --- Components ---

bool collect_title_component(const tagRECT& rect, TITLE_COMPONENTS& components) {
  // The limit is tested first, so a full list answers false even for a single pixel.
  if (components.size() >= MOST) return false;
  if (rect.width() > 1 || rect.height() > 1) components.push_back({rect});
  return true;
}

void sort_components_by_left(TITLE_COMPONENTS& components) {
  std::ranges::stable_sort(components, {}, [](const TITLE_COMPONENT& c) { return c.rect.left; });
}

std::size_t compact_components(TITLE_COMPONENTS& components) {
  // The others keep their order, so a list sorted by left stays sorted.
  std::erase_if(components, [](const TITLE_COMPONENT& c) { return c.mark == TITLE_COMPONENT::DROPPED; });
  return components.size();
}

bool intersect_title_rects(tagRECT& common, const tagRECT& a, const tagRECT& b) {
  common = intersection(a, b);
  if (!common.is_empty()) return true;
  common = {};
  return false;
}

bool heights_vary(std::span<const TITLE_COMPONENT> components) {
  const std::size_t n = components.size();
  if (n == 0) return false;
  const i32 first = components.front().rect.height();
  // The first component is the measure, and more than a ninth off counts as different: against a
  // height of 90, 100 still agrees and 101 does not. Eight components need two that differ.
  const auto other = static_cast<std::size_t>(std::ranges::count_if(
      components, [first](const TITLE_COMPONENT& c) { return 9 * std::abs(c.rect.height() - first) > first; }));
  return other > n / 8 && (n >= 4 || other == n);
}

void segment_above_rects(const CImage& image, std::span<const tagRECT> rects, TITLE_COMPONENTS& components) {
  for (const tagRECT& rect : rects) {
    // The band is a fifth of an inch high, 60 pixels at 300 dpi. It is cut off at the top of the
    // page, and a rectangle that begins there has none.
    const tagRECT band{rect.left, std::max(rect.top - image.x_res / 5, 0), rect.right, rect.top};
    if (band.is_empty()) continue;
    for (const tagRECT& found : ImageSegmentation(image, &band))
      if (!collect_title_component(found, components)) return;
  }
}

namespace {

// Marks what may be a letter of the line; KEPT ones are surely high enough.
void mark_components(TITLE_COMPONENTS& components, bool is_large, i32 dpi) {
  const i32 high = is_large ? 130 : 90, wide = is_large ? 60 : 40;
  // The last component marked KEPT, with which a later one is compared. The list must therefore be
  // sorted by left already.
  const TITLE_COMPONENT* last = nullptr;
  for (std::size_t k = 0; k < components.size(); ++k) {
    TITLE_COMPONENT& c = components[k];
    const i32 w = c.rect.width(), h = c.rect.height();
    const bool is_end = k == 0 || k + 1 == components.size();
    c.mark = area_of(c.rect) < 20 ? TITLE_COMPONENT::DROPPED : TITLE_COMPONENT::KEPT;
    // A large piece to the right of the last letter that begins below its middle but above its
    // bottom. It stays in the list, but does not count towards the height of the line.
    const bool hangs = w > 40 && h > 60 && area_of(c.rect) > 10 * dpi && last &&
                       (last->rect.top + last->rect.bottom) / 2 < c.rect.top && last->rect.bottom > c.rect.top &&
                       last->rect.right < c.rect.left;
    if (hangs)
      c.mark = TITLE_COMPONENT::LOWER_RIGHT;
    else if (h < high || (is_end && w < wide))
      c.mark = TITLE_COMPONENT::DROPPED;
    // This overrides the marks above: a first or last piece that is narrow but high enough is left
    // open until settle_ends knows the line. In the middle such a piece is simply kept, as a slim
    // letter would be.
    if (is_end && w < wide && h > high) c.mark = TITLE_COMPONENT::NARROW_END;
    if (c.mark == TITLE_COMPONENT::KEPT) last = &c;
  }
}

// A narrow first or last one is a letter when it is no higher than the line.
void settle_ends(TITLE_COMPONENTS& components) {
  std::optional<tagRECT> line;
  for (const TITLE_COMPONENT& c : components)
    if (c.mark == TITLE_COMPONENT::KEPT) line = line ? united(*line, c.rect) : c.rect;
  const auto settle = [&](TITLE_COMPONENT& end, i32 tenths) {
    if (end.mark != TITLE_COMPONENT::NARROW_END) return;
    const bool fits = line && 10 * united(*line, end.rect).height() < tenths * line->height();
    end.mark = fits ? TITLE_COMPONENT::KEPT : TITLE_COMPONENT::DROPPED;
  };
  // The list must not be empty, which title_components_test has checked. A single component is
  // both first and last; its mark is settled by the first call, and the second leaves it.
  settle(components.front(), 11);
  settle(components.back(), 12);
}

}  // namespace

// Takes the components by value, since it sorts, marks and removes them.
bool title_components_test(const CImage& image, const tagRECT& candidate, bool large, TITLE_COMPONENTS components) {
  const bool is_large = large && image.x_res >= LARGE_FROM;
  const i32 width = candidate.width(), height = candidate.height();
  if (width < (is_large ? 80 : 50) || height < (is_large ? 180 : 130) || components.empty()) return false;
  sort_components_by_left(components);
  mark_components(components, is_large, image.x_res);
  settle_ends(components);
  const std::size_t m = compact_components(components);
  if (m == 0) return false;
  std::size_t upper = 0, lower = 0;  // that reach into the upper third, and into the lower one
  for (std::size_t k = 0; k < m; ++k) {
    const tagRECT& rect = components[k].rect;
    // One piece that fills more than nine tenths of the candidate is no row of letters.
    if (10 * area_of(rect) > 9 * i64{width} * height) return false;
    if (k > 0) {
      const tagRECT& before = components[k - 1].rect;
      // Neighbours may overlap by a third of the left one: after a piece from 100 to 160 the next
      // must not begin before 140.
      if (rect.left < before.right - before.width() / 3) return false;
    }
    upper += rect.top < candidate.top + height / 3;
    lower += rect.bottom > candidate.top + 2 * height / 3;
  }
  // Four fifths must reach the upper third, or as many the lower one: 8 of 10 will do. Fewer than
  // four components must all reach both.
  if ((10 * upper < 8 * m && 10 * lower < 8 * m) || (m < 4 && (upper != m || lower != m))) return false;
  return is_mostly_paper(image, candidate);
}

}  // namespace zenk
