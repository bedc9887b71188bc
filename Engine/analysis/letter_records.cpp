/*
 * Carries letters, clumps, candidates and chop points between memory and a page file. One function
 * for each record serves both directions: the pass knows whether it reads or writes, and the order
 * of the calls is the order in the file, so moving one changes the format. Records nest, from the
 * clump through its letters to their candidates. Members that cannot be taken over as they stand
 * go through local copies, which are put back after the fields when reading. Pointers are written
 * as indices or counts.
 */
#include "Engine/analysis/letter_records.h"

#include <array>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {

namespace {

// Room for indices up to 1023, of which 0 stands for no chop point.
constexpr int CHOP_INDEX_BITS = 10;

// The four bytes hold the three scores and the rank, or the two confidences of a combined candidate.
std::array<i8, 4> score_bytes(const CHOICE& choice) {
  if (!choice.is_combined()) return {choice.score, choice.csel_score, choice.amm_score, choice.rank};
  const auto high = [](i16 score) { return static_cast<i8>(score >> 8); };
  // Low byte first, as set_scores puts them together: -1824 is 0xf8e0 and goes out as -32 and -8.
  return {static_cast<i8>(choice.confidence), high(choice.confidence), static_cast<i8>(choice.place_confidence),
          high(choice.place_confidence)};
}

void set_scores(CHOICE& choice, const std::array<i8, 4>& bytes) {
  // The low byte must lose its sign, or its upper bits would cover the high one: -32 becomes 224,
  // and 224 | -2048 is -1824 again.
  const auto score = [&](int i) { return static_cast<i16>(static_cast<u8>(bytes[i]) | bytes[i + 1] * 256); };
  if (choice.is_combined()) {
    choice.confidence = score(0), choice.place_confidence = score(2);
  } else {
    choice.score = bytes[0], choice.csel_score = bytes[1], choice.amm_score = bytes[2], choice.rank = bytes[3];
  }
}

void choice_code_list(PAGE_PASS& pass, CHOICE& choice) {
  // Four bits hold at most 15. When reading, the count arrives here and rules the loop below.
  pass.number(4, choice.count);
  for (int i = 0; i < choice.count; ++i) pass.number(16, choice.codes[i]);
}

// Chop points link only within one letter, so an index within the group is enough. A target that
// the pass has not numbered has no group and fails as well.
u32 chop_index(PAGE_PASS& pass, const CHOP_PT& from, const CHOP_PT* to) {
  if (!to) return 0;
  const PAGE_PASS::CHOP_PLACE place = pass.chops[to];
  if (!place.group || place.group != pass.chops[&from].group) pass.stream.fail("a cut leaves its letter");
  if (place.index >> CHOP_INDEX_BITS) pass.stream.fail("a letter has too many chop points");
  return place.index;
}

void chop_links(PAGE_PASS& pass, CHOP_PT& chop) {
  if (pass.writing()) {
    pass.stream.write_bits(chop_index(pass, chop, chop.partner), CHOP_INDEX_BITS);
    pass.stream.write_bits(chop_index(pass, chop, chop.next_chop), CHOP_INDEX_BITS);
    return;
  }
  // Partner first, as it was written. The chop pointed to may not have been read yet, so the
  // indices are set aside in pass.links with the address of this one, which therefore must not
  // move.
  const u32 partner = pass.stream.read_bits(CHOP_INDEX_BITS), next = pass.stream.read_bits(CHOP_INDEX_BITS);
  if (partner || next) pass.links.push_back({&chop, partner, next});
}

// The candidates that the letter's references point to are told by their scores.
void choose_candidates(LETTER_REC& letter) {
  for (CHOICE* choice : letter.candidates) {
    // Lower scores are better, and of equal ones the first stays. Without a CSEL candidate
    // `chosen` keeps what it had, while `second_choice` looks at all sources.
    if (choice->source == CHOICE::CSEL && (!letter.chosen || choice->score < letter.chosen->score))
      letter.chosen = choice;
    if (!letter.second_choice || choice->amm_score < letter.second_choice->amm_score) letter.second_choice = choice;
  }
}

void clump_letters(PAGE_PASS& pass, CLUMP& clump) {
  if (pass.reading()) {
    list_records(pass, clump.letters);
    // The file does not say which clump a letter starts at; its place in the list tells it.
    for (LETTER_REC* letter : clump.letters) letter->first_clump = &clump;
    return;
  }
  const auto is_kept = [&](const LETTER_REC& letter) {
    // A filter of 0 keeps all letters, and those of spaces stay under any filter.
    return pass.letter_filter == 0 || clump_space_kind(clump) || letter_test_flags(letter, pass.letter_filter);
  };
  std::vector<LETTER_REC*> kept;
  for (LETTER_REC* letter : clump.letters)
    if (is_kept(*letter)) kept.push_back(letter);
  // The count goes ahead of the letters, so they are gathered before the first is written.
  pass.stream.write_bits(static_cast<u32>(kept.size()), 32);
  for (LETTER_REC* letter : kept) fields(pass, *letter);
}

}  // namespace

