/*
 * Answers questions about a located page from its context, and prepares two things while zones are
 * located: the classifier and the letters of page parse. The letters are gathered from the regions
 * of the zones into the context, where they stay until they are collected anew; callers get
 * copies. Margins, frames and signatures are read directly from the nodes that the context holds.
 */
#include "Orvel/services/page_services.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Engine/words/page_languages.h"
#include "Orvel/records/page_context.h"

namespace zenk {

// Every matching region overwrites `box`, so its values count only with ERR_OK. After an error it
// holds the last match, or is unchanged if there was none.
RECERR page_margins(LocateOrvelCtx& context, i32 box[4]) {
  int found = 0;
  for (const POLY_BASE* node : context.columns) {
    const POLY_REGN* region = as_region(node);
    if (!region || region->type != NOISE_REGN) continue;
    box[0] = region->box.x0, box[1] = region->box.y0, box[2] = region->box.x1, box[3] = region->box.y1;
    ++found;
  }
  return found == 1 ? ERR_OK : ERR_NO_CONTEXT;
}

RECERR report_frames(LocateOrvelCtx& context, FRAME_CALLBACK callback, void* callback_context) {
  constexpr u32 NO_VALUE = 0xffffffff;
  for (POLY_BASE* top : context.outline_tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      const bool is_frame = region && region->type == BOX_REGN && !region->box.is_empty();
      if (is_frame) {
        // The record lives only as long as the callback runs, so a host must copy what it wants to
        // keep.
        CELL_INFO frame{.rect = to_rect(region->box), .zero = NO_VALUE};
        std::ranges::fill(frame.side_colour, NO_COLOUR);
        callback(&frame, callback_context);
      }
      // The visit stops at outlines and at reported frames, so a frame inside another is not
      // reported. A frame with an empty box is passed by, but its children are still visited.
      return node.kind != POLYT_STEP && !is_frame;
    });
  return ERR_OK;
}

RECERR page_parse_letters(LocateOrvelCtx& context, CLetterCont*& letters) {
  // The letters are collected at the first request if zone location has not done so; later
  // requests copy the same set.
  if (!context.page_parse_letters) CollectPageParseLetters(context);
  letters = new CLetterCont(*context.page_parse_letters);
  return ERR_OK;
}

i32 signature_count(const LocateOrvelCtx& context) { return context.signatures.size(); }

RECERR signature_image(LocateOrvelCtx& context, u32 index, CPage*& signature, tagRECT& area) {
  // The page is created before anything can fail, so the caller holds one after an error as well,
  // without the drawing.
  signature = new CPage;
  const CImage* page_image = context.page.GetImage(IMAGE_PAGE_PARSE);
  if (!page_image) return ERR_NO_IMAGE;
  auto it = context.signatures.begin();
  // The list is walked step by step and its end is not tested, hence the limit on `index`.
  for (; index > 0; --index) ++it;
  const POLY_BASE& outlines = **it;
  // Without a region of this type, the area that the caller passed in is used.
  if (const POLY_REGN* region = as_region(&outlines); region && region->type == SIGN_REGN) area = to_rect(region->box);
  // The area is clipped to the page image, as it sets the size of the new image.
  area = intersection(area, page_image->bounds());

  auto image = std::make_unique<CImage>();
  if (!image->Create(area.width(), area.height(), page_image->x_res, page_image->y_res, 1)) return GetImgErrorCode();
  PIXELS drawing(*image);
  // The upper left corner of the area becomes pixel (0, 0) of the drawing.
  outline_xor_into_pixels(outlines, {clamp_i16(area.left), clamp_i16(area.top)}, drawing);
  pixels_parity_fill(drawing);
  // Until here the unique_ptr frees the image on an early return; from now on it belongs to the
  // page.
  signature->Attach(IMAGE_PREPROCESSED, image.release());
  return ERR_OK;
}

i32 zone_line_count(const CZone& zone) {
  const POLY_REGN* region = as_region(zone.region);
  // -1 tells a zone of another kind from a text zone that has 0 lines.
  return zone.type == WT_FLOW && region ? region->lines.size() : -1;
}

// --- During zone location ---

