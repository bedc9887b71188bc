// Page files: the outline tree of a page with its regions, outlines, clumps, letters, words and lines, and its fonts.
//
// They are written at several points of a page's way when somebody asks for them, and read by the tools that compare
// pages. A file holds every region but noise, the outlines of text regions with all that lies below them, and nothing
// else: a tree whose outlines no text region has taken yet is a file of regions.
//
// A file is input like any other. What a bad one names wrongly, or counts wrongly, ends its reading; the reason is
// logged under the file's name, and nothing of it stays.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct FONTSTAT_TABLE;
struct PAGE_PASS;
struct POLY_REGN;

// Both return 0, or -1 on failure. With a filter only those letters of ink are written that have one of its flags.
int save_outline_tree(const char* file, const DLIST<POLY_BASE>& nodes, const FONTSTAT_TABLE& fonts,
                      u32 letter_filter = 0);
// Appends what the file holds, and replaces the fonts when it has some. Without `fonts` they are passed over.
int load_outline_tree(const char* file, DLIST<POLY_BASE>& nodes, FONTSTAT_TABLE* fonts);

// The parts of such a file. Each returns 0, or -1 on failure.
int outline_list_write(PAGE_PASS& pass, const DLIST<POLY_BASE>& nodes);
int outline_list_read(PAGE_PASS& pass, DLIST<POLY_BASE>& nodes);
int outline_list_skip(PAGE_PASS& pass);
int fontstat_table_write(PAGE_PASS& pass, const FONTSTAT_TABLE& table);
int fontstat_table_read(PAGE_PASS& pass, FONTSTAT_TABLE& table);
int fontstat_table_skip(PAGE_PASS& pass);

// Counts the clumps of each word anew, and those of their letters.
void region_words_recount(POLY_REGN& region);

}  // namespace zenk
