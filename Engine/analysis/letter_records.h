// The records of a page file, up to clumps: points and boxes, chop points, candidates, letters.
//
// Links between records are numbers in the file: how many clumps a letter spans, and where a chop point's partners
// stand among the chop points of their group. PAGE_PASS knows the one while it writes, and keeps the other while it
// reads, until all of them are there.
#pragma once

#include <unordered_map>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Engine/analysis/bit_schema.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct CHOICE;
struct CHOP_PT;
struct LETTER_REC;
struct WORD_REC;

enum PAGE_RECORD {
  POINT_RECORD,
  PAIR_RECORD,
  BOX_RECORD,
  COLOUR_RECORD,
  CHOP_RECORD,
  CHOICE_RECORD,
  LETTER_RECORD,
  CLUMP_RECORD,
  WORD_ALT_RECORD,
  WORD_RECORD,
  SEGMENT_RECORD,
  CURVE_RECORD,
  LINE_RECORD,
  OUTLINE_RECORD,
  REGION_RECORD,
  MEASURE_RECORD,
  FONT_RECORD,
  FONT_TABLE_RECORD,
};

struct PAGE_PASS : RECORD_PASS {
  using RECORD_PASS::RECORD_PASS;

  u32 letter_filter = 0;  // of the letters of ink only those with one of these flags are written; 0: all

  // Reading: the file's points and boxes have the fields of this program, so that they can be read in one go.
  bool plain_boxes = false;

  // Writing: of the region at hand.
  struct CLUMP_PLACE {
    const DLIST<CLUMP>* list = nullptr;
    u32 index = 0;
    u32 outlines = 0;  // that follow for it in the file
  };
  std::unordered_map<const CLUMP*, CLUMP_PLACE> clumps;
  const DLIST<WORD_REC>* words = nullptr;
  // How many clumps further `end` stands; null stands behind the last one. -1 when it is in another list.
  i64 distance(const CLUMP& clump, const CLUMP* end) const;

  // A group is an outline with its holes: cuts never leave it.
  struct CHOP_PLACE {
    const CHOP_PT* group = nullptr;  // its first point
    u32 index = 0;                   // from 1; 0 links nowhere
  };
  std::unordered_map<const CHOP_PT*, CHOP_PLACE> chops;  // writing
  struct CHOP_LINK {
    CHOP_PT* chop;
    u32 partner, next;
  };
  std::vector<CHOP_LINK> links;  // reading

 protected:
  bool drop_record(int type) override;
};

void fields(PAGE_PASS& pass, I2COORD& point);
void fields(PAGE_PASS& pass, F4COORD& pair);
void fields(PAGE_PASS& pass, I2BOX& box);
void fields(PAGE_PASS& pass, RGB8& colour);
void fields(PAGE_PASS& pass, CHOP_PT& chop);
void fields(PAGE_PASS& pass, CHOICE& choice);
void fields(PAGE_PASS& pass, LETTER_REC& letter);
void fields(PAGE_PASS& pass, CLUMP& clump);

}  // namespace zenk
