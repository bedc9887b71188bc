// Operations on images: contours, runs, pixel logic, binarising, skew and rule lines.
//
// Those that answer a RECERR give 0, ERR_NO_IMAGE or ERR_NO_MEMORY, and leave their target untouched on failure. "In
// place" replaces the pixels of the image. Every operation may run on several threads at once.
#pragma once

#include <memory>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

// --- Contours ---

// The edge of an ink component, or of a hole in one, as unit steps along pixel edges: 0 +x, 1 -y, 2 -x, 3 +y.
//
// An outer contour starts at the lower left corner of the leftmost pixel of its lowest row with code 0 and runs
// counter-clockwise on the page; a hole starts at the lower left corner of its lowest row with code 1 and runs
// clockwise. A pixel alone has four codes, area 1 and a box of 1 x 1.
struct Contour {
  I2BOX box;
  i16 start_x = 0;  // the start's y is box.y1
  bool hole = false;
  i32 area = 0;        // enclosed pixels, positive for holes too
  i32 parent = -1;     // index of the contour around it: an outer contour for a hole, a hole for an island; -1: none
  u32 steps = 0;       // how many codes
  u32 first_byte = 0;  // of its codes in ContourTree::codes
};

// Contours as one array and their codes as another, so that a page of 100,000 specks is two blocks of memory.
struct ContourTree {
  std::vector<Contour> contours;  // in raster order of their first pixel: parents come before their children
  std::vector<u8> codes;          // four a byte, the first one in the lowest bits; a contour begins with a byte of its
                                  // own, and the spare bits of its last byte are 0
  const u8* packed_codes(const Contour& c) const { return codes.data() + c.first_byte; }
  int code(const Contour& c, u32 step) const { return packed_codes(c)[step / 4] >> (step % 4 * 2) & 3; }
};

// All contours of an area (null: the whole image) of a 1-bit image. Ink is connected over corners, paper only over
// edges; pixels outside the area count as paper. Costs O(pixels / 64 + corners of the contours). `stopped` is asked on
// the way; after a yes, what comes back is not whole.
ContourTree ImageSegmentContour(const PIXELS& image, const I2BOX* area, bool (*stopped)() = nullptr);

// The same for the areas of one colour in an 8-bit image, which cover all of it. The contour around an area hangs below
// the hole that it lies in, or below nothing; a hole hangs below its area's contour. Areas are connected over edges,
// and over a corner unless the two pixels there are another, darker area that is. Costs O(pixels / 8 + changes of
// colour).
ContourTree ImageSegmentColor(const PIXELS& image, const I2BOX* area, bool (*stopped)() = nullptr);
// The index of the area within an outer contour of it.
inline u8 colour_within(const PIXELS& image, const Contour& c) { return *image.image_data(c.start_x, c.box.y1 - 1); }

// The codes of the contour that passes the pixel corner `start`, one a byte, from there on; the number of steps, or
// minus the missing room. 0 when none passes. Pixels outside `clip` count as paper.
int ImageContur(const PIXELS& image, I2COORD start, u8* codes, int capacity, const I2BOX* clip);

// The box of each ink component, corners connected, in raster order of their first pixels. After a yes of `stopped`
// some are missing.
std::vector<tagRECT> ImageSegmentation(const CImage& image, const tagRECT* area, bool (*stopped)() = nullptr);

// --- Runs and counts ---

// Ink runs [start, end) of a row, clipped to [x_from, x_to), at most `max_runs`; their number.
int GetRuns(const PIXELS& image, i32 row, i32 x_from, i32 x_to, int max_runs, i16 (*runs)[2]);
// 1 bit: counts[0] paper, counts[1] ink; 8 bit: 256 counts. The area (null: all) is clipped; ERR_NO_IMAGE and zero
// counts when nothing is left of it.
RECERR ImageHistogram(const CImage& image, const tagRECT* area, u32* counts);
std::vector<u32> ImageProfileH(const CImage& image);  // ink pixels in each column
bool IsImgEmpty(const CImage& image);                 // no ink

// --- Pixel logic and morphology: 1 bit, in place. A smaller second image covers its own area ---

