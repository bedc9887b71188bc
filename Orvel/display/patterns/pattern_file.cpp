/*
 * Moves pattern collections between files and memory. Loading begins at CHPATTERN::load, which
 * follows lists down to single files; load1 splits a file into records, and the patterns go into
 * the store by pattern_store_add. Each one read keeps the name of its file, and saving relies on
 * that: find_files fills the gaps, bytes_of gathers what belongs to one file, and then the old
 * file is replaced. The names in damaged_files link both halves, as a file that was not read in
 * full is copied aside before it is overwritten.
 */
#include "Orvel/display/patterns/pattern_file.h"

#include "Orvel/display/patterns/pattern_browser.h"
#include "Orvel/display/patterns/pattern_training.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "host/base/log.h"
#include "host/base/strings.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {
namespace {

using FILE_PTR = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
FILE_PTR open_file(const std::string& path, const char* mode) {
  return {fopenU8(path.c_str(), mode), [](std::FILE* file) { return file ? std::fclose(file) : 0; }};
}

#define LOG_PATTERNS(...) (global_log.logger(__VA_ARGS__), global_log.log_action(0, 0, __FILE__, __LINE__))

// --- Reading ---

// Numbers above it would be taken for the tag of another reference, and the next one has to fit, too.
constexpr u32 HIGHEST_ID = 0x7FFFFFFF;

#pragma pack(push, 1)
struct OLD_HEADER {  // of "P2"; before there were versions, it began with `curves`
  u32 id = PATTERN_HEADER::NO_ID, parent = 0xFFFFFFFF;
  u8 curves = 0, font_class = 0, code1 = 0, code2 = 0, flags = 0, norm_height = 0;
  i8 norm_base = 0;
  u16 width = 0, height = 0;
};
#pragma pack(pop)
// Records are copied over the struct byte by byte, so padding would shift its fields: 8 bytes for
// the two numbers, 7 single ones and 4 for the sides make 19.
static_assert(sizeof(OLD_HEADER) == 19);

// The header and its length in the record; 0 when the record is shorter.
std::size_t read_header(int version, const std::vector<u8>& record, PATTERN_HEADER& header) {
  if (version == 3) {
    if (record.size() < sizeof header) return 0;
    std::memcpy(&header, record.data(), sizeof header);
    return sizeof header;
  }
  OLD_HEADER old;
  // Without a version the first 8 bytes are absent: 11 bytes are then copied to offset 8, and `id`
  // and `parent` keep their defaults.
  const std::size_t missing = version == 2 ? 0 : offsetof(OLD_HEADER, curves), length = sizeof old - missing;
  if (record.size() < length) return 0;
  std::memcpy(reinterpret_cast<u8*>(&old) + missing, record.data(), length);
  header = {.id = old.id,
            .code1 = old.code1,
            .code2 = old.code2,
            .flags = old.flags,
            .font_class = old.font_class,
            .norm_height = old.norm_height,
            .norm_base = old.norm_base,
            .curves = old.curves,
            .width = old.width,
            .height = old.height};
  header.set_parent(old.parent);
  return length;
}

// Null when the record is no pattern.
std::unique_ptr<PATTERN_REC> read_pattern(int version, const std::vector<u8>& record) {
  auto pattern = std::make_unique<PATTERN_REC>();
  PATTERN_HEADER& header = pattern->header;
  // `row` needs the header that read_header has just filled, so the order of the two matters. The
  // picture must fill the rest of the record exactly: 20 pixels by 30 rows take 3 * 30 = 90 bytes.
  const std::size_t start = read_header(version, record, header), row = pattern_row_bytes(header);
  if (start == 0 || record.size() - start != header.height * row) return nullptr;
  // A pattern with an empty side is valid and keeps an empty bitmap. Further down, `row - 1` would
  // wrap around for a row of 0 bytes.
  if (row == 0 || header.height == 0) return pattern;
  PIXELS& bitmap = pattern->bitmap;
  if (!bitmap.allocate(header.width, header.height, 1, 300, 300)) return nullptr;
  // At a width of 20 a row has 3 bytes and 24 - 20 = 4 spare bits, which gives the mask 0xF0; at
  // 16 it stays 0xFF. Whatever the file holds in the spare bits is cleared.
  const u8 used = static_cast<u8>(0xFF << (8 * row - header.width));  // of a row's last byte
  for (i32 y = 0; y < header.height; ++y) {
    u8* const to = bitmap.image_data(0, y);
    std::memcpy(to, &record[start + static_cast<std::size_t>(y) * row], row);
    to[row - 1] &= used;
  }
  return pattern;
}

void tell_marks(const PATTERN_HEADER& header) {
  // Masking to 7 bits also keeps the argument of isprint within its permitted range.
  const auto shown = [](u16 code) { return std::isprint(code & 0x7F) ? code & 0x7F : '?'; };
  if (header.flags & PATTERN_HEADER::IGNORED) std::printf("Pattern ID #%d is IGNORE\n", static_cast<i32>(header.id));
  if (header.flags & PATTERN_HEADER::SURE) std::printf("Pattern ID #%d is SURE\n", static_cast<i32>(header.id));
  if (header.is_half_accent())
    std::printf("Pattern ID #%d is HALF_ACC [%c%c]\n", static_cast<i32>(header.id), shown(header.code1),
                shown(header.code2));
}

// False at a record that is cut short or no pattern, or when the file cannot be read.
bool read_patterns(CHPATTERN& store, const std::string& name, std::FILE* file) {
  int version = 1;
  std::vector<u8> record;
  for (u8 length[2];;) {
    const std::size_t read = std::fread(length, 1, 2, file);
    // No byte at all is the regular end of the file; a single one is a length cut in half.
    if (read != 2) return read == 0 && !std::ferror(file);
    record.resize(static_cast<std::size_t>(length[0] | length[1] << 8));
    if (std::fread(record.data(), 1, record.size(), file) != record.size()) return false;
    if (record.empty()) continue;
    // No header is this short, so two bytes that are no tag are passed over. A tag holds until the
    // next one, and patterns ahead of the first are read as version 1.
    if (record.size() == 2) {
      const bool is_tag = std::toupper(record[0]) == 'P' && (record[1] == '2' || record[1] == '3');
      if (is_tag) version = record[1] - '0';
      continue;
    }
    std::unique_ptr<PATTERN_REC> pattern = read_pattern(version, record);
    if (!pattern) return false;
    pattern->file = name;
    tell_marks(pattern->header);
    // This has to come before pattern_store_add, which raises highest_id to the number it is given
    // and would carry the excess on to later patterns.
    if (pattern->header.id > HIGHEST_ID) pattern_store_number(store, pattern->header);
    pattern_store_add(store, std::move(pattern));
  }
}

// "NUMBER NAME", and a comment behind "#" or ";".
void read_section(CHPATTERN& store, std::string_view line, const std::string& file) {
  static constexpr std::string_view BLANKS = " \t", ENDS = "\r\n#;", DIGITS = "0123456789";
  constexpr u32 HIGHEST_SECTION = 0xFFFF;  // a pattern has no room for more
  const auto skip_blanks = [](std::string_view& text) {
    // In a text of blanks alone the search gives npos, which min turns into the whole length.
    text.remove_prefix(std::min(text.find_first_not_of(BLANKS), text.size()));
  };
  const auto ends = [&](std::string_view text) { return text.empty() || ENDS.find(text[0]) != text.npos; };
  const auto is_one_of = [](std::string_view text, std::string_view set) {
    return !text.empty() && set.find(text[0]) != set.npos;
  };
  skip_blanks(line);
  if (ends(line)) return;
  std::string_view rest = line;
  u32 number = 0;
  std::size_t digits = 0;
  // Stopping at the first value above 65535 keeps `number` from overflowing, however many digits
  // follow: "123456789" ends at 123456.
  for (; is_one_of(rest, DIGITS) && number <= HIGHEST_SECTION; rest.remove_prefix(1), ++digits)
    number = 10 * number + static_cast<u32>(rest[0] - '0');
  const auto refuse = [&](const char* what, std::string_view text) {
    text = text.substr(0, text.find_first_of("\r\n"));
    std::printf("INVALID section %s %.*s in file %s\n", what, static_cast<int>(text.size()), text.data(), file.c_str());
  };
  // The number must end at a blank, a comment or the end of the line, so "12abc" is refused
  // instead of being read as 12.
  if (digits == 0 || number > HIGHEST_SECTION || !(ends(rest) || is_one_of(rest, BLANKS))) return refuse("ID", line);
  skip_blanks(rest);
  // A number alone is no error and leaves an earlier name as it is.
  if (ends(rest)) return;
  std::size_t length = 0;
  while (length < rest.size() && (std::isalnum(static_cast<unsigned char>(rest[length])) || rest[length] == '_'))
    ++length;
  const std::string_view behind = rest.substr(length);
  if (length == 0 || !(ends(behind) || is_one_of(behind, BLANKS))) return refuse("name", rest);
  // "12 Digits # all" makes the table at least 13 entries long and names entry 12. Numbers left
  // out stay empty, and a later line for the same number replaces the name.
  if (store.sections.size() <= number) store.sections.resize(number + 1);
  store.sections[number] = rest.substr(0, length);
}

// A list may name further lists, and by mistake itself.
bool load_nested(CHPATTERN& store, const std::string& name, int depth) {
  constexpr int DEEPEST = 16;
  if (!name.starts_with('@')) {
    if (std::ranges::count(store.files, name)) return true;  // its patterns would be there twice
    // Entered before it is read, so that a new file, or one that fails, is still among those to be
    // saved.
    store.files.push_back(name);
    return store.load1(name);
  }
  // Lists open at depths 0 to 15. One that names itself gets a null file at depth 16, and that
  // failure ends the whole load.
  const FILE_PTR list = depth < DEEPEST ? open_file(name.substr(1), "rb") : FILE_PTR(nullptr, std::fclose);
  if (list) {
    char line[260];
    while (std::fgets(line, sizeof line, list.get())) {
      const char* const start = line + std::strspn(line, " \t\r\n");
      const std::string entry(start, std::strcspn(start, "\r\n"));
      // The first entry that fails stops the list; patterns loaded until then stay in the store.
      if (!entry.empty() && entry[0] != '#' && !load_nested(store, entry, depth + 1)) return false;
    }
    if (!std::ferror(list.get())) return true;
  }
  LOG_PATTERNS("CHPATTERN::load: Unable to load pattern list [%s]\n", name.c_str() + 1);
  return false;
}

// --- Writing ---

// The file that a pattern without one belongs to.
void find_files(CHPATTERN& store) {
  // The store must have at least one file, which the caller checks. With files a and b, patterns
  // marked "", "b", "" in list order end up in a, b and b.
  const std::string* file = &store.files.front();
  for (const auto& pattern : store.patterns) {
    if (pattern->file.empty())
      pattern->file = *file;
    else
      file = &pattern->file;
  }
}

// The whole file as it will stand on disk: the tag, the patterns of this file in the order of the
// store, and a length of 0. With no such pattern that makes 6 bytes.
std::vector<u8> bytes_of(const CHPATTERN& store, const std::string& file) {
  std::vector<u8> bytes;
  const auto put = [&bytes](const void* from, std::size_t size) {
    const u8* const first = static_cast<const u8*>(from);
    bytes.insert(bytes.end(), first, first + size);
  };
  const auto put_length = [&put](std::size_t length) {
    const u8 both[] = {static_cast<u8>(length), static_cast<u8>(length >> 8)};
    put(both, sizeof both);
  };
  put_length(2);
  put("P3", 2);
  for (const auto& pattern : store.patterns) {
    if (pattern->file != file) continue;
    // put_length keeps only 16 bits, so the caller must have ruled out longer records. The length
    // comes from the header, the rows from the bitmap; both must agree on the height, or the
    // reader loses its place.
    put_length(pattern_record_bytes(pattern->header));
    put(&pattern->header, sizeof pattern->header);
    for (i32 y = 0; y < pattern->bitmap.y_size(); ++y)
      put(pattern->bitmap.image_data(0, y), pattern_row_bytes(pattern->header));
  }
  put_length(0);
  return bytes;
}

}  // namespace

