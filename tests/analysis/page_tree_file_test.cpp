/*
 * Builds a page tree in memory, saves it, loads the file into a second tree and compares the two.
 * DRAWN_PAGE makes the page, and text_of turns a text region into a string in which links are
 * written as places in lists, so trees at different addresses can be equal. The tests then look at
 * what the string leaves out, such as outlines without a clump, other regions and font statistics.
 * Further tests cover filtered letters, very deep trees, a page that cannot be saved, and damaged
 * files, which must leave the caller's tree and fonts empty.
 */
#include "Engine/analysis/page_tree_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <sstream>
#include <string>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/region_records.h"
#include "tests/core/boxed_clumps.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// Draws the edge of the box as unit steps from its top left corner, first along the height for an
// outer outline and first along the width for a hole, so the two run in opposite directions. A box
// of 4 by 20 gives 20 + 4 + 20 + 4 = 48 codes, and the path closes where it began. The new outline
// passes to the parent; the reference returned only borrows it.
POLY_STEP& add_outline(POLY_BASE& parent, const I2BOX& box, bool hole = false) {
  std::vector<u8> codes;
  const i32 w = box.width(), h = box.height();
  if (hole)
    for (const auto& [code, n] : {std::pair(0, w), {3, h}, {2, w}, {1, h}}) codes.insert(codes.end(), n, code);
  else
    for (const auto& [code, n] : {std::pair(3, h), {0, w}, {1, h}, {2, w}}) codes.insert(codes.end(), n, code);
  auto* outline = new POLY_STEP;
  outline_set_chain(*outline, box.top_left(), codes);
  poly_add_child(parent, outline);
  return *outline;
}

// Puts a chop into the outline's own list and leaves its links to the caller. Its position is the
// outline's start whatever the index is, so the two need not agree here.
CHOP_PT& add_chop(POLY_STEP& outline, i32 index, i16 value) {
  CHOP_PT& chop = chop_pt_create(outline.start, -1, true, outline, index, outline.chops);
  chop.value = value;
  chop.type = 2;
  chop.feature = -7;
  return chop;
}

// A page with two words of text, "fi B" with a hole in the B, that a chop could part; specks, a table with a picture,
// and noise.
struct DRAWN_PAGE {
  POLY_LIST tree;
  FONTSTAT_TABLE fonts;
  // Borrowed from tree, so it is valid only as long as the tree is.
  POLY_REGN* text;

  DRAWN_PAGE() {
    POLY_REGN& page = region_from_box(1000, 800, tree);
    POLY_REGN& table = region(page, {500, 100, 900, 400}, TABLE_REGN);
    // The outline inside the picture is there to be dropped: after loading, the picture has to be
    // without children.
    add_outline(region(table, {510, 110, 600, 200}, PICTURE_REGN), {520, 120, 530, 130});
    add_outline(region(page, {10, 700, 50, 750}, NOISE_REGN), {20, 710, 22, 712});
    text = &region(page, {90, 90, 400, 200}, TEXT_REGN);
    fill_text();

    const u16 fi[] = {'f', 'i'};
    fonts.classes.reserve(10);
    fonts.classes.index_of(fi);
    // Slot 0 stays a null pointer, so the file has to keep empty slots too: the loaded table must
    // again count 2 and have its statistics at index 1.
    fonts.fonts.resize(2);
    fonts.fonts[1] = std::make_unique<FONTSTAT>();
    fonts.fonts[1]->class_width = {{12.5f, 3, 0, 0.5f, 1e10}};
    fonts.fonts[1]->x_height.count = -4;
  }

  static POLY_REGN& region(POLY_BASE& parent, const I2BOX& box, REGION_TYPE type) {
    auto* region = new POLY_REGN;
    vect_set_box(*region, box);
    region->type = type;
    poly_add_child(parent, region);
    return *region;
  }

  // Groups outlines that already hang in the tree. Each clump made here gets the same four ranges,
  // whatever its outlines measure.
  CLUMP& clump(const std::vector<POLY_STEP*>& outlines, OWNED_DLIST<CLUMP>& list) {
    auto* clump = new CLUMP;
    clump_add_outlines(*clump, outlines);
    clump_set_ranges(*clump, 130, 110, 100, 140);
    list.append_at_end(clump);
    return *clump;
  }