// How many clumps lie from `clump` up to `end`, where null means the end of the list: from index 3
// to 5 it is 2, and to the end of 8 clumps it is 5. Clumps that are unknown or in different lists
// give -1, and an `end` further forward also gives a negative number.
i64 PAGE_PASS::distance(const CLUMP& clump, const CLUMP* end) const {
  const auto from = clumps.find(&clump), to = clumps.find(end);
  if (from == clumps.end() || (end && to == clumps.end())) return -1;
  const i64 index = end ? to->second.index : from->second.list->size();
  const bool in_one_list = !end || to->second.list == from->second.list;
  return in_one_list ? index - from->second.index : -1;
}

void fields(PAGE_PASS& pass, I2COORD& point) {
  FIELDS f(pass, POINT_RECORD);
  f.number(16, point.x);
  f.number(16, point.y);
  f.end();
}

void fields(PAGE_PASS& pass, F4COORD& pair) {
  FIELDS f(pass, PAIR_RECORD);
  f.real(pair.x);
  f.real(pair.y);
  f.end();
}

void fields(PAGE_PASS& pass, I2BOX& box) {
  // Such boxes are four bare numbers without a record around them. This branch can only read.
  if (pass.plain_boxes) {
    std::array<i16, 4> edges;
    pass.stream.read_bytes(edges.data(), 64);
    box.x0 = edges[0], box.y0 = edges[1], box.x1 = edges[2], box.y1 = edges[3];
    return;
  }
  I2COORD first{box.x0, box.y0}, second{box.x1, box.y1};
  FIELDS f(pass, BOX_RECORD);
  f.record(POINT_RECORD, first);
  f.record(POINT_RECORD, second);
  f.end();
  // The corners were copies, so what was read has to be carried back.
  if (pass.reading()) box.x0 = first.x, box.y0 = first.y, box.x1 = second.x, box.y1 = second.y;
}

void fields(PAGE_PASS& pass, RGB8& colour) {
  FIELDS f(pass, COLOUR_RECORD);
  f.number(8, colour.r);
  f.number(8, colour.g);
  f.number(8, colour.b);
  f.end();
}

void fields(PAGE_PASS& pass, CHOP_PT& chop) {
  FIELDS f(pass, CHOP_RECORD);
  f.record(POINT_RECORD, chop.position);
  if (f.own(CHOP_INDEX_BITS)) chop_links(pass, chop);
  f.number(24, chop.index);
  f.number(16, chop.value);
  f.signed_number(4, chop.direction);
  f.number(4, chop.type);
  // The order of this list is the order of the bits in the file.
  for (const u32 flag : {CHOP_PT::RUN_END, CHOP_PT::SELECTED, CHOP_PT::DROPPED, CHOP_PT::PREFERRED, CHOP_PT::ACCEPTED,
                         CHOP_PT::ACCEPTED_CHAIN, CHOP_PT::AVOIDED})
    f.flag(chop.flags, flag);
  f.number(32, chop.feature);
  f.number(32, chop.model_score);
  f.end();
}

