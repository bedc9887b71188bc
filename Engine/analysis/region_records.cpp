/*
 * Carries words, lines, outlines, regions and fonts between memory and the bits of a page file. A
 * function names the fields of its record in file order, and the same calls write, read or
 * describe them, depending on the mode of the pass; so the order of the calls is the format.
 * Outlines and regions have a head and a tail with the nodes below in between, and the head has to
 * go first. Values that could mislead later code are checked here, and a bad one fails the pass.
 * The schema comes from running the same functions over empty records.
 */
#include "Engine/analysis/region_records.h"

#include <algorithm>
#include <array>
#include <memory>
#include <span>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

namespace {

// Counted from 0: class, colour, inverse flag and shape are fields 0 to 3, the list of nodes is 4.
// A field added to node_head moves this number.
constexpr std::size_t BEHIND_CHILDREN = 5;  // the field that follows the nodes below, in both kinds of nodes

// Where four steps lead, and how far they go on the way.
struct FOUR_STEPS {
  i8 dx = 0, dy = 0;
  i8 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
};
// Indexed by a byte of a chain, which holds four 2-bit codes, the first in the lowest bits: 228,
// binary 11 10 01 00, is the codes 0, 1, 2, 3. The extent starts at 0, so the point ahead of the
// steps counts as well.
constexpr std::array<FOUR_STEPS, 256> STEPS_OF_BYTE = [] {
  std::array<FOUR_STEPS, 256> table{};
  for (int byte = 0; byte < 256; ++byte) {
    FOUR_STEPS& s = table[byte];
    for (int i = 0; i < 4; ++i) {
      const I2COORD step = step_vector(byte >> 2 * i);
      s.dx = static_cast<i8>(s.dx + step.x), s.dy = static_cast<i8>(s.dy + step.y);
      s.x0 = std::min(s.x0, s.dx), s.x1 = std::max(s.x1, s.dx);
      s.y0 = std::min(s.y0, s.dy), s.y1 = std::max(s.y1, s.dy);
    }
  }
  return table;
}();

// A path that must lead back to its start without leaving a box: later stages index arrays by its points.
class CLOSED_PATH {
 public:
  CLOSED_PATH(I2COORD start, const I2BOX& box) : start_(start), box_(box), x_(start.x), y_(start.y) { visit(x_, y_); }

  void go(i32 dx, i32 dy) {
    x_ += dx, y_ += dy;
    visit(x_, y_);
  }
  // Two opposite corners of the extent stand for the points on the way: the box has upright sides,
  // so both corners lie inside just when the points do.
  void go(const FOUR_STEPS& steps) {
    visit(x_ + steps.x0, y_ + steps.y0);
    visit(x_ + steps.x1, y_ + steps.y1);
    x_ += steps.dx, y_ += steps.dy;
  }
  bool is_right() const { return inside_ && x_ == start_.x && y_ == start_.y; }

 private:
  // One point outside spoils the path for good, even if later points come back into the box.
  void visit(i32 x, i32 y) { inside_ = inside_ & (x >= box_.x0) & (x <= box_.x1) & (y >= box_.y0) & (y <= box_.y1); }

