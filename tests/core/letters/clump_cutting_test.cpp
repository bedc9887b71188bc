// Clumps are cut, joined, copied, moved and released at random; the line must stay whole after every step.
#include "Core/ocrclass/letters/clump_cutting.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// WORD_WIDTH is the pitch of the words in pixels, the blank gap after each word included.
constexpr i32 HEIGHT = 24, WORD_WIDTH = 60;

// A letter is identified by its first clump and the clump behind its last one. A null end stands
// for the end of the list.
bool has_letter(const CLUMP& clump, const CLUMP* end) {
  for (const LETTER_REC* letter : clump.letters)
    if (letter->end_clump == end) return true;
  return false;
}

// Every letter stands in its first clump's list and in its end clump's, once, and spans the clumps between. Letters of
// the clump that ends a list of copies are open.
void expect_whole_letters(const DLIST<CLUMP>& clumps, bool copies) {
  // Numbers the clumps from 0 in list order, so that the distance between two of them can be
  // compared with clump_count.
  std::map<const CLUMP*, i32> place;
  for (const CLUMP* clump : clumps) place.emplace(clump, static_cast<i32>(place.size()));
  std::set<std::pair<const CLUMP*, const CLUMP*>> spans;
  for (const CLUMP* clump : clumps) {
    i32 spanned = 0;
    for (const LETTER_REC* letter : clump->letters) {
      EXPECT_EQ(letter->first_clump, clump);
      if (copies && clump == clumps.back()) continue;
      EXPECT_TRUE(spans.emplace(clump, letter->end_clump).second) << "two letters over the same clumps";
      // A null end counts as the place behind the last clump: in a list of five, a letter from
      // place 3 to the end spans 2. An end clump outside the list makes at() throw, which fails
      // the test too.
      const i32 end = letter->end_clump ? place.at(letter->end_clump) : static_cast<i32>(place.size());
      EXPECT_EQ(letter->clump_count, end - place.at(clump));
      // The letters of a clump are ordered by length, shortest first; `spanned` starts again at 0
      // for each clump.
      EXPECT_GE(letter->clump_count, spanned);
      spanned = letter->clump_count;
      if (letter->end_clump) {
        EXPECT_EQ(std::ranges::count(letter->end_clump->ending_letters, letter), 1);
      }
    }
    // Now the other direction: an entry among the ending letters needs a first clump in this list
    // that knows the letter. contains() is asked first, so has_letter() doesn't look into a clump
    // that is no longer there.
    for (const LETTER_REC* letter : clump->ending_letters) {
      EXPECT_EQ(letter->end_clump, clump);
      EXPECT_TRUE(place.contains(letter->first_clump) && has_letter(*letter->first_clump, clump));
    }
  }
}

// A text line of blobs: each is a clump, with a letter over every run of up to three in a word.
class TEXT_LINE {
 public:
  // Noise from the seed gives the blobs. The last 8 of each 60 columns are wiped, so no outline
  // reaches from one word into the next.
  TEXT_LINE(int words, u32 seed) : random_(seed), width_(words * WORD_WIDTH) {
    PIXELS bitmap = draw_noise(width_, HEIGHT, 5, 60, seed);
    for (i32 x = 0; x < width_; ++x)
      for (i32 y = 0; y < HEIGHT; ++y)
        if (x % WORD_WIDTH >= WORD_WIDTH - 8 && is_ink(bitmap, x, y)) toggle_pixel(bitmap, x, y);
    traced_ = std::make_unique<TRACED>(bitmap);

    std::vector<CLUMP*> clumps;
    for (POLY_BASE* node : region().children) clumps.push_back(clump_from_outline(*as_outline(node)).release());
    // Clumps follow each other by left edge; the stable sort leaves those with the same edge in
    // the order of the outlines, so a seed gives the same line again.
    std::stable_sort(clumps.begin(), clumps.end(), [](CLUMP* a, CLUMP* b) { return a->box.x0 < b->box.x0; });
    CLUMP* before = nullptr;
    for (CLUMP* clump : clumps) {
      // A space goes in where the word number changes: left edges 51 and 60 give words 0 and 1. A
      // word without blobs adds no space of its own, since the step from 0 to 2 is one change as
      // well.
      if (before && before->box.x0 / WORD_WIDTH != clump->box.x0 / WORD_WIDTH)
        region().clumps.append_at_end(space_clump_make(*before, clump, 2).release());
      region().clumps.append_at_end(before = clump);
    }
    // The line ends with a space. The steps of the test rely on that: the clump after an ink clump
    // exists, so they use it without asking for null.
    region().clumps.append_at_end(space_clump_make(*before, nullptr, 3).release());
    for (CLUMP* clump : region().clumps)
      for (int span = 1; span <= 3 && !clump_space_kind(*clump); ++span) {
        // Walks up to `span` clumps ahead but stops at a space. In a word of one clump, spans 2
        // and 3 reach the same end as span 1; has_letter() keeps them from making the same letter
        // again.
        CLUMP* end = clump;
        for (int i = 0; i < span && end && !clump_space_kind(*end); ++i) end = region().clumps.get_next(end);
        if (end && !has_letter(*clump, end)) letter_from_clump_range(*clump, end, region().clumps);
      }

    auto* line = new LINE_REC;
    line->first_clump = region().clumps.front();
    line->last_clump = region().clumps.back();
    region().lines.append_at_end(line);
    CLUMP* first = region().clumps.front();
    for (CLUMP* clump : region().clumps) {
      // A word reaches from the clump behind the previous space to its own space, which is its
      // end_clump.
      if (!clump_space_kind(*clump)) continue;
      add_word(first, clump);
      first = region().clumps.get_next(clump);
    }
    // The list of words closes with a word without clumps; check() expects it there.
    add_word(nullptr, nullptr);
    WORD_REC* next = nullptr;
    for (WORD_REC* word : region().words) {
      next = region().words.get_next(word);
      // Each word but the closing one gets itself as a reading that leads to the next word.
      if (next) word_add_alternative(*word, *word, next, word->box, 1);
    }
  }

