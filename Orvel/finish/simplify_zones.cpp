/*
 * Gathers the rectangles of a page's pictures, reshapes them around text and frame sides, and
 * writes them back as graphic zones. SimplifyZones leads the way: it sorts the zones into
 * pictures, scales and obstacles, has the new pictures worked out, and lets them take over the
 * places of the old ones. After that, turned texts are boxed, frames filled with pictures become
 * pictures themselves, and rule lines are cut where pictures now lie. Zones and frames are held by
 * index, so loops that delete them run from the back or start again.
 */
#include "Orvel/finish/simplify_zones.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Engine/pcon/graphic_zone_merge.h"
#include "Engine/pcon/rectangles/graphic_rects.h"
#include "Engine/pcon/rectangles/rectangle_sets.h"
#include "Orvel/display/display.h"
#include "Orvel/finish/bar_charts.h"
#include "Orvel/finish/whole_pictures.h"
#include "Orvel/records/page_context.h"
#include "host/base/log.h"
#include "host/base/threshold.h"
#include "host/text/characters.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

bool lies_inside(const tagRECT& inner, const tagRECT& outer) { return intersection(inner, outer) == inner; }
// One factor is widened before the product, so that the area of a large page does not overflow 32
// bits.
i64 zone_area(const tagRECT& rect) { return rect.is_empty() ? 0 : i64{rect.width()} * rect.height(); }

// Pictures that the engine has found itself.
bool is_free_picture(const CZone& zone) {
  // One of these flags is enough to keep a graphic zone from being replaced; SimplifyZones then
  // lists it with the obstacles or scales.
  constexpr u32 KNOWN = ZONE_FROM_USER | ZONE_FROM_TAGS | ZONE_MAY_BE_TURNED;
  return zone.type == WT_GRAPHIC && !(zone.zflags & KNOWN);
}

// Whether pictures cover so much of the page that it is one, with a few other things on it.
bool is_all_picture(const CPage& page, const std::vector<std::vector<tagRECT>>& pictures, const tagSIZE& size) {
  constexpr int FEW_OTHERS = 19;
  // The sum goes rectangle by rectangle, so what two of them share counts twice; the box around
  // them all is kept beside it.
  i64 covered = 0;
  std::optional<tagRECT> all;
  for (const std::vector<tagRECT>& picture : pictures)
    for (const tagRECT& rect : picture) covered += zone_area(rect), all = all ? united(*all, rect) : rect;
  // Of a page of 1000 x 1000 pixels, more than 770000 must be covered. Without a single rectangle
  // there is no box, and the answer is no.
  if (!all || 100 * covered <= 77 * i64{size.cx} * size.cy) return false;
  int others = 0;
  // Zones that touch the box are not counted, however many they are; those wholly outside it are
  // the others.
  for (int i = 0; i < page.OCRZoneCount(); ++i) others += intersection(page.OCRZone(i).rect, *all).is_empty();
  return others <= FEW_OTHERS;
}

// Which zones hold nothing but a few short words, as the scales of charts do: figures, whatever they were read as.
std::vector<bool> find_scales(CPage& page) {
  // MOST is also what a letter too many adds, so one word of four letters rules its zone out: 3 +
  // 40 is no longer below 40. "12 345" gives 5 and passes.
  constexpr i32 LONGEST = 3, MOST = 40;  // letters
  std::vector<i32> letters(static_cast<std::size_t>(page.OCRZoneCount()));
  i32 count = 0, in_word = 0;
  const LETTER* const text = page.GetText(count);
  for (i32 i = 0; i < count; ++i) {
    const std::size_t zone = text[i].zone;
    // Letters may name a zone that the page does not have; they count for none.
    if (zone >= letters.size()) continue;
    // The test for the first letter must come first, since the later ones look at the letter
    // before.
    const bool starts_word = i == 0 || text[i].line_start & 1 || text[i - 1].zone != zone || text[i - 1].code == ' ';
    in_word = starts_word ? 1 : in_word + 1;
    letters[zone] += text[i].code == ' ' ? 0 : in_word > LONGEST ? MOST : 1;
  }
  std::vector<bool> are_scales;
  // A zone without letters is no scale, so it ends up among the obstacles.
  for (const i32 all : letters) are_scales.push_back(all > 0 && all < MOST);
  return are_scales;
}

