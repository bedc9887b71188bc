// Mixed-raster layers of a page as they pass between engine and host: text as a sharp mask with its colours, the paper
// behind it as a small picture, photographs as pictures of their own.
#pragma once

#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

class CPage;

// The mark of a page whose layers somebody has asked for. It ends with the page, or with DeleteMrcInfo.
struct MrcClass {
  CPage* page = nullptr;  // whose slot holds it

  explicit MrcClass(CPage& of_page) : page(&of_page) {}
  virtual ~MrcClass() = default;
};

// Which layers are wanted.
enum LAYER_REQUEST : u16 {
  REQUEST_SELECTOR = 0x1,  // made in any case: the others need it
  REQUEST_FOREGROUND = 0x2,
  REQUEST_BACKGROUND = 0x4,
  REQUEST_ALL_LAYERS = 0x7,
  // How far foreground and background are reduced when no setting says it; the lowest bit of each counts.
  REQUEST_FOREGROUND_HALF = 0x8,
  REQUEST_FOREGROUND_THIRD = 0x10,
  REQUEST_FOREGROUND_QUARTER = 0x20,
  REQUEST_BACKGROUND_HALF = 0x40,
  REQUEST_BACKGROUND_THIRD = 0x80,
  REQUEST_BACKGROUND_QUARTER = 0x100,
};

enum LAYER_KIND : u32 { LAYER_KIND_BACKGROUND = 0, LAYER_KIND_FOREGROUND = 1, LAYER_KIND_IMAGETTE = 2 };
inline constexpr u32 MRC_NO_SINGLE_COLOUR = 0x1000000;

// Layers are drawn by their kinds: background, pictures, foreground. Whoever holds the set owns the images, and ends it
// with DeleteMrcLayers.
struct MrcLayer {
  CImage* image = nullptr;                       // 8 or 24 bit; null for a mask in one colour
  f64 left = 0, top = 0, right = 0, bottom = 0;  // its place, in pixels of image 2
  CImage* mask = nullptr;                        // 1 bit, set where the layer shows; null: everywhere
  u32 colour = MRC_NO_SINGLE_COLOUR;             // 0x00BBGGRR
  u32 kind = LAYER_KIND_BACKGROUND;
};
static_assert(sizeof(MrcLayer) == 56);

struct MrcLayerSet {
  MrcLayer* layers = nullptr;
  i32 count = 0;
  i32 reserved = 0;
};
static_assert(sizeof(MrcLayerSet) == 16);

// A layer as an image file in memory, and its place on the first one before scaling.
struct MrcMemLayer {
  u8* data = nullptr;
  i32 size = 0;  // bytes
  i32 left = 0, top = 0, right = 0, bottom = 0;
  i32 reserved = 0;
};
static_assert(sizeof(MrcMemLayer) == 32);

// The first entry is the page in black and white; the others are laid on it. Places are multiplied by the numerators
// and divided by the denominators.
struct MrcMemLayerSet {
  MrcMemLayer* entries = nullptr;
  i32 count = 0;
  i32 xScaleNum = 0, yScaleNum = 0, xScaleDen = 0, yScaleDen = 0;
  u16 bitsPerPixel = 24;  // of the page that is made
};

}  // namespace zenk