  void fill_text() {
    // Outlines stand in another order than their clumps.
    POLY_STEP& b = add_outline(*text, {200, 100, 220, 130});
    POLY_STEP& hole = add_outline(b, {205, 105, 215, 125}, true);
    POLY_STEP& island = add_outline(hole, {208, 108, 212, 112});
    POLY_STEP& stray = add_outline(*text, {300, 100, 301, 101});
    POLY_STEP& speck = add_outline(*text, {310, 100, 312, 101});
    POLY_STEP& stem = add_outline(*text, {110, 110, 114, 130});
    POLY_STEP& dot = add_outline(*text, {110, 102, 114, 106});
    POLY_STEP& f = add_outline(*text, {100, 100, 108, 130});
    // The colour is a mark to know this outline by after loading, since no clump leads to it and
    // text_of does not show it.
    stray.colour = 9;
    CHOP_PT& from = add_chop(b, 7, -300);
    CHOP_PT& to = add_chop(hole, 11, 60);
    CHOP_PT& next = add_chop(hole, 0, 50);
    // These two point at each other across two outlines, while next_chop stays within the hole, so
    // links of both kinds have to survive the file.
    from.partner = &to, to.partner = &from, to.next_chop = &next;
    CHOP_PT& own = add_chop(island, 3, 1);
    // This link goes one way: the chop at index 5 is given no partner in return.
    own.partner = &add_chop(island, 5, 2);

    CLUMP& first = clump({&f}, text->clumps);
    CLUMP& second = clump({&stem, &dot}, text->clumps);
    auto* third = clump_from_outline(b).release();
    text->clumps.append_at_end(third);
    // Made only now because it needs both neighbours, then put between them. With the end space
    // the list becomes f, i, space, B, end space, at places 0 to 4.
    CLUMP* space = space_clump_make(second, third, 2).release();
    text->clumps.insert_before(third, space);
    clump_set_flags(*space, CLUMP::TAB);
    CLUMP* end = space_clump_make(*third, nullptr, 3).release();
    text->clumps.append_at_end(end);
    clump({&speck}, text->aside_clumps).underline_gap = -3;

    letter_for_clump(first, &second);
    // The end of a range is the clump behind it, so this letter covers f and i, places 0 up to but
    // not including 2. It is the second letter that starts at f.
    LETTER_REC& both = *letter_from_clump_range(first, space, text->clumps);
    const u16 codes[] = {'f', 'i', 0x2019};
    choice_list_add(both.candidates, choice_init_combined('A', CHOICE::RCOMB, -12345));
    // A choice of three codes instead of one; the loaded letter must have it as its chosen one.
    choice_list_add(both.candidates, choice_init_codes(CHOICE::CSEL, -5, codes, 77));
    choice_list_add(both.candidates, choice_init(CHOICE::AMM, 20, 'n'));
    both.confidence = -4711;
    letter_set_flags(both, LETTER_REC::CHOSEN | LETTER_REC::SEPARATED);
    letter_for_clump(second, space);
    letter_set_flags(*letter_for_clump(*third, end), LETTER_REC::MATCHED);

    auto* line = new LINE_REC;
    line->box = {90, 95, 390, 145};
    line->extent = {90, 91, 390, 389};
    base_curve_set_single(line->base_curve, 1000, 2.5, 130);
    line->base_curve.curve_value = 2.5;
    text->lines.append_at_end(line);
    // The third word covers no clump and only serves as the next word behind the last
    // alternatives.
    WORD_REC* words[] = {new WORD_REC, new WORD_REC, new WORD_REC};
    for (WORD_REC* word : words) text->words.append_at_end(word);
    const auto cover = [line](WORD_REC& word, CLUMP* begin, CLUMP* after) {
      // The box is that of the first clump alone, so word 0, made of f and i, gets the box of f.
      word.first_clump = begin, word.end_clump = after;
      word.box = begin->box;
      word.line = line;
      word.word_value = 1;
    };
    cover(*words[0], &first, space);
    cover(*words[1], third, end);
    word_add_alternative(*words[0], *words[0], words[1], words[0]->box, 1);
    word_add_alternative(*words[1], *words[1], words[2], words[1]->box, 1)->colour = {1, 2, 3};
    // Takes both words together, beside the two single alternatives, so that word 0 leads on
    // either to word 1 or straight to word 2.
    word_alt_set_flag(*word_add_alternative(*words[0], *words[1], words[2], {1, 2, 3, 4}, 2), WORD_ALT::JUNK);
    text->x_height = 20.25f;
    text->region_flags = POLY_REGN::DOT_MATRIX;
    text->text_state = STATE_YES;
    text->textline = -3;
  }
};