  POLY_REGN& region() { return traced_->root; }
  i32 upto(i32 n) { return static_cast<i32>(random_() % static_cast<u32>(n)); }

  // A snapshot: its pointers hold until the next step changes the line.
  std::vector<CLUMP*> ink_clumps() {
    std::vector<CLUMP*> clumps;
    for (CLUMP* clump : region().clumps)
      if (!clump_space_kind(*clump)) clumps.push_back(clump);
    return clumps;
  }

  // Draws the line from its outlines alone. The outlines are combined by xor before the fill, so
  // an edge that two pieces share cancels out, and the picture before a cut can be compared with
  // the one after it.
  std::vector<std::string> ink() {
    PIXELS bitmap = empty_bitmap(width_, HEIGHT);
    for (const POLY_BASE* node : region().children) outline_xor_into_pixels(*node, {}, bitmap);
    pixels_parity_fill(bitmap);
    return rows_of(bitmap);
  }

  // A chain of chop points over an outline, which owns them until they are copied or moved away.
  std::vector<CHOP_PT*> make_chain(POLY_STEP& outline) {
    // Walks 0 to count - 1 steps along the outline, so that the point lies on it and its position
    // agrees with its index.
    const auto point = [&](int direction) {
      OUTLINE_WALKER at(outline);
      for (i32 n = upto(outline.count); n > 0; --n) at.next();
      return &chop_pt_create({static_cast<i16>(at.x), static_cast<i16>(at.y)}, direction, false, outline, at.index,
                             outline.chops);
    };
    std::vector<CHOP_PT*> chain;
    // One or two pairs of points, -1 before 1. With two pairs, points 0 and 1 are partners, 2 and
    // 3 are partners, and next_chop leads from 1 to 2.
    for (i32 n = 1 + upto(2); n > 0; --n) {
      chain.push_back(point(-1));
      chain.push_back(point(1));
      chop_pt_set_partner(*chain.end()[-2], chain.back(), 0);
      if (chain.size() > 2) chain.end()[-3]->next_chop = chain.end()[-2];
    }
    // The value sits on the head of the chain and can exceed 255, the strength that
    // PiecesKnowWhereTheyWereCut gets for 300.
    chain.front()->value = static_cast<i16>(upto(300));
    return chain;
  }

