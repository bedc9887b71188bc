/*
 * Finds, reads, checks and builds the files that hold csel's shapes. csel_bin_load takes its path
 * from csel_file_path and returns the raw bytes, good or bad; csel_file_sections then tests them
 * and cuts them into sections. csel_file_of_sections goes the other way and must keep to the same
 * offsets. The sections are views into the bytes that were passed in, so the caller has to hold
 * those bytes for as long as it uses them.
 */
#include "Engine/classifiers/csel/csel_files.h"

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <memory>
#include <string_view>

#include "host/base/strings.h"

namespace zenk {
namespace {

constexpr std::string_view LANGUAGES = "engfrngrmbrtspnitldutocrswdnrwdanrusprtfincatbrzserbul", KIND = "csel shapes";
constexpr std::string_view END_OF_LINE = "\r\n";
// Behind the last line: its end, eleven bytes with the check sum in front, the number of sections, and the table.
constexpr std::size_t CHECK_SUM = 1, COUNT = 12, TABLE = 16, TABLE_ENTRY = 6;
constexpr std::size_t HEAD_SIZE = 512;  // lines and table lie within it
// The largest file that can pass has 50 * 32767 bytes of sections and less than 512 in front of
// them, about 1.6 million, so the limit of 2 MiB cuts off no good one.
constexpr std::size_t MOST_SECTIONS = 50, MOST_BYTES = 1 << 21, LONGEST_SECTION = 32767;

std::string_view language_name(int language) { return LANGUAGES.substr(static_cast<std::size_t>(language) * 3, 3); }

// Lowest byte first, whatever the machine's own order: the bytes 34 12 (hex) read as 0x1234.
u32 read_number(const u8* at, int bytes) {
  u32 value = 0;
  for (int i = bytes; i-- > 0;) value = value << 8 | at[i];
  return value;
}

void write_number(u8* at, int bytes, u32 value) {
  for (int i = 0; i < bytes; ++i, value >>= 8) at[i] = static_cast<u8>(value);
}

// Of all bytes behind the check sum. Each step is one to one, so a single wrong byte always shows.
u32 check_sum(std::span<const u8> bytes) {
  u32 sum = 2166136261;
  for (const u8 byte : bytes) sum = (sum ^ byte) * 16777619;
  return sum;
}

using FILE_TO_READ = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

// unique_ptr calls fclose only for a handle that is not null, so a failed open needs no extra
// care.
FILE_TO_READ open_file(const std::string& path) { return {fopenU8(path.c_str(), "rb"), std::fclose}; }

}  // namespace

std::string csel_file_name(int language) {
  if (language < 0 || language >= CSEL_LANGUAGES) return {};
  return "oc" + std::string(language_name(language)) + "b.bin";
}

std::string csel_file_path(int language) {
  constexpr int ENGLISH = 0;
  const std::string own = zTorGetDataPathU8() + csel_file_name(language);
  // The file is opened here just to see whether it is there, and is closed at the end of the
  // statement; csel_bin_load opens it anew.
  return open_file(own) ? own : zTorGetDataPathU8() + csel_file_name(ENGLISH);
}

std::vector<u8> csel_bin_load(int language) {
  std::vector<u8> bytes;
  const FILE_TO_READ file = open_file(csel_file_path(language));
  if (!file) return bytes;
  constexpr std::size_t STEP = 1 << 16;
  // A short step means the end of the file. What was read of a file beyond the limit is still
  // returned, but csel_file_sections refuses it, as its sections cannot reach that far.
  for (std::size_t got = STEP; got == STEP && bytes.size() <= MOST_BYTES;) {
    const std::size_t size = bytes.size();
    bytes.resize(size + STEP);
    got = std::fread(bytes.data() + size, 1, STEP, file.get());
    bytes.resize(size + got);
  }
  return bytes;
}

std::vector<std::span<const u8>> csel_file_sections(std::span<const u8> file) {
  constexpr int LINES = 5;
  const std::span<const u8> head = file.first(std::min(file.size(), HEAD_SIZE));
  std::array<std::string_view, LINES> lines;
  std::size_t at = 0;
  for (int i = 0; i < LINES; ++i) {
    // When '\r' is the last byte of the head, `at` lands one past its end. The clamp keeps the
    // start valid, nothing is found, and the file is refused.
    const auto end = std::find(head.begin() + static_cast<std::ptrdiff_t>(std::min(at, head.size())), head.end(), '\r');
    if (end == head.end()) return {};
    const std::size_t length = static_cast<std::size_t>(end - head.begin()) - at;
    lines[i] = {reinterpret_cast<const char*>(head.data()) + at, length};
    // The last line adds no line end, so `at` stops on its '\r', from which CHECK_SUM, COUNT and
    // TABLE are counted. In an English file that is byte 6 + 13 + 5 + 3 = 27: check sum at 28,
    // count at 39, table at 43.
    at += length + (i + 1 < LINES ? END_OF_LINE.size() : 0);
  }
  if (lines[0] != "Zenk" || lines[1] != KIND || lines[3] != "1" || at + TABLE > head.size()) return {};
  const std::size_t count = read_number(&file[at + COUNT], 4);
  if (count < 1 || count > MOST_SECTIONS || at + TABLE + count * TABLE_ENTRY > head.size()) return {};
  if (read_number(&file[at + CHECK_SUM], 4) != check_sum(file.subspan(at + COUNT))) return {};

  std::vector<std::span<const u8>> sections;
  std::size_t next = at + TABLE + count * TABLE_ENTRY;
  for (std::size_t i = 0; i < count; ++i) {
    const u8* entry = &file[at + TABLE + i * TABLE_ENTRY];
    const std::size_t offset = read_number(entry, 4), length = read_number(entry + 4, 2);
    // The order of the tests matters: once offset equals next, which never passes the end,
    // file.size() - offset cannot wrap.
    if (offset != next || length < 1 || length > LONGEST_SECTION || length > file.size() - offset) return {};
    sections.push_back(file.subspan(offset, length));
    next = offset + length;
  }
  if (next != file.size()) return {};
  return sections;
}

std::vector<u8> csel_file_of_sections(std::span<const std::vector<u8>> sections, int language) {
  assert(!sections.empty() && sections.size() <= MOST_SECTIONS);
  std::string lines;
  for (const std::string_view line : {std::string_view("Zenk"), KIND, language_name(language), std::string_view("1")})
    lines.append(line).append(END_OF_LINE);
  lines += '\r';
  const std::size_t at = lines.size() - 1, table = at + TABLE;
  std::vector<u8> file(lines.begin(), lines.end());
  // The new bytes are zero. Those between check sum and count stay so and are not summed.
  file.resize(table + sections.size() * TABLE_ENTRY);
  write_number(&file[at + COUNT], 4, static_cast<u32>(sections.size()));
  for (std::size_t i = 0; i < sections.size(); ++i) {
    assert(!sections[i].empty() && sections[i].size() <= LONGEST_SECTION);
    // The section is about to be appended, so the size so far is its offset. With two sections in
    // an English file the first lies at 43 + 2 * 6 = 55.
    write_number(&file[table + i * TABLE_ENTRY], 4, static_cast<u32>(file.size()));
    write_number(&file[table + i * TABLE_ENTRY + 4], 2, static_cast<u32>(sections[i].size()));
    file.insert(file.end(), sections[i].begin(), sections[i].end());
  }
  // This comes last because the sum covers the count, the table and all sections.
  write_number(&file[at + CHECK_SUM], 4, check_sum(std::span(file).subspan(at + COUNT)));
  return file;
}

}  // namespace zenk