// What a photograph shows may look like letters, but hardly like words. Titles on it do.
void drop_text_of_photographs(CPage& page, std::span<const tagRECT> photographs) {
  constexpr u8 UNCONFIRMED = 0x80;
  constexpr i32 SHORTEST = 3;  // letters of a word
  if (photographs.empty()) return;
  struct LETTERS {
    i32 all = 0, in_words = 0;
  };
  std::vector<LETTERS> zones(static_cast<std::size_t>(page.OCRZoneCount()));
  i32 count = 0;
  const LETTER* const text = page.GetText(count);
  // first is where the current word begins. It moves on behind a space and behind the last letter
  // of a word.
  for (i32 i = 0, first = 0; i < count; ++i) {
    // The end of the text is tested first, which keeps text[i + 1] within the array.
    const bool ends_word =
        i + 1 == count || text[i + 1].code == ' ' || text[i + 1].line_start & 1 || text[i + 1].zone != text[i].zone;
    if (text[i].code == ' ') first = i + 1;
    if (text[i].code == ' ' || text[i].zone >= zones.size()) continue;
    LETTERS& zone = zones[text[i].zone];
    ++zone.all;
    if (!ends_word) continue;
    // One unconfirmed letter or one sign that is neither letter nor digit spoils the whole word;
    // its letters then count in all but not in in_words.
    const bool is_word = i + 1 - first >= SHORTEST && std::all_of(text + first, text + i + 1, [](const LETTER& letter) {
                           return !(letter.confidence & UNCONFIRMED) && ChrUIsAlNum(letter.code);
                         });
    if (is_word) zone.in_words += i + 1 - first;
    first = i + 1;
  }
  // Backwards, so that a deletion leaves the zones still to come at their indices, and the counts
  // taken before still belong to them.
  for (int i = page.OCRZoneCount(); i-- > 0;) {
    const CZone& zone = page.OCRZone(i);
    const LETTERS& letters = zones[static_cast<std::size_t>(i)];
    // More than a third of the letters must stand in words for the zone to stay: of 30 letters, 11
    // save it and 10 do not. A text zone without letters goes too, if it lies in a photograph.
    if (zone.type != WT_FLOW || zone.zflags & (ZONE_FROM_USER | ZONE_FROM_TAGS) || 3 * letters.in_words > letters.all)
      continue;
    const auto holds = [&zone](const tagRECT& photograph) { return lies_inside(zone.rect, photograph); };
    if (std::ranges::any_of(photographs, holds)) delete_zone(page, i, ZONE_LETTERS::DROP);
  }
}

// Only the sides become obstacles, as thin strips centred on the frame's edges; its inside stays
// open to pictures. Sides are numbered left, top, right, bottom. A side 7 pixels wide gives a
// strip of 6, and the thinnest gives 2, so that no strip is empty. What sticks out of the page is
// clipped.
void add_frame_sides(const CPage& page, const tagRECT& whole, std::vector<tagRECT>& obstacles) {
  for (int i = 0; i < page.FrameCount(); ++i) {
    const CELL_INFO& frame = page.Frame(i);
    const tagRECT& r = frame.rect;
    const auto half = [&frame](int side) { return std::max(frame.side_width[side] / 2, 1); };
    for (const tagRECT& side : {tagRECT{r.left - half(0), r.top, r.left + half(0), r.bottom},
                                {r.left, r.top - half(1), r.right, r.top + half(1)},
                                {r.right - half(2), r.top, r.right + half(2), r.bottom},
                                {r.left, r.bottom - half(3), r.right, r.bottom + half(3)}})
      if (const tagRECT on_page = intersection(side, whole); !on_page.is_empty()) obstacles.push_back(on_page);
  }
}

// Cuts the obstacles out and tidies the remaining pieces, with limits that follow the resolution:
// at 300 dpi the cut gets 7 pixels, and the tidying 10 for a textual PDF but 60 for other pages.
std::vector<tagRECT> clear_of_obstacles(std::vector<tagRECT> pictures, const std::vector<tagRECT>& obstacles,
                                        const tagSIZE& dpi, bool textual_pdf) {
  constexpr i32 FINE = 40;  // parts of an inch
  const std::optional<std::vector<tagRECT>> cut = rect_list_subtract(pictures, obstacles, dpi.cx / FINE, dpi.cy / FINE);
  // No result from the cut means that the pictures go back as they came.
  if (!cut) return pictures;
  const i32 coarse = textual_pdf ? 30 : 5, ratio = textual_pdf ? 100 : 20;
  return unchained(rect_list_tidy(*cut, {dpi.cx / coarse, dpi.cy / coarse, ratio, ratio}));
}

