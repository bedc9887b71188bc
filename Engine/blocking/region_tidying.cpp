#include "Engine/blocking/region_tidying.h"

#include <algorithm>
#include <span>
#include <unordered_set>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/regions/reading/entry_lists.h"
#include "Engine/blocking/baselines/sublines.h"
#include "Engine/blocking/records/blocking_check.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/address_cards.h"
#include "Engine/blocking/tidy/column_joins.h"
#include "Engine/blocking/tidy/columns/column_estimate.h"
#include "Engine/blocking/tidy/columns/text_gutters.h"
#include "Engine/blocking/tidy/dashed_numbers.h"
#include "Engine/blocking/tidy/drawings.h"
#include "Engine/blocking/tidy/graphic_edge_split.h"
#include "Engine/blocking/tidy/hanging_terms.h"
#include "Engine/blocking/tidy/index_columns.h"
#include "Engine/blocking/tidy/line_spacing_join.h"
#include "Engine/blocking/tidy/merge_in_column.h"
#include "Engine/blocking/tidy/regions/region_map.h"
#include "Engine/blocking/tidy/regions/region_merge.h"
#include "Engine/blocking/tidy/regions/region_split.h"
#include "Engine/blocking/tidy/side_by_side_join.h"
#include "Engine/blocking/tidy/split_by_column.h"
#include "Engine/blocking/tidy/stray_marks.h"
#include "Engine/blocking/tidy/text_blocks.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/settings.h"

namespace zenk {

namespace {

class Tidying {
 public:
  Tidying(BlockingJob& job, REGION_LIST& texts, TEXT_SIZES& page_sizes)
      : job_(job),
        texts_(texts),
        page_sizes_(page_sizes),
        others_(job.nontext_regions),
        pass_{job.gradient, job.one_line_regions, job.flags},
        dpi_(job.image.x_resolution()) {
    others_.insert(others_.end(), job.text_regions.begin(), job.text_regions.end());
  }

  void run() {
    show("Sublines", "RegnTidy\nSJ by Spacing\n-\n-", 2);
    collect_ignore_regions();
    forget(join_pictures_along_rule(texts_, others_, dpi_));
    Boxup(texts_, nullptr, pass_.one_line_regions, pass_.flags);
    const REGION_LIST numbers = part_at_gutters();
    join_dashed_number(texts_, dpi_, pass_.one_line_regions);
    REGION_LIST entries = take_entries();
    take_index(entries);
    take_addresses(entries);
    if (!job_.keep_table_text) split_above_rows(texts_, pass_);
    rows_ = job_.keep_table_text ? rows_of_texts(texts_) : join_table_rows();
    remove_stray_marks(job_, texts_, rows_);  // a speck between two columns would pass for what reaches over both
    tidy_texts();
    texts_.insert(texts_.end(), entries.begin(), entries.end());
    texts_.insert(texts_.end(), numbers.begin(), numbers.end());
  }

 private:
  // A step of the tidying. Behind some the developer sees the page, and the job may end.
  struct STEP {
    void (Tidying::*run)();
    const char *done = nullptr, *next = nullptr;
  };
  static std::span<const STEP> steps();

  void tidy_texts() {
    for (const auto& [run, done, next] : steps()) {
      (this->*run)();
      if (done) show(done, next);
      if (engine_state().cancelled()) return;
    }
  }

  void join_pieces_of_drawings() { forget(join_drawings(texts_, rows_, others_, dpi_)); }
  void split_at_spaces() { split_by_spacing(texts_, pass_); }
  void split_at_rules() { split_by_rule_lines(texts_, pass_, dpi_); }
  void drop_stacks() {
    if (!pass_.one_line_regions && !asks_for_vertical()) demote_isolated_stacks(texts_, others_, dpi_);
  }
  void join_rows_of_tables() {
    if (!job_.keep_table_text) join_table_rows();
  }
  void join_numbers_and_labels() {
    if (job_.keep_table_text) return;
    join_overlapping_regions(texts_, job_.columns, pass_.one_line_regions);
    join_number_column(join_job());
    join_label_column(join_job());
  }
  void join_single_lines() {
    if (!job_.keep_table_text) join_one_line_regions(texts_, pass_.one_line_regions);
  }
  void join_texts_of_boxes() {
    if (pass_.one_line_regions) join_stacked_box_texts(texts_, job_.nontext_regions, pass_.one_line_regions, dpi_);
  }
  void drop_strokes() {
    if (!pass_.one_line_regions && asks_for_vertical() && !(pass_.flags & DECOMP_LENIENT)) drop_strokes_on_pictures();
  }
  void split_misfits() {
    split_at_column_jump(texts_, pass_, dpi_);
    split_at_wide_line(texts_, pass_, dpi_);
  }
  void split_long_texts() { split_by_max_lines(texts_, static_cast<i32>(job_.max_line_count), pass_.skew); }
  void split_beside_pictures() {
    if (!pass_.one_line_regions && asks_for_vertical())
      split_at_graphic_edges(texts_, job_.nontext_regions, job_.columns, pass_, dpi_);
  }