  I2COORD start_;
  I2BOX box_;
  i32 x_, y_;
  bool inside_ = true;
};

bool chain_is_closed(const POLY_STEP& outline) {
  CLOSED_PATH path(outline.start, outline.box);
  const u8* bytes = outline.steps.data();
  for (i32 i = 0; i < outline.count / 4; ++i) path.go(STEPS_OF_BYTE[bytes[i]]);
  // The steps behind the last full byte go one by one: of 10 steps, two bytes take 0 to 7 and this
  // loop takes 8 and 9.
  for (i32 i = outline.count & ~3; i < outline.count; ++i) {
    const I2COORD step = step_vector_at(outline, i);
    path.go(step.x, step.y);
  }
  return path.is_right();
}

void chain_code(PAGE_PASS& pass, POLY_STEP& outline) {
  I2COORD start = outline.start;
  I2BOX box = outline.box;
  i32 area = outline.area, measure = outline.measure;
  fields(pass, start);
  fields(pass, box);
  pass.number(32, area);
  pass.number(32, measure);
  if (pass.writing()) {
    pass.stream.write_bits(static_cast<u32>(outline.count), 32);
    pass.stream.write_bytes(outline.steps.data(), 8 * static_cast<u32>(outline.steps.size()));
    return;
  }
  // Four steps take a byte, so 2^30 of them take 2^28 bytes or 2^31 bits, which still fits the u32
  // that read_bytes gets.
  constexpr u32 MOST_STEPS = 1u << 30;
  const u32 count = pass.read_count(32, 2);
  if (count > MOST_STEPS) pass.stream.fail("an outline is too long");
  if (pass.failed()) return;
  const std::span<u8> bytes = outline_setup_steps(outline, start, box, area, measure, static_cast<i32>(count));
  pass.stream.read_bytes(bytes.data(), 8 * static_cast<u32>(bytes.size()));
  // Clears the bits behind the last step: with 6 steps, 6 % 4 = 2 gives the mask (1 << 4) - 1 =
  // 15, which keeps the low two codes.
  if (count % 4) bytes.back() &= static_cast<u8>((1 << count % 4 * 2) - 1);
  if (!chain_is_closed(outline)) pass.stream.fail("an outline does not fit its box");
}

// A region without extent has no vectors in memory, but one of no length in the file.
void polygon_vectors(PAGE_PASS& pass, POLY_REGN& region) {
  I2COORD start = region.start;
  I2BOX box = region.box;
  i32 area = region.area, measure = region.measure;
  fields(pass, start);
  fields(pass, box);
  pass.number(32, area);
  pass.number(32, measure);
  if (pass.writing()) {
    I2COORD none;
    pass.stream.write_bits(static_cast<u32>(std::max(region.count, 1)), 32);
    if (region.count == 0) fields(pass, none);
    for (I2COORD& vector : region.points) fields(pass, vector);
    return;
  }
  const u32 count = pass.read_count(32, 32);
  if (count == 0 || !schema_has_field(pass.schema, POINT_RECORD, 1)) pass.stream.fail("a region has no outline");
  if (pass.failed()) return;
  vect_setup(region, start, box, area, measure, static_cast<i32>(count));
  CLOSED_PATH path(start, box);
  for (I2COORD& vector : region.points) {
    fields(pass, vector);
    path.go(vector.x, vector.y);
  }
  // Undoes what writing does to a region without extent: the single zero vector becomes a count of
  // 0 again. Other outlines have to close inside the box.
  if (count == 1 && region.points.front() == I2COORD{})
    vect_setup(region, start, box, area, measure, 0);
  else if (!path.is_right())
    pass.stream.fail("the outline of a region does not fit its box");
}

// The fields that both kinds of nodes begin with. `shape` writes or reads the outline itself.
template <class NODE, class SHAPE>
bool node_head(PAGE_PASS& pass, NODE& node, PAGE_RECORD type, SHAPE shape) {
  bool is_inverse = poly_test_flag(node, POLY_INVERSE);
  FIELDS f(pass, type);
  f.number(4, node.shape_class);
  f.number(8, node.colour);
  f.flag(is_inverse, 1);
  if (f.own(4))
    shape(pass, node);
  else if (pass.reading())
    pass.stream.fail("its outlines have no points");
  poly_set_flag(node, POLY_INVERSE, is_inverse);
  return f.own(32);
}

// How many words the alternative covers: its rank ends at 127.
u32 words_of(const PAGE_PASS& pass, const WORD_ALT& alternative) {
  // Counts from the first word to the last, both included: first, middle and last give 3. The walk
  // ends without a word when the last one is not reached, or when the list or either end is
  // missing; then the stored rank has to do.
  u32 count = 1;
  const WORD_REC* word = pass.words && alternative.last_word ? alternative.first_word : nullptr;
  for (; word && word != alternative.last_word; word = pass.words->get_next(word)) ++count;
  return word ? count : alternative.rank;
}

void region_flag_bits(PAGE_PASS& pass, POLY_REGN& region) {
  // Only the low four flags are in the file, the others keep their value: 0x35 with 2 read becomes
  // 0x32.
  u32 flags = region.region_flags & 15;
  pass.number(4, flags);
  if (pass.reading()) region.region_flags = (region.region_flags & ~15u) | flags;
}

void region_states(PAGE_PASS& pass, POLY_REGN& region) {
  for (u8* state : {&region.text_state, &region.table_state, &region.block_state}) {
    pass.number(8, *state);
    if (*state > STATE_OF_PARENT) pass.stream.fail("a region is in no known state");
  }
}

template <class... RECORDS>
void describe(PAGE_PASS& pass) {
  const auto one = [&pass](auto record) { fields(pass, *record); };
  (one(std::make_unique<RECORDS>()), ...);
}

}  // namespace