// A new picture takes the zone of the old one that it covers most, and with it that one's place among the others. What
// is left over of the old ones goes when the new ones are there.
void replace_pictures(CPage& page, const std::vector<std::vector<tagRECT>>& pictures, std::vector<int> replaced) {
  for (const std::vector<tagRECT>& rects : pictures) {
    // An old zone must share some area to be chosen, as the comparison starts from 0. Of two with
    // equal shares the earlier one wins.
    i64 most = 0;
    auto best = replaced.end();
    for (auto old = replaced.begin(); old != replaced.end(); ++old)
      if (const i64 common = rect_list_overlap_area(rects, page.OCRZone(*old).rects); common > most)
        most = common, best = old;
    if (best != replaced.end()) {
      // Once taken, the zone leaves the list, so that no other picture can take it and it escapes
      // the deletion below.
      if (page.SetOCRZoneLayout(*best, rects)) replaced.erase(best);
      continue;
    }
    CZone zone;
    zone.type = WT_GRAPHIC;
    zone.filling_method = 16;
    zone.SetRects(rects);
    // New zones are added at the end, which leaves the indices in replaced as they are.
    if (page.InsertOCRZone(page.OCRZoneCount(), zone)) page.SetOCRZoneOrder(page.OCRZoneCount() - 1, -1);
  }
  for (auto zone = replaced.rbegin(); zone != replaced.rend(); ++zone) delete_zone(page, *zone, ZONE_LETTERS::DROP);
}

// The picture that takes the place of all that lies inside.
bool make_one_picture(CPage& page, const tagRECT& area) {
  i64 covered = 0;
  // Pictures must cover more than an eighth of the area: of 800000 pixels, 100000 are too few.
  // This also turns down an area with nothing in it, for which graphic_cover says yes with 0
  // pixels.
  if (area.is_empty() || !graphic_cover(page, area, covered) || 8 * covered <= zone_area(area)) return false;
  int first = -1;
  // Of the zones inside, the one with the lowest index survives. Going down, the last one found is
  // deleted when a lower one turns up, which does not move the lower one. Zones that only reach
  // into the area stay.
  for (int i = page.OCRZoneCount(); i-- > 0;) {
    if (!lies_inside(page.OCRZone(i).rect, area)) continue;
    if (first >= 0) delete_zone(page, first, ZONE_LETTERS::DROP);
    first = i;
  }
  return first >= 0 && page.SetOCRZoneLayout(first, {&area, 1});
}

// Backwards, since a deleted frame moves those behind it.
void delete_frames_inside(CPage& page, const tagRECT& area) {
  for (int i = page.FrameCount(); i-- > 0;)
    if (lies_inside(page.Frame(i).rect, area)) page.DeleteFrame(i);
}

// Few boxes around rectangles that stand one below the other, as far as there is room for them.
template <class IS_FREE>
std::vector<tagRECT> boxed(std::vector<tagRECT> rects, IS_FREE&& is_free) {
  // Each pair of neighbours is tried in turn. Where their box is not free, the walk goes on to the
  // next pair.
  for (std::size_t i = 1; i < rects.size();) {
    tagRECT box = united(rects[i - 1], rects[i]);
    const auto meets = [&box](const tagRECT& r) { return !intersection(r, box).is_empty(); };
    // A grown box may meet rectangles that the smaller one missed, so it grows until a whole round
    // changes nothing. The lambda holds the box by reference and sees it grow.
    for (tagRECT before{}; before != box;) {
      before = box;
      for (const tagRECT& rect : rects)
        if (meets(rect)) box = united(box, rect);
    }
    if (!is_free(box)) {
      ++i;
      continue;
    }
    const auto first = std::ranges::find_if(rects, meets) - rects.begin();
    std::erase_if(rects, meets);
    rects.insert(rects.begin() + first, box);
    // The new box is tried next with the one before it, or with the one behind if it is the first.
    // When 1 and 2 of four rectangles are joined, the list is 0, box, 3, and i = 1 tries 0 with
    // the box.
    i = static_cast<std::size_t>(std::max<std::ptrdiff_t>(first, 1));
  }
  return rects;
}

