/*
 * Sorts a page's text regions by the way they run, then turns the region tree by a quarter so that
 * upward and downward text can each go through line making as if it were level.
 * block_vertical_text picks the sets and hands each to block_turned, which swaps the other text
 * for placeholders, turns the tree and calls make_text_lines with a turned page. The ends of
 * scopes undo this: the tree turns back first, then the held text returns. Both passes share the
 * job's tree and its two region lists, which are rebuilt from the tree at the end.
 */
#include "Orvel/parse/vertical_text_pass.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "Core/debug/debug_image.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Core/ocrclass/regions/turned_text.h"
#include "Engine/blocking/blocking.h"
#include "Engine/blocking/lines/upright_text.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/blocking/text_lines.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Orvel/records/page_context.h"
#include "host/scan/letter_sense.h"

namespace zenk {

namespace {

// The source pointer ties a placeholder to the text it stands for; an ignored zone without one is
// left alone when text is restored.
bool is_placeholder(const POLY_REGN& region) {
  return region.type == IGNORE_REGN && region_test_flags(region, POLY_REGN::FROM_ZONE) && region.source_region;
}

// Gives a region one line as large as its box. With x0 = 10 and x1 = 90 the extent becomes 10, 10,
// 90, 90. The list takes over the line.
void add_line(POLY_REGN& region) {
  std::unique_ptr<LINE_REC> line = make_text_line(&region);
  line->box = region.box;
  line->extent = {region.box.x0, region.box.x0, region.box.x1, region.box.x1};
  region.lines.append_at_end(line.release());
}

// A region without a parent stands at the top level, so its siblings are the tree itself.
POLY_LIST& list_of(POLY_BASE* parent, POLY_LIST& tree) { return parent ? parent->children : tree; }

}  // namespace

// --- Held regions ---

HeldRegions::HeldRegions(BlockingJob& job, DIRECTION direction)
    : HeldRegions(job, [direction](const POLY_REGN& region) {
        // NONE matches no region, so such an object holds nothing and its restore returns at once.
        const bool is_vertical = region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
        return direction != NONE && is_vertical == (direction == VERTICAL);
      }) {}

// Moves each matching text region out of the tree and into held_, which owns it until the restore.
// Other regions, including those in the list that are not text, stay in their old order.
HeldRegions::HeldRegions(BlockingJob& job, const std::function<bool(const POLY_REGN&)>& is_held) : job_(job) {
  std::vector<POLY_REGN*> staying;
  for (std::size_t i = 0; i < job.text_regions.size(); ++i) {
    POLY_REGN& region = *job.text_regions[i];
    if (region.type != TEXT_REGN || !is_held(region)) {
      staying.push_back(&region);
      continue;
    }
    POLY_BASE* const parent = region.parent;
    // The index is the one in the full list, before anything is taken out; the restore relies on
    // these indices rising. The owner is filled in only after the unlink, as the tree holds the
    // region until then.
    held_.push_back({nullptr, i, region_test_flags(region, POLY_REGN::VERTICAL_TEXT)});
    // Must come before the unlink, because the placeholders are inserted in front of the region
    // itself.
    add_placeholders(region, parent);
    list_of(parent, job.tree).unlink(&region);
    held_.back().region.reset(&region);
    region.parent = nullptr;
    region.type = IGNORE_REGN;
  }
  job.text_regions = std::move(staying);
}

void HeldRegions::add_placeholders(POLY_REGN& region, POLY_BASE* parent) {
  // A region that is not a plain box gives several rectangles, which end up side by side in the
  // tree where the region stood.
  for (const tagRECT& rect : polygon_rectangles(region)) {
    auto placeholder = std::make_unique<POLY_REGN>();
    vect_set_box(*placeholder, to_box(rect));
    placeholder->type = IGNORE_REGN;
    placeholder->text_state = placeholder->table_state = STATE_NO;
    placeholder->block_state = STATE_YES;  // its outline stays
    region_set_flags(*placeholder, POLY_REGN::FROM_ZONE);
    // Serves as the key by which the restore finds its way back. It stays valid because held_
    // keeps the region alive.
    placeholder->source_region = &region;
    placeholder->parent = parent;
    add_line(*placeholder);
    job_.nontext_regions.push_back(placeholder.get());
    // The tree owns the placeholder from here on; the entry in the non-text list is a plain
    // pointer.
    list_of(parent, job_.tree).insert_before(&region, placeholder.release());
  }
}

// Can be called early: held_ is empty afterwards, so the call from the destructor then does
// nothing.
void HeldRegions::restore_held_regions() {
  if (held_.empty()) return;
  std::unordered_map<const POLY_REGN*, std::vector<POLY_REGN*>> placeholders;
  // Placeholders are looked up in the tree as it is now, not remembered from the start, so a
  // region follows its placeholders if they were given another parent meanwhile.
  for (POLY_BASE* top : job_.tree)
    poly_tree_visit(*top, [&placeholders](POLY_BASE& node) {
      if (POLY_REGN* region = as_region(&node); region && is_placeholder(*region))
        placeholders[region->source_region].push_back(region);
    });

  for (HELD_REGION& held : held_) {
    POLY_REGN* const region = held.region.release();
    const std::vector<POLY_REGN*>& places = placeholders[region];
    region->type = TEXT_REGN;
    region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, held.is_vertical);
    // With no placeholder left, the region goes under the first top node, at the end of its
    // children. This needs a tree that is not empty.
    region->parent = !places.empty() ? places[0]->parent : job_.tree.front();
    POLY_LIST& list = list_of(region->parent, job_.tree);
    if (places.empty())
      list.append_at_end(region);
    else
      list.insert_before(places[0], region);
    // Inserting in rising order rebuilds the old list. From A B C D with B and D held, A C stays;
    // B goes in at 1, then D at 3, which gives A B C D again. If the list has shrunk meanwhile,
    // the index is cut to its end.
    const std::size_t place = std::min(held.place, job_.text_regions.size());
    job_.text_regions.insert(job_.text_regions.begin() + static_cast<std::ptrdiff_t>(place), region);
    for (POLY_REGN* placeholder : places) {
      // The plain pointer has to leave the non-text list before the placeholder is deleted, or it
      // would dangle.
      std::erase(job_.nontext_regions, placeholder);
      list_of(placeholder->parent, job_.tree).unlink(placeholder);
      delete placeholder;
    }
  }
  held_.clear();
}

