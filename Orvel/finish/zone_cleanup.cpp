/*
 * Fits text zones to their letters and removes places that two zones share. AdjustZoneCoord feeds
 * each letter to the FITTED_ZONE of its zone and then sets the layouts that come out.
 * remove_zone_overlaps cuts a shared place out of one zone of a pair, judged by where the letters
 * stand, and hands zones left without rectangles to delete_empty_zone. Both match letters to zones
 * by index, so the indices must not move while they work.
 */
#include "Orvel/finish/zone_cleanup.h"

#include <algorithm>
#include <vector>

#include "host/base/log.h"

namespace zenk {

namespace {

constexpr int MOST_ZONES = 4096;
constexpr RECERR ERR_ZONE_COUNT = 0x8004c414;  // none, or more than that
constexpr u32 KEEPS_LAYOUT = 0x100;            // a zone flag

// What the letters of a zone leave of its rectangles.
class FITTED_ZONE {
 public:
  // Each rectangle starts with the zone's left and right exchanged, which marks it as free of
  // letters until add() widens it.
  explicit FITTED_ZONE(const CZone& zone)
      : zone_(zone), fitted_(zone.rects.size(), {zone.rect.right, 0, zone.rect.left, 0}) {}

  void add(const LETTER& letter) {
    const i32 edge = zone_.zflags & ZONE_INVERSE ? 1 : 0;
    tagRECT box = rect_of(letter);
    // A letter from 10 to 20 takes 10 to 21, and 9 to 21 in an inverse zone.
    box = {std::max(box.left - edge, 0), std::max(box.top - edge, 0), box.right + 1, box.bottom + 1};
    // The first letter sets top and bottom even if it lies in no rectangle; later ones count only
    // if they lie in one.
    bool lies_in_one = !has_letters_;
    for (std::size_t i = 0; i < fitted_.size(); ++i) {
      if (intersection(zone_.rects[i], rect_of(letter)).is_empty()) continue;
      fitted_[i].left = std::min(fitted_[i].left, box.left);
      fitted_[i].right = std::max(fitted_[i].right, box.right);
      lies_in_one = true;
    }
    if (!lies_in_one) return;
    top_ = has_letters_ ? std::min(top_, box.top) : box.top;
    bottom_ = has_letters_ ? std::max(bottom_, box.bottom) : box.bottom;
    has_letters_ = true;
  }

  // Nothing when the zone has no letters, or would have no rectangle.
  std::vector<tagRECT> layout() {
    if (!has_letters_ || fitted_.empty()) return {};
    for (std::size_t i = 0; i < fitted_.size(); ++i) {
      const tagRECT& whole = zone_.rects[i];
      tagRECT& rect = fitted_[i];
      // Still exchanged: no letter fell into it, so it keeps its full width.
      if (rect.right < rect.left)
        rect = whole;
      else
        rect = {std::max(rect.left, whole.left), whole.top, std::min(rect.right, whole.right), whole.bottom};
      if (i > 0) connect(i);
    }
    // Comes after connect(), which needs every rectangle at its own index. One that ends above the
    // first line turns empty here and goes.
    for (tagRECT& rect : fitted_) rect.top = std::max(rect.top, top_), rect.bottom = std::min(rect.bottom, bottom_);
    std::erase_if(fitted_, [](const tagRECT& rect) { return rect.is_empty(); });
    // Moves the list out, so layout() can be called only once.
    return std::move(fitted_);
  }

 private:
  // Rectangles that follow each other go on sharing some columns.
  void connect(std::size_t i) {
    constexpr i32 NEAR = 10;  // pixels
    const tagRECT &whole_before = zone_.rects[i - 1], &whole = zone_.rects[i];
    tagRECT &before = fitted_[i - 1], &rect = fitted_[i];
    if (before.right <= rect.left) {
      // If `before` ends at 200 and `rect` starts at 205, `before` goes on to 206 and they share
      // column 205. From a gap of 10, both take back the full sides that face each other. Sides
      // only move outwards, so pairs connected earlier stay connected.
      if (rect.left - before.right < NEAR && whole_before.right > rect.left)
        before.right = rect.left + 1;
      else
        before.right = whole_before.right, rect.left = whole.left;
    } else if (rect.right <= before.left) {
      if (before.left - rect.right < NEAR && whole_before.left < rect.right)
        before.left = rect.right - 1;
      else
        before.left = whole_before.left, rect.right = whole.right;
    }
  }

