// Word machines: byte code that accepts the words of a language, code by code.
//
// A node is a row of arcs. Each arc begins with a byte that tells its label, whether more arcs follow, and whether a
// word may end behind it; then comes the node that it leads to, or a reference to it. References are one, two or three
// bytes long, told apart by their first byte. The code comes from a file: every walk through it ends, and what is no
// sound arc is none.
#pragma once

#include <vector>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "host/base/types.h"

namespace zenk {

// Tells which label a character has: entries of one or two bytes for the characters from `lowest` to `highest`.
struct ZLV_CHAR_MAP {
  i32 lowest = 255, highest = 0;
  std::vector<u8> entries;
};

struct ZLV_WORD_MACHINE {
  std::vector<u8> code;
  // Bytes from one of these on, up to the next, are of that kind.
  u8 short_base = 0, long_start = 0, inline_start = 0, first_label = 0;
  u8 escape_label = 0;                      // leads to a character's own label when that has several arcs
  u8 default_label = 0;                     // leads to a table with an arc for each label
  bool short_entries = false;               // jump tables name places below 65536 in two bytes, else any place in three
  bool has_counts = false;                  // behind references of three bytes
  bool wide_maps = false;                   // two bytes a character
  std::vector<u8> short_table, long_table;  // of references with one and two bytes
  std::vector<ZLV_CHAR_MAP> maps;
  std::vector<u32> starts;  // where words begin: one place, or two
};

// A place in a machine: the label byte of the last arc that was taken, or where a word begins.
struct ZLV_FSM_STATE {
  const ZLV_WORD_MACHINE* machine = nullptr;
  u32 position = 0;
};

ZLV_WORD_MACHINE zlv_read_word_machine(CIoObj& stream);
void zlv_write_empty_machine(ZLV_WRITER& out);  // one that accepts no word

// One step. False: no word goes on like this.
bool zlv_fsm_step(u8 character, ZLV_FSM_STATE& state);
// A bit for each kind of word that ends here; 0: none does.
i32 zlv_fsm_word_end(ZLV_FSM_STATE state);

}  // namespace zenk
