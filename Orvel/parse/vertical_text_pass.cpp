#include "Orvel/parse/vertical_text_pass.h"

#include <algorithm>
#include <unordered_map>

#include "Core/debug/debug_image.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/blocking.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Orvel/records/page_context.h"

namespace zenk {

namespace {

bool is_placeholder(const POLY_REGN& region) {
  return region.type == IGNORE_REGN && region_test_flags(region, POLY_REGN::FROM_ZONE) && region.source_region;
}

void add_line(POLY_REGN& region) {
  auto* line = new LINE_REC;
  line->box = region.box;
  line->region = &region;
  line->extent = {region.box.x0, region.box.x0, region.box.x1, region.box.x1};
  region.lines.append_at_end(line);
  add_blocking_record(*line);
}

POLY_LIST& list_of(POLY_BASE* parent, POLY_LIST& tree) { return parent ? parent->children : tree; }

}  // namespace

// --- Held regions ---

HeldRegions::HeldRegions(BlockingJob& job, DIRECTION direction) : job_(job), direction_(direction) {
  if (direction == NONE) return;
  std::vector<POLY_REGN*> staying;
  for (std::size_t i = 0; i < job.text_regions.size(); ++i) {
    POLY_REGN& region = *job.text_regions[i];
    const bool is_vertical = region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
    if (region.type != TEXT_REGN || is_vertical != (direction == VERTICAL)) {
      staying.push_back(&region);
      continue;
    }
    POLY_BASE* const parent = region.parent;
    held_.push_back({nullptr, i});
    add_placeholders(region, parent);
    list_of(parent, job.tree).unlink(&region);
    held_.back().region.reset(&region);
    region.parent = nullptr;
    region.type = IGNORE_REGN;
  }
  job.text_regions = std::move(staying);
}

void HeldRegions::add_placeholders(POLY_REGN& region, POLY_BASE* parent) {
  for (const tagRECT& rect : polygon_rectangles(region)) {
    auto placeholder = std::make_unique<POLY_REGN>();
    vect_set_box(*placeholder, to_box(rect));
    placeholder->type = IGNORE_REGN;
    placeholder->text_state = placeholder->table_state = placeholder->block_state = STATE_NO;
    region_set_flags(*placeholder, POLY_REGN::FROM_ZONE);
    placeholder->source_region = &region;
    placeholder->parent = parent;
    if (direction_ == VERTICAL) add_line(*placeholder);
    job_.nontext_regions.push_back(placeholder.get());
    list_of(parent, job_.tree).insert_before(&region, placeholder.release());
  }
}

void HeldRegions::restore_held_regions() {
  if (held_.empty()) return;
  std::unordered_map<const POLY_REGN*, std::vector<POLY_REGN*>> placeholders;
  for (POLY_BASE* top : job_.tree)
    poly_tree_visit(*top, [&placeholders](POLY_BASE& node) {
      if (POLY_REGN* region = as_region(&node); region && is_placeholder(*region))
        placeholders[region->source_region].push_back(region);
    });

  for (HELD_REGION& held : held_) {
    POLY_REGN* const region = held.region.release();
    const std::vector<POLY_REGN*>& places = placeholders[region];
    region->type = TEXT_REGN;
    region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, direction_ == VERTICAL);
    region->parent = !places.empty() ? places[0]->parent : job_.tree.front();
    POLY_LIST& list = list_of(region->parent, job_.tree);
    if (places.empty())
      list.append_at_end(region);
    else
      list.insert_before(places[0], region);
    const std::size_t place = std::min(held.place, job_.text_regions.size());
    job_.text_regions.insert(job_.text_regions.begin() + static_cast<std::ptrdiff_t>(place), region);
    for (POLY_REGN* placeholder : places) {
      std::erase(job_.nontext_regions, placeholder);
      list_of(placeholder->parent, job_.tree).unlink(placeholder);
      delete placeholder;
    }
  }
  held_.clear();
}

// --- The turned page ---

namespace {

// A page with the same image, turned to the left by a quarter, for the stages that ask for the page behind an image.
std::unique_ptr<CPage> make_rotated_page(const PIXELS& image, u32 flags) {
  constexpr int QUARTER_TURN_LEFT = 4;
  constexpr u32 TEXT_ONLY = 0x10104;  // descriptor
  auto page = std::make_unique<CPage>();
  for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE}) {
    auto turned = std::make_unique<CImage>();
    if (!image.get_cimage() || !image.get_cimage()->RotateImageArea(*turned, nullptr, QUARTER_TURN_LEFT))
      return nullptr;
    page->Attach(index, turned.release());
  }
  LocateOrvelCtx& context = attach_page_context(std::make_unique<LocateOrvelCtx>(*page, TEXT_ONLY, flags));
  return context.load_view() == ERR_OK ? std::move(page) : nullptr;
}

// The tree lies turned while this lives.
class TurnedTree {
 public:
  TurnedTree(POLY_LIST& tree, I2COORD extent) : tree_(tree), extent_(extent) {
    for (POLY_BASE* top : tree_) poly_rotate_left(*top, extent_, true);
  }
  ~TurnedTree() {
    for (POLY_BASE* top : tree_) poly_rotate_right(*top, {extent_.y, extent_.x}, true);
  }
  TurnedTree(const TurnedTree&) = delete;
  TurnedTree& operator=(const TurnedTree&) = delete;

 private:
  POLY_LIST& tree_;
  I2COORD extent_;
};

// Polygons of text are made around other text, so the placeholders pass for text of one line meanwhile.
void placeholders_to_text_regions(BlockingJob& job) {
  for (POLY_REGN* region : job.nontext_regions) {
    if (!is_placeholder(*region)) continue;
    add_line(*region);
    add_blocking_record(*region);
    region->type = TEXT_REGN;
    region->text_state = STATE_YES;
    region_set_flags(*region, POLY_REGN::PLAIN_BOX);
    job.text_regions.push_back(region);
  }
}

void text_regions_to_placeholders(BlockingJob& job) {
  std::erase_if(job.text_regions, [](POLY_REGN* region) {
    const bool was_placeholder = region_test_flags(*region, POLY_REGN::FROM_ZONE) && region->source_region;
    if (was_placeholder) region->type = IGNORE_REGN;
    return was_placeholder;
  });
}

}  // namespace

void block_vertical_text(BlockingJob& job, HeldRegions& vertical_text) {
  vertical_text.restore_held_regions();
  const HeldRegions horizontal_text(job, HeldRegions::HORIZONTAL);
  const std::unique_ptr<CPage> page = make_rotated_page(job.image, job.flags);
  if (!page) return;
  const I2COORD extent{clamp_i16(job.image.x_size()), clamp_i16(job.image.y_size())};
  {
    const TurnedTree turned(job.tree, extent);
    BlockingJob pass{.image = page->engine_ctx->pixels,
                     .tree = job.tree,
                     .text_regions = job.text_regions,
                     .nontext_regions = job.nontext_regions,
                     .columns = page->engine_ctx->columns};
    pass.classifier = job.classifier;
    pass.flags = job.flags;
    pass.keep_table_text = job.keep_table_text;
    pass.legal_pleading = job.legal_pleading;
    pass.vertical_pass = true;
    BlockingPipeline(pass);
    if (!engine_state().cancelled()) {
      placeholders_to_text_regions(pass);
      PolygonPipeline(pass);
      text_regions_to_placeholders(pass);
    }
    for (POLY_REGN* region : job.text_regions) region_set_flags(*region, POLY_REGN::VERTICAL_TEXT);
  }
  set_debug_image(&job.image);
}

}  // namespace zenk
