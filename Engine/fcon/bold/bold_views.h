// What a developer sees of the bold decision: files of marks for each word, and pictures of the page.
#pragma once

#include "Engine/fcon/records/galley.h"

namespace zenk {

// "X" for a bold word and "O" for another, a line for each of the page, into a file of the debug folder. Nothing unless
// `fcon_bold_dump` is set.
void word_bold_dump(const GALLEY& galley, const char* file);

// The letters with what their strokes have shown; nothing unless `fcon_bold_display` is set.
void show_bold_marks(const GALLEY& galley);
void show_upright_marks(const GALLEY& galley);

}  // namespace zenk