RECERR AndImgs(CImage& target, const CImage& other);
RECERR OrImgs(CImage& target, const CImage& other);
RECERR XorImgs(CImage& target, const CImage& other);
RECERR ImageInvert(CImage& image);  // 8 and 24 bit: 255 - v
RECERR ImgDilatation8(CImage& image);
RECERR ImgErosion8(CImage& image);
RECERR ImgDilatation4(CImage& image);
RECERR ImgErosion4(CImage& image);
RECERR Median(CImage& image);  // ink where at least 5 of the 3 x 3 pixels are
// A pixel becomes ink when table[code] is not 0; bit 3 * row + column of the code is the pixel's neighbour there (row 0
// above, column 0 left; outside the image is paper). `second`, a smaller 8-bit map of the same page, limits the filter
// to its cells that are not 0.
RECERR CustomFilt9(CImage& image, const CImage* second, const u8 table[512]);
// Removes ink components no wider and no higher than n pixels, then the same for holes. kind: 1 ink, 2 holes, 3 both;
// n up to 15. What the area cuts stays. `stopped` is asked on the way; after a yes, the rest of the image stays as it
// is.
RECERR DespecklePepperSalt(CImage& image, const tagRECT* area, int kind, int n, bool (*stopped)() = nullptr);
// Takes the halftone dots, or what a scanner made of them, off areas of an even grey, and leaves the print on them
// whole. Photographs and bars of charts stay. Pages without dots cost next to nothing. `scanned` is the grey or colour
// image of the same size that this one was made of, if there is one; `stopped` as above.
RECERR RemoveTints(CImage& image, const CImage* scanned = nullptr, bool (*stopped)() = nullptr);
// Draws the edges of dark bands again where light letters run into them, so that these are holes like the others.
RECERR CloseDarkBands(CImage& image);
// Ink of a single pixel, and holes of one. Costs next to nothing.
i64 CountLonePixels(const PIXELS& image);

// --- Binarising, depth and scale ---

// The page binariser. Brightness 50 is neutral, less makes more ink; with a `threshold` other than 0 all that is darker
// is ink, else the page decides, place by place; `enhancement` 3 works at twice the resolution, and with
// ALL_HAIRLINES thin light strokes are ink even where letters seem whole without them. Blank paper stays blank.
inline constexpr int ALL_HAIRLINES = 0x100;
RECERR ImgConvert2BW_1(const CImage& in, int, int brightness, int threshold, int enhancement, CImage& out);
// The same, a little darker, so that pale rules stay.
RECERR CreateBwForLineDet(const CPage& page, const CImage& in, CImage& out);
// Cuts an area out, scales it and changes its depth. 1 to 8 bit: ink 0, paper 255; 8 to 1: below 128 is ink.
RECERR ImgTransform(const CImage& in, const tagRECT* area, const tagSIZE* size, int bpp, CImage& out, int stretch = 3);
RECERR ImgConvert1to8LUT(const CImage& in, const u8 lut[2], CImage& out);  // lut[0] for paper, lut[1] for ink
// 8 bit with a palette of 256 entries; grey and 1-bit sources get a grey ramp. Deterministic.
RECERR ImgTransformPalette(const CImage& in, const tagRECT* area, const tagSIZE* size, CImage& out);
inline void GetRGB(int& r, int& g, int& b) { r = 77, g = 150, b = 29; }  // weights of grey, in 256ths

// --- Skew, orientation, rule lines ---

i32 ImgAskSlope(const CPage& page);  // skew of the page's images in thousandths, dy / dx
// Which way up the text of an image stands: 1 upright, 3 upside down, 0 undecided.
RECERR ImageOrientDetect(const CPage* page, const CImage& bw, int, i32& rotation, int);

struct RECLINE {
  i32 x1 = 0, y1 = 0, x2 = 0, y2 = 0;
  u32 reserved = 0;
  u16 width = 0;
  u16 pad = 0;
  u32 reserved2 = 0;
  i32 style = 0;
  u32 reserved3[2] = {};
};
static_assert(sizeof(RECLINE) == 40);

// Rules along one direction (0 horizontal, 1 vertical) inside an area (null: all): strokes of ink of an even thickness
// of at most `max_width`, `fill_percent` of their length covered, the length within the limits (maximum 0: none). Lines
// run to the right or down along the middle of their ink; they end one past its last pixel.
RECERR ImgSearchLine(const CImage& bw, int direction, const tagRECT* area, std::vector<RECLINE>& out, i32 min_length,
                     i32 max_length, i32 max_width, i32 fill_percent);
// Erases a rule along the line, and leaves the strokes that cross it.
RECERR ImgRemoveLine(CImage& image, I2COORD p1, I2COORD p2);

}  // namespace zenk
