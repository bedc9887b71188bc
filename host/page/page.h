// The host's page: its images, zones, lines, frames and letters.
//
// The host owns the page and keeps it alive for every call. The engine hangs its own records into the slots at the end
// of CPage; this layer never looks inside them.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"
#include "host/page/letters.h"
#include "host/page/table.h"

namespace zenk {

struct LocateOrvelCtx;
struct MrcClass;
struct PDF_INFO;
struct POLY_BASE;
struct PRINTED_TEXT;

#pragma pack(push, 2)
// A rule line of the page, left to right or top to bottom.
struct RLINE {
  i32 x1 = 0, y1 = 0, x2 = 0, y2 = 0;
  u16 width = 1;                // thickness
  u32 style = 1;                // 0 none, 1 simple, 2 double, 3 dashed, 4 dotted, 5 side of a box
  u32 colour = DEFAULT_COLOUR;  // 0x00BBGGRR, or NO_COLOUR
  u32 kind = 0;                 // 0 undefined, 1 rule, 2 underline, 3 leader, 4 splitter, 5 frame, 6 junk
  u16 flags = 1;                // RLINE_* below
  u32 extra = 0;                // copied
};
#pragma pack(pop)
static_assert(sizeof(RLINE) == 36);
enum RLINE_FLAG : u16 {
  RLINE_HORIZONTAL = 0x1,
  RLINE_VERTICAL = 0x2,
  RLINE_DIRECTION = 0x3,
  RLINE_FAR_SIDE = 0x4,
  RLINE_FRAME_SIDE = 0x8,
  RLINE_IN_WORDS = 0x10,
  RLINE_BOX_TOP = 0x20,
  RLINE_BOX_BOTTOM = 0x40,
  RLINE_BOX_LEFT = 0x80,
  RLINE_BOX_RIGHT = 0x100,
};
const char* border_style_name(u32 style);  // "Simple", "Dash" ...
const char* line_type_name(u32 kind);      // "rule", "underline" ...
// The prefix, and "red,green,blue", "UNDEF" or "DEFAULT".
std::string colour_text(const char* prefix, u32 colour);

enum ZONETYPE : i32 {
  WT_FLOW = 0,
  WT_TABLE = 1,
  WT_GRAPHIC = 2,
  WT_AUTO = 3,
  WT_IGNORE = 4,
  WT_FORM = 5,
  WT_VERTTEXT = 6,
  WT_LEFTTEXT = 7,
  WT_RIGHTTEXT = 8,
};
const char* zone_type_name(i32 type);  // "Text", "Table", "Graphic" ...

enum ZONE_FLAG : u32 {
  ZONE_INVERSE = 1,
  ZONE_FROM_USER = 2,
  ZONE_BACKGROUND = 4,
  ZONE_FROM_TAGS = 8,  // of a PDF page, as the next two
  ZONE_WHOLE_PARAGRAPH = 16,
  ZONE_TABLE_CELL = 32,
  ZONE_MAY_BE_TURNED = 64,  // its text runs up or down the page, or a picture looks like such text
  ZONE_MIXED_COLOUR = 2048,
};

// User zones and OCR zones alike.
struct CZone {
  tagRECT rect;  // bounding box
  i32 type = WT_FLOW;
  i32 filling_method = 0;         // 0, 1 ordinary; 2, 7 dot matrix; 3, 10, 11 not read by this engine; 16 made zones
  i32 module = 0;                 // recognition module; 14, 17 another module's table; 15 this engine
  i32 value_a = 0;                // 16 in the whole-page PDF zone
  std::vector<tagRECT> rects;     // the exact area; a blank zone has none
  std::shared_ptr<CTable> table;  // copies of a zone share it: write through `set_cell_fill`
  i32 value_b = 0;                // the zone's attribute, carried to the engine's region and back
  u32 colour = NO_COLOUR;         // from 0x1000000 on none; 0x2000000 mixed
  i32 user_zone = -1, order = 0;
  u32 zflags = 0;   // ZONE_FLAG
  u16 flags16 = 0;  // bit 0 zone mark, 0x80 sure text
  u32 options = 0;  // 0x1000000 made from a user zone
  u16 seq = 0;
  u8 section = 0;
  std::array<i32, 2> languages{-1, -1};  // a negative one ends the list
  std::string field_name;
  POLY_BASE* region = nullptr;  // the engine's, never owned