RECERR SelectPageClassifier(LocateOrvelCtx& context) {
  constexpr u32 ONLY_WITH_PDF_LETTERS = 0x100;  // DECOMP_FLAG
  constexpr i32 DUMMY = 15;
  CPage& page = context.page;
  const i32 x_res = context.pixels.x_resolution();
  // For vertical text the classifier is taken over without CheckClassifier.
  if (context.flags & DECOMP_VERTICAL) {
    context.classifier = CopyEnabledLanguages(page, x_res);
    return ERR_OK;
  }
  const CLetterCont* pdf_letters = page.isTextualPdf() ? page.GetPdfLetters() : nullptr;
  context.classifier = SetupPageLanguages(page, x_res, pdf_letters);
  const RECERR code = CheckClassifier(context.classifier);
  // The classifier is dropped only after the check, so the code returned still speaks of the one
  // first chosen.
  if (!pdf_letters && context.flags & ONLY_WITH_PDF_LETTERS && context.classifier != DUMMY)
    context.classifier = NO_CLASSIFIER;
  return code;
}

namespace {

// Clumps above each other: a letter with its accents, or what grew together with them.
struct CLUMP_GROUP {
  I2BOX box;
  const CLUMP* largest = nullptr;
};

constexpr u16 UNKNOWN = '~';

// The first code of the best-placed candidate, or '~' where there is no letter, no choice or an
// empty one.
u16 code_of(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* choice = letter ? letter->candidates.front() : nullptr;
  return choice && choice->count > 0 ? choice->codes[0] : UNKNOWN;
}

// Clumps that share columns form a group: a body from x = 10 to 20 and an accent from 12 to 18 are
// one, a clump from 25 to 35 starts another. The range ends before end_clump.
std::vector<CLUMP_GROUP> group_clumps(const WORD_REC& word, const DLIST<CLUMP>& clumps) {
  constexpr std::size_t MOST_GROUPS = 4;
  std::vector<CLUMP_GROUP> groups;
  for (const CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = clumps.get_next(clump)) {
    const auto overlapping =
        std::ranges::find_if(groups, [clump](const CLUMP_GROUP& group) { return group.box.h_overlap(clump->box) > 0; });
    if (overlapping == groups.end()) {
      // Once there are four groups, a clump that overlaps none of them is dropped; later ones may
      // still join a group.
      if (groups.size() < MOST_GROUPS) groups.push_back({clump->box, clump});
      continue;
    }
    const auto area = [](const CLUMP* c) { return c->box.width() * c->box.height(); };
    if (area(clump) > area(overlapping->largest)) overlapping->largest = clump;
    // The box grows with each clump, so the next ones are compared with the whole group.
    overlapping->box |= clump->box;
  }
  // Clumps need not come from left to right, but the letters of a word are to be added in that
  // order.
  std::ranges::stable_sort(groups, {}, [](const CLUMP_GROUP& group) { return group.box.x0; });
  return groups;
}

void add_letter(const I2BOX& box, u16 code, CLetterCont& letters) {
  LETTER letter;
  letter.left = static_cast<u16>(box.x0), letter.top = static_cast<u16>(box.y0);
  letter.width = static_cast<u16>(box.width()), letter.height = static_cast<u16>(box.height());
  letter.code = code;
  letter.attributes = LETTER_ZONE_MARK;
  letters.AddLetter(&letter);
}

void add_region_letters(const POLY_REGN& region, CLetterCont& letters) {
  for (const LINE_REC* line : region.lines) {
    if (!line->bk_line) continue;
    // A line without words gives one unknown letter for each base box; the loop over words then
    // has nothing to do.
    if (!line->first_word)  // until the page is read
      for (const LineGapRecord* piece : blocking_of(*line).baseboxes) add_letter(piece->box, UNKNOWN, letters);
    for (const WORD_REC* word = line->first_word; word; word = region.words.get_next(word)) {
      for (const CLUMP_GROUP& group : group_clumps(*word, region.clumps))
        add_letter(group.box, code_of(*group.largest), letters);
      // The list of words belongs to the whole region, so without this stop the loop would run on
      // into the words after this line.
      if (word == line->last_word) break;
    }
    letters.AddLineEnd();
  }
}

}  // namespace

// Any earlier collection is replaced. Letters come in the order of the zones.
void CollectPageParseLetters(LocateOrvelCtx& context) {
  context.page_parse_letters = std::make_unique<CLetterCont>();
  for (int i = 0; i < context.page.OCRZoneCount(); ++i) {
    POLY_REGN* zone_region = as_region(context.page.OCRZone(i).region);
    if (!zone_region || (zone_region->type != TEXT_REGN && zone_region->type != TABLE_REGN)) continue;
    poly_tree_visit(*zone_region, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (region && region->type == TEXT_REGN) add_region_letters(*region, *context.page_parse_letters);
      // The visit goes down through other regions, such as a table, to the text regions in them.
      // It does not go below a text region or a node that is no region.
      return region && region->type != TEXT_REGN;
    });
  }
}

}  // namespace zenk