// Text on its side comes in the shape of its letters. Where nothing else stands among them, one rectangle will do.
void box_turned_pictures(CPage& page) {
  // Built once for all zones. Boxes unite rectangles of one zone and so stay within its outline,
  // which is what the index holds.
  BoxIndex index;
  index.assign(page.OCRZoneCount(), [&page](i32 i) { return to_box(page.OCRZone(i).rect); });
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    if (zone.type != WT_GRAPHIC || !(zone.zflags & ZONE_MAY_BE_TURNED) || zone.zflags & ZONE_FROM_USER ||
        zone.rects.size() < 2)
      continue;
    const auto is_free = [&](const tagRECT& box) {
      bool is_alone = true;
      // The index finds zones by their outlines. Their single rectangles decide, because an
      // outline may span a gap where the box has room.
      index.for_each(to_box(box), [&](i32 other) {
        const auto meets = [&box](const tagRECT& r) { return !intersection(r, box).is_empty(); };
        is_alone &= other == i || std::ranges::none_of(page.OCRZone(other).rects, meets);
      });
      return is_alone;
    };
    // The layout is written only if it has become simpler.
    if (const std::vector<tagRECT> boxes = boxed(zone.rects, is_free); boxes.size() < zone.rects.size())
      page.SetOCRZoneLayout(i, boxes);
  }
}

}  // namespace

// A zone that is no picture, or is the user's or from tags, ends the search at once if its outline
// meets the rectangle; area is then incomplete and not to be used. Turned pictures do count here,
// unlike in is_free_picture. Parts that overlap are added twice.
bool graphic_cover(const CPage& page, const tagRECT& rect, i64& area) {
  area = 0;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    if (intersection(zone.rect, rect).is_empty()) continue;
    if (zone.type != WT_GRAPHIC || (zone.zflags & (ZONE_FROM_USER | ZONE_FROM_TAGS))) return false;
    for (const tagRECT& part : zone.rects) area += zone_area(intersection(part, rect));
  }
  return true;
}

void frames_to_graphic_zones(CPage& page) {
  for (int i = 0; i < page.FrameCount(); ++i) {
    const CELL_INFO frame = page.Frame(i);
    // Half the side and one pixel more, so that the frame's own line stays out of the picture: 3
    // pixels for a side of 4.
    const auto inset = [&frame](int side) { return frame.side_width[side] / 2 + 1; };
    const tagRECT& r = frame.rect;
    const tagRECT inner{r.left + inset(0), r.top + inset(1), r.right - inset(2), r.bottom - inset(3)};
    if (!make_one_picture(page, inner)) continue;
    page.DeleteFrame(i);
    delete_frames_inside(page, inner);
    // The loop goes on at 0. It comes to an end because a frame has gone before each new start.
    i = -1;  // the others have new places
  }
  const tagSIZE size = page.GetImgSize(IMAGE_PAGE_PARSE);
  const tagRECT whole{0, 0, size.cx, size.cy};
  // The whole page comes after the frames, and only if the user has drawn no zones; one zone of
  // text on it is enough to prevent it.
  if (page.UserZoneCount() == 0 && make_one_picture(page, whole)) delete_frames_inside(page, whole);
}

void cut_lines_at_graphics(CPage& page) {
  tagSIZE dpi;
  if (page.LineCount() == 0 || GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) != ERR_OK) return;
  // Pictures of the user's and turned ones cut lines as well; the type alone decides here.
  std::vector<tagRECT> pictures;
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (const CZone& zone = page.OCRZone(i); zone.type == WT_GRAPHIC)
      pictures.insert(pictures.end(), zone.rects.begin(), zone.rects.end());
  std::vector<RLINE> kept;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    const bool is_level = line.flags & RLINE_HORIZONTAL;
    const i32 half = line.width / 2;
    // The line with its thickness. The extra pixel keeps a line of width 0 or 1 from being an
    // empty rectangle that meets nothing.
    const auto area = [&](const RLINE& l) {
      return is_level ? tagRECT{l.x1, std::min(l.y1, l.y2) - half, l.x2, std::max(l.y1, l.y2) + half + 1}
                      : tagRECT{std::min(l.x1, l.x2) - half, l.y1, std::max(l.x1, l.x2) + half + 1, l.y2};
    };
    // Rule length is given in inches, so it is scaled by the resolution along the line.
    const f64 least = zone_minrulelength * (is_level ? dpi.cx : dpi.cy);
    // Starts as the whole line; every picture then cuts the pieces that the ones before have left.
    std::vector<RLINE> open{line};
    for (const tagRECT& picture : pictures) {
      if (intersection(area(line), picture).is_empty()) continue;
      std::vector<RLINE> pieces;
      for (const RLINE& piece : open) {
        if (intersection(area(piece), picture).is_empty()) {
          pieces.push_back(piece);
          continue;
        }
        // A line from 100 to 900 and a picture from 300 to 500 give 100 to 300 and 500 to 900.
        // Where the picture reaches beyond an end of the piece, that part has no length or a
        // negative one, and the test for the shortest length drops it. Lines that no picture meets
        // stay, however short.
        RLINE first = piece, last = piece;
        (is_level ? first.x2 : first.y2) = is_level ? picture.left : picture.top;
        (is_level ? last.x1 : last.y1) = is_level ? picture.right : picture.bottom;
        for (const RLINE& part : {first, last})
          if ((is_level ? part.x2 - part.x1 : part.y2 - part.y1) > least) pieces.push_back(part);
      }
      open.swap(pieces);
    }
    kept.insert(kept.end(), open.begin(), open.end());
  }
  // By now kept has copies of the untouched lines as well as the pieces, so the page's list can be
  // filled from it alone.
  page.DeleteLine(-1);
  for (const RLINE& line : kept) page.InsertLine(-1, line);
}