  // Everything that must hold.
  void check() {
    std::map<const CLUMP*, i32> place;
    for (const CLUMP* clump : region().clumps) place.emplace(clump, static_cast<i32>(place.size()));
    std::set<const POLY_BASE*> outlines;
    expect_whole_letters(region().clumps, false);
    for (const CLUMP* clump : region().clumps) {
      I2BOX box;
      for (const POLY_STEP* outline : clump->outlines) {
        // Clumps and outlines must match one to one: no outline occurs twice here, and below each
        // child of the region must have been seen.
        EXPECT_TRUE(outlines.insert(outline).second) << "an outline in two clumps";
        EXPECT_EQ(outline->parent, &region());
        box |= outline->box;
      }
      if (clump_space_kind(*clump)) {
        // A space holds no outlines. Its box isn't compared, as the union of none would be empty.
        EXPECT_TRUE(clump->outlines.empty());
      } else {
        EXPECT_EQ(clump->box, box);
      }
    }
    for (const POLY_BASE* node : region().children)
      EXPECT_TRUE(outlines.contains(node)) << "an outline without a clump";
    // With the children all found, equal counts rule out a clump that holds an outline which is no
    // child of the region.
    EXPECT_EQ(static_cast<int>(outlines.size()), region().children.size());

    // The words must cover the clumps without a gap: the first starts at the front of the list,
    // and each later one right behind the space that ended the word before. After a deletion this
    // fails if clumps of the deleted word stay behind.
    const CLUMP* from = region().clumps.front();
    for (const WORD_REC* word : region().words) {
      if (word == region().words.back()) {
        EXPECT_EQ(word->first_clump, nullptr);
        continue;
      }
      EXPECT_EQ(word->first_clump, from);
      EXPECT_LT(place.at(word->first_clump), place.at(word->end_clump));
      EXPECT_TRUE(clump_space_kind(*word->end_clump));
      from = region().clumps.get_next(word->end_clump);
    }
    // A line may have lost its first or last clump, but it must not point at one outside the list.
    for (const LINE_REC* line : region().lines) {
      EXPECT_TRUE(!line->first_clump || place.contains(line->first_clump));
      EXPECT_TRUE(!line->last_clump || place.contains(line->last_clump));
    }
  }

 private:
  void add_word(CLUMP* first, CLUMP* end) {
    auto* word = new WORD_REC;
    word->first_clump = first;
    word->end_clump = end;
    region().words.append_at_end(word);
  }

  std::mt19937 random_;
  i32 width_;
  std::unique_ptr<TRACED> traced_;
};

// Moves a chain off its outline.
void move_chain(const std::vector<CHOP_PT*>& points, DLIST<CHOP_PT>& chain) {
  for (CHOP_PT* point : points) {
    // The point leaves the outline's list before it joins the other, so that one list at a time
    // holds it.
    point->outline->chops.unlink(point);
    chain.append_at_end(point);
  }
}

// Copies it; the copies know their sources.
void copy_chain(const std::vector<CHOP_PT*>& points, DLIST<CHOP_PT>& chain) {
  for (CHOP_PT* point : points) {
    auto* copy = new CHOP_PT;
    chop_pt_copy(*copy, *point);
    chain.append_at_end(copy);
  }
  // Relinking waits until all copies exist, since the partner or next_chop of a point can stand
  // later in the chain than the point itself.
  for (CHOP_PT* copy : chain) chop_pt_relink(*copy);
  // Both chains have the same order, so one pass pairs them. Afterwards `copy` leads from the
  // copied point to its source, and no longer from the source to the copy.
  for (CHOP_PT* copy = chain.front(); CHOP_PT * point : points) {
    copy->copy = point;
    point->copy = nullptr;
    copy = chain.get_next(copy);
  }
}

// Cuts a clump of `clumps` by a chain over its first outline, as pieces that replace it.
bool replace_by_pieces(TEXT_LINE& line, CLUMP& clump, DLIST<CLUMP>& clumps, DLIST<POLY_BASE>& nodes, POLY_BASE* parent,
                       bool install) {
  OWNED_DLIST<CHOP_PT> chain;
  // The chain is copied, so the outline of the clump keeps its own points.
  copy_chain(line.make_chain(*clump.outlines.front()), chain);
  TRIAL_PIECES pieces;
  const std::optional<PIECE_PAIR> pair = clump_cut_at_chops(clump, chain, {0, -1}, clumps, pieces);
  // Without `install` the pieces are dropped on return and the line must be as it was; check()
  // sees to that.
  if (!pair || !install) return false;
  // The left piece may be empty, and a chain needs an outline. The even chance of going on ends
  // the recursion.
  if (!pair->left->outlines.empty() && line.upto(2)) {
    // A piece of the trial is cut again first.
    replace_by_pieces(line, *pair->left, pieces.clumps, pieces.outlines, nullptr, true);
  }
  // The first piece takes over what the clump stood for before the pieces replace the clump.
  // REBUILD finds the start of each group of pieces by this.
  pieces.clumps.front()->stands_for = clump.stands_for;
  line_install_pieces(pieces, clump, clumps, nodes, parent);
  return true;
}