  // Text in lines or in cells. Where less counts as such, the place says so.
  bool HoldsText() const { return type != WT_GRAPHIC && type != WT_AUTO && type != WT_IGNORE; }
  void AddRect(i32 left, i32 top, i32 right, i32 bottom);
  void SetRects(std::span<const tagRECT> list);  // the list and the box
  void SetSeq(u16 value) { seq = value; }
  void set_cell_fill(int cell, u32 colour);  // of this zone alone
  bool RectInZone(const tagRECT& r) const;   // wholly inside the union of the rectangles
  bool RectInZone(const I2BOX& box) const { return RectInZone(to_rect(box)); }
  bool PntInZone(i32 x, i32 y) const;
};
using _ZONE = CZone;

// What is left of a rectangle when others are cut out of it: pieces without common pixels, from top to bottom.
std::vector<tagRECT> rect_without(const tagRECT& rect, std::span<const tagRECT> cut);

// Which image of a page is which. An ordinary scan has no image 0.
enum PAGE_IMAGE : IMAGEINDEX {
  IMAGE_PDF_INPUT = 0,     // separate input image of some PDF pages
  IMAGE_TEMPORARY = 1,     // of a temporary page
  IMAGE_PREPROCESSED = 2,  // colour, grey or 1 bit
  IMAGE_PAGE_PARSE = 3,    // 1 bit
  IMAGE_OCR = 4,           // 1 bit, as large as 3; letters and zones have its coordinates
  IMAGE_LAYER = 7,         // a further 1-bit image of the mixed-raster steps
  PAGE_IMAGES = 8,
};

struct IMG_INFO {
  i32 width = 0, height = 0, x_res = 0, y_res = 0, bpp = 0;
};

struct PAGE_BEND;

// Bits of a page by number, as hosts set them.
enum PAGE_FLAG : int {
  // The page came as its host has prepared it. Rules are then sought in its 1-bit image, never in its source. Its noise
  // map counts as good at any resolution, and is handed over; page parse leaves it unread all the same.
  PAGE_AS_PREPARED = 3,
  PAGE_OF_WHITEBOARD = 6,
  PAGE_IN_LOCATION = 9,  // lowered when zone location ends
};
enum MORE_PAGE_FLAG : int {
  PAGE_IS_MACHINE_PAGE = 1,
  PAGE_IS_SAMPLE = 2,  // a part of a page, read on trial to see what makes more sense of it
};
enum PREPROC_FLAG : u32 {
  PREPROC_GREY = 2,           // image 2 has greys
  PREPROC_WITHOUT_TINTS = 4,  // the dots of printed greys are gone
  PREPROC_INVERTED = 2048,    // image 2 is light on dark
  PREPROC_MACHINE_PAGE = 0x40000000,
  PREPROC_OF_HOST = 0x33800000,  // what a page made of another one takes along; nothing here asks for it
};

using LANG_ENA = u32;  // 1 = enabled
inline constexpr int LANGUAGE_NUMBERS = 127;

class CPage {
 public:
  CPage();
  ~CPage();  // calls on_delete first, so that a page that dies early leaks nothing
  CPage(const CPage&) = delete;
  CPage& operator=(const CPage&) = delete;

  // The page, or null when the address is no living page.
  static CPage* CheckHandle(void* page);

  // --- Images ---
  CImage* GetImage(int index) const;  // null when absent; makes nothing
  // As GetImage, but makes image 3 out of 2 and 4 out of 3 when they are missing.
  CImage* CreateImage(int index);
  void Attach(int index, CImage* image);  // the page owns it from now on
  void DropImage(int index) { Attach(index, nullptr); }
  tagSIZE GetImgSize(int index) const;  // 0, 0 without that image

