/*
 * Decides after recognition which text zones of a page are really pictures or noise. Pages with an
 * input image of a PDF take a short way: zones without letters go, and short doubtful runs become
 * graphics. For other pages zone_statistics() copies what is needed into ZONE_STATs,
 * classify_zones() changes only these, and apply() carries the marks over to the page. Zone
 * numbers and letter positions in the statistics are those from before apply(), so nothing else
 * may change the page in between.
 */
#include "Engine/pcon/zone_consolidation.h"

#include <algorithm>

#include "Core/debug/debug_image.h"
#include "Engine/pcon/rectangles/rectangle_sets.h"
#include "Engine/pcon/text_near_graphics.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "host/page/recognition.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

i64 area_of(const tagRECT& rect) { return rect.is_empty() ? 0 : i64{rect.width()} * rect.height(); }
bool lies_inside(const tagRECT& inner, const tagRECT& outer) { return intersection(inner, outer) == inner; }

// --- Pages with an image 0 ---

// A few letters that another engine doubts are part of a picture, unless the user knows better.
void make_graphics_of_doubtful_runs(CPage& page) {
  constexpr i32 SHORT_RUN = 16, FEW = 12;
  CLetterCont& container = page.GetLetters();
  for (std::size_t begin = 0; begin < container.letters().size();) {
    // Fetched anew in each round, as letters may have been deleted in the one before.
    const std::vector<LETTER>& letters = container.letters();
    const u16 zone = letters[begin].zone;
    std::size_t end = begin;
    i32 inked = 0, doubted = 0;
    for (; end < letters.size() && letters[end].zone == zone; ++end)
      if (letters[end].code != ' ') ++inked, doubted += (letters[end].status & STATUS_NARROW) != 0;
    const bool is_known = zone < page.OCRZoneCount();
    const i32 user_zone = is_known ? page.OCRZone(zone).user_zone : -1;
    const bool is_users = user_zone >= 0 && user_zone < page.UserZoneCount() && page.UserZone(user_zone).type != 3;
    const i32 count = static_cast<i32>(end - begin);
    // Blanks count for the length of the run but not as inked. A run of 8 letters and 2 blanks
    // qualifies only if all 8 are doubted; one that is not keeps the zone.
    if (is_known && !is_users && count < SHORT_RUN && inked > 0 && inked < FEW && doubted == inked) {
      page.SetOCRZoneType(zone, WT_GRAPHIC);
      // The following run moves up to `begin`, which therefore stays where it is.
      container.DeleteLetters(static_cast<i32>(begin), count);
    } else {
      begin = end;
    }
  }
}

// --- What stands around a zone ---

enum class AROUND { TEXT, GRAPHIC, NOTHING };

AROUND judge_area(const tagRECT& area, std::span<const ZONE_STAT> zones) {
  i64 text = 0, graphic = 0;
  for (const ZONE_STAT& zone : zones) {
    // The box of a zone may cover much more than its rectangles, so it serves only as a quick
    // test; areas are summed over the rectangles.
    if (zone.box == area || intersection(zone.box, area).is_empty()) continue;
    i64 common = 0;
    for (const tagRECT& rect : zone.rects) common += area_of(intersection(rect, area));
    if (zone.kind == ZONE_STAT::TEXT) text += common;
    if (zone.kind == ZONE_STAT::GRAPHIC) graphic += common;
  }
  // For a field of 10000 pixels, text 4000 and graphic 1500 cover more than half, and 4000 > 3000
  // makes it TEXT. With graphic 2000 it is GRAPHIC, as text must be more than twice as much.
  if (text + graphic == 0 || 2 * (text + graphic) < area_of(area)) return AROUND::NOTHING;
  return text > 2 * graphic ? AROUND::TEXT : AROUND::GRAPHIC;
}

