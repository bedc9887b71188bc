// What the engine knows of a character: whether it may be answered, whose accented form it is, what it may stand for.
//
// Codes are bytes of the Windows code page that the shapes were made for. Those below 32 are the engine's own, as 2 for
// "to be split"; those from 256 on stand for strings of codes.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <string>
#include <vector>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "host/base/types.h"

namespace zenk {

struct ZLV_ENGINE;

inline constexpr int ZLV_CODES = 277;  // 0 to 276
inline constexpr u16 ZLV_SPLIT = 2;    // the glyph is more than one character

// Up to six codes.
class ZLV_TEXT {
 public:
  static constexpr int LONGEST = 6;

  ZLV_TEXT() = default;
  explicit ZLV_TEXT(u32 code) { push_back(static_cast<u8>(code)); }
  int size() const { return size_; }
  bool empty() const { return size_ == 0; }
  u8 operator[](int i) const { return codes_[static_cast<std::size_t>(i)]; }  // 0 behind the last one
  const u8* begin() const { return codes_.data(); }
  const u8* end() const { return codes_.data() + size_; }
  void push_back(u8 code) {  // what no longer fits is left out
    if (size_ < LONGEST) codes_[size_++] = code;
  }
  bool is(u32 code) const { return size_ == 1 && codes_[0] == code; }
  bool operator==(const ZLV_TEXT&) const = default;

 private:
  std::array<u8, LONGEST + 1> codes_{};
  u8 size_ = 0;
};

struct ZLV_CHAR_INFO {
  enum MARKS : u16 {  // of `marks`, flag word A
    IN_PARTS = 1,     // believed more when the glyph has several parts, as an 'i'
    SHARED = 1 << 9,  // in the list of codes that others offer
  };
  enum OFFERS : u16 {  // of `offers`, flag word B
    OFFERS_STRINGS = 1 << 1,
    OFFERS_OTHER = 1 << 2,
    OFFERS_SHARED = 1 << 3,
    OFFERS_MARKED_STRINGS = 1 << 4,  // to glyphs with a marked part
    OFFERS_PAIRS = 1 << 5,           // strings of two codes stand in the charset's table
    NO_DIGIT_CHECK = 1 << 6,         // when it follows a digit
  };
  enum CLASS : u32 {  // of `class_flags`
    MAY_ANSWER = 0xffff,
    DROPPED = 1,  // no answer of its own, unless one of KEPT
    KEPT = 0x46,
    NOT_IN_1251 = 1 << 11,
    NOT_IN_1253 = 1 << 12,
    READ_AGAIN = 1 << 13,
    NO_ACCENT_CHECK = 1 << 14,
    NO_SIBLING = 1 << 17,  // of its group; the language excludes it
    ENABLED = 1 << 18,     // by the shape file itself
  };
  struct VARIANT {
    enum : u16 { PLAIN = 1 << 1, MARKED = 1 << 4, PAIR = 1 << 5, OFF = 1 << 12 };
    u8 text = 0;  // in ZLV_ENGINE::strings
    u16 flags = 0;
    u16 in_use() const { return flags & OFF ? u16{0} : flags; }
  };

  u16 code = 0;
  u16 unicode = 0, second_unicode = 0;
  u8 other = 0;                    // the alternative code
  std::array<u8, 2> components{};  // 0: none
  u8 group = 0;                    // base of its accent group, 0 none
  u8 mark_class = 0;               // its place in the group's row, 1 to 15; 0 none
  std::string name;                // at most 15 bytes
  u16 marks = 0;                   // MARKS
  std::array<u16, 2> values{};     // kept: value E, value F
  u16 offers = 0;                  // OFFERS
  u32 class_flags = 0;             // CLASS
  std::vector<VARIANT> variants;
  std::array<u8, 2> more{};  // kept: byte G, byte H
  u8 script = 1;             // compared with ZLV_GLYPH_CONTEXT::script
};

using ZLV_CODE_SET = std::array<u8, ZLV_CODES>;  // 1: the code is in it
using ZLV_GROUP_ROW = std::array<u8, 16>;        // the base, then the members by mark class

// The characters of a language. Number 0 has all of the shape file, the others are made from it.
struct ZLV_CHARSET {
  i32 language = 0;
  std::string name;
  std::array<std::unique_ptr<ZLV_CHAR_INFO>, ZLV_CODES> infos;  // null: no such character
  ZLV_CODE_SET enabled{};                                       // may be answered
  ZLV_CODE_SET present{};                                       // those and their components: shapes to compare with
  std::vector<u8> shared_codes;                                 // at most 9
  std::array<u8, 16> mark_classes{};                            // 1: an enabled code has this mark
  bool has_accents = false;                                     // a code other than 'i' has one
  bool has_own_accents = false;                                 // such a code that the language does not exclude
  struct PAIR {
    u8 first = 0, second = 0, code = 0;
  };
  std::vector<PAIR> pairs;  // the same: two codes that one character may be

  bool has(u32 code) const { return code < ZLV_CODES && enabled[code]; }
  const ZLV_CHAR_INFO* info(u32 code) const { return code < ZLV_CODES ? infos[code].get() : nullptr; }
};

// --- In files ---

// The characters of a section. Those of the shape file bring the groups of all languages with them. `string_places`
// says where the strings of the file stand in the engine. Throws ZLV_ERROR.
void zlv_read_char_table(ZLV_ENGINE& engine, ZLV_CHARSET& set, CIoObj& stream, bool is_shape_file,
                         std::span<const u8> string_places);
// A character is enabled when its class flags say so.
void zlv_write_char_table(ZLV_WRITER& out, std::span<const ZLV_GROUP_ROW> groups, std::span<const ZLV_CHAR_INFO> infos);
ZLV_CHAR_INFO zlv_read_char_info(CIoObj& stream, std::span<const u8> string_places);

}  // namespace zenk