  // --- State ---
  u32 GetPageDescriptor() const { return descriptor_; }
  void SetPageDescriptor(u32 v) { descriptor_ = v; }
  bool GetPageFlag(int n) const { return page_flags_ >> n & 1; }
  void SetPageFlag(int n, bool on) { page_flags_ = (page_flags_ & ~(1u << n)) | static_cast<u32>(on) << n; }
  bool GetMoreFlag(int n) const { return more_flags_ >> n & 1; }
  void SetMoreFlag(int n, bool on) { more_flags_ = (more_flags_ & ~(1u << n)) | static_cast<u32>(on) << n; }
  u32 GetPreprocFlags(u32 mask) const { return preproc_flags_ & mask; }
  void SetPreprocFlags(u32 mask, u32 value) { preproc_flags_ = (preproc_flags_ & ~mask) | (value & mask); }
  i32 GetInversion() const { return inversion_; }  // 1: the page came light on dark
  void SetInversion(i32 v) { inversion_ = v; }
  i32 GetRotation() const { return rotation_; }  // rotation code 1 to 4
  void SetRotation(i32 v) { rotation_ = v; }
  i32 GetSlope() const { return slope_; }
  void SetSlope(i32 v) { slope_ = v, knows_slope_ = true; }
  bool KnowsSlope() const { return knows_slope_; }  // else nobody has measured it
  i32 GetActSlope() const { return slope_; }
  void SetPageGradient(f32 v) { gradient_ = v; }
  f32 GetPageGradient() const { return gradient_; }
  i32 GetPage() const { return number_; }
  void SetPage(i32 v) { number_ = v; }
  const char* GetPathName() const { return path_.empty() ? nullptr : path_.c_str(); }  // UTF-8
  void SetPathName(std::string path) { path_ = std::move(path); }
  CImage* GetNoiseMap() const { return noise_map_.get(); }  // a byte for 8 x 8 pixels: 0 clean, 4 strong, else weak
  void SetNoiseMap(std::unique_ptr<CImage> map) { noise_map_ = std::move(map); }
  void GetDropOutColorWeights(int& r, int& g, int& b) const { r = 77, g = 150, b = 29; }
  i32 GetDetectedFM() const { return detected_fm_ == 0 ? 1 : detected_fm_; }  // filling method
  void SetDetectedFM(i32 v) { detected_fm_ = v; }
  i32 GetBrightness() const { return 50; }
  i32 GetThreshold() const { return 0; }
  i32 GetResEnh() const { return res_enhancement_; }
  void SetResEnh(i32 v) { res_enhancement_ = v; }
  void SetOcrRes(u32) {}
  u32 GetPageColor() const { return page_colour_; }
  void SetPageColor(u32 v) { page_colour_ = v; }
  bool IsScreenCapture() const { return false; }  // a host that knows it answers yes: its regions are left as found
  // What the PDF file says that the page was drawn from; null for scans.
  void SetPdfInfo(std::unique_ptr<PDF_INFO> info);
  PDF_INFO* GetPdfInfo() const { return pdf_info_.get(); }
  bool isTextualPdf() const { return pdf_letters_ != nullptr; }      // it has letters of its own
  CLetterCont* GetPdfLetters() const { return pdf_letters_.get(); }  // in the order of the file; null: none
  i32 GetPdfGraphicsMode() const;  // -1 without a file, 0 a drawn page, above 0 pictures with some text
  TAGGED_PDF_INFO GetTaggedPdfInfo() const { return tagged_pdf_; }
  void SetTaggedPdfInfo(TAGGED_PDF_INFO v) { tagged_pdf_ = v; }
  const LANG_ENA* GetEnabledLanguages() const { return languages_.data(); }
  void SetEnabledLanguages(std::span<const i32> languages);
  f64 GetEnhRatePre2Ocr() const;  // size of image 4 / size of image 2