TEST(ClumpCutting, TheLetterLatticeStaysWhole) {
  // The order matters: the steps before RELEASE keep the ink, and upto(RELEASE) draws from just
  // these.
  enum STEP { SPLIT, SPLIT_AT_CHOPS, PIECES, REBUILD, MERGE, MOVE, COPY, RELEASE, DELETE_WORD, STEPS };
  int done[STEPS] = {};
  for (u32 seed = 0; seed < 120 && !HasFailure(); ++seed) {
    TEXT_LINE line(4, seed);
    POLY_REGN& region = line.region();
    line.check();
    for (int round = 0; round < 60 && !HasFailure(); ++round) {
      const std::vector<CLUMP*> clumps = line.ink_clumps();
      if (clumps.size() < 3) break;
      const auto i = static_cast<std::size_t>(line.upto(static_cast<i32>(clumps.size())));
      CLUMP& clump = *clumps[i];
      const std::vector<std::string> ink = line.ink();
      // One round in 40 takes something away, by release or by deleting a word, each half of the
      // time. That is about 90 of 7200 rounds for each, fewer when lines run out of clumps; more
      // would use up the lines too soon.
      const int step = line.upto(40) ? line.upto(RELEASE) : line.upto(2) ? RELEASE : DELETE_WORD;
      SCOPED_TRACE("seed " + std::to_string(seed) + ", round " + std::to_string(round) + ", step " +
                   std::to_string(step));
      const int before = region.clumps.size();
      switch (step) {
        case SPLIT: {
          // x may lie on either edge of the box, where there is little or nothing to cut off. The
          // cut runs from the bottom of the line to its top and leans by up to 2 pixels to either
          // side.
          const auto x = static_cast<i16>(clump.box.x0 + line.upto(clump.box.width() + 1));
          clump_split(clump, {x, HEIGHT}, {static_cast<i16>(line.upto(5) - 2), -HEIGHT}, region.clumps);
          break;
        }
        case SPLIT_AT_CHOPS: {
          OWNED_DLIST<CHOP_PT> chain;
          // Here the points themselves are moved, where PIECES works with copies.
          move_chain(line.make_chain(*clump.outlines.front()), chain);
          clump_split_at_chops(clump, chain, {0, -1}, region.clumps);
          break;
        }
        case PIECES:
          // One cut in four is a trial that isn't installed.
          replace_by_pieces(line, clump, region.clumps, region.children, &region, line.upto(4));
          break;
        case REBUILD: {
          // Copies of some clumps are cut, and what comes out replaces the clumps that they stand for.
          std::vector<CLUMP*> range{&clump};
          CLUMP* end = region.clumps.get_next(&clump);
          // Takes in up to two more clumps of the same word; `end` is the clump behind the range.
          for (i32 n = line.upto(3); n > 0 && !clump_space_kind(*end); --n) {
            range.push_back(end);
            end = region.clumps.get_next(end);
          }
          TRIAL_PIECES trial;
          clump_range_clone(clump, *end, region.clumps, trial);
          expect_whole_letters(trial.clumps, true);
          // The clone has a copy of the end clump too, so `end` joins the range and real clumps
          // and copies are paired in step.
          range.push_back(end);
          for (CLUMP* copy = trial.clumps.front(); CLUMP * real : range) {
            copy->stands_for = real;
            copy = trial.clumps.get_next(copy);
          }
          replace_by_pieces(line, *trial.clumps.front(), trial.clumps, trial.outlines, nullptr, true);
          for (std::size_t k = 0; k + 1 < range.size(); ++k) {
            const auto copy_of = [&](const CLUMP* real) {
              for (CLUMP* copy : trial.clumps)
                if (copy->stands_for == real) return copy;
              return static_cast<CLUMP*>(nullptr);
            };
            DLIST<CLUMP> added;
            // Merges the copies from that of range[k] up to that of range[k + 1], with the pieces
            // between them. The copy of the end clump serves as a limit and isn't merged itself.
            clumps_merge_range(*range[k], *copy_of(range[k]), copy_of(range[k + 1]), trial.clumps, added,
                               region.children, trial.outlines);
            DLIST_ITERATOR<CLUMP> at(region.clumps);
            at.set_at(region.clumps, range[k]);
            // New clumps go right behind the real clump that they belong to, which keeps the line
            // in order.
            at.append_list(added);
          }
          // Inserted clumps lengthen the letters that span them, so the letters are put in order
          // again before check() compares their counts.
          letters_resequence(region.clumps.front(), nullptr, region.clumps);
          break;
        }
        case MERGE: {
          CLUMP* end = region.clumps.get_next(&clump);
          for (i32 n = 1 + line.upto(3); n > 0 && !clump_space_kind(*end); --n) end = region.clumps.get_next(end);
          // If a space follows at once, the letter would cover a single clump and there is nothing
          // to merge. Otherwise it covers two to four.
          if (end != region.clumps.get_next(&clump))
            letter_merge_clumps(letter_free_standing(clump, end, region.clumps), region.clumps);
          break;
        }
        case MOVE: {
          CLUMP* next = region.clumps.get_next(&clump);
          CLUMP* previous = region.clumps.get_prev(&clump);
          // With ink on both sides, the clump changes places inside its word. `next` being ink
          // also means that another clump follows it.
          if (previous && !clump_space_kind(*previous) && !clump_space_kind(*next))
            clump_move_before(clump, *previous, region.clumps.get_next(next),
                              line.upto(2) ? region.clumps.get_next(next) : nullptr, region.clumps);
          break;
        }
        case COPY: {
          OWNED_DLIST<CLUMP> copies;
          CLUMP* end = region.clumps.get_next(&clump);
          while (line.upto(3) && !clump_space_kind(*end)) end = region.clumps.get_next(end);
          letters_from_clump_range(clump, 1 + line.upto(3), *end, line.upto(20), clump.outlines.front(), region.clumps,
                                   copies);
          // The copies live in a list of their own; the line itself is checked below like after
          // any other step.
          expect_whole_letters(copies, true);
          break;
        }
        case RELEASE:
          clump_release(clump, region, line.upto(3) - 1);
          break;
        case DELETE_WORD:
          // The closing word without clumps must stay, so a list of one word is left alone.
          if (region.words.size() > 1) delete_word(*region.words.front(), region);
          break;
        default:
          break;
      }
      // Counts the rounds in which a step changed the number of clumps, to show that it did more
      // than return early.
      done[step] += region.clumps.size() != before;
      line.check();
      if (step < RELEASE) {
        EXPECT_EQ(line.ink(), ink);
      }
    }
  }
  // MOVE and COPY are left out, since they don't change the number of clumps in the line.
  for (const int step : {SPLIT, SPLIT_AT_CHOPS, PIECES, REBUILD, MERGE, RELEASE, DELETE_WORD})
    EXPECT_GT(done[step], 20) << step;
}