// --- Everything that a file holds, as text; links as the places of what they name ---

template <class T>
i32 place_in(const DLIST<T>& list, const T* element) {
  // Null and elements of other lists give -1, so a link that leads nowhere reads the same in both
  // trees.
  i32 place = 0;
  for (const T* e : list) {
    if (e == element) return place;
    ++place;
  }
  return -1;
}

std::ostream& operator<<(std::ostream& out, const I2BOX& b) {
  return out << '(' << b.x0 << ' ' << b.y0 << ' ' << b.x1 << ' ' << b.y1 << ')';
}
std::ostream& operator<<(std::ostream& out, I2COORD p) { return out << '(' << p.x << ' ' << p.y << ')'; }

// The conversions to int keep byte-sized fields from printing as characters. Of the node's flags
// only POLY_INVERSE is compared.
void print_node(std::ostream& out, const POLY_BASE& node) {
  out << '\n'
      << int{node.kind} << node.start << node.box << ' ' << node.area << ' ' << node.measure << ' ' << node.count << ' '
      << int{node.shape_class} << ' ' << int{node.colour} << poly_test_flag(node, POLY_INVERSE);
}

void print_outline(std::ostream& out, const POLY_STEP& top) {
  // Visits the outline with everything below it, holes and islands included. The cast is used
  // without a check, so only outlines may stand in this subtree.
  poly_tree_visit(top, [&](const POLY_BASE& node) {
    const POLY_STEP& outline = *as_outline(&node);
    print_node(out, outline);
    for (i32 i = 0; i < outline.count; ++i) out << step_code_at(outline, i);
    for (const CHOP_PT* chop : outline.chops) {
      // EXTENDED is masked out, so a difference in that flag alone does not count. The last value
      // is 1 when the chop's link back to its outline is right.
      out << "\n chop" << chop->position << chop->index << ' ' << chop->value << ' ' << int{chop->direction}
          << int{chop->type} << ' ' << (chop->flags & ~u32{CHOP_PT::EXTENDED}) << ' ' << chop->feature << ' '
          << chop->model_score << (chop->outline == &outline);
      // A linked chop is named by the start of its outline and its place in that outline's list.
      // This is clear as long as no two outlines with chops start at one point; here they start at
      // (200 100), (205 105) and (208 108).
      for (const CHOP_PT* link : {chop->partner, chop->next_chop})
        if (link) out << " to " << link->outline->start << place_in<CHOP_PT>(link->outline->chops, link);
    }
  });
}

void print_clumps(std::ostream& out, const DLIST<CLUMP>& clumps) {
  for (const CLUMP* clump : clumps) {
    out << "\nclump" << clump->box << clump->baseline << ' ' << clump->descender_line << ' ' << clump->x_line << ' '
        << clump->cap_line << ' ' << int{clump->underline_size} << int{clump->underline_gap} << ' ' << clump->flags
        << ' ' << clump_space_kind(*clump) << " ends " << clump->ending_letters.size();
    for (const POLY_STEP* outline : clump->outlines) print_outline(out, *outline);
    // Both ends of a letter are looked up in the list passed in, so that must be the list its
    // clumps stand in. OF_RANGE is left out of the comparison.
    for (const LETTER_REC* letter : clump->letters) {
      out << "\n letter" << letter->box << letter->outline_length << ' ' << letter->clump_count << ' '
          << (letter->flags & ~u32{LETTER_REC::OF_RANGE}) << ' ' << letter->own_confidence << letter->next_confidence
          << letter->confidence << " from " << place_in(clumps, letter->first_clump) << " to "
          << place_in(clumps, letter->end_clump);
      for (const CHOICE* c : letter->candidates) {
        out << "\n  " << int{c->source} << ' ' << int{c->flags} << ' ' << c->class_code << ' ' << int{c->score} << ' '
            << int{c->csel_score} << ' ' << int{c->amm_score} << ' ' << int{c->rank} << ' ' << c->confidence << ' '
            << c->place_confidence << ':';
        for (const u16 code : choice_codes(*c)) out << ' ' << code;
      }
    }
  }
}