void SimplifyZones(CPage& page, const PIXELS&) {
  const auto show = [&page](const char* title) {
    if (zone_Display) show_page_view(title, &page, nullptr, 0);
  };
  if (!zone_NewCon) return show("SimplifyZones");
  // Here pictures are merged and trimmed, but not cut around text, and frames and lines stay as
  // they are.
  if (get_int_value("img_textongraphic") != 0 || page.GetImage(IMAGE_PDF_INPUT)) {
    merge_overlapping_graphic_zones(page);
    trim_hairline_zone_rects(page);
    return;
  }
  tagSIZE dpi;
  const int image = page.GetImage(IMAGE_OCR) ? IMAGE_OCR : IMAGE_PAGE_PARSE;
  if (GetImgDPI(page, image, dpi) != ERR_OK) {
    zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
    return;
  }
  show("Before SimplifyZones");
  const tagSIZE size = page.GetImgSize(image);
  const tagRECT whole{0, 0, size.cx, size.cy};

  std::span<const tagRECT> photographs;
  if (page.engine_ctx) photographs = page.engine_ctx->photographs;
  // Must come before the zones are sorted, since it deletes some, and are_scales and replaced hold
  // indices of those that remain.
  drop_text_of_photographs(page, photographs);
  std::vector<std::vector<tagRECT>> pictures;
  // Scales are kept apart because whole_pictures treats them as a list of their own; they join the
  // obstacles afterwards.
  std::vector<tagRECT> obstacles, scales;
  std::vector<int> replaced;
  const std::vector<bool> are_scales = find_scales(page);
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    if (is_free_picture(zone)) {
      replaced.push_back(i), pictures.push_back(zone.rects);
      continue;
    }
    std::vector<tagRECT>& list = are_scales[static_cast<std::size_t>(i)] ? scales : obstacles;
    list.insert(list.end(), zone.rects.begin(), zone.rects.end());
  }
  const std::vector<tagRECT> charts = find_bar_charts(page, dpi.cx);
  // A chart is a picture without an old zone in replaced. Its inner frames go before
  // add_frame_sides, or their sides would become obstacles within it.
  for (const tagRECT& chart : charts) delete_frames_inside(page, chart), pictures.push_back({chart});
  // Without pictures there is nothing in replaced either, as both lists were filled together.
  if (!pictures.empty()) {
    add_frame_sides(page, whole, obstacles);
    const bool textual_pdf = page.isTextualPdf();
    const CImage* const ink = page.GetImage(image);
    if (!textual_pdf && ink && ink->bpp == 1) {
      std::vector<tagRECT> known = charts;
      known.insert(known.end(), photographs.begin(), photographs.end());
      pictures = whole_pictures(*ink, {pictures, known, obstacles, scales});
    }
    obstacles.insert(obstacles.end(), scales.begin(), scales.end());
    // Judged before anything is cut out, on the pictures as they are now.
    const bool is_picture = is_all_picture(page, pictures, size);
    if (textual_pdf || is_picture) {
      std::vector<tagRECT> areas;
      for (const std::vector<tagRECT>& picture : pictures) areas.insert(areas.end(), picture.begin(), picture.end());
      // The page as a whole stands in for all pictures, and the obstacles are cut out of it next.
      if (is_picture) areas.assign(1, whole);
      pictures = simplify_graphic_rects(clear_of_obstacles(std::move(areas), obstacles, dpi, textual_pdf), obstacles,
                                        {size, dpi, textual_pdf});
    }
    replace_pictures(page, pictures, std::move(replaced));
  }
  box_turned_pictures(page);
  trim_hairline_zone_rects(page);
  frames_to_graphic_zones(page);
  // Last of the changes, because the steps above still move the borders of pictures.
  cut_lines_at_graphics(page);
  show("After SimplifyZones");
}

}  // namespace zenk
