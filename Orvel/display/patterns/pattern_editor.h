// One pattern under the developer's eyes: enlarged, with all that is known of it, and links to change that.
//
// Another pattern may be laid over it to compare both: the reference, chosen by the link "match".
#pragma once

#include "Orvel/display/patterns/pattern_browser.h"

namespace zenk {

// Shows a pattern of the list in the given windows; with BROWSER_WINDOW it becomes the one in work.
void pattern_show(CHPATTERN& store, PATTERN_REC* pattern, u32 parts = ALL_PATTERN_WINDOWS);
void pattern_features_draw(CHPATTERN& store, u32 parts);  // the pattern in work once more
void pattern_set_current(CHPATTERN& store, PATTERN_REC* pattern);

// Makes a pattern that belongs to no list yet the one in work. With `open_master` the master collection is shown beside
// it, to be compared with.
void pattern_set_work_copy(CHPATTERN& store, std::unique_ptr<PATTERN_REC> pattern, bool open_master);
// Adds the copy in work to the master collection, with a variant for each choice of the marked pixels, which are turned
// over in it. False when there is no copy, or it is too large for a file.
bool pattern_commit(CHPATTERN& store);
void pattern_discard(CHPATTERN& store);

void pattern_delete(CHPATTERN& store, PATTERN_REC& pattern);
void pattern_copy(CHPATTERN& store, const PATTERN_REC& pattern);
void pattern_mark_changed(const CHPATTERN& store);
void pattern_match_off();  // forgets the reference

// What the windows call.
void pattern_key(const MW_EVENT& event);    // in the enlarged picture
void pattern_click(const MW_EVENT& event);  // there
void pattern_features_link(const MW_EVENT& event);

}  // namespace zenk
