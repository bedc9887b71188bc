// Joins what hangs in the margin of paragraphs, one for each, to them: the years of a career, the names in a play, the
// terms of a list.
//
// Notes and narrow columns stand beside other lines as well. What tells terms is that nearly all begin level with a
// paragraph, and the other lines go on with one.
#pragma once

namespace zenk {

class TextBlocks;

void join_hanging_terms(TextBlocks& blocks);

}  // namespace zenk