void fields(PAGE_PASS& pass, WORD_ALT& alternative) {
  // On reading, 1 stands in until the field is read; the clamp below also lifts a 0 in the file to
  // 1, so a rank that was read is at least 1.
  u32 words = pass.writing() ? words_of(pass, alternative) : 1;
  FIELDS f(pass, WORD_ALT_RECORD);
  f.record(BOX_RECORD, alternative.box);
  f.record(COLOUR_RECORD, alternative.colour);
  f.number(8, words);
  for (const int bit : {0, 1, 2}) f.flag(alternative.flags, 1u << bit);
  f.retired(1);
  f.flag(alternative.flags, 1u << WORD_ALT::EXCLUDED);
  f.number(16, alternative.font_index);
  f.flag(alternative.flags, 1u << WORD_ALT::JUNK);
  f.flag(alternative.flags, 1u << WORD_ALT::ITALIC);
  f.end();
  if (pass.reading()) alternative.rank = static_cast<u8>(std::clamp(words, 1u, 255u));
}

void fields(PAGE_PASS& pass, WORD_REC& word) {
  i64 clumps = word.clump_count;
  // Counted from the clumps, not taken from the stored member. A word without a first clump has 0,
  // and so has one with a negative distance.
  if (pass.writing())
    clumps = word.first_clump ? std::max<i64>(pass.distance(*word.first_clump, word.end_clump), 0) : 0;
  FIELDS f(pass, WORD_RECORD);
  f.list(WORD_ALT_RECORD, word.alternatives);
  f.record(BOX_RECORD, word.box);
  f.number(32, clumps);
  f.number(16, word.mark);
  f.number(16, word.word_value);
  f.end();
  if (pass.reading()) word.clump_count = clamp_i16(static_cast<i32>(clumps));
}

void fields(PAGE_PASS& pass, CURVE_SEGMENT& segment) {
  FIELDS f(pass, SEGMENT_RECORD);
  f.number(4, segment.degree);
  for (F4COORD& point : segment.p) f.record(PAIR_RECORD, point);
  f.end();
  if (segment.degree >= segment.p.size()) pass.stream.fail("a baseline has an unknown degree");
}

void fields(PAGE_PASS& pass, BASE_CURVE& curve) {
  f32 value = static_cast<f32>(curve.curve_value);
  FIELDS f(pass, CURVE_RECORD);
  f.number(4, curve.count);
  f.real(value);
  // All segments go through the pass, also those past the count, so the record has the same number
  // of fields whatever the count is.
  for (CURVE_SEGMENT& segment : curve.segments) f.record(SEGMENT_RECORD, segment);
  f.end();
  if (curve.count > static_cast<i32>(curve.segments.size())) pass.stream.fail("a baseline has too many segments");
  if (pass.reading()) curve.curve_value = value;
}

void fields(PAGE_PASS& pass, LINE_REC& line) {
  FIELDS f(pass, LINE_RECORD);
  f.record(BOX_RECORD, line.box);
  f.number(16, line.extent.left_limit);
  f.number(16, line.extent.left_window);
  f.number(16, line.extent.right_limit);
  f.number(16, line.extent.right_window);
  f.record(CURVE_RECORD, line.base_curve);
  f.end();
}

bool outline_head(PAGE_PASS& pass, POLY_STEP& outline) { return node_head(pass, outline, OUTLINE_RECORD, chain_code); }

void outline_tail(PAGE_PASS& pass, POLY_STEP& outline) {
  if (pass.writing() && !outline.chops.empty()) check_outline_chops(outline);
  FIELDS f(pass, OUTLINE_RECORD, BEHIND_CHILDREN);
  f.list(CHOP_RECORD, outline.chops);
  f.end();
  if (!pass.reading()) return;
  for (CHOP_PT* chop : outline.chops) {
    // A chop point gets its way back to the outline here, and its index has to name a step that
    // exists: 0 to count - 1.
    chop->outline = &outline;
    if (chop->index >= outline.count) pass.stream.fail("a chop point lies on no point of its outline");
  }
}

bool region_head(PAGE_PASS& pass, POLY_REGN& region) { return node_head(pass, region, REGION_RECORD, polygon_vectors); }

