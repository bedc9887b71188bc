// Blocking of pages whose text runs both ways: first the horizontal text, then what runs up and what runs down, each on
// a turned page.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/base/types.h"

namespace zenk {

struct BlockingJob;

// Text of one direction, out of the page while blocking works on the other.
//
// Placeholders keep its place in the tree and among the non-text blocks, one for each rectangle of a region, so that
// nothing grows into it.
class HeldRegions {
 public:
  enum DIRECTION { NONE, HORIZONTAL, VERTICAL };

  HeldRegions(BlockingJob& job, DIRECTION direction);
  HeldRegions(BlockingJob& job, const std::function<bool(const POLY_REGN&)>& is_held);
  ~HeldRegions() { restore_held_regions(); }
  HeldRegions(const HeldRegions&) = delete;
  HeldRegions& operator=(const HeldRegions&) = delete;

  bool empty() const { return held_.empty(); }
  void restore_held_regions();  // puts them back where their placeholders stand

 private:
  struct HELD_REGION {
    std::unique_ptr<POLY_REGN> region;
    std::size_t place;  // in the list of text regions
    bool is_vertical;
  };
  void add_placeholders(POLY_REGN& region, POLY_BASE* parent);

  BlockingJob& job_;
  std::vector<HELD_REGION> held_;
};

// Where nearly all text runs up or down, the rest does so, too: numbers below each other pass for level text.
void turn_level_rest(const std::vector<POLY_REGN*>& texts);

// Takes the text that runs up or down the page through the same steps as level text. Letters that stand one below the
// other get no lines. Nothing changes when the page cannot be turned.
void block_vertical_text(BlockingJob& job);

}  // namespace zenk
