/*
 * Walks a word list that is stored as byte code, one character at a time. In the code an arc is
 * one byte, a label with two flag bits, and behind it comes either the next node itself or a
 * reference to a node elsewhere. zlv_read_word_machine checks the header and loads the tables,
 * zlv_fsm_step takes a state over the arcs of one character, and zlv_fsm_word_end tells what kinds
 * of word may end there. Between steps a state stands on the arc taken last, not on the node
 * behind it.
 */
#include "Engine/classifiers/zlv/records/word_automaton.h"

#include <algorithm>
#include <array>

namespace zenk {
namespace {

// --- Places ---

enum : u8 { MORE_ARCS = 2, WORD_MAY_END = 1, LABEL = 0xfc, NO_ARC = 255 };
constexpr int MOST_ARCS = 64;  // of a node: each label stands there once

// Past the end this gives 0, so a walk through damaged code stops instead of reading outside the
// buffer.
u8 byte_at(const ZLV_FSM_STATE& at) {
  const std::vector<u8>& code = at.machine->code;
  return at.position < code.size() ? code[at.position] : u8{0};
}
u8 byte_behind(const ZLV_FSM_STATE& at, u32 distance) { return byte_at({at.machine, at.position + distance}); }

bool is_label(const ZLV_FSM_STATE& at) {
  // The position is tested too: first_label may be 0, and then the 0 from past the end would pass
  // as a label.
  return byte_at(at) >= at.machine->first_label && at.position < at.machine->code.size();
}
u8 label_at(const ZLV_FSM_STATE& at) { return (byte_at(at) - at.machine->first_label) & LABEL; }

// False for an entry that the table has not.
bool zlv_fsm_jump_target(const std::vector<u8>& table, u32 entry, ZLV_FSM_STATE& at) {
  const u32 size = at.machine->short_entries ? 2 : 3;
  // With entries of two bytes, entry 3 takes bytes 6 and 7, so the table must hold at least 8.
  if ((entry + 1) * size > table.size()) return false;
  u32 position = 0;
  for (u32 i = 0; i < size; ++i) position = position << 8 | table[entry * size + i];
  at.position = position;
  return true;
}

// From a reference to the node that it names; a node is its own reference. False when there is neither.
bool zlv_fsm_follow(ZLV_FSM_STATE& at) {
  // The value of the first byte tells its kind: from short_base on an index into the short table,
  // from long_start on a two-byte index into the long table, from inline_start on the place
  // itself, and from first_label on an arc. One jump is made, and callers test what stands at its
  // end.
  const ZLV_WORD_MACHINE& machine = *at.machine;
  const u8 byte = byte_at(at);
  if (is_label(at)) return true;
  if (byte < machine.short_base || at.position >= machine.code.size()) return false;
  if (byte < machine.long_start) return zlv_fsm_jump_target(machine.short_table, byte - machine.short_base, at);
  if (byte < machine.inline_start)
    return zlv_fsm_jump_target(machine.long_table, (byte - machine.long_start) * 256u + byte_behind(at, 1), at);
  // With inline_start 0x70, the bytes 0x71 0x02 0x03 name place 65536 + 512 + 3 = 66051.
  at.position = (byte - machine.inline_start) * 65536u + byte_behind(at, 1) * 256u + byte_behind(at, 2);
  return true;
}

u32 reference_size(const ZLV_FSM_STATE& at) {
  const ZLV_WORD_MACHINE& machine = *at.machine;
  const u8 byte = byte_at(at);
  if (byte < machine.long_start) return 1;
  if (byte < machine.inline_start) return 2;
  // With has_counts more bytes follow the place: the whole is 4 long if byte 3 is not 0, else 6 if
  // byte 4 is not 0, else 8. A wrong length would put zlv_fsm_next_arc in the middle of a
  // reference.
  if (!machine.has_counts || byte_behind(at, 3) != 0) return machine.has_counts ? 4 : 3;
  return byte_behind(at, 4) != 0 ? 6 : 8;
}

// To the next arc of the node, over all that hangs on this one.
bool zlv_fsm_next_arc(ZLV_FSM_STATE& at) {
  // Counts the branches still to be passed. An arc with MORE_ARCS opens one and a reference closes
  // one. Behind the starting arc, the run arc with MORE_ARCS, reference, arc, reference takes the
  // count from 1 to 2, 1, 1 and 0, and the next arc of the node follows.
  int open = 1;
  for (++at.position; open > 0;) {
    if (is_label(at)) {
      open += (byte_at(at) & MORE_ARCS) != 0;
      ++at.position;
      continue;
    }
    if (at.position >= at.machine->code.size() || byte_at(at) < at.machine->short_base) return false;
    at.position += reference_size(at);
    --open;
  }
  // The rest of a node may itself be a reference, to arcs that stand elsewhere.
  return zlv_fsm_follow(at);
}

bool zlv_fsm_find_arc(u8 label, ZLV_FSM_STATE& at) {
  for (int arc = 0; arc < MOST_ARCS && is_label(at); ++arc) {
    if (label_at(at) == label) return true;
    // The default arc leads to a row of arcs that is indexed by label: label 8 is looked for 8
    // bytes on, and it counts only if that very label stands there. Arcs behind the default one
    // are not tried.
    if (label_at(at) == at.machine->default_label) {
      ++at.position;
      if (!zlv_fsm_follow(at)) return false;
      at.position += label;
      return is_label(at) && label_at(at) == label;
    }
    if (!(byte_at(at) & MORE_ARCS) || !zlv_fsm_next_arc(at)) return false;
  }
  return false;
}

// --- Files ---

constexpr u32 SHORT_HEADER = 72, LONG_HEADER = 92;
constexpr u32 START_RECORD = 32;

// What stands before the byte code. Places count from the payload's first byte.
class HEADER {
 public:
  explicit HEADER(CIoObj& stream) : stream_(stream) {
    // The size stands at byte 32, so the short header is read first. Only 72 and 92 pass the
    // check, which also keeps the subtraction below it from wrapping. Afterwards the stream stands
    // at the byte code.
    take(SHORT_HEADER);
    if (size() > SHORT_HEADER) take(LONG_HEADER - SHORT_HEADER);
    stream.require(size() == bytes_.size() && be16(18) >= size());
    take(be16(18) - size());
  }
  u32 size() const { return byte(32); }
  u32 byte(std::size_t at) const {
    stream_.require(at < bytes_.size());
    return bytes_[at];
  }
  u32 be16(std::size_t at) const { return byte(at) << 8 | byte(at + 1); }
  u32 be32(std::size_t at) const { return be16(at) << 16 | be16(at + 2); }
  // As many as there are, up to `count`: tables have no length of their own.
  std::vector<u8> table(u32 at, std::size_t count) const {
    // Place 0 means no table. A short table is not refused here: zlv_fsm_jump_target tests each
    // entry, and read_maps asks for the full length.
    if (at == 0) return {};
    stream_.require(at >= size() && at <= bytes_.size());
    const auto first = bytes_.begin() + at;
    return {first, first + static_cast<std::ptrdiff_t>(std::min(count, bytes_.size() - at))};
  }