  // Row vectors (x y 1) * M from the source scan to images 3 and 4; the translation stands in elements 6 and 7.
  std::array<f64, 9> transform{1, 0, 0, 0, 1, 0, 0, 0, 1};
  std::unique_ptr<const PAGE_BEND> bend;  // what the transform leaves out; null: the lines ran straight
  tagSIZE original_size;
  // Rectangles of the OCR image into those of image 2.
  bool TransOcr2Pre(tagRECT& rect) const;
  // Points of image 2 back into the source scan; whole numbers are rounded half up.
  void TransPre2Or(std::span<I2COORD> points) const;
  void TransPre2Or(f64& x, f64& y) const;

  // --- Zones: indices from 0; references live until the next insertion or deletion ---
  int OCRZoneCount() const { return static_cast<int>(ocr_zones_.size()); }
  CZone& OCRZone(int index) { return ocr_zones_.at(index); }
  const CZone& OCRZone(int index) const { return ocr_zones_.at(index); }
  int UserZoneCount() const { return static_cast<int>(user_zones_.size()); }
  CZone& UserZone(int index) { return user_zones_.at(index); }
  const CZone& UserZone(int index) const { return user_zones_.at(index); }
  bool InsertUserZone(int index, const CZone& zone);
  void FreeUserZoneBuffer() { user_zones_.clear(); }
  // Copies the zone in before `index`; the count appends. Refused, with the last error set, for an index out of range
  // or a box that is empty or wholly outside image 4.
  bool InsertOCRZone(int index, const CZone& zone);
  // Letters keep their zone indices: once there are some, `delete_zone` is the way.
  bool DeleteOCRZone(int index);
  void FreeOCRZoneBuffer() { ocr_zones_.clear(); }
  void SwapOCRZones(int i, int j) { std::swap(ocr_zones_.at(i), ocr_zones_.at(j)); }
  // Refused when empty or outside; cut free of the zone's other rectangles.
  bool AddOCRZoneRect(int index, const tagRECT& rect);
  // Replaces the zone's rectangles and its box. Refused when there is none, or when one is empty or outside.
  bool SetOCRZoneLayout(int index, std::span<const tagRECT> rects);
  void SubOCRZoneRect(int index, const tagRECT& rect);  // cuts it out; the zone may end without a rectangle
  void SetOCRZoneRegion(int index, POLY_BASE* region) { OCRZone(index).region = region; }
  void SetOCRZoneUserZoneIndex(int index, i32 user_zone) { OCRZone(index).user_zone = user_zone; }
  void SetOCRZoneOrder(int index, i32 order) { OCRZone(index).order = order; }
  void SetOCRZoneType(int index, i32 type) { OCRZone(index).type = type; }
  void SetOCRZoneZflags(int index, u32 flag, bool on) {
    u32& flags = OCRZone(index).zflags;
    flags = on ? flags | flag : flags & ~flag;
  }
  void SetOCRZoneColor(int index, u32 colour) { OCRZone(index).colour = colour; }
  void SetOCRZoneColor(int index, u8 r, u8 g, u8 b) { SetOCRZoneColor(index, r | g << 8 | b << 16); }
  void SetOCRZoneSection(int index, u8 section) { OCRZone(index).section = section; }
  void SetOCRZoneRect(int index, const tagRECT& rect) { OCRZone(index).rect = rect; }

  // --- Lines and frames; index -1 appends or deletes all ---
  int LineCount() const { return static_cast<int>(lines_.size()); }
  RLINE& Line(int index) { return lines_.at(index); }
  const RLINE& Line(int index) const { return lines_.at(index); }
  bool InsertLine(int index, const RLINE& line);
  void SetLine(int index, const RLINE& line) { lines_.at(index) = line; }
  void DeleteLine(int index);
  void AttachLines(CPage& from);  // moves that page's lines to this one's end
  int FrameCount() const { return static_cast<int>(frames_.size()); }
  CELL_INFO& Frame(int index) { return frames_.at(index); }
  const CELL_INFO& Frame(int index) const { return frames_.at(index); }
  bool InsertFrame(int index, const CELL_INFO& frame);
  void SetFrame(int index, const CELL_INFO& frame) { frames_.at(index) = frame; }
  void DeleteFrame(int index);
  int GetOCRZoneParentFrameIndex(int index) const;  // the smallest frame around the zone, or -1
  // What the host knew before this engine ran; a scan has none.
  std::vector<CELL_INFO> original_frames;
  std::vector<RLINE> saved_lines;

