/*
 * Uses the comparison of words to put the truth into the engine's page, and then reads the page
 * again. Words are first flagged as noise or as part of the truth, and letters of matched words
 * get their true codes; words with neither flag are then deleted, so the flags must be set before.
 * The remaining letters are classified anew. At the end the lines are divided again by the
 * reference boxes, between two passes of a comparison that shows which words became better or
 * worse.
 */
#include "Engine/truth/page_refinement.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/resegmentation.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/truth/alignment/letter_chain.h"
#include "Engine/truth/differences/diff_all.h"
#include "Engine/truth/reference_segmentation.h"
#include "Engine/truth/texts/marked_letters.h"
#include "Engine/truth/texts/truth_files.h"
#include "Engine/words/search/spelling.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "thresholds/comparison_thresholds.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// --- True characters ---

// The letters and gaps of the reading say what the truth says; all other letters over its clumps are no characters.
void mark_truth(const WORD_CHOICE& reading, const WORD_ALT& word, const POLY_REGN& region) {
  constexpr u16 NO_CHARACTER = CODE_REJECT;
  const CLUMP* const end = word.last_word->end_clump;
  // All letters are set to no character first, and those of the reading get their codes
  // afterwards; the other way round, the truth would be wiped out again. Clumps that are spaces
  // are left alone here, so a gap changes only if the reading has an entry for it.
  for (const CLUMP* clump = word.first_word->first_clump; clump && clump != end; clump = region.clumps.get_next(clump))
    if (!clump_space_kind(*clump))
      for (LETTER_REC* letter : clump->letters) set_reference_candidate(*letter, {&NO_CHARACTER, 1});
  for (const auto& [letter, choice] : reading.entries)
    if (letter && choice && letter->first_clump) {
      // A copy, so that the codes stay valid whatever the call does to the candidates of the
      // letter.
      const CHOICE codes = *choice;
      set_reference_candidate(*letter, choice_codes(codes));
    }
}

// A word to be spelled once the readings are forgotten. Both texts are copies for that reason:
// `read` comes from a reading that is gone by then.
struct UNREAD_WORD {
  std::u16string truth, read;
  WORD_ALT* word;
  POLY_REGN* region;
  LETTER_RANGE range;  // its letters on the engine's page
};

// Cuts the word until its letters spell the truth.
bool fix_characters(const UNREAD_WORD& unread, std::span<const u16> codes) {
  CLUMP* first = unread.word->first_word->first_clump;
  CLUMP* const end = unread.word->last_word->end_clump;
  const PIECE_READERS readers{classifier_set(), language_pack(), *unread.region, unread.word->font_index};
  // The reference boxes are tried first, and free cutting only when they fail. True means no more
  // than that another attempt at spelling is worthwhile.
  if (resegment_to_boxes(codes, first, end, readers) != RESEGMENTED::FAILED) return true;
  return first && chop_word(codes, *first, end, readers);
}

// What the letters of its clumps say, one by one.
std::u16string letters_of(const UNREAD_WORD& unread) {
  // Serves the log message only; a clump without a main letter or a top choice adds nothing.
  std::u16string text;
  const CLUMP* const end = unread.word->last_word->end_clump;
  for (const CLUMP* clump = unread.word->first_word->first_clump; clump && clump != end;
       clump = unread.region->clumps.get_next(clump))
    if (const LETTER_REC* letter = letter_first_main(clump->letters))
      if (const CHOICE* choice = letter_top_choice(*letter)) text += choice_code_label(*choice);
  return text;
}

void mark_unread_word(const UNREAD_WORD& unread, DIFF_PAGE& engine_page) {
  const std::vector<u16> codes(unread.truth.begin(), unread.truth.end());
  const auto spell = [&]() -> std::unique_ptr<WORD_CHOICE> {
    // Looked up at each call, since cutting the word in between may give it another first clump.
    CLUMP* first = unread.word->first_word->first_clump;
    return first ? spell_word_choice(codes, *first, unread.word->last_word->end_clump) : nullptr;
  };
  std::unique_ptr<WORD_CHOICE> reading = spell();
  // Only truths of up to `diffstr_cfs_enabled` characters are cut on trial. A longer one that the
  // present letters cannot spell stays unmarked, without a message.
  if (!reading && std::ssize(unread.truth) <= diffstr_cfs_enabled) {
    if (fix_characters(unread, codes)) reading = spell();
    if (!reading)
      global_log.logger("cfs failed to map %s to %s in %s", utf8(letters_of(unread)).c_str(),
                        utf8(unread.truth).c_str(), utf8(unread.read).c_str());
  }
  if (!reading) return;
  mark_truth(*reading, *unread.word, *unread.region);
  gt_letters_fill_word(engine_page, *reading, unread.range, *unread.word);
}