  const CZone& zone_;
  std::vector<tagRECT> fitted_;
  i32 top_ = 0, bottom_ = 0;
  bool has_letters_ = false;
};

// The boxes of each zone's letters.
std::vector<std::vector<tagRECT>> letters_by_zone(const std::vector<LETTER>& letters, int zones) {
  std::vector<std::vector<tagRECT>> boxes(static_cast<std::size_t>(zones));
  for (const LETTER& letter : letters)
    if (letter.zone < boxes.size() && letter.code != ' ') boxes[letter.zone].push_back(rect_of(letter));
  return boxes;
}

// Also when their edges only meet.
bool has_letter_at(const std::vector<tagRECT>& letters, const tagRECT& rect) {
  return std::ranges::any_of(letters, [&](const tagRECT& letter) {
    return letter.left <= rect.right && rect.left <= letter.right && letter.top <= rect.bottom &&
           rect.top <= letter.bottom;
  });
}

bool may_overlap(const CPage& page, const CZone& a, const CZone& b) {
  const bool is_text_on_picture = (a.type == WT_GRAPHIC && b.HoldsText()) || (b.type == WT_GRAPHIC && a.HoldsText());
  return is_text_on_picture && (page.GetImage(IMAGE_PDF_INPUT) || page.isTextualPdf());
}

}  // namespace

RECERR AdjustZoneCoord(CPage& page, u32 flags) {
  const int count = page.OCRZoneCount();
  if (count < 1 || count > MOST_ZONES) return ERR_ZONE_COUNT;
  std::vector<FITTED_ZONE> zones;
  for (int i = 0; i < count; ++i) zones.emplace_back(page.OCRZone(i));
  for (const LETTER& letter : page.GetLetters().letters())
    if (letter.zone < count && letter.code != ' ' && page.OCRZone(letter.zone).type == WT_FLOW)
      zones[letter.zone].add(letter);
  for (int i = 0; i < count; ++i) {
    const CZone& zone = page.OCRZone(i);
    if (zone.type != WT_FLOW || (zone.zflags & KEEPS_LAYOUT)) continue;
    const std::vector<tagRECT> layout = zones[i].layout();
    if (layout.empty()) continue;
    // Read before the new layout is set, so that the flag can put the same region back.
    POLY_BASE* const region = zone.region;
    if (!page.SetOCRZoneLayout(i, layout)) return zTorPeekLastError();
    if (flags & POSTPROCESS_KEEP_ZONES) page.SetOCRZoneRegion(i, region);
  }
  return ERR_OK;
}

bool delete_empty_zone(CPage& page, int zone) {
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  // A space counts as a letter here, unlike in letters_by_zone().
  if (std::ranges::any_of(letters, [zone](const LETTER& letter) { return letter.zone == zone; })) return false;
  return delete_zone(page, zone, ZONE_LETTERS::KEEP);
}

std::optional<int> choose_letterless_zone(const CPage& page, int a, int b, const tagRECT& rect) {
  const auto letters = letters_by_zone(const_cast<CPage&>(page).GetLetters().letters(), page.OCRZoneCount());
  // When neither has a letter there, `a` is chosen.
  if (!has_letter_at(letters[a], rect)) return a;
  if (!has_letter_at(letters[b], rect)) return b;
  return std::nullopt;
}

void remove_zone_overlaps(CPage& page) {
  const auto letters = letters_by_zone(page.GetLetters().letters(), page.OCRZoneCount());
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    for (int j = i + 1; j < page.OCRZoneCount(); ++j) {
      const CZone &a = page.OCRZone(i), &b = page.OCRZone(j);
      if (intersection(a.rect, b.rect).is_empty() || may_overlap(page, a, b)) continue;
      // Collected first, because the cuts change the rectangles that the loops go through.
      std::vector<std::pair<int, tagRECT>> cuts;
      for (const tagRECT& of_a : a.rects)
        for (const tagRECT& of_b : b.rects) {
          const tagRECT common = intersection(of_a, of_b);
          if (common.is_empty()) continue;
          const bool is_of_a = has_letter_at(letters[i], common);
          // Lines of both run through each other here: neither can do without it.
          if (is_of_a && has_letter_at(letters[j], common)) continue;
          // Cut from b when a has letters there, otherwise from a, also when neither has any.
          cuts.emplace_back(is_of_a ? j : i, common);
        }
      for (const auto& [zone, common] : cuts) page.SubOCRZoneRect(zone, common);
    }
  }
  // From the last to the first, so a deletion does not move the zones still to be looked at. One
  // that has letters stays even without a rectangle.
  for (int i = page.OCRZoneCount(); i-- > 0;)
    if (page.OCRZone(i).rects.empty()) delete_empty_zone(page, i);
}

}  // namespace zenk