// --- The turned page ---

namespace {

// A page with the same image, turned by a quarter, for the stages that ask for the page behind an image.
std::unique_ptr<CPage> make_rotated_page(const PIXELS& image, bool to_right, u32 flags) {
  constexpr int QUARTER_TURN_RIGHT = 2, QUARTER_TURN_LEFT = 4;
  constexpr u32 TEXT_ONLY = 0x10104;  // descriptor
  auto page = std::make_unique<CPage>();
  // Each of the two image slots gets a turned image of its own, since the page takes over what is
  // attached. A missing image or a failed turn gives null.
  for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE}) {
    auto turned = std::make_unique<CImage>();
    if (!image.get_cimage() ||
        !image.get_cimage()->RotateImageArea(*turned, nullptr, to_right ? QUARTER_TURN_RIGHT : QUARTER_TURN_LEFT))
      return nullptr;
    page->Attach(index, turned.release());
  }
  LocateOrvelCtx& context = attach_page_context(std::make_unique<LocateOrvelCtx>(*page, TEXT_ONLY, flags));
  return context.load_view() == ERR_OK ? std::move(page) : nullptr;
}

// The tree lies turned while this lives.
class TurnedTree {
 public:
  // The extent is that of the page before the turn.
  TurnedTree(POLY_LIST& tree, I2COORD extent, bool to_right) : tree_(tree), extent_(extent), to_right_(to_right) {
    turn(extent_, to_right_);
  }
  // Turning back starts from the turned page, so the sides are swapped: a page of 2000 by 3000
  // lies as 3000 by 2000 by then.
  ~TurnedTree() { turn({extent_.y, extent_.x}, !to_right_); }
  TurnedTree(const TurnedTree&) = delete;
  TurnedTree& operator=(const TurnedTree&) = delete;