void mark_true_letters(const DIFF_ALL& set, REGIONS regions) {
  std::vector<UNREAD_WORD> unread;
  for (const auto& item : set.str.engine_items()) {
    const GT_LETTER& letter = set.engine_page->letters[item->range.first];
    // Only matched words have a truth that can be put into their letters; added, split, joined and
    // tangled ones are passed over.
    const bool is_pair = item->state == DIFF_ITEM::PAIR || item->state == DIFF_ITEM::RIGHT;
    if (!is_pair || !letter.word || !letter.word->last_word || !letter.region) continue;
    const WORD_CHOICE* top = letter.word->readings.front();
    // Here the winning reading itself says the truth. It must be used now, because the readings
    // are forgotten after this loop.
    if (item->state == DIFF_ITEM::RIGHT && top) {
      mark_truth(*top, *letter.word, *letter.region);
      continue;
    }
    const LETTER_RANGE range = item->links.front().partner->range;
    // A truth with a wildcard does not say which letters stand there, so it cannot be spelled.
    std::u16string truth = letter_range_text(*set.gt_page, range.first, range.end);
    if (truth.find(static_cast<char16_t>(ANY_TEXT)) == truth.npos)
      unread.push_back({std::move(truth), top ? top->text : u"", letter.word, letter.region, item->range});
  }
  // This stands between the two loops on purpose: the first still needs the readings, and the
  // second cuts and spells words whose old readings must be gone.
  for (POLY_REGN* region : regions) forget_readings(*region);
  for (const UNREAD_WORD& word : unread) mark_unread_word(word, *set.engine_page);
}

// --- Noise ---

// Words without a partner may still hold each other's text, as when a word was read in two far places. Pairs are taken
// by how much of the true word was found, the best first.
std::vector<u8> find_noise(const DIFF_ALL& set) {
  constexpr i32 ENOUGH = 3;  // points for each letter that speak for a pair by themselves
  const DIFF_ITEMS &truth = set.str.gt_items(), &read = set.str.engine_items();
  // Indexed by the place of the engine's item. Only items that are ALONE start as noise, and each
  // one that finds a true word below is cleared again.
  std::vector<u8> is_noise(read.size());
  std::vector<DIFF_ITEM*> unmatched;
  for (const auto& item : read)
    if (item->state == DIFF_ITEM::ALONE) is_noise[item->place] = 1, unmatched.push_back(item.get());

  std::vector<std::vector<DIFF_LINK>> found;
  for (const auto& item : truth) {
    if (item->state != DIFF_ITEM::ALONE || unmatched.empty()) continue;
    const i32 length = item->range.length();
    const CHAIN_LETTERS letters(*set.gt_page, item->range);
    std::vector<DIFF_LINK> links;
    for (DIFF_ITEM* candidate : unmatched) {
      const i32 score = chain_score(letters, *set.engine_page, candidate->range).score;
      // For a true word of 5 letters, a score of 5 is too little, 6 to 14 counts only as the first
      // link or if it beats the last one in the list, and 15 or more is always offered. The score
      // travels in the link's `type`.
      if (score > length && (score >= ENOUGH * length || links.empty() || links.back().type < score))
        link_list_insert_typed(links, {item.get(), candidate, item->range, candidate->range, score}, ENOUGH * length);
    }
    if (!links.empty()) found.push_back(std::move(links));
  }

  std::vector<const DIFF_LINK*> by_share;
  for (const auto& links : found)
    for (const DIFF_LINK& link : links) by_share.push_back(&link);
  // The score for each letter of the true word. A score of 15 for 4 letters, 3.75, goes before 24
  // for 8 letters, 3.0, so long words do not win by length alone.
  const auto share = [](const DIFF_LINK* link) {
    return static_cast<f32>(link->type) / static_cast<f32>(link->range.length());
  };
  std::ranges::stable_sort(by_share, std::greater(), share);
  std::vector<u8> has_partner(truth.size());
  for (const DIFF_LINK* link : by_share) {
    // Each word is taken once on either side. The candidates all started as noise, so a cleared
    // flag means that a better pair already has this one.
    if (has_partner[link->item->place] || !is_noise[link->partner->place]) continue;
    has_partner[link->item->place] = 1;
    is_noise[link->partner->place] = 0;
  }
  return is_noise;
}