  // The numbers in the gutters stay columns of their own: they belong to the lines on both sides.
  REGION_LIST part_at_gutters() {
    REGION_LIST numbers;
    if (pass_.one_line_regions || job_.keep_table_text) return numbers;
    if (split_at_gutters(texts_, numbers, job_.glimpse, pass_, dpi_)) {
      make_sublines(job_, texts_, page_sizes_);  // which may add lines: they have no boxes yet
      Boxup(texts_, nullptr, pass_.one_line_regions, pass_.flags);
    }
    return numbers;
  }

  // Entries of lists side by side are whole as page parse has found them, but for those that follow each other without
  // a space. By their lines alone, short ones would pass for rows of a table that runs on over all lists.
  REGION_LIST take_entries() {
    REGION_LIST entries;
    if (pass_.one_line_regions || job_.keep_table_text) return entries;
    for (const ENTRY_LIST& list : find_entry_lists(texts_)) {
      entries.insert(entries.end(), list.terms.begin(), list.terms.end());
      for (POLY_REGN* explanation : list.explanations) {
        const std::vector<LINE_REC*> lines(explanation->lines.begin(), explanation->lines.end());
        for (std::size_t i = 1; i < lines.size(); ++i) {
          const auto begins_there = [&](const POLY_REGN* term) { return are_level(*term->lines.front(), *lines[i]); };
          if (std::ranges::none_of(list.terms, begins_there)) continue;
          if (POLY_REGN* upper = split_region_at_widest_gap(*explanation, *lines[i - 1], pass_.skew, lines[i]))
            entries.push_back(upper);
        }
        entries.push_back(explanation);
      }
    }
    if (entries.empty()) return entries;
    const std::unordered_set<const POLY_REGN*> taken(entries.begin(), entries.end());
    std::erase_if(texts_, [&taken](const POLY_REGN* text) { return taken.contains(text); });
    Boxup(entries, nullptr, pass_.one_line_regions, pass_.flags);
    return entries;
  }

  // Each column is read by itself, whatever stands level in the next.
  void take_index(REGION_LIST& entries) {
    if (pass_.one_line_regions || job_.keep_table_text) return;
    for (REGION_LIST& column : find_index_columns(texts_, job_.glimpse)) {
      std::ranges::stable_sort(column, {}, [](const POLY_REGN* text) { return text->box.y0; });
      POLY_REGN* upper = nullptr;
      for (POLY_REGN* text : column) {
        const bool goes_on =
            upper && upper->parent == text->parent && text->box.y0 - upper->box.y1 < 2 * blocking_of(*upper)->spacing;
        if (goes_on) {
          merge_regions(*upper, *text, texts_, pass_.one_line_regions);
        } else {
          std::erase(texts_, text);
          entries.push_back(upper = text);
        }
      }
    }
  }

  void take_addresses(REGION_LIST& entries) {
    if (pass_.one_line_regions || job_.keep_table_text) return;
    for (const REGION_LIST& card : find_address_cards(texts_)) {
      for (std::size_t i = 1; i < card.size(); ++i) merge_regions(*card[0], *card[i], texts_, pass_.one_line_regions);
      std::erase(texts_, card[0]);
      entries.push_back(card[0]);
    }
  }

  void show(const char* done, const char* next, i32 level = 3) const {
    check_blocking(job_.tree, texts_, done);
    show_page(level, done, next, STAGE_KIND::SAME);
  }
  bool asks_for_vertical() const { return pass_.flags & DECOMP_VERTICAL; }
  JOIN_JOB join_job() const { return {texts_, others_, job_.columns, dpi_, pass_}; }