bool CHPATTERN::load(const std::string& name) { return load_nested(*this, name, 0); }

bool CHPATTERN::load1(const std::string& name) {
  if (name.starts_with('!')) return true;  // a new file, which is made when it is saved
  const FILE_PTR file = open_file(name, "rb");
  if (!file || !read_patterns(*this, name, file.get())) {
    LOG_PATTERNS("CHPATTERN::load1: Unable to load patternfile [%s]\n", name.c_str());
    // A file that could not be opened is noted as well; whether there is an old one to keep is
    // decided when it is saved.
    damaged_files.push_back(name);
    return false;
  }
  const std::string_view stem(name.c_str(), find_ext(find_name(name.c_str())));
  // For "letters/a.pat" this is "letters/a.sect". That file is optional: when it is absent, no
  // names are read and loading still succeeds.
  read_pattern_sections(*this, std::string(stem) + ".sect");
  return true;
}

void read_pattern_sections(CHPATTERN& store, const std::string& path) {
  const FILE_PTR file = open_file(path, "rb");
  char line[1024];
  while (file && std::fgets(line, sizeof line, file.get())) read_section(store, line, path);
}

bool pattern_store_reload(CHPATTERN& store, const std::string& name) {
  pattern_store_clear(store);
  // load_nested passes over names that are already in `files`, so without this the same files
  // would not be read again.
  store.files.clear(), store.damaged_files.clear();
  store.source = name;
  const bool loaded = store.load(name);
  // Adding patterns to the master collection marks it as changed, but what has just been loaded
  // needs no saving.
  if (store.is_master()) pattern_file_changed = 0;
  return loaded;
}