// An item may hold the letters of two words: one that runs over a line's end.
void mark_noise(const DIFF_ALL& set) {
  const std::vector<u8> is_noise = find_noise(set);
  for (const auto& item : set.str.engine_items())
    for (i32 i = item->range.first; i < item->range.end; ++i)
      if (WORD_ALT* word = set.engine_page->letters[i].word) {
        // Both flags are written, so that what an earlier run left is replaced. Where letters of
        // two items belong to the same word, the later item decides.
        word_alt_set_flag(*word, WORD_ALT::JUNK, is_noise[item->place]);
        word_alt_set_flag(*word, WORD_ALT::OF_TRUTH, !is_noise[item->place]);
      }
}

// Deletes the words that are neither noise nor of the truth. The word before them ends the line in their place.
void prune_words(POLY_REGN& region) {
  const WORD_REC* kept = nullptr;
  // The last word of the region ends the loop and is itself neither tested nor deleted.
  for (WORD_REC* word = region.words.front(); word && word != region.words.back();) {
    const WORD_ALT* found = nullptr;
    for (const WORD_ALT* alternative : word->alternatives)
      if (word_alt_test_flag(*alternative, WORD_ALT::JUNK) || word_alt_test_flag(*alternative, WORD_ALT::OF_TRUTH)) {
        found = alternative;
        break;
      }
    // Goes on behind the whole flagged alternative, which may cover several words; those within it
    // are kept too. One that leads back to the same word is not followed, as the loop would not
    // end.
    if (found && found->next_word != word) {
      kept = found->last_word;
      word = found->next_word;
      continue;
    }
    WORD_REC* const next = region.words.get_next(word);
    // The space after the last kept word takes over for what is deleted behind it. If two words go
    // after it and the second ended the line, the first turns the space into a TAB, and the second
    // makes it a LINE_END and clears the TAB.
    if (CLUMP* space = kept ? kept->end_clump : nullptr) {
      if (word->end_clump && clump_test_flags(*word->end_clump, CLUMP::LINE_END)) {
        clump_set_flags(*space, CLUMP::LINE_END);
        clump_set_flags(*space, CLUMP::TAB, false);
        // The line is closed now, so words deleted from the next line must not change this space.
        kept = nullptr;
      } else if (!clump_test_flags(*space, CLUMP::LINE_END)) {
        clump_set_flags(*space, CLUMP::TAB);
      }
    }
    delete_word(*word, region);
    // Fetched before the deletion, since the deleted word can no longer lead to its neighbour.
    word = next;
  }
}

// --- Reading again ---

void reclassify(POLY_REGN& region) {
  const LangPack& pack = language_pack();
  for (const WORD_REC* word : region.words) {
    // Ends the work on this region only; refine_page still goes through its later steps.
    if (engine_state().cancelled()) return;
    for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump; clump = region.clumps.get_next(clump))
      for (LETTER_REC* letter : clump->letters) {
        // Spaces have nothing to classify, and FORCED letters keep the candidates they have.
        if (clump_space_kind(*clump) || letter_test_flags(*letter, LETTER_REC::FORCED)) continue;
        if (letter_test_flags(*letter, LETTER_REC::CLASSIFIED))
          classset_reclassify_letter(classifier_set(), *letter, word->word_value, region);
        else
          classset_classify_letter(classifier_set(), *letter, word->word_value, region);
        // Done for letters read for the first time and for those read again alike, since both have
        // new results that the combined candidates and scores must follow.
        lp_make_combined(pack, *letter, word->word_value, lp_letter_context(*letter, region.clumps), region);
        lp_letter_seg_scores_at(pack, *letter, region);
      }
  }
}

}  // namespace

void refine_page(DIFF_ALL& set, REGIONS regions) {
  mark_noise(set);
  mark_true_letters(set, regions);
  global_log.logger("Noise markup complete");
  for (POLY_REGN* region : regions) prune_words(*region);
  global_log.logger("Destroy complete");
  for (POLY_REGN* region : regions) reclassify(*region);
  prepare_gt_regions(regions);
  // Pass 0 has to see the page before the lines are divided again, and pass 1 after it; what
  // differs between them is then the effect of the new division. The regions are prepared before
  // each pass, because their readings were forgotten in the meantime.
  set.str.reclass_compare(regions, 0);
  global_log.logger("Refine...");
  for (POLY_REGN* region : regions) {
    forget_readings(*region);
    refbox_resegment_lines(*region);
  }
  prepare_gt_regions(regions);
  set.str.reclass_compare(regions, 1);
  global_log.logger("Classify complete");
}

}  // namespace zenk
