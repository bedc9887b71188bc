// Joins texts that stand side by side and are read across: numbers and bullets before their lines, lines that were cut
// between two words, letters that were set or written wide apart, and the columns of a table without rules.
//
// Columns of prose also stand level. What tells a table are short entries, one word each in most of its columns.
#pragma once

namespace zenk {

class TextBlocks;

void join_labels(TextBlocks& blocks);
void join_cut_lines(TextBlocks& blocks);
// Names before what is said of them, or numbers behind it: no column of prose is so narrow and stands so close.
void join_entries_at_tab(TextBlocks& blocks);
void join_spaced_lines(TextBlocks& blocks);
void join_table_columns(TextBlocks& blocks);

}  // namespace zenk
