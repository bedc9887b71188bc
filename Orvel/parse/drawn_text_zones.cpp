/*
 * Puts the text zones of a PDF page in place and judges whether zones found on the page agree with
 * the text in the file. put_text_zones cuts the page's tables out of the given zones, and a zone
 * that falls apart becomes several. save_pdf_contracted_zone compares areas: it shrinks the page's
 * zones, intersects them with the file's text rectangles and asks for a minimum share.
 */
#include "Orvel/parse/drawn_text_zones.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "Orvel/display/debug_file_name.h"
#include "host/base/merging_sets.h"
#include "host/page/pdf_info.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

// Parts of a zone that touch each other stay one zone.
std::vector<CZone> connected_parts(const CZone& zone, const std::vector<tagRECT>& rects) {
  MERGING_SETS sets(static_cast<i32>(rects.size()));
  for (i32 i = 0; i < std::ssize(rects); ++i)
    for (i32 j = 0; j < i; ++j) {
      const tagRECT &a = rects[static_cast<std::size_t>(i)], &b = rects[static_cast<std::size_t>(j)];
      const i32 across = std::min(a.right, b.right) - std::max(a.left, b.left);
      const i32 down = std::min(a.bottom, b.bottom) - std::max(a.top, b.top);
      // A gap makes one of the two negative. Sharing an edge is enough: columns 0 to 10 and 10 to
      // 20 on the same rows give across 0 and down above 0. Meeting at a corner gives 0 and 0 and
      // doesn't join.
      if (std::min(across, down) >= 0 && std::max(across, down) > 0) sets.merge(i, j);
    }
  std::vector<CZone> parts;
  for (i32 first = 0; first < std::ssize(rects); ++first) {
    // One index in each set is its own representative, so each set is gathered once, whichever
    // member that is.
    if (sets.find(first) != first) continue;
    std::vector<tagRECT> own;
    for (i32 i = 0; i < std::ssize(rects); ++i)
      if (sets.find(i) == first) own.push_back(rects[static_cast<std::size_t>(i)]);
    // Copies the zone for its type and other properties, then replaces the rectangles.
    parts.push_back(zone);
    parts.back().SetRects(own);
  }
  return parts;
}

// A table without rules looks like lines of text, and may be in one zone with the text above and below it.
std::vector<CZone> without_tables(const CZone& zone, const std::vector<tagRECT>& tables) {
  constexpr i32 LEAST = 10;  // pixels; lower and narrower pieces hold no text
  std::vector<tagRECT> rects;
  for (const tagRECT& rect : zone.rects)
    for (const tagRECT& rest : rect_without(rect, tables))
      if (std::min(rest.width(), rest.height()) >= LEAST) rects.push_back(rest);
  // A table across the middle of a one-rectangle zone leaves two pieces that don't touch, so two
  // zones come out. A zone wholly covered by tables gives none.
  return rects.size() == zone.rects.size() ? std::vector{zone} : connected_parts(zone, rects);
}

// --- Do they hold the text? ---

void save_for_comparison(CPage& page) {
  const std::string image = expand_debug_file_name(_save_pdfauto_tiff.value, page);
  const CImage* pixels = image.empty() ? nullptr : page.GetImage(IMAGE_PAGE_PARSE);
  // An empty name switches the file off. A failed save removes the file, here and for the zones
  // below.
  if (pixels && pixels->Save(image.c_str()) != 0) std::remove(image.c_str());
  const std::string zones = expand_debug_file_name(_save_pdfauto_zone.value, page);
  if (!zones.empty() && !save_text_zones(zones.c_str(), page, true)) std::remove(zones.c_str());
}

// The rectangle without its edges: zones that only touch a text do not count. Narrow ones keep half of their width.
tagRECT contracted(const tagRECT& rect, tagSIZE margin) {
  // With a margin of 70 pixels, a width of 400 loses 70 on each side and keeps 260; a width of 100
  // loses 100 / 4 = 25 and keeps 50.
  const i32 x = std::min(margin.cx, rect.width() / 4), y = std::min(margin.cy, rect.height() / 4);
  return {rect.left + x, rect.top + y, rect.right - x, rect.bottom - y};
}

i64 shared_area(const std::vector<tagRECT>& zones, const std::vector<tagRECT>& text) {
  i64 area = 0;
  // Overlapping zones are first made into separate rectangles, or their common text would count
  // twice. `text` is not treated here, so the caller must pass rectangles that don't overlap.
  for (const tagRECT& zone : make_bounds_to_area(zones))
    for (const tagRECT& rect : text) {
      const tagRECT common = intersection(zone, rect);
      if (!common.is_empty()) area += i64{common.width()} * common.height();
    }
  return area;
}

}  // namespace

std::vector<tagRECT> put_text_zones(CPage& page, const std::vector<CZone>& zones) {
  std::vector<tagRECT> tables;
  // The tables must be read before the buffer is freed: the page's zones, tables included, all go,
  // and just the text zones are put back.
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (page.OCRZone(i).type == WT_TABLE) tables.push_back(page.OCRZone(i).rect);
  page.FreeOCRZoneBuffer();
  for (const CZone& zone : zones)
    for (const CZone& part : without_tables(zone, tables)) page.InsertOCRZone(page.OCRZoneCount(), part);
  return page.GetPdfInfo() ? ruled_text_lines(*page.GetPdfInfo()) : std::vector<tagRECT>();
}

bool save_pdf_contracted_zone(CPage& page) {
  constexpr i32 MARGIN = 7, OF_INCH = 30;
  constexpr i64 LEAST_IN_TEXT = 56, LEAST_IN_ALL = 80;  // percent
  // Without text in the file there is nothing to compare, and the zones stand.
  if (!page.isTextualPdf()) return true;
  save_for_comparison(page);
  // 300 dpi is the value to fall back on if the image gives none; the margin is then 300 * 7 / 30
  // = 70 pixels.
  tagSIZE dpi{300, 300};
  GetImgDPI(page, IMAGE_PAGE_PARSE, dpi);
  const tagSIZE margin{dpi.cx * MARGIN / OF_INCH, dpi.cy * MARGIN / OF_INCH};
  std::vector<tagRECT> all, texts;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    const bool is_text = zone.HoldsText();
    for (const tagRECT& rect : zone.rects) {
      all.push_back(contracted(rect, margin));
      if (is_text) texts.push_back(all.back());
    }
  }
  const std::vector<tagRECT> written = make_bounds_to_area(ImfGetRectsFromPdfInfo(page.GetPdfInfo()));
  i64 area = 0;
  for (const tagRECT& rect : written) area += i64{rect.width()} * rect.height();
  // Either share is enough. Of a written area of 1000, text zones must cover more than 560, or all
  // zones together more than 800. With no written text both sides are 0, and the answer is false.
  return 100 * shared_area(texts, written) > LEAST_IN_TEXT * area ||
         100 * shared_area(all, written) > LEAST_IN_ALL * area;
}

}  // namespace zenk