void fields(PAGE_PASS& pass, CHOICE& choice) {
  std::array<i8, 4> scores = score_bytes(choice);
  FIELDS f(pass, CHOICE_RECORD);
  // No member goes with these bits, but they keep their place in the order.
  f.retired(32);
  f.number(16, choice.class_code);
  f.retired(1);
  f.flag(choice.flags, CHOICE::Opt);
  f.flag(choice.flags, CHOICE::Rej);
  f.flag(choice.flags, CHOICE::Dup);
  f.number(4, choice.source);
  if (f.own(20)) choice_code_list(pass, choice);
  for (i8& score : scores) f.number(8, score);
  f.flag(choice.flags, CHOICE::Combined);
  f.flag(choice.flags, CHOICE::BadSL);
  f.end();
  // Has to wait until here: whether the bytes are three scores and a rank or two confidences
  // depends on CHOICE::Combined, which comes behind them.
  if (pass.reading()) set_scores(choice, scores);
}

void fields(PAGE_PASS& pass, LETTER_REC& letter) {
  i64 span = letter.clump_count;
  // The clumps themselves tell the span best. The stored count stands in when an end is not set or
  // the distance is not positive.
  if (pass.writing() && letter.first_clump && letter.end_clump) {
    const i64 distance = pass.distance(*letter.first_clump, letter.end_clump);
    if (distance > 0) span = distance;
  }
  FIELDS f(pass, LETTER_RECORD);
  f.record(BOX_RECORD, letter.box);
  f.list(CHOICE_RECORD, letter.candidates);
  f.number(16, letter.outline_length);
  f.number(16, span);
  f.flag(letter.flags, LETTER_REC::MATCHED);
  f.flag(letter.flags, LETTER_REC::CHOSEN);
  f.retired(1);
  f.number(8, letter.strong_chops);
  f.number(8, letter.max_chop_strength);
  f.retired(1);
  f.retired(1);
  f.flag(letter.flags, LETTER_REC::FIRST);
  f.flag(letter.flags, LETTER_REC::REFERENCE);
  f.flag(letter.flags, LETTER_REC::PCC_RESULT);
  f.flag(letter.flags, LETTER_REC::MISPLACED);
  f.number(32, letter.own_confidence);
  f.number(32, letter.next_confidence);
  f.number(32, letter.confidence);
  f.number(8, letter.seg_pass);
  f.number(8, letter.chopper_index);
  f.flag(letter.flags, LETTER_REC::SEPARATED);
  f.end();
  if (!pass.reading()) return;
  // Only the count comes back from the file; the end clump is not set here.
  letter.clump_count = static_cast<u16>(span);
  if (letter.chopper_index > LAST_CHOPPER) pass.stream.fail("a letter names a chopper that is not there");
  // The file holds no references to candidates, so they are found again from the scores once the
  // list is complete.
  choose_candidates(letter);
}

void fields(PAGE_PASS& pass, CLUMP& clump) {
  int space_kind = clump_space_kind(clump);
  FIELDS f(pass, CLUMP_RECORD);
  f.record(BOX_RECORD, clump.box);
  f.number(16, clump.baseline);
  f.number(16, clump.descender_line);
  f.number(16, clump.x_line);
  f.number(16, clump.cap_line);
  f.number(8, clump.underline_size);
  f.number(8, clump.underline_gap);
  for (const u32 flag :
       {CLUMP::INVERSE, CLUMP::ROW_RUN, CLUMP::ROW_RUN_SURE, CLUMP::COLUMN_RUN, CLUMP::COLUMN_RUN_SURE})
    f.flag(clump.flags, flag);
  f.retired(1);
  for (const u32 flag : {CLUMP::LETTER_LIKE, CLUMP::LINE_END, CLUMP::TAB}) f.flag(clump.flags, flag);
  f.number(2, space_kind);
  // The kind travels as a number of its own, and 0 leaves the clump an ordinary one.
  if (pass.reading() && space_kind) clump_set_space_kind(clump, space_kind);
  if (f.own(32)) clump_letters(pass, clump);
  u32 outlines = pass.writing() ? pass.clumps[&clump].outlines : 0;
  f.number(16, outlines);
  f.end();
  // The number of outlines that the pass held for the clump when writing comes back as its
  // measure.
  if (pass.reading()) clump.measure = static_cast<f32>(outlines);
}

}  // namespace zenk