CHPATTERN& pattern_master() {
  CHPATTERN& master = pattern_store(CHPATTERN::PAT);
  if (!master.patterns.empty()) return master;
  if (!pattern_file.is_set()) pattern_file = "!default.pat";
  if (pattern_file.value == std::string(".pat")) pattern_file = (zTorGetDataPathU8() + "patterns/master.pat").c_str();
  const std::string name = pattern_file.value;
  // `source` is set even when loading fails or finds nothing, so an empty collection is not read
  // again at each call, but only when the name has changed.
  if (master.source != name) pattern_store_reload(master, name);
  return master;
}

bool pattern_store_save_file(CHPATTERN& store, const std::string& name) {
  // All patterns of the store are checked, so one that is too large keeps each of its files from
  // being written.
  const bool fits = std::ranges::all_of(
      store.patterns, [](const auto& pattern) { return pattern_record_bytes(pattern->header) <= LONGEST_PATTERN; });
  if (!fits || store.files.empty()) return false;
  find_files(store);
  // Only the path loses the "!"; the patterns carry the name with it, and bytes_of compares with
  // that.
  const std::string path = local_path(name.c_str() + name.starts_with('!'));
  std::error_code error;
  std::filesystem::create_directories(std::filesystem::path(path).parent_path(), error);
  // What could not be read of the old file would be lost.
  const bool keeps_old = std::ranges::count(store.damaged_files, name) && std::filesystem::exists(path, error);
  // An earlier ".damaged" copy is not overwritten and does not stop the saving; any other failure
  // to copy does, before the old file is touched.
  if (keeps_old && !std::filesystem::copy_file(path, path + ".damaged", error) && error != std::errc::file_exists)
    return false;
  const std::vector<u8> bytes = bytes_of(store, name);
  if (!replace_file(path, bytes.data(), bytes.size())) return false;
  std::erase(store.damaged_files, name);
  return true;
}