 private:
  void turn(I2COORD extent, bool to_right) {
    for (POLY_BASE* top : tree_) {
      (to_right ? poly_rotate_right : poly_rotate_left)(*top, extent, true);
      poly_tree_visit(*top, [&](POLY_BASE& node) {
        // Clumps are turned separately for each region, with the same extent and direction as the
        // outlines.
        if (POLY_REGN* region = as_region(&node)) turn_blocking_clumps(*region, extent, to_right);
      });
    }
  }

  POLY_LIST& tree_;
  I2COORD extent_;
  bool to_right_;
};

using REGION_SET = std::unordered_set<const POLY_REGN*>;

// Blocks one set of texts on a turned page. Text that runs up becomes level by a turn to the
// right, text that runs down by a turn to the left, hence runs_up doubles as the direction of the
// turn.
void block_turned(BlockingJob& job, const REGION_SET& texts, bool runs_up, bool is_whole_sheet) {
  if (texts.empty()) return;
  // Made before anything is held or turned, so a failure here leaves the job as it was.
  const std::unique_ptr<CPage> page = make_rotated_page(job.image, runs_up, job.flags);
  if (!page) return;
  // Declared outside the inner block so that it outlives the turned tree. Held regions are out of
  // the tree and do not turn with it; they may return only once their placeholders lie upright
  // again.
  const HeldRegions others(job, [&](const POLY_REGN& region) { return !texts.contains(&region); });
  {
    const TurnedTree turned(job.tree, {clamp_i16(job.image.x_size()), clamp_i16(job.image.y_size())}, runs_up);
    // The flag is off while lines are made, so that the turned text counts as level, and is set
    // again below along with the way it runs.
    for (POLY_REGN* region : job.text_regions) region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, false);
    // A label takes no part in how the page's pictures lie.
    std::vector<POLY_REGN*> none, &pictures = is_whole_sheet ? job.nontext_regions : none;
    BlockingJob pass{.image = page->engine_ctx->pixels,
                     .tree = job.tree,
                     .text_regions = job.text_regions,
                     .nontext_regions = pictures,
                     .columns = page->engine_ctx->columns};
    pass.classifier = job.classifier;
    pass.flags = job.flags;
    pass.keep_table_text = job.keep_table_text;
    pass.legal_pleading = job.legal_pleading;
    make_text_lines(pass);
    for (POLY_REGN* region : job.text_regions) {
      region_set_flags(*region, POLY_REGN::VERTICAL_TEXT);
      region_set_flags(*region, POLY_REGN::RUNS_UP, runs_up);
    }
  }
  // The turned page is destroyed on return, so the debug image is set to the job's own.
  set_debug_image(&job.image);
}

// So much of a page's text runs one way that a few words seem to run another way by chance only.
constexpr i32 NEARLY_ALL = 4;

// Clumps stand in for letters in the votes below.
i32 letters_of(const POLY_REGN& text) { return text.clumps.size(); }

}  // namespace

// Acts from four vertical letters to each level one: 80 against 20 is enough, 79 is not. Regions
// whose text_state is STATE_YES still count in the vote but keep their direction.
void turn_level_rest(const std::vector<POLY_REGN*>& texts) {
  i64 vertical = 0, level = 0;
  for (const POLY_REGN* text : texts)
    if (text->type == TEXT_REGN)
      (region_test_flags(*text, POLY_REGN::VERTICAL_TEXT) ? vertical : level) += letters_of(*text);
  if (vertical < NEARLY_ALL * level) return;
  for (POLY_REGN* text : texts) {
    const bool is_free = text->type == TEXT_REGN && text->text_state != STATE_YES;
    if (!is_free || region_test_flags(*text, POLY_REGN::VERTICAL_TEXT)) continue;
    region_set_flags(*text, POLY_REGN::VERTICAL_TEXT);
    for (CLUMP* clump : text->clumps) {
      clump_set_flags(*clump, CLUMP::VERTICAL);
      // The band of a line lies across its run, so for vertical text it is taken from x instead of
      // y.
      clump->band_top = clump->box.x0, clump->band_bottom = clump->box.x1;
    }
  }
}