// TEXT keeps the zone; GRAPHIC makes it a part of the picture; NOTHING: it is noise.
AROUND vote_zone_surroundings(const ZONE_STAT& zone, std::span<const ZONE_STAT> zones, const IMG_INFO& image,
                              bool textual_pdf) {
  constexpr i32 FEW_LETTERS = 20;
  const tagRECT& box = zone.box;
  const i32 w = box.width(), h = box.height();
  if (h > 10 * w && zone.letters < FEW_LETTERS) return AROUND::NOTHING;
  // More than an eighth of a square inch: at 300 dpi, more than 11250 pixels.
  if (!textual_pdf && 8 * i64{w} * h > i64{image.x_res} * image.y_res) return AROUND::GRAPHIC;

  // Columns and rows of a grid whose middle field is the zone; those that the page cuts off do not count.
  const i32 xs[4] = {std::max(box.left - w * 3 / 2, 0), box.left, box.right,
                     std::min(box.right + w * 3 / 2, image.width)};
  const i32 ys[4] = {std::max(box.top - h * 3 / 2, 0), box.top, box.bottom,
                     std::min(box.bottom + h * 3 / 2, image.height)};
  const bool has_column[3] = {xs[0] > 0, true, xs[3] < image.width},
             has_row[3] = {ys[0] > 0, true, ys[3] < image.height};
  i32 text = 0, graphic = 0, nothing = 0;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column) {
      if ((row == 1 && column == 1) || !has_row[row] || !has_column[column]) continue;
      // Fields that share a side with the zone weigh 2 and corners 1, so a zone away from the
      // page's edges has 12 votes around it.
      const i32 weight = row == 1 || column == 1 ? 2 : 1;
      const AROUND found = judge_area({xs[column], ys[row], xs[column + 1], ys[row + 1]}, zones);
      if (found == AROUND::TEXT) text += weight;
      if (found == AROUND::GRAPHIC) graphic += weight;
      // On a textual PDF empty fields do not vote. A zone with letters is then never taken for
      // noise below this point.
      if (found == AROUND::NOTHING && !textual_pdf) nothing += weight;
    }
  // Graphic has to win outright. Text 4, graphic 2 and nothing 6 end as NOTHING, while text 6 and
  // nothing 6 keep a zone that has letters.
  if (graphic > nothing && graphic > text) return AROUND::GRAPHIC;
  const bool has_company = zone.letters > 0 && (nothing <= text || nothing <= graphic);
  return has_company ? AROUND::TEXT : AROUND::NOTHING;
}

// Noise in a frame that holds hardly anything else is its picture.
void make_graphics_in_frames(const CPage& page, std::span<ZONE_STAT> zones) {
  for (int i = 0; i < page.FrameCount(); ++i) {
    const tagRECT& frame = page.Frame(i).rect;
    i64 text = 0, noise = 0, graphic = 0;
    std::vector<ZONE_STAT*> inside;
    for (ZONE_STAT& zone : zones) {
      if (!lies_inside(zone.box, frame)) continue;
      if (zone.kind == ZONE_STAT::TEXT || zone.kind == ZONE_STAT::TABLE) text += zone.area;
      if (zone.kind == ZONE_STAT::NOISE) noise += zone.area;
      if (zone.kind == ZONE_STAT::GRAPHIC) graphic += zone.area;
      inside.push_back(&zone);
    }
    const i64 all = area_of(frame);
    const bool has_text = text > 0;
    // With text in the frame, it must fill less than a hundredth and noise with graphics more than
    // two thirds; without text, more than an eighth is enough. In a frame of 30000 pixels, 200 of
    // text and 21000 of noise make a picture.
    const bool is_picture =
        has_text ? 100 * text < all && 3 * (noise + graphic) > 2 * all : 8 * (noise + graphic) > all;
    if (!is_picture) continue;
    for (ZONE_STAT* zone : inside) {
      const bool is_part = zone->kind == ZONE_STAT::NOISE || (has_text && zone->kind == ZONE_STAT::TEXT);
      if (!is_part || (zone->flags & ZONE_STAT::PROTECTED)) continue;
      // apply() looks at this flag first and would delete the zone instead of making it a graphic.
      zone->flags &= ~u32{ZONE_STAT::IS_NOISE};
      zone->become(ZONE_STAT::GRAPHIC, ZONE_STAT::BECOMES_GRAPHIC);
    }
  }
}