bool pattern_store_save_all(CHPATTERN& store) {
  bool saved = !store.files.empty();
  for (const std::string& file : store.files) {
    // Repeats as long as the developer asks for it. When he declines or nobody can be asked, the
    // file is given up and the next one is tried.
    while (!pattern_store_save_file(store, file)) {
      const auto confirms = pattern_desk().confirms;
      if (confirms && confirms("Unable to save patternfile [" + file + "]. Press Yes to retry")) continue;
      LOG_PATTERNS("Unable to save patternfile [%s]\n", file.c_str());
      saved = false;
      break;
    }
  }
  return saved;
}

void pattern_files_check_saved() {
  if (!pattern_file_changed) return;
  CHPATTERN& master = pattern_store(CHPATTERN::PAT);
  const auto confirms = pattern_desk().confirms;
  const std::string what =
      master.state & CHPATTERN::HAS_UNICODE ? "] changed and also its VERSION changed" : "] changed";
  const bool wanted =
      !confirms || confirms("Pattern file [" + std::string(pattern_file.value) + what + ". Press Yes to save it");
  // What could not be saved stays changed, and is offered again.
  if (!wanted || pattern_store_save_all(master)) pattern_file_changed = 0;
  // Depends on the answer alone: the output is made even when a file could not be saved.
  if (wanted && pattern_file_train.is_set()) pattern_train_output(master, pattern_file_train.value);
  pattern_windows_close(master, ALL_PATTERN_WINDOWS);
}

}  // namespace zenk
