// Blocking of pages whose text runs both ways: first the horizontal text, then the vertical one on a turned page.
#pragma once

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
  ~HeldRegions() { restore_held_regions(); }
  HeldRegions(const HeldRegions&) = delete;
  HeldRegions& operator=(const HeldRegions&) = delete;

  bool empty() const { return held_.empty(); }
  void restore_held_regions();  // puts them back where their placeholders stand

 private:
  struct HELD_REGION {
    std::unique_ptr<POLY_REGN> region;
    std::size_t place;  // in the list of text regions
  };
  void add_placeholders(POLY_REGN& region, POLY_BASE* parent);

  BlockingJob& job_;
  DIRECTION direction_;
  std::vector<HELD_REGION> held_;
};

// The second pass, for the regions that the first one has held back. Nothing changes when the page cannot be turned.
void block_vertical_text(BlockingJob& job, HeldRegions& vertical_text);

}  // namespace zenk
