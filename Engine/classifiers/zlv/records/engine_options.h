// The settings of a zlv engine, by number, and the states in which they may change.
//
// There are three blocks: of the engine, of the classifier, and of the page. Each has a table with the default of every
// option. One option of the classifier is the state word: it says how far the engine has been started, and with that
// which operations are allowed.
#pragma once

#include <array>
#include <map>
#include <span>
#include <string>
#include <string_view>

#include "host/base/types.h"

namespace zenk {

// What operations answer; 0 is success.
enum ZLV_STATUS : i32 {
  ZLV_OK = 0,
  ZLV_BAD_LIMIT = -100,         // memory limit or layer sizes
  ZLV_BAD_OPTION = -101,        // no such option
  ZLV_BAD_PAIRS = -104,         // a damaged list of string pairs
  ZLV_REFUSED = -120,           // not in this state
  ZLV_NO_MEMORY = -130,         // more than the limit
  ZLV_BAD_FILE = -320,          // structure of a file or section
  ZLV_BAD_SHAPES = -360,        // templates or networks
  ZLV_OTHER_SHAPES = -1040,     // a file of another shape set
  ZLV_SHAPES_LOADED = -1090,    // already
  ZLV_BAD_CHARSETS = -1100,     // a damaged character-set table
  ZLV_CHARSETS_LOADED = -1110,  // already
};

struct ZLV_OPTION {
  u32 id = 0;  // 0 is ignored
  u32 value = 0;
  std::string_view text{};  // of options that are texts
};

// One row of a block's table.
struct ZLV_PARAM_DESC {
  u32 id = 0;
  u32 initial = 0;
  u32 forbidden = 0;  // states in which the option may not change
  bool is_text = false;
};

// A block: a number and, where the table says so, a text for each option.
class ZLV_PARAMS {
 public:
  explicit ZLV_PARAMS(std::span<const ZLV_PARAM_DESC> table) : table_(table) { reset(); }
  void reset();  // to the defaults
  u32 operator[](u32 id) const { return values_[id]; }
  u32& operator[](u32 id) { return values_[id]; }
  std::string_view text(u32 id) const;  // empty unless it was set

 private:
  friend i32 zlv_apply_option(const ZLV_OPTION& option, ZLV_PARAMS& block, u32 state);
  static constexpr std::size_t MOST_OPTIONS = 72;
  std::span<const ZLV_PARAM_DESC> table_;
  std::array<u32, MOST_OPTIONS> values_{};
  std::map<u32, std::string> texts_;
};

extern const std::span<const ZLV_PARAM_DESC> ZLV_ENGINE_PARAMS, ZLV_CLASSIFIER_PARAMS, ZLV_PAGE_PARAMS;

// Options with a known role.
enum ZLV_ENGINE_OPTION : u32 { ZLV_MEMORY_LIMIT = 1, ZLV_MEMORY_RESERVE = 2, ZLV_START_MODE = 5 };
enum ZLV_CLASSIFIER_OPTION : u32 {
  ZLV_STATE = 1,        // the state word
  ZLV_VERSION = 19,     // a text
  ZLV_MODE = 22,        // the engine's start mode
  ZLV_SHAPE_SET = 23,   // Windows code page of the loaded shapes, 1250 to 1257; 0: none
  ZLV_MODEL_MARK = 24,  // 1 when word machines were read, 0 again when the last of them had key 48
};
enum ZLV_PAGE_OPTION : u32 {
  ZLV_RESOLUTION_MODE = 16,  // 3: a page below 230 dpi
  ZLV_USES_NETWORKS = 17,    // 0: templates decide alone, and few of them are looked at
  ZLV_YEN_SIGN = 71,         // 0: none
};

// Bits of the state word.
enum ZLV_STATE_BIT : u32 {
  ZLV_STARTED = 1,
  ZLV_RESOLUTION_SET = 0x40,  // no file is read from here on
  ZLV_HAS_SHAPES = 0x800,     // or has failed to read them
  ZLV_HAS_CHARSETS = 0x2000000,
};

// Operations that not every state allows.
enum ZLV_OPERATION : u32 {
  ZLV_READ_FILE = 1,
  ZLV_SHUT_DOWN = 24,
  ZLV_FORGET_LANGUAGES = 47,
  ZLV_SET_OPTIONS = 52,
  ZLV_START = 53,
};

struct ZLV_ENGINE;

// ZLV_OK or ZLV_REFUSED.
i32 zlv_check_operation(const ZLV_ENGINE& engine, u32 operation);
i32 zlv_apply_option(const ZLV_OPTION& option, ZLV_PARAMS& block, u32 state);
// Options of the page, until the first that fails.
i32 zlv_set_options(ZLV_ENGINE& engine, std::span<const ZLV_OPTION> options);
void zlv_reset_page_counters(ZLV_ENGINE& engine);

}  // namespace zenk
