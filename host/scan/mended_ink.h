// The ink of a scan while it is mended. Private to host/.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "host/image/ink_labels.h"

namespace zenk {

// Several steps ask for the boxes of its pieces, and most change nothing: they are looked for again only when one has.
class MENDED_INK {
 public:
  explicit MENDED_INK(CImage bits) : bits_(std::move(bits)) {}

  const CImage& bits() const { return bits_; }
  CImage& change() { return pieces_.reset(), bits_; }
  const std::vector<tagRECT>& pieces() {
    if (!pieces_) pieces_ = INK_LABELS::boxes_of(bits_);
    return *pieces_;
  }

 private:
  CImage bits_;
  std::optional<std::vector<tagRECT>> pieces_;
};

}  // namespace zenk