void region_tail(PAGE_PASS& pass, POLY_REGN& region) {
  FIELDS f(pass, REGION_RECORD, BEHIND_CHILDREN);
  f.number(4, region.type);
  f.list(CLUMP_RECORD, region.clumps);
  f.list(WORD_RECORD, region.words);
  f.number(16, region.Pitch);
  f.number(16, region.Width);
  f.number(32, region.textline);
  f.real(region.x_height);
  f.real(region.joininess);
  f.real(region.splittiness);
  f.number(32, region.portness);
  f.number(32, region.left_margin);
  f.number(32, region.right_margin);
  f.number(3, region.alignment);
  f.list(LINE_RECORD, region.lines);
  f.real(region.kern);
  if (f.own(1)) region_flag_bits(pass, region);
  if (f.own(8)) region_states(pass, region);
  f.real(region.mean_dot_size);
  f.real(region.median_measure);
  f.number(32, region.dominant_font);
  f.number(32, region.multiword_gate);
  f.real(region.pitch_estimate);
  f.real(region.compound_gate);
  f.number(32, region.max_noise_area);
  f.list(CLUMP_RECORD, region.aside_clumps);
  f.end();
  if (region.type > SIGN_REGN || region.alignment > POLY_REGN::SIDE_BY_SIDE)
    pass.stream.fail("a region is of no known kind");
}

void fields(PAGE_PASS& pass, FONT_MEASURE& measure) {
  FIELDS f(pass, MEASURE_RECORD);
  f.real(measure.mean);
  f.number(32, measure.count);
  f.real(measure.spare);
  f.real(measure.sd);
  f.real(measure.sumsq);
  f.end();
}

void fields(PAGE_PASS& pass, FONTSTAT& font) {
  FIELDS f(pass, FONT_RECORD);
  f.real(font.gap_unit);
  f.real(font.digit_pitch);
  f.number(32, font.digit_pitch_count);
  f.number(32, font.italic_vote);
  f.number(32, font.mark_vote);
  f.record(MEASURE_RECORD, font.x_height);
  for (FONT_MEASURE& height : font.heights) f.record(MEASURE_RECORD, height);
  f.real(font.word_gap);
  f.real(font.word_gap_sd);
  f.number(32, font.word_gap_count);
  f.real(font.letter_gap);
  f.real(font.letter_gap_sd);
  f.number(32, font.letter_gap_count);
  f.record(MEASURE_RECORD, font.stroke_width);
  f.record(MEASURE_RECORD, font.italic_slant);
  // The number of widths varies, so it stands ahead of them, and reading sizes the vector by it
  // before the loop fills it. A failed pass leaves the loop at once instead of going through the
  // rest.
  if (f.own(1, FIELD_ARRAY, MEASURE_RECORD)) {
    if (pass.writing()) pass.stream.write_bits(static_cast<u32>(font.class_width.size()), 24);
    if (pass.reading()) font.class_width.assign(pass.read_count(24, PAGE_PASS::LEAST_RECORD), {});
    for (FONT_MEASURE& width : font.class_width) {
      if (pass.failed()) break;
      const u64 begin = pass.stream.position();
      fields(pass, width);
      pass.check_length(begin);
    }
  }
  f.end();
}

// Built once, on the first call, by a pass that only describes: the records are empty, as their
// fields matter and not their values. Heads and tails run in pairs, in file order, so that the
// numbers of their fields join up. The font table has no function here, so its single field is
// named in place.
const SCHEMA& outline_tree_schema() {
  static const SCHEMA schema = [] {
    PAGE_PASS pass(PAGE_PASS::DESCRIBING);
    describe<I2COORD, F4COORD, I2BOX, RGB8, CHOP_PT, CHOICE, LETTER_REC, CLUMP, WORD_ALT, WORD_REC, CURVE_SEGMENT,
             BASE_CURVE, LINE_REC, FONT_MEASURE, FONTSTAT>(pass);
    POLY_STEP outline;
    outline_head(pass, outline), outline_tail(pass, outline);
    POLY_REGN region;
    region_head(pass, region), region_tail(pass, region);
    u16 fonts = 0;
    FIELDS(pass, FONT_TABLE_RECORD).number(16, fonts);
    return pass.schema;
  }();
  return schema;
}

}  // namespace zenk