  void forget(const DISSOLVED& regions) {
    for (const auto& region : regions) std::erase(job_.nontext_regions, region.get());
  }

  // What is read across although it stands far apart: numbers and their lines, things and their prices.
  ROWS_OF_TEXTS join_table_rows() {
    const JOIN_JOB job = join_job();
    TextBlocks blocks(job);
    join_labels(blocks);  // first: they follow each other as lines do, and stand as close to their texts as words
    join_cut_lines(blocks);
    join_entries_at_tab(blocks);
    join_hanging_terms(blocks);
    join_spaced_lines(blocks);
    join_table_columns(blocks);
    return std::move(blocks).take_rows();
  }

  // What reaches over several columns is no one text. A host that knows of text on the page has not said that it is a
  // single column: newspapers come with that word as well. What is joined later leaves the columns as they are.
  void part_columns() {
    POLY_LIST table_columns;
    split_at_wide_line(texts_, pass_, dpi_);
    mark_picture_captions(texts_, job_.nontext_regions, dpi_, job_.image.x_size());
    make_column_regions({.tree = job_.tree,
                         .texts = texts_,
                         .dpi = dpi_,
                         .skew = pass_.skew,
                         .flags = pass_.flags,
                         .textual_pdf = job_.textual_pdf},
                        job_.columns, table_columns);
    show("Estimate", "Split by Col\n-", 4);
    if (split_by_column(texts_, job_.columns, pass_, dpi_)) make_sublines(job_, texts_, page_sizes_);
    show("Split By Col", "Merge in Col\n-", 4);
    if (!job_.keep_table_text) merge_in_column(job_.tree, texts_, table_columns, pass_, dpi_);
    show("Columns", "HJoin\n-\n-");
  }

  void join_lines() {
    if (!job_.keep_table_text) join_by_line_spacing(texts_, pass_.skew, pass_.one_line_regions);
  }
  void join_rows() {
    if (!job_.keep_table_text) hjoin_regions(join_job());
  }

  // Noise that may be put out as nothing at all is not to be touched, and no text is joined across it.
  void collect_ignore_regions() const {
    for (POLY_BASE* top : job_.tree)
      poly_tree_visit(*top, [](POLY_BASE& node) {
        POLY_REGN* region = as_region(&node);
        if (!region) return false;
        const bool is_refused =
            region->text_state == STATE_NO && region->table_state == STATE_NO && region->block_state == STATE_NO;
        if (region->type == NOISE_REGN && is_refused && !region_test_flags(*region, POLY_REGN::FRAME)) {
          region->type = IGNORE_REGN;
          region->block_state = STATE_YES;
        }
        return region->type != IGNORE_REGN;
      });
  }

  // A frame around a word or two within a text.
  void dissolve_small_frames() {
    for (const POLY_REGN* text : REGION_LIST(texts_)) {
      if (!text->parent) continue;
      REGION_LIST frames;
      for (POLY_BASE* node : text->parent->children) {
        POLY_REGN* frame = as_region(node);
        const bool is_frame = frame && frame->type != TEXT_REGN && region_test_flags(*frame, POLY_REGN::FRAME);
        if (is_frame && std::min(frame->box.width(), frame->box.height()) < dpi_ && text->box.contains(frame->box))
          frames.push_back(frame);
      }
      for (POLY_REGN* frame : frames) {
        std::erase(others_, frame);
        std::erase(job_.nontext_regions, frame);
        poly_add_children(*frame->parent, frame->children);
        take_out_of_tree(*frame);
      }
    }
  }

  void drop_strokes_on_pictures() {
    const I2BOX page(0, 0, job_.image.x_size(), job_.image.y_size());
    for (POLY_REGN* region : job_.nontext_regions)  // the map is painted by boxes
      if (region->lines.empty()) box_up_nontext_region(*region, pass_.flags);
    RegionMap map(page.width(), page.height());
    draw_region_map(map, page, texts_, others_);
    demote_elongated_text_on_graphics(texts_, others_, dpi_, map);
  }

