// Word machines: byte code that accepts the words of a language, code by code.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "host/base/types.h"

namespace zenk {

struct ZLV_WORD_MACHINE;

// A place in a machine's byte code.
struct ZLV_FSM_STATE {
  const ZLV_WORD_MACHINE* machine = nullptr;
  u32 position = 0;
};

// Codes from `lowest` on have entries in the machine's tables.
struct ZLV_CHAR_MAP {
  i32 lowest = 255, highest = 0;
  std::vector<u8> entries;  // one or two bytes a code
};

struct ZLV_WORD_MACHINE {
  std::vector<u8> code;
  u8 short_base = 0, long_start = 0, inline_start = 0, first_label = 0;  // where kinds of bytes begin
  u8 escape_label = 0, default_label = 0;
  bool has_counts = false;                       // behind inline references
  bool wide_entries = false;                     // of the character maps
  std::vector<u32> short_targets, long_targets;  // positions that references name
  std::vector<ZLV_CHAR_MAP> maps;
  std::vector<u32> starts;
};

ZLV_WORD_MACHINE zlv_read_word_machine(CIoObj& stream);
void zlv_write_empty_machine(ZLV_WRITER& out);  // one that accepts no word

// One step. False: no word goes on like this.
bool zlv_fsm_step(u8 code, ZLV_FSM_STATE& state);
// 0: no word ends here; else the kinds of words that do.
i32 zlv_fsm_word_end(ZLV_FSM_STATE state);

}  // namespace zenk
