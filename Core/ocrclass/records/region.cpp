/*
 * Turns region types into text, builds and destroys regions, and copies one region's findings to
 * another. Names and labels come from one table indexed by type, with a fallback for values beyond
 * it. Copying takes the polygon through vect_copy first, then the region's own fields one by one;
 * clumps, lines and words stay with the region that owns them.
 */
#include "Core/ocrclass/records/region.h"

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {

namespace {

struct TYPE_TEXT {
  const char* name;
  const char* label;
};
// Indexed by REGION_TYPE, so the entries must keep the order of the enum: CELL_REGN is 6 and finds
// the seventh pair.
constexpr TYPE_TEXT TYPE_TEXTS[] = {
    {"TEXT_REGN", "TEXT"},  {"TABLE_REGN", "TABL"},      {"GRAPHIC_REGN", "GRPH"}, {"PICTURE_REGN", "PICT"},
    {"NOISE_REGN", "NOIS"}, {"BOX_REGN", "BOXR"},        {"CELL_REGN", "CELL"},    {"NONBOX_REGN", "NONB"},
    {"CONT_REGN", "CONT"},  {"CONT_TABLE_REGN", "CTAB"}, {"CONT_GR_REGN", "CGRR"}, {"CONT_COL_REGN", "CCOLR"},
    {"IGNORE_REGN", "IGN"}, {"NOPARSE_REGN", "NOPA"},    {"UNKNOWN", "SIGN"},  // signatures have no name in dumps
};

}  // namespace

const char* region_type_name(u32 type) { return type < std::size(TYPE_TEXTS) ? TYPE_TEXTS[type].name : "UNKNOWN"; }
const char* region_type_label(u32 type) { return type < std::size(TYPE_TEXTS) ? TYPE_TEXTS[type].label : "UNDF"; }

POLY_REGN::POLY_REGN() : POLY_VECT(POLYT_REGN) {}
// Defined here because the header only declares POLY_STEP, and the unique_ptr needs the complete
// type to delete it.
POLY_REGN::~POLY_REGN() = default;

// Fields without an assignment here keep the target's values, among them kern, user_zone and
// reading_order.
void region_copy(POLY_REGN& region, const POLY_REGN& source) {
  vect_copy(region, source);
  region.type = source.type;
  region.region_flags = source.region_flags;
  region.text_state = source.text_state;
  region.table_state = source.table_state;
  region.block_state = source.block_state;

  region.Pitch = source.Pitch;
  region.Width = source.Width;
  region.portness = source.portness;
  region.textline = source.textline;
  region.x_height = source.x_height;
  region.joininess = source.joininess;
  region.splittiness = source.splittiness;
  region.noisiness = source.noisiness;
  region.thickness = source.thickness;
  region.outline_mean = source.outline_mean;
  region.dot_area = source.dot_area;
  region.max_noise_area = source.max_noise_area;
  region.mean_dot_size = source.mean_dot_size;
  region.removed_noise = source.removed_noise;
  region.removed_underlines = source.removed_underlines;
  region.removed_restored = source.removed_restored;

  region.language = source.language;
  region.alignment = source.alignment;
  region.zone_value_a = source.zone_value_a;
  region.zone_value_b = source.zone_value_b;
  region.tidy_seq = source.tidy_seq;
  region.zone_seq = source.zone_seq;
  // The target gets a chain of its own, and the assignment deletes the one it held before.
  if (source.step_copy) region.step_copy = outline_copy(*source.step_copy);
}

}  // namespace zenk
