#include "Engine/classifiers/csel/csel_files.h"

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <memory>
#include <string_view>

#include "host/base/log.h"
#include "host/base/strings.h"

namespace zenk {
namespace {

constexpr std::string_view LANGUAGES = "engfrngrmbrtspnitldutocrswdnrwdanrusprtfincatbrzserbul", KINDS = "-bmcdpfs-zle";
constexpr std::string_view END_OF_LINE = "\r\n";
// Behind the last line: its end, eleven bytes with the check sum in front, the number of sections, and the table.
constexpr std::size_t CHECK_SUM = 1, COUNT = 12, TABLE = 16, TABLE_ENTRY = 6;
constexpr std::size_t HEAD_SIZE = 512;  // lines and table lie within it
constexpr std::size_t MOST_SECTIONS = 50, MOST_BYTES = 1 << 21, LONGEST_SECTION = 32767;

std::string_view kind_name(int kind) {
  switch (kind) {
    case CSEL_SHAPES:
      return "csel shapes";
    case CSEL_LANGUAGE:
      return "csel language";
    case CSEL_COMMON:
      return "csel common";
    case CSEL_ZONES:
      return "csel zones";
  }
  return {};
}

std::string_view language_name(int language) { return LANGUAGES.substr(static_cast<std::size_t>(language) * 3, 3); }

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

std::vector<u8> read_file(const std::string& path) {
  struct CLOSE {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  const std::unique_ptr<std::FILE, CLOSE> file(fopenU8(path.c_str(), "rb"));
  std::vector<u8> bytes;
  if (!file) return bytes;
  constexpr std::size_t STEP = 1 << 16;
  for (std::size_t got = STEP; got == STEP && bytes.size() <= MOST_BYTES;) {
    const std::size_t size = bytes.size();
    bytes.resize(size + STEP);
    got = std::fread(bytes.data() + size, 1, STEP, file.get());
    bytes.resize(size + got);
  }
  return bytes;
}

}  // namespace

std::string csel_file_name(int kind, int language) {
  if (kind < 1 || kind >= CSEL_KINDS || language < 0 || language >= CSEL_LANGUAGES) return {};
  return "oc" + std::string(language_name(language)) + KINDS[kind] + ".bin";
}

std::vector<std::span<const u8>> csel_file_sections(std::span<const u8> file, int kind) {
  constexpr int LINES = 5;
  const std::span<const u8> head = file.first(std::min(file.size(), HEAD_SIZE));
  std::array<std::string_view, LINES> lines;
  std::size_t at = 0;
  for (int i = 0; i < LINES; ++i) {
    const auto end = std::find(head.begin() + static_cast<std::ptrdiff_t>(std::min(at, head.size())), head.end(), '\r');
    if (end == head.end()) return {};
    const std::size_t length = static_cast<std::size_t>(end - head.begin()) - at;
    lines[i] = {reinterpret_cast<const char*>(head.data()) + at, length};
    at += length + (i + 1 < LINES ? END_OF_LINE.size() : 0);
  }
  if (lines[0] != "Zenk" || lines[1] != kind_name(kind) || lines[3] != "1" || at + TABLE > head.size()) return {};
  const std::size_t count = read_number(&file[at + COUNT], 4);
  if (count < 1 || count > MOST_SECTIONS || at + TABLE + count * TABLE_ENTRY > head.size()) return {};
  if (read_number(&file[at + CHECK_SUM], 4) != check_sum(file.subspan(at + COUNT))) return {};

  std::vector<std::span<const u8>> sections;
  std::size_t next = at + TABLE + count * TABLE_ENTRY;
  for (std::size_t i = 0; i < count; ++i) {
    const u8* entry = &file[at + TABLE + i * TABLE_ENTRY];
    const std::size_t offset = read_number(entry, 4), length = read_number(entry + 4, 2);
    if (offset != next || length < 1 || length > LONGEST_SECTION || length > file.size() - offset) return {};
    sections.push_back(file.subspan(offset, length));
    next = offset + length;
  }
  if (next != file.size()) return {};
  return sections;
}

std::vector<u8> csel_file_of_sections(std::span<const std::vector<u8>> sections, int kind, int language) {
  assert(!sections.empty() && sections.size() <= MOST_SECTIONS);
  std::string lines;
  for (const std::string_view line :
       {std::string_view("Zenk"), kind_name(kind), language_name(language), std::string_view("1")})
    lines.append(line).append(END_OF_LINE);
  lines += '\r';
  const std::size_t at = lines.size() - 1, table = at + TABLE;
  std::vector<u8> file(lines.begin(), lines.end());
  file.resize(table + sections.size() * TABLE_ENTRY);
  write_number(&file[at + COUNT], 4, static_cast<u32>(sections.size()));
  for (std::size_t i = 0; i < sections.size(); ++i) {
    assert(!sections[i].empty() && sections[i].size() <= LONGEST_SECTION);
    write_number(&file[table + i * TABLE_ENTRY], 4, static_cast<u32>(file.size()));
    write_number(&file[table + i * TABLE_ENTRY + 4], 2, static_cast<u32>(sections[i].size()));
    file.insert(file.end(), sections[i].begin(), sections[i].end());
  }
  write_number(&file[at + CHECK_SUM], 4, check_sum(std::span(file).subspan(at + COUNT)));
  return file;
}

int CSEL_FILES::csel_bin_load(int kind, int language) {
  if (csel_bin_is_loaded(kind, language)) return kind;
  if (csel_file_name(kind, language).empty()) return 0;
  csel_bin_unload(kind);
  std::string path;
  std::vector<u8> bytes;
  for (const int of : {language, 0}) {
    path = zTorGetDataPathU8() + csel_file_name(kind, of);
    if (bytes = read_file(path); !bytes.empty()) break;
  }
  std::vector<std::span<const u8>> sections = csel_file_sections(bytes, kind);
  if (sections.empty()) {
    ZENK_LOG(LOG_GENERAL, 1, "csel: %s is %s", path.c_str(), bytes.empty() ? "missing or empty" : "damaged");
    return 0;
  }
  // The sections keep pointing into the bytes: a vector that moves takes its memory along.
  loaded_[kind] = {language, std::move(bytes), std::move(sections)};
  return kind;
}

bool CSEL_FILES::csel_bin_is_loaded(int kind, int language) const {
  return kind >= 1 && kind < CSEL_KINDS && language >= 0 && loaded_[kind].language == language;
}

std::span<const u8> CSEL_FILES::csel_bin_section(int kind, int section) const {
  if (kind < 1 || kind >= CSEL_KINDS || section < 0) return {};
  const auto& sections = loaded_[kind].sections;
  const auto at = static_cast<std::size_t>(section);
  return at < sections.size() ? sections[at] : std::span<const u8>();
}

std::span<const u8> CSEL_FILES::csel_bin_first_section(int kind, int language) {
  return csel_bin_load(kind, language) ? csel_bin_section(kind, 0) : std::span<const u8>();
}

void CSEL_FILES::csel_bin_unload(int kind) { loaded_[kind] = {}; }

void CSEL_FILES::csel_bin_free_all() { loaded_ = {}; }

}  // namespace zenk