TEST(ClumpCutting, PiecesKnowWhereTheyWereCut) {
  const TRACED traced(bitmap_of({"#########", "#########", "#########"}));
  DLIST<CLUMP>& clumps = traced.root.clumps;
  CLUMP& left = *clump_from_outline(*traced.outlines[0]).release();
  clumps.append_at_end(&left);
  letter_for_clump(left, nullptr);
  // The split returns the new right part, 3 to 9; `left` keeps 0 to 3. The second cut does the
  // same to `middle` at 6.
  CLUMP& middle = *clump_split(left, {3, 3}, {0, -3}, clumps);
  OWNED_DLIST<CHOP_PT> chain;
  chop_pt_create({6, 3}, -1, false, *middle.outlines[0], 0, chain).value = 300;
  chop_pt_create({6, 0}, 1, false, *middle.outlines[0], 0, chain);
  CLUMP& right = *clump_split_at_chops(middle, chain, {0, -1}, clumps);

  const struct {
    const CLUMP& clump;
    i32 x0, x1, sides, strength;
    // The first letter covered the whole block. The cuts stretch it to 2 and then 3 clumps, and
    // `left` gets a letter of its own: {1, 3}. The letter of `middle` grows to 2 in the second
    // cut. A chain of value 300 gives strength 255, to the piece on its right.
    std::vector<i32> spans;
  } expected[] = {{left, 0, 3, PIECE_RIGHT, 0, {1, 3}},
                  {middle, 3, 6, PIECE_LEFT | PIECE_RIGHT, 0, {1, 2}},
                  {right, 6, 9, PIECE_LEFT, 255, {1}}};
  for (const auto& e : expected) {
    EXPECT_EQ(e.clump.box, I2BOX(e.x0, 0, e.x1, 3));
    EXPECT_EQ(e.clump.class_byte & (PIECE_LEFT | PIECE_RIGHT), e.sides);
    EXPECT_EQ(e.clump.chop_strength, e.strength);
    std::vector<i32> spans;
    for (const LETTER_REC* letter : e.clump.letters) spans.push_back(letter->clump_count);
    EXPECT_EQ(spans, e.spans);
    EXPECT_TRUE(letter_test_flags(*e.clump.letters.front(), LETTER_REC::OF_PIECE));
  }
}

}  // namespace
}  // namespace zenk
