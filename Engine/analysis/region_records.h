// The records of a page file, from words on: words, lines, outlines, regions, fonts.
//
// Outlines and regions hold the nodes below them in the middle of their own record. They are written and read in two
// halves, so that nobody has to recurse into trees that a page has made.
#pragma once

#include "Engine/analysis/letter_records.h"
#include "host/base/types.h"

namespace zenk {

struct BASE_CURVE;
struct CURVE_SEGMENT;
struct FONTSTAT;
struct FONT_MEASURE;
struct LINE_REC;
struct POLY_REGN;
struct POLY_STEP;
struct WORD_ALT;
struct WORD_REC;

// The record types of page files.
const SCHEMA& outline_tree_schema();

void fields(PAGE_PASS& pass, WORD_ALT& alternative);
void fields(PAGE_PASS& pass, WORD_REC& word);
void fields(PAGE_PASS& pass, CURVE_SEGMENT& segment);
void fields(PAGE_PASS& pass, BASE_CURVE& curve);
void fields(PAGE_PASS& pass, LINE_REC& line);
void fields(PAGE_PASS& pass, FONT_MEASURE& measure);
void fields(PAGE_PASS& pass, FONTSTAT& font);

// What stands ahead of the nodes below, and behind them. The first returns whether a list of such nodes comes next.
bool outline_head(PAGE_PASS& pass, POLY_STEP& outline);
void outline_tail(PAGE_PASS& pass, POLY_STEP& outline);
bool region_head(PAGE_PASS& pass, POLY_REGN& region);
void region_tail(PAGE_PASS& pass, POLY_REGN& region);

}  // namespace zenk