  // --- Letters ---
  CLetterCont& GetLetters() { return letters_; }
  LETTER* GetText(i32& count) { return letters_.GetText(count); }
  const PRINTED_TEXT* printed = nullptr;        // while the page is read once more to look into it
  std::unique_ptr<CLetterCont> second_letters;  // of another recognition, to be merged with the page's own

  void Display(const char* /*title*/, int /*index*/ = 0) const {}

  // --- The engine's slots ---
  LocateOrvelCtx* engine_ctx = nullptr;
  bool imagettes_built = false;
  MrcClass* mrc_info = nullptr;
  void* pdf_zone_slot = nullptr;
  static void (*on_delete)(CPage& page);

 private:
  std::array<std::unique_ptr<CImage>, PAGE_IMAGES> images_;
  std::vector<CZone> ocr_zones_, user_zones_;
  std::vector<RLINE> lines_;
  std::vector<CELL_INFO> frames_;
  CLetterCont letters_;
  std::unique_ptr<CImage> noise_map_;
  std::unique_ptr<PDF_INFO> pdf_info_;
  std::unique_ptr<CLetterCont> pdf_letters_;
  std::array<LANG_ENA, LANGUAGE_NUMBERS> languages_{1};
  std::string path_;
  u32 descriptor_ = 0x40404, page_flags_ = 0, more_flags_ = 0, preproc_flags_ = 0, page_colour_ = NO_COLOUR;
  i32 inversion_ = 0, rotation_ = 1, slope_ = 0, number_ = 0, detected_fm_ = 0, res_enhancement_ = 0;
  bool knows_slope_ = false;
  f32 gradient_ = 0;
  TAGGED_PDF_INFO tagged_pdf_ = 1;
};
using RECPAGESTRUCT = CPage;
using HPAGE = CPage*;

// A page seen as a machine page: the same page.
class CMachinePage {
 public:
  explicit CMachinePage(CPage& page) : page_(&page) {}
  CPage& page() const { return *page_; }

 private:
  CPage* page_;
};

inline u32 CorrectedPageDesc(const CPage& page) { return page.GetPageDescriptor(); }
// 0 with `out` null: the image is not there and cannot be made.
RECERR ImgGetImg(CPage* page, int index, CImage*& out);
RECERR ImgGetInfo(const CPage& page, int index, IMG_INFO& out);
RECERR GetImgDPI(const CPage& page, int index, tagSIZE& out);
RECERR ImgAskInversion(const CPage& page, i32& answer);

inline constexpr u16 NO_ZONE = 0xFFFF;  // of a letter
enum class ZONE_LETTERS { DROP, KEEP };
// Deletes an OCR zone, and renumbers the letters of later ones. Its own letters go, too, or stay without a zone until
// the caller gives them another. False when there is no such zone.
bool delete_zone(CPage& page, int index, ZONE_LETTERS letters_of_zone);

// A rectangle of the page, as zones and letters have them, in the pixels of the source scan: the box of its turned
// corners, cut to the scan.
tagRECT in_source_scan(const CPage& page, const tagRECT& rect);

// A line for each rectangle of each OCR zone: left, top, width, height, type, number of the zone in reading order; in
// the pixels of the source scan when `in_source` is set.
std::string zone_lines(const CPage& page, bool in_source);
// A line for each rule and frame: "rule x1 y1 x2 y2 style width" and "frame left top width height style width", in the
// same pixels.
std::string rule_lines(const CPage& page, bool in_source);
// The zones into a file; false when it cannot be written.
bool save_text_zones(const char* file, CPage& page, bool in_source, bool append = false);

}  // namespace zenk