void classify_zones(const CPage& page, ZONE_STAT_SET& zones, std::span<const LETTER> letters, const IMG_INFO& image) {
  const bool textual_pdf = page.isTextualPdf();
  const tagSIZE dpi{image.x_res, image.y_res};
  for (ZONE_STAT& zone : zones) {
    if (zone.kind != ZONE_STAT::TEXT || (zone.flags & ZONE_STAT::PROTECTED)) continue;
    // `first` is negative for a zone without letters, so the range may only be taken when there
    // are some.
    const auto own = zone.letters > 0 ? letters.subspan(zone.first, zone.letters) : std::span<const LETTER>();
    switch (classify_zone_letters(zone, own, dpi, textual_pdf)) {
      case ZONE_VERDICT::KEEP:
        break;
      case ZONE_VERDICT::DOUBTFUL:
        // Zones judged earlier in this loop already count with their new kind, so the vote depends
        // on the order of the zones.
        switch (vote_zone_surroundings(zone, zones, image, textual_pdf)) {
          case AROUND::TEXT:
            break;
          case AROUND::GRAPHIC:
            zone.become(ZONE_STAT::GRAPHIC, ZONE_STAT::BECOMES_GRAPHIC);
            break;
          case AROUND::NOTHING:
            zone.become(ZONE_STAT::NOISE, ZONE_STAT::IS_NOISE);
        }
        break;
      case ZONE_VERDICT::NOISE:
        zone.become(ZONE_STAT::NOISE, ZONE_STAT::IS_NOISE);
        break;
      case ZONE_VERDICT::GRAPHIC:
        zone.become(ZONE_STAT::GRAPHIC, ZONE_STAT::BECOMES_GRAPHIC);
    }
  }
  // Runs after the loop because it looks for zones that the loop has marked as noise.
  if (zconv_convertinframes) make_graphics_in_frames(page, zones);
  // Comes last, so that graphics found by the steps before act as pictures for the text beside
  // them.
  if (zconv_debug_PDF || textual_pdf) convert_text_near_graphics(zones, letters, dpi);
}

void show_zones(std::span<const ZONE_STAT> zones) {
  const auto window = create_image_window("Zones after PCON (red: noise, lilac: changed to graphics, blue: graphics");
  if (!window) return;
  constexpr i32 RED = 3, LILAC = 19, BLUE = 7, PLAIN = 1;
  for (const ZONE_STAT& zone : zones) {
    const bool is_noise = zone.kind == ZONE_STAT::NOISE || (zone.flags & ZONE_STAT::IS_NOISE);
    window->pen_color(is_noise                                  ? RED
                      : zone.kind != ZONE_STAT::GRAPHIC         ? PLAIN
                      : zone.flags & ZONE_STAT::BECOMES_GRAPHIC ? LILAC
                                                                : BLUE);
    for (const tagRECT& r : zone.rects) window->rectangle({r.left, r.top, r.right, r.bottom});
  }
}

// From the last to the first, so that the others keep their indices.
void apply(CPage& page, std::span<const ZONE_STAT> zones, u32 descriptor) {
  // True for a descriptor such as 0x00010000, whose third byte from the right is 1.
  const bool deletes_graphics = (descriptor >> 16 & 0xFF) == 1;
  for (auto zone = zones.rbegin(); zone != zones.rend(); ++zone) {
    if (zone->flags & ZONE_STAT::PROTECTED) continue;
    const bool is_graphic = zone->flags & ZONE_STAT::BECOMES_GRAPHIC;
    if ((zone->flags & ZONE_STAT::IS_NOISE) || (is_graphic && deletes_graphics)) {
      delete_zone(page, zone->zone, ZONE_LETTERS::DROP);
    } else if (is_graphic) {
      page.SetOCRZoneType(zone->zone, WT_GRAPHIC);
      // The range was counted before any deletion. It still fits as long as the letters of zones
      // handled before this one stood behind it.
      if (zone->letters > 0) page.GetLetters().DeleteLetters(zone->first, zone->letters);
    }
  }
}

}  // namespace

