// Forces a page that was read towards reference boxes, which tell each letter's place and character.
//
// It shows what the page would read like if its cuts had been right, or its classifiers as well, and leaves that as box
// files. The reference grid must hold the boxes (arg_p). For test runs, after everything else.
#pragma once

#include <vector>

#include "Core/ocrclass/records/region.h"

namespace zenk {

class PFSM_FACTORY;
struct CLASSIFIER_SET;

using PAGE_REGIONS = std::vector<POLY_REGN*>;

// The letters say nothing but what the reference boxes say.
void postcore_run(PAGE_REGIONS& regions, CLASSIFIER_SET& classifiers, PFSM_FACTORY& dictionary);
// The letters are cut and joined as the boxes say, and read by the classifiers. With `teeout_cheats` set and a stem
// given, STEM.pxy.xy shows the text that is chosen then and STEM.ppath.xy the letters that make it up, and with
// `teeout_txt` text files of the same names do, too.
void postcore_pxy(PAGE_REGIONS& regions, CLASSIFIER_SET& classifiers, PFSM_FACTORY& dictionary, const char* stem);
// Letters that match a box get its character beside what the classifiers say. STEM.pxynclass.xy and STEM.cheat.xy.
void postcore_pclass(PAGE_REGIONS& regions, CLASSIFIER_SET& classifiers, PFSM_FACTORY& dictionary, const char* stem);

enum class PXY_MODE {
  MATCH,  // marks the letters that match a box
  MARK,   // and gives them its character
};
// Cuts and joins the letters of all regions so that they match the boxes. Regions without words leave the list.
void make_pxy_groups(PAGE_REGIONS& regions, PXY_MODE mode);

}  // namespace zenk
