// In which colour each piece of ink was printed.
//
// The edge of a stroke is mixed with its paper, and thin strokes are all edge. So a piece has the colour of those of
// its pixels that are least like the paper around it.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "host/image/image.h"

namespace zenk {

struct INK_PIECE {
  tagRECT box;
  u32 pixels = 0;
  RGB8 colour, ground;
};

class INK_LABELS;

class INK_COLOURS {
 public:
  // `page` is grey or colour and as large as `ink`, which must outlive this; `paper` is the page without its ink, as
  // deep and of any size. Costs O(pixels of ink).
  INK_COLOURS(const CImage& ink, const CImage& page, const CImage& paper);
  ~INK_COLOURS();
  std::span<const INK_PIECE> pieces() const { return pieces_; }
  // Adds each piece to the 1-bit image that `layers` names for it, below 0 to none. The images are as large as `ink`.
  void draw(std::span<const i32> layers, std::span<CImage> images) const;

 private:
  void measure(const CImage& page, const CImage& paper);

  std::unique_ptr<INK_LABELS> labels_;
  std::vector<u32> index_;  // of the piece, by its label
  std::vector<INK_PIECE> pieces_;
};

// Takes out the pieces of a 1-bit image that are somewhere thicker than so many pixels: solid areas, shadows, the black
// around a sheet. Letters, rules and drawings stay. Costs O(pixels / 64 * thickness).
RECERR remove_solid_pieces(CImage& ink, i32 thickness);

}  // namespace zenk