ZONE_STAT_SET zone_statistics(CPage& page) {
  ZONE_STAT_SET zones(static_cast<std::size_t>(page.OCRZoneCount()));
  for (std::size_t i = 0; i < zones.size(); ++i) {
    const CZone& zone = page.OCRZone(static_cast<int>(i));
    ZONE_STAT& stat = zones[i];
    constexpr u32 KNOWN_SORT = 0x400;
    // Protected zones are still counted as surroundings of others, but apply() leaves them alone.
    if (zone.zflags & (ZONE_FROM_USER | ZONE_FROM_TAGS | KNOWN_SORT)) stat.flags = ZONE_STAT::PROTECTED;
    stat.kind = zone.type == WT_FLOW      ? ZONE_STAT::TEXT
                : zone.type == WT_TABLE   ? ZONE_STAT::TABLE
                : zone.type == WT_GRAPHIC ? ZONE_STAT::GRAPHIC
                                          : ZONE_STAT::OTHER;
    stat.zone = static_cast<i32>(i);
    stat.rects = zone.rects;
    // Starts from a rectangle of the zone, so that the union below is not stretched by an
    // unrelated one.
    stat.box = zone.rects.empty() ? zone.rect : zone.rects.front();
    for (const tagRECT& rect : zone.rects) stat.box = united(stat.box, rect), stat.area += area_of(rect);
  }
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  for (std::size_t i = 0; i < letters.size(); ++i) {
    // Letters may carry a number that is no zone of the page; they count nowhere.
    if (letters[i].zone >= zones.size()) continue;
    ZONE_STAT& stat = zones[letters[i].zone];
    // Only the start and the count are kept, so the letters of a zone have to stand together for
    // the range to be its own.
    if (stat.first < 0) stat.first = static_cast<i32>(i);
    ++stat.letters;
    stat.unknown += letters[i].confidence == 255;
  }
  return zones;
}

void delete_letterless_zones(CPage& page) {
  std::vector<bool> has_letters(static_cast<std::size_t>(page.OCRZoneCount()));
  for (const LETTER& letter : page.GetLetters().letters())
    if (letter.zone < has_letters.size()) has_letters[letter.zone] = true;
  // Goes downwards, because has_letters is indexed by the old numbers and a deletion would shift
  // those of the zones behind.
  for (int i = page.OCRZoneCount(); i-- > 0;) {
    const CZone& zone = page.OCRZone(i);
    if (zone.type == WT_FLOW && !(zone.zflags & (ZONE_FROM_USER | ZONE_FROM_TAGS)) && !has_letters[i])
      delete_zone(page, i, ZONE_LETTERS::DROP);
  }
}

void copy_zone_to_image2(CPage& page, int zone) {
  const CImage* from = page.GetImage(IMAGE_PDF_INPUT);
  CImage* to = page.GetImage(IMAGE_PREPROCESSED);
  if (!from || !to) return;
  // The target is the rectangle's own corner, so both images have to share one coordinate system.
  for (const tagRECT& rect : page.OCRZone(zone).rects) to->CopyRect(*from, &rect, to_box(rect).top_left());
}

RECERR ConsolidatePage(CPage& page, u32 descriptor) {
  if (page.GetImage(IMAGE_PDF_INPUT)) {
    delete_letterless_zones(page);
    make_graphics_of_doubtful_runs(page);
    return ERR_OK;
  }
  IMG_INFO image;
  // A host may keep the letters to itself: then nothing is known of the zones.
  if (page.GetLetters().Count() == 0) return ERR_OK;
  // Any one of these three settings leaves the zones as recognition made them.
  const bool decides = !_Disable_TextZoneConv && !OcrGetSureText() && !(descriptor & KEEP_TABLE_TEXT);
  if (!decides || ImgGetInfo(page, IMAGE_OCR, image) != ERR_OK) return ERR_OK;
  ZONE_STAT_SET zones = zone_statistics(page);
  classify_zones(page, zones, page.GetLetters().letters(), image);
  if (zconv_debug_displaypcon) show_zones(zones);
  apply(page, zones, descriptor);
  return ERR_OK;
}

}  // namespace zenk