 private:
  void take(std::size_t count) {
    const auto more = stream_.read(count);
    bytes_.insert(bytes_.end(), more.begin(), more.end());
  }
  CIoObj& stream_;
  std::vector<u8> bytes_;
};

void read_maps(const HEADER& header, CIoObj& stream, ZLV_WORD_MACHINE& machine) {
  const u32 count = header.size() > SHORT_HEADER ? header.byte(82) : 0, records = header.be16(20);
  stream.require(records != 0);
  // One map at least, as zlv_fsm_step takes the front one without asking.
  machine.maps.resize(std::max<std::size_t>(1, count));
  for (u32 i = 0; i < count; ++i) {
    // The first byte of the first record gives the length of all of them.
    const u32 at = records + i * header.byte(records);
    const u32 place = header.byte(at + 3), codes = header.be16(at + 6);
    stream.require(place < count);
    ZLV_CHAR_MAP& map = machine.maps[place];
    map.lowest = static_cast<i32>(header.byte(at + 5));
    map.highest = static_cast<i32>(header.byte(at + 1));
    // A highest of 0 is worked out from the number of codes: lowest 65 with 26 codes gives 90.
    if (map.highest == 0) map.highest = map.lowest + static_cast<i32>(codes) - 1;
    const i32 entries = std::max(0, map.highest - map.lowest + 1) * (machine.wide_maps ? 2 : 1);
    map.entries = header.table(header.be16(at + 8), static_cast<std::size_t>(entries));
    stream.require(map.entries.size() == static_cast<std::size_t>(entries));
  }
}

}  // namespace

ZLV_WORD_MACHINE zlv_read_word_machine(CIoObj& stream) {
  const HEADER header(stream);
  ZLV_WORD_MACHINE machine;
  machine.short_entries = header.byte(5) == 2;
  machine.short_base = static_cast<u8>(header.byte(6)), machine.long_start = static_cast<u8>(header.byte(7));
  machine.inline_start = static_cast<u8>(header.byte(8)), machine.first_label = static_cast<u8>(header.byte(9));
  const std::array kinds{machine.short_base, machine.long_start, machine.inline_start, machine.first_label};
  // The order keeps the four kinds of byte apart and the differences in the table sizes below from
  // going negative.
  stream.require(std::ranges::is_sorted(kinds));
  machine.escape_label = static_cast<u8>(header.byte(23)), machine.default_label = static_cast<u8>(header.byte(35));
  machine.has_counts = header.byte(34) & 1, machine.wide_maps = header.byte(34) & 2;

  const std::size_t entry = machine.short_entries ? 2 : 3;
  machine.short_table = header.table(header.be16(12), entry * (machine.long_start - machine.short_base));
  machine.long_table = header.table(header.be16(14), entry * 256 * (machine.inline_start - machine.long_start));
  read_maps(header, stream, machine);

  const u32 starts = header.byte(47), index = header.be16(42);
  stream.require(starts > 0);
  for (u32 i = 0; i < std::min(starts, 2u); ++i) {
    const u32 record = header.be16(index + 2 * i);
    stream.require(record >= header.size());
    // Reads the record's last byte only to have it refused if it does not fit.
    header.byte(record + START_RECORD - 1);
    machine.starts.push_back(header.byte(record + 9) << 16 | header.be16(record + 10));
  }
  const u32 length = header.be32(68);
  constexpr u32 PAGE = 65536;
  // No inline reference can name a place beyond this: with inline_start 0x7F and first_label 0x80
  // it is one page, 65536 bytes.
  stream.require(length <= PAGE * (machine.first_label - machine.inline_start));
  const auto code = stream.read(length);
  machine.code.assign(code.begin(), code.end());
  return machine;
}

void zlv_write_empty_machine(ZLV_WRITER& out) {
  constexpr u8 FIRST_LABEL = 0x80;
  // Behind the 72 bytes of header come the two-byte place of the start record, 74, then the record
  // up to 105, and the single byte of code at 106.
  constexpr u8 TABLES = SHORT_HEADER + 2, END = TABLES + START_RECORD;
  std::array<u8, END + 1> bytes{};
  bytes[5] = 2;
  // short_base is 1 so that the code byte 0 is neither a reference nor a label.
  bytes[6] = bytes[7] = 1, bytes[8] = FIRST_LABEL - 1, bytes[9] = FIRST_LABEL;
  bytes[19] = END;
  bytes[21] = SHORT_HEADER;  // of characters, of which it has none
  bytes[32] = SHORT_HEADER;
  bytes[43] = SHORT_HEADER, bytes[47] = 1;
  bytes[71] = 1;  // one byte of code: no arc
  bytes[SHORT_HEADER + 1] = TABLES;
  out.write(bytes);
}

// --- Words ---

bool zlv_fsm_step(u8 character, ZLV_FSM_STATE& state) {
  const ZLV_WORD_MACHINE& machine = *state.machine;
  const ZLV_CHAR_MAP& map = machine.maps.front();
  if (character < map.lowest || character > map.highest) return false;
  const std::size_t entry = static_cast<std::size_t>(character - map.lowest);
  const u8 first = map.entries[machine.wide_maps ? 2 * entry : entry];
  // Tested before the split, which would make label 0xfc with 3 escapes of it.
  if (first == NO_ARC) return false;
  const u8 label = machine.wide_maps ? first : first & LABEL;
  // A narrow entry 0x2A means label 0x28 behind 2 escapes, so three arcs are taken for one
  // character. On false the state may have moved part of the way; keep a copy to try another
  // character.
  const int escapes = machine.wide_maps ? map.entries[2 * entry + 1] : first & 3;
  ++state.position;
  for (int i = 0; i <= escapes; ++i) {
    if (i > 0) ++state.position;
    if (!zlv_fsm_follow(state) || !zlv_fsm_find_arc(i < escapes ? machine.escape_label : label, state)) return false;
  }
  return true;
}

i32 zlv_fsm_word_end(ZLV_FSM_STATE state) {
  // The state is a copy, so the caller can go on with the word. The arc with label 0 leads to a
  // node whose labels are the kinds of word.
  if (!(byte_at(state) & WORD_MAY_END)) return 0;
  ++state.position;
  if (!zlv_fsm_follow(state) || !zlv_fsm_find_arc(0, state)) return 0;
  ++state.position;
  if (!zlv_fsm_follow(state)) return 0;
  u32 kinds = 0;
  for (int arc = 0; arc < MOST_ARCS; ++arc) {
    const u8 byte = byte_at(state);
    // Label 12 sets bit 3, which is 8 in the mask; & 31 keeps the shift within the 32 bits.
    kinds |= 1u << ((byte - state.machine->first_label) >> 2 & 31);
    if (!(byte & MORE_ARCS) || !zlv_fsm_next_arc(state)) break;
  }
  const i32 mask = static_cast<i32>(kinds);
  return state.position <= state.machine->code.size() ? mask : -mask;
}

}  // namespace zenk
