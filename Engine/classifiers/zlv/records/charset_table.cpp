/*
 * Parses the text of the character-set table in one pass, byte by byte, and writes such text from
 * a table. The quote that closes the excluded codes of an entry also opens the next name, so each
 * step of the reader relies on the step before having consumed its own closing mark and nothing
 * behind it. The engine's table and its state bit are set together after a full parse, and cleared
 * together on release.
 */
#include "Engine/classifiers/zlv/records/charset_table.h"

#include <cstdio>
#include <cstdlib>

#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {
namespace {

constexpr i32 MOST_ENTRIES = 90;
constexpr std::size_t LONGEST_NAME = 29, LONGEST_NUMBER = 255, LONGEST_LIST = 255;

class TABLE_READER {
 public:
  explicit TABLE_READER(CIoObj& stream) : stream_(stream) {}

  ZLV_CHARSET_TABLE read() {
    skip_past('=');
    stream_.require(stream_.read_byte() == 'S');
    skip_past('=');
    stream_.read_byte();
    skip_past('"');
    ZLV_CHARSET_TABLE table;
    while (read_entry(table)) {
    }
    return table;
  }

 private:
  void skip_past(u8 wanted) {
    while (stream_.read_byte() != wanted) {
    }
  }

  // The file may end in a name or among the numbers: what began there is no entry.
  bool read_entry(ZLV_CHARSET_TABLE& table) {
    ZLV_CHARSET_ENTRY entry;
    std::array<i32, 3> numbers{};
    if (!read_until('"', entry.name, LONGEST_NAME) || entry.name.empty()) return false;
    for (i32& number : numbers) {
      std::string text;
      if (!read_until(',', text, LONGEST_NUMBER)) return false;
      number = std::atoi(text.c_str());
    }
    // The second number is the key in the table; a later entry with the same number replaces the
    // earlier one.
    stream_.require(numbers[1] >= 0 && numbers[1] < MOST_ENTRIES);
    entry.kind = static_cast<u16>(numbers[0]), entry.third = numbers[2];
    // The end of the file within the included codes is an error. Within the excluded ones it ends
    // the reading, and the entry is kept with the codes found so far.
    stream_.require(read_list(entry.included));
    skip_past('"');
    const bool has_more = read_list(entry.excluded);
    table[numbers[1]] = std::move(entry);
    return has_more;
  }

  // False at the end of the file, or of what is text.
  bool read_until(u8 end, std::string& text, std::size_t longest) {
    while (!stream_.at_end()) {
      const u8 byte = stream_.read_byte();
      if (byte == end) return true;
      if (byte == 0 || byte > 127) return false;
      text.push_back(static_cast<char>(byte));
      stream_.require(text.size() <= longest);
    }
    return false;
  }

  // Up to a quote, which is read; false when there is none.
  bool read_list(std::vector<u8>& codes) {
    std::string item;
    while (!stream_.at_end()) {
      const u8 byte = stream_.read_byte();
      if (byte == '"') return true;
      if (byte == ',') {
        // Only a comma stores a code: "DF," gives 223, while digits that meet the quote without a
        // comma are dropped. Of a longer number the low eight bits remain.
        codes.push_back(static_cast<u8>(std::strtol(item.c_str(), nullptr, 16)));
        stream_.require(codes.size() <= LONGEST_LIST);
        item.clear();
        skip_comment();
      } else if (byte > ' ') {
        item.push_back(static_cast<char>(byte));
      }
    }
    return false;
  }

  // Runs to the end of the line. A quote in a comment therefore does not end the list, and a
  // second code on the same line is not read.
  void skip_comment() {
    while (!stream_.at_end()) {
      const u8 byte = stream_.read_byte();
      if (byte < ' ' && byte != '\t') return;
    }
  }

  CIoObj& stream_;
};

}  // namespace

i32 zlv_load_charset_table(ZLV_ENGINE& engine, CIoObj& stream) {
  if (engine.classifier_params[ZLV_STATE] & ZLV_HAS_CHARSETS) return ZLV_CHARSETS_LOADED;
  stream.failure = ZLV_BAD_CHARSETS;
  try {
    // If the reader throws, neither the table nor the state bit changes, so another load may
    // follow.
    engine.charset_table = TABLE_READER(stream).read();
  } catch (const ZLV_ERROR& error) {
    return error.status;
  }
  engine.classifier_params[ZLV_STATE] |= ZLV_HAS_CHARSETS;
  return ZLV_OK;
}

void zlv_release_charset_table(ZLV_ENGINE& engine) {
  engine.charset_table.clear();
  engine.classifier_params[ZLV_STATE] &= ~u32{ZLV_HAS_CHARSETS};
}

std::string zlv_charset_table_text(const ZLV_CHARSET_TABLE& table) {
  const auto list = [](const std::vector<u8>& codes) {
    std::string text;
    char line[16];
    for (const u8 code : codes) text.append(line, std::snprintf(line, sizeof line, "  %02X,\n", code));
    return text;
  };
  std::string text = "Table =Sets\nLanguages = \"";
  // The quote behind the last entry opens a name that does not come, and there the reader stops.
  // An entry with an empty name would stop it too, and the entries behind it would be lost.
  for (const auto& [language, entry] : table) {
    text += entry.name + "\" " + std::to_string(entry.kind) + ", " + std::to_string(language) + ", " +
            std::to_string(entry.third) + ",\n" + list(entry.included) + "\" \"\n" + list(entry.excluded) + "\"";
  }
  return text;
}

}  // namespace zenk