  // The host may want to see no text of fewer letters.
  void drop_small_texts() {
    constexpr i32 LEAST_SIZE = 4;  // pixels, of a letter
    const i32 least = sts_DecompMinCharCount;
    if (least < 1) return;
    std::erase_if(texts_, [least](POLY_REGN* region) {
      if (region->text_state != STATE_UNDECIDED || !region->parent || region->lines.size() >= least) return false;
      i32 letters = 0;
      for (LINE_REC* line : region->lines)
        for (const CLUMP* clump : blocking_of(*line).clumps)
          letters += clump->box.width() > LEAST_SIZE && clump->box.height() > LEAST_SIZE;
      if (letters >= least) return false;
      region->type = NOISE_REGN;
      return true;
    });
  }

  BlockingJob& job_;
  REGION_LIST& texts_;
  TEXT_SIZES& page_sizes_;
  REGION_LIST others_;  // whatever else stands on the page
  ROWS_OF_TEXTS rows_;
  const SPLIT_PASS pass_;
  const i32 dpi_;
};

// What each step reads and writes. All of them work on the texts, with their lines.
std::span<const Tidying::STEP> Tidying::steps() {
  static constexpr STEP STEPS[] = {
      {&Tidying::join_pieces_of_drawings},  // rows of texts, pictures -> drawings with the words in them
      {&Tidying::part_columns},             // texts, pictures -> the page's columns; texts that reach over none
      {&Tidying::join_rows},                // half lines -> whole ones: first, as half a line has no next one below it
      {&Tidying::split_at_spaces},          // distances of lines -> texts without a wide space inside
      {&Tidying::split_at_rules, "SJ by Spacing", "Join by Linespacing\n-"},  // rules -> texts on one side of each
      {&Tidying::drop_stacks},                                       // stacks of letters far from text -> pictures
      {&Tidying::join_lines, "Join by Linespacing", "HJoin\n-\n-"},  // distances of lines -> whole paragraphs
      {&Tidying::join_rows_of_tables},  // columns, which are whole now although their lines stand far apart -> rows
      {&Tidying::join_rows, "HJoin", "RL Split\n-\n-"},
      {&Tidying::dissolve_small_frames},  // frames around a word -> nothing: the word belongs to its text
      {&Tidying::split_at_rules},
      {&Tidying::split_at_spaces, "RL Split", "LS Join\n-\n-"},
      {&Tidying::join_lines},
      {&Tidying::join_numbers_and_labels, "LS Join", "Join 1Line\n-\n-"},  // texts that overlap, numbers -> their lines
      {&Tidying::join_single_lines, "Join 1Line", "HJoin(2)\n-\n-"},  // lines that were left alone -> texts near them
      {&Tidying::join_rows},
      {&Tidying::join_texts_of_boxes},  // where each region is a box of a form: what stands in one box
      {&Tidying::drop_strokes},         // long thin texts on pictures -> pictures
      {&Tidying::split_misfits},        // columns, widths of lines -> texts that keep to one column
      {&Tidying::drop_small_texts},     // the host's least number of letters -> noise
      {&Tidying::split_long_texts},     // the host's largest number of lines
      {&Tidying::split_beside_pictures, "HJoin(2)",
       "Re-Sort Regns\n-\n-"},  // edges of pictures -> texts above and beside
  };
  return STEPS;
}

}  // namespace

bool RegnTidy(BlockingJob& job, REGION_LIST& texts, TEXT_SIZES& page_sizes) {
  const auto has_changed = [](const POLY_REGN* region) { return region_test_flags(*region, POLY_REGN::CHANGED); };
  for (POLY_REGN* region : texts) region_set_flags(*region, POLY_REGN::CHANGED, false);
  const std::size_t before = texts.size();
  REGION_LIST in_order = job.text_regions;
  const std::unordered_set<const POLY_REGN*> tidied(texts.begin(), texts.end());
  std::erase_if(job.text_regions, [&tidied](const POLY_REGN* region) { return tidied.contains(region); });
  Tidying(job, texts, page_sizes).run();
  const bool any_changed = texts.size() != before || std::ranges::any_of(texts, has_changed);
  if (any_changed)
    job.text_regions.insert(job.text_regions.end(), texts.begin(), texts.end());
  else
    job.text_regions = std::move(in_order);
  return any_changed;
}

}  // namespace zenk