// How capitals and figures lie, a block of them hardly tells; all letters of the sheet do.
VERTICAL_DIRECTION direction_of_sheet(const PIXELS& image) {
  // One quarter to upright means the text runs up, three mean down. Anything else, a missing image
  // included, gives STACKED, on which the caller changes nothing.
  const std::vector<u32>& languages = engine_state().lang_list;
  const i32 quarters = image.get_cimage() ? quarters_to_upright(TEXT_LAY(*image.get_cimage(), image.x_resolution()),
                                                                {languages.begin(), languages.end()})
                                          : 0;
  return quarters == 1   ? VERTICAL_DIRECTION::UP
         : quarters == 3 ? VERTICAL_DIRECTION::DOWN
                         : VERTICAL_DIRECTION::STACKED;
}

void block_vertical_text(BlockingJob& job) {
  REGION_SET up, down, stacked;
  i64 letters_up = 0, letters_down = 0, letters_stacked = 0, letters_across = 0;
  for (const POLY_REGN* text : job.text_regions) {
    if (text->type != TEXT_REGN) continue;
    // Vertical regions without clumps join none of the three sets and add nothing to the count.
    if (!region_test_flags(*text, POLY_REGN::VERTICAL_TEXT) || text->clumps.empty()) {
      letters_across += letters_of(*text);
      continue;
    }
    const VERTICAL_DIRECTION direction = vertical_text_direction(*text);
    (direction == VERTICAL_DIRECTION::UP ? up : direction == VERTICAL_DIRECTION::DOWN ? down : stacked).insert(text);
    if (direction == VERTICAL_DIRECTION::UP) letters_up += letters_of(*text);
    if (direction == VERTICAL_DIRECTION::DOWN) letters_down += letters_of(*text);
    if (direction == VERTICAL_DIRECTION::STACKED) letters_stacked += letters_of(*text);
  }
  // The whole sheet is asked only if some text seems to run down and turned text clearly prevails.
  // With 30 letters up, 50 down and 10 others, 80 exceeds 40; if the sheet says up, the counts
  // become 80 and 0, and the next step moves the downward regions over.
  if (!down.empty() && letters_up + letters_down > NEARLY_ALL * (letters_stacked + letters_across)) {
    const VERTICAL_DIRECTION direction = direction_of_sheet(job.image);
    if (direction == VERTICAL_DIRECTION::UP) letters_up += std::exchange(letters_down, 0);
    if (direction == VERTICAL_DIRECTION::DOWN) letters_down += std::exchange(letters_up, 0);
  }
  // The counts must differ by more than four times, so at most one of the two merges happens: 41
  // against 10 merges, 40 against 10 does not. The losing set is left empty and its pass returns
  // at once.
  if (letters_up > NEARLY_ALL * letters_down) up.merge(down);
  if (letters_down > NEARLY_ALL * letters_up) down.merge(up);
  // The two figures of a page number could stand one below the other as well.
  if (std::max(letters_up, letters_down) > NEARLY_ALL * letters_stacked)
    (up.size() > down.size() ? up : down).merge(stacked);
  // Stacked letters do not count here, even if their regions have just joined a pass.
  const bool is_whole_sheet = letters_up + letters_down > letters_across;
  block_turned(job, up, true, is_whole_sheet);
  if (!engine_state().cancelled()) block_turned(job, down, false, is_whole_sheet);
  // With stacked text alone no pass has run, and the lists stay as they are.
  if (up.empty() && down.empty()) return;
  job.text_regions.clear();  // each pass has put its own texts into order
  job.nontext_regions.clear();
  // Held text is back in the tree by now, so the rebuilt lists cover it as well.
  region_tree_regroup(job.tree, job.text_regions, job.nontext_regions, job.keep_table_text);
}

}  // namespace zenk
