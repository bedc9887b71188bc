/*
 * Cuts the box of each letter out of the page, looks for a stored template that matches it and
 * writes the index of that template into the record. The templates are kept for the whole process
 * and shared by all calls, so letters of a later call match those of earlier ones until
 * tm_clear_templates is called.
 */
#include "Engine/classifiers/csel/template_cache.h"

#include "Engine/classifiers/records/glyph_template.h"
#include "host/base/log.h"
#include "host/image/image.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

ProcessObject<TEMPLATE_STORE> page_templates;

// The stored template that shows the same letter. Specks below 3 pixels match everything, so they match nothing.
const GLYPH_TEMPLATE* tm_lookup(const GLYPH_TEMPLATE& glyph) {
  constexpr i32 SMALLEST = 3;
  constexpr u8 ALL_KINDS = 7;
  if (glyph.width < SMALLEST || glyph.height < SMALLEST) return nullptr;
  return page_templates.get().find(glyph, ALL_KINDS);
}

i16 index_of(const PIXELS& page, const CPS& letter) {
  const i32 x = letter.x + letter.x_offset, y = letter.y + letter.y_offset;
  // A box that ends exactly at the edge counts as cut off too: x = 90 with width 10 on a page 100
  // wide. Such a letter gets 0 and is looked up again in a later call.
  const bool is_cut_off = x + letter.width >= page.x_size() || y + letter.height >= page.y_size();
  auto glyph = is_cut_off ? std::nullopt : make_glyph_template(page, x, y, letter.width, letter.height);
  if (!glyph) return 0;
  const GLYPH_TEMPLATE* known = tm_lookup(*glyph);
  if (!known) {
    // A template keeps the code of the letter that was stored first; later matches do not change
    // it.
    glyph->code = letter.code;
    known = &page_templates.get().store(std::move(*glyph));
  }
  return static_cast<i16>(known->index);
}

void check_mark(const CPS& record, bool& in_page) {
  constexpr i32 OUT_OF_ORDER = 987;
  constexpr u8 ALSO_OF_PAGE = 30;
  // Marks of other kinds do not touch the page state.
  if (record.mark_kind != 0 && record.mark_kind != ALSO_OF_PAGE) return;
  switch (static_cast<u16>(record.x)) {
    case CPS::PAGE_START:
      if (in_page) s_halt(OUT_OF_ORDER, "0987 tm: NEWPAGE while in newpage");
      in_page = true;
      break;
    case CPS::FLUSH:
    case CPS::PAGE_END:
      in_page = false;
      break;
    case 0x8004:
    case 0x8007:
    case 0x8008:
    case 0x8009:
      if (in_page) s_halt(OUT_OF_ORDER, "0987 tm: while in newpage");
  }
}

}  // namespace

void setTemplIdx2CPS(const PIXELS& page, std::span<CPS> records) {
  bool in_page = false;
  for (CPS& record : records) {
    if (record.is_mark()) {
      if (record.mark() == CPS::END) return;
      check_mark(record, in_page);
    } else if (!record.is_break() && record.template_index < 1) {
      record.template_index = index_of(page, record);
    }
  }
}

void tm_clear_templates() { page_templates.get().clear(); }

}  // namespace zenk