// Reaches outlines through the clumps and not through the region's children, so the order of the
// children does not matter and an outline without a clump does not show. Floating values print
// with six significant digits, the default of a stream, and finer differences go unseen.
std::string text_of(const POLY_REGN& region) {
  std::ostringstream out;
  print_node(out, region);
  for (const I2COORD vector : region.points) out << vector;
  out << region.type << ' ' << region.region_flags << ' ' << region.textline << ' ' << region.x_height << ' '
      << int{region.text_state} << int{region.table_state} << int{region.block_state} << region.alignment;
  print_clumps(out, region.clumps);
  print_clumps(out, region.aside_clumps);
  for (const WORD_REC* word : region.words) {
    out << "\nword" << word->box << word->word_value << " from " << place_in<CLUMP>(region.clumps, word->first_clump)
        << " to " << place_in<CLUMP>(region.clumps, word->end_clump) << " line "
        << place_in<LINE_REC>(region.lines, word->line) << " incoming " << word->incoming.size();
    for (const WORD_ALT* a : word->alternatives)
      out << "\n " << a->box << int{a->colour.r} << int{a->colour.b} << ' ' << int{a->rank} << ' ' << a->flags
          << " from " << place_in<WORD_REC>(region.words, a->first_word) << " to "
          << place_in<WORD_REC>(region.words, a->last_word) << " next "
          << place_in<WORD_REC>(region.words, a->next_word);
  }
  for (const LINE_REC* line : region.lines)
    out << "\nline" << line->box << line->extent.left_window << ' ' << line->extent.right_window << ' '
        << line->base_curve.curve_value << ' ' << base_curve_y_at(line->base_curve, 500);
  return out.str();
}

const POLY_REGN& region_of_type(const POLY_LIST& tree, REGION_TYPE type) {
  const POLY_REGN* found = nullptr;
  // Looks only below the first root, and the last match wins. The tree must have a root and a
  // region of this type, as both are dereferenced unchecked.
  poly_tree_visit(*tree.front(), [&](const POLY_BASE& node) {
    if (const POLY_REGN* region = as_region(&node); region && region->type == type) found = region;
  });
  return *found;
}

