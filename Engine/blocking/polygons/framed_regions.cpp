/*
 * Turns open frames around listed regions into boxes or pictures, inner frames before the ones
 * around them, so that an outer frame is judged by what its inner frames have become. A converted
 * frame gets a type that the search no longer accepts, which is what ends the loop. Conversion
 * changes job.others, so the search through it starts afresh after each find. Texts are asked
 * last: a frame still open by then has no region of job.others directly in it.
 */
#include "Engine/blocking/polygons/framed_regions.h"

#include <algorithm>

#include "Core/ocrclass/regions/region_tree.h"

namespace zenk {

namespace {

POLY_REGN* frame_to_convert(POLY_BASE* node) {
  POLY_REGN* region = as_region(node);
  const bool is_open = region && region_test_flags(*region, POLY_REGN::FRAME) && region->type != PICTURE_REGN &&
                       region->type != BOX_REGN;
  return is_open ? region : nullptr;
}

// What a reader would miss if its frame became a picture.
bool is_content(const POLY_REGN& region) {
  const bool is_dirt = region.type == NOISE_REGN || region.type == IGNORE_REGN;
  return region.type == TEXT_REGN || region.type == BOX_REGN ||
         (is_dirt && region_test_flags(region, POLY_REGN::FROM_ZONE));
}

void become(POLYGON_JOB& job, POLY_REGN& frame, REGION_TYPE type) {
  frame.type = type;
  // The box is copied because the call changes the region it comes from. PLAIN_BOX then makes
  // make_region_polygons leave this outline alone, and the single block box matches it.
  set_region_box(frame, I2BOX(frame.box));
  region_set_flags(frame, POLY_REGN::PLAIN_BOX);
  frame.lines.delete_all();
  frame.lines.append_at_end(make_block_box(frame, frame.box).release());
  if (std::ranges::find(job.others, &frame) == job.others.end()) job.others.push_back(&frame);
}

void become_picture(POLYGON_JOB& job, POLY_REGN& frame) {
  // Walks a copy, as ending a region changes the job's lists. The lists merged here give way to
  // one plain box in become().
  for (POLY_REGN* region : REGION_LIST(job.others)) {
    if (region->parent != &frame) continue;
    region_merge_lists(frame, *region);
    end_region(job, *region);
  }
  become(job, frame, PICTURE_REGN);
  region_set_flags(frame, POLY_REGN::FRAME);
  frame.block_state = STATE_YES;
}

// The only thing of any size in the frame, when that is a box as large as the frame: then they are one.
POLY_REGN* box_in_frame(const POLY_REGN& frame, i32 margin) {
  POLY_BASE* only = nullptr;
  for (POLY_BASE* child : frame.children) {
    const i32 width = child->box.width(), height = child->box.height();
    // Specks are passed over: a child counts from 7 by 4 pixels in either direction.
    if (!(width > 6 && height > 3) && !(height >= 7 && width >= 4)) continue;
    if (only) return nullptr;
    only = child;
  }
  POLY_REGN* box = as_region(only);
  // The margin is a twentieth of an inch, 15 pixels at 300 dpi: in a frame 400 wide the box must
  // be wider than 385.
  const bool is_same = box && box->type == BOX_REGN && box->box.width() > frame.box.width() - margin &&
                       box->box.height() > frame.box.height() - margin && !region_test_flags(*box, POLY_REGN::FRAME) &&
                       frame.parent && poly_color(*box) == poly_color(frame);
  return is_same ? box : nullptr;
}

void convert_framed_region(POLYGON_JOB& job, POLY_REGN& frame) {
  bool holds_content = false, holds_picture = false;
  for (const POLY_BASE* child : frame.children) {
    const POLY_REGN* region = as_region(child);
    if (!region) continue;
    holds_content |= is_content(*region);
    if (is_picture(*region)) holds_picture = subtree_all_graphic(*region);
  }
  if (!holds_content && holds_picture) {
    become_picture(job, frame);
  } else if (POLY_REGN* box = box_in_frame(frame, job.dpi / 20)) {
    region_set_flags(*box, POLY_REGN::FRAME | POLY_REGN::PLAIN_BOX);
    poly_set_color(*box, poly_color(frame));
    // The children, the box among them, move up to the frame's parent before the frame ends.
    poly_add_children(*frame.parent, frame.children);
    end_region(job, frame);
  } else {
    become(job, frame, BOX_REGN);
  }
}

// Frames in a frame come first.
void convert_with_inner_frames(POLYGON_JOB& job, POLY_REGN& frame) {
  REGION_LIST frames{&frame};
  // Goes by index because the list grows on the way. Inner frames land behind outer ones, so
  // taking them from the back converts the innermost first.
  for (std::size_t i = 0; i < frames.size(); ++i)
    for (POLY_BASE* child : frames[i]->children)
      if (POLY_REGN* inner = frame_to_convert(child)) frames.push_back(inner);
  while (!frames.empty()) {
    convert_framed_region(job, *frames.back());
    frames.pop_back();
  }
}

}  // namespace

bool subtree_all_graphic(const POLY_REGN& root) {
  bool all = true;
  poly_tree_visit(root, [&](const POLY_BASE& node) {
    const POLY_REGN* region = as_region(&node);
    if (!region || !all) return false;
    // The root itself is not tested. Only pictures are entered, so what lies in a region of
    // another kind is not looked at.
    all = region == &root || !is_content(*region);
    return region == &root || is_picture(*region);
  });
  return all;
}

bool convert_framed_regions(POLYGON_JOB& job) {
  bool any_converted = false;
  for (bool found = true; found;) {
    found = false;
    for (const POLY_REGN* region : job.others)
      if (POLY_REGN* frame = frame_to_convert(region->parent)) {
        convert_with_inner_frames(job, *frame);
        found = any_converted = true;
        // The conversion may have added to or taken from the list under this loop, so its
        // iterators must not be used again.
        break;
      }
  }
  for (const POLY_REGN* text : job.texts)
    if (POLY_REGN* frame = frame_to_convert(text->parent)) become(job, *frame, BOX_REGN);
  return any_converted;
}

}  // namespace zenk