std::string content(const std::string& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

class PageTreeFileTest : public testing::Test {
 protected:
  // Declared before file_, since members are initialised in this order and the path comes from the
  // folder.
  const TEMPORARY_FOLDER folder_;
  const std::string file_ = folder_.file("page.cg");

  // The temporary stream closes at the end of the statement, so the bytes are written out before a
  // load follows.
  void write(const std::string& bytes) const { std::ofstream(file_, std::ios::binary) << bytes; }
  int load(POLY_LIST& tree, FONTSTAT_TABLE* fonts = nullptr) const {
    return load_outline_tree(file_.c_str(), tree, fonts);
  }
};

TEST_F(PageTreeFileTest, KeepsWhatAPageIsMadeOf) {
  const DRAWN_PAGE page;
  const std::string before = text_of(*page.text);
  ASSERT_EQ(save_outline_tree(file_.c_str(), page.tree, page.fonts), 0);
  EXPECT_EQ(text_of(*page.text), before) << "saving changes nothing";

  POLY_LIST tree;
  FONTSTAT_TABLE fonts;
  ASSERT_EQ(load(tree, &fonts), 0);
  const POLY_REGN& text = region_of_type(tree, TEXT_REGN);
  EXPECT_EQ(text_of(text), before);
  EXPECT_EQ(text.children.back()->colour, 9) << "what belongs to no clump stands last";
  // The clump at place 1 is the last that this letter covers, so the letter must be found from its
  // end as well as from its start.
  const LETTER_REC& both = *text.clumps.get_next(text.clumps.front())->ending_letters.front();
  EXPECT_EQ(both.first_clump, text.clumps.front());
  const LETTER_REC* chosen = text.clumps.front()->letters.get_next(text.clumps.front()->letters.front());
  EXPECT_EQ(choice_code(*chosen->chosen, 2), 0x2019);
  EXPECT_EQ(chosen->chosen->score, -5);
  EXPECT_TRUE(region_of_type(tree, PICTURE_REGN).children.empty()) << "only text keeps its outlines";
  // Three regions were added below the page; the table and the text remain.
  EXPECT_EQ(tree.front()->children.size(), 2) << "noise is left out";

  ASSERT_EQ(fonts.count(), 2);
  EXPECT_EQ(fonts.classes.count(), 1);
  EXPECT_EQ(fonts.fonts[1]->x_height.count, -4);
  ASSERT_EQ(fonts.fonts[1]->class_width.size(), 1u);
  EXPECT_EQ(fonts.fonts[1]->class_width[0].sumsq, 1e10);

  const std::string first = content(file_);
  // Saving the loaded tree must give the same bytes, although the outlines were first drawn in
  // another order than their clumps.
  ASSERT_EQ(save_outline_tree(file_.c_str(), tree, fonts), 0);
  EXPECT_EQ(content(file_), first);
}

TEST_F(PageTreeFileTest, AFilterLeavesOutLettersOfInk) {
  const DRAWN_PAGE page;
  ASSERT_EQ(save_outline_tree(file_.c_str(), page.tree, page.fonts, LETTER_REC::CHOSEN), 0);
  POLY_LIST tree;
  ASSERT_EQ(load(tree), 0);
  std::string letters;
  // One digit per clump: of the letters made of ink only the one over f and i survives, at place
  // 0, while both spaces keep theirs. Unfiltered, f would have 2 letters, and i and B one each.
  for (const CLUMP* clump : region_of_type(tree, TEXT_REGN).clumps) letters += std::to_string(clump->letters.size());
  EXPECT_EQ(letters, "10101");
}

TEST_F(PageTreeFileTest, TreesAsDeepAsAPageMakesThem) {
  // A walk that calls itself per level would need 16000 nested calls. Saving, loading, visiting
  // and the destruction of both trees all meet this depth.
  constexpr int DEPTH = 16000;
  POLY_LIST tree;
  POLY_REGN& region = region_from_box(32767, 32767, tree);
  region.type = TEXT_REGN;
  // From the inside out: boxes of parents need not be grown.
  std::unique_ptr<POLY_STEP> inner;
  for (int i = DEPTH; i-- > 0;) {
    std::vector<u8> codes{3, 0, 1, 2};
    auto outline = std::make_unique<POLY_STEP>();
    outline_set_chain(*outline, {100, 100}, codes);
    // The parent link is set first, because release leaves inner null; the new outline then owns
    // the old one.
    if (inner) inner->parent = outline.get(), outline->children.append_at_end(inner.release());
    inner = std::move(outline);
  }
  poly_add_child(region, inner.release());
  ASSERT_EQ(save_outline_tree(file_.c_str(), tree, {}), 0);
  POLY_LIST read;
  ASSERT_EQ(load(read), 0);
  int nodes = 0;
  poly_tree_visit(*read.front(), [&](const POLY_BASE&) { ++nodes; });
  EXPECT_EQ(nodes, DEPTH + 1);
}

TEST_F(PageTreeFileTest, WhatDoesNotFitIsNotWritten) {
  DRAWN_PAGE page;
  ASSERT_EQ(save_outline_tree(file_.c_str(), page.tree, page.fonts), 0);
  const std::string before = content(file_);
  // This is the outline of f, which has no chops until the loop adds them.
  POLY_STEP& outline = *page.text->clumps.front()->outlines.front();
  for (int i = 0; i < 1200; ++i) add_chop(outline, 1, 1);
  // Joins the two ends of the list, with 1198 chops between them.
  outline.chops.front()->partner = outline.chops.back();
  EXPECT_EQ(save_outline_tree(file_.c_str(), page.tree, page.fonts), -1);
  EXPECT_EQ(content(file_), before) << "the older file stays";
}

// Cut short anywhere, or with any wrong bits, a file either reads as some page or fails as a whole.
TEST_F(PageTreeFileTest, BrokenFilesLeaveNothingBehind) {
  const DRAWN_PAGE page;
  ASSERT_EQ(save_outline_tree(file_.c_str(), page.tree, page.fonts), 0);
  const std::string whole = content(file_);
  // A fixed seed, and an engine whose numbers the C++ standard lays down, give the same draws on
  // each run.
  std::mt19937 random(5);
  int failures = 0;
  for (int round = 0; round < 600; ++round) {
    std::string broken = whole;
    // Each third round, 200 in all, cuts the file to a shorter length, possibly 0. The others flip
    // round % 5 + 1 bits: round 4 flips 5, round 5 flips 1. In the compound assignment the right
    // side is evaluated first, so the bit is drawn before the byte.
    if (round % 3 == 0)
      broken.resize(random() % whole.size());
    else
      for (int i = 0; i <= round % 5; ++i) broken[random() % whole.size()] ^= static_cast<char>(1 << random() % 8);
    write(broken);
    POLY_LIST tree;
    FONTSTAT_TABLE fonts;
    if (load(tree, &fonts) == 0) continue;
    ++failures;
    ASSERT_TRUE(tree.empty());
    ASSERT_EQ(fonts.count(), 0);
  }
  // More than the 200 cut files, so files with flipped bits must have been refused too.
  EXPECT_GT(failures, 200);
}

}  // namespace
}  // namespace zenk
