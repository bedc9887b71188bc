/*
 * Keeps the options as arrays of numbers indexed by option id, and decides from the bits of the
 * state word what may change. The table of a block gives the defaults and the state bits that lock
 * each option; a further table does the same for operations. zlv_set_options passes both gates:
 * the operation is checked once, then each option against its own row. Writes through operator[]
 * pass neither, and that is how the state word and the page counters are changed.
 */
#include "Engine/classifiers/zlv/records/engine_options.h"

#include <algorithm>

#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {
namespace {

constexpr u32 SEALED = 2;  // a state in which the engine's own options stand fast
constexpr u32 READING = 0x80, BUSY = 0x1000000;

constexpr ZLV_PARAM_DESC ENGINE_TABLE[] = {{ZLV_MEMORY_LIMIT, 150 << 20, SEALED},
                                           {ZLV_MEMORY_RESERVE, 51200, SEALED},
                                           {3, 60000, SEALED},
                                           {4, 3200, SEALED},
                                           {ZLV_START_MODE, 1, SEALED},
                                           {6, 0, SEALED}};

// Numbers that start at 0 unless they are listed; texts start empty.
struct FEW {
  u32 id, initial, forbidden;
};
template <std::size_t COUNT>
constexpr std::array<ZLV_PARAM_DESC, COUNT> table_of(std::initializer_list<FEW> few, u32 first_text, u32 last_text,
                                                     u32 gap = 0, u32 behind_gap = 0) {
  std::array<ZLV_PARAM_DESC, COUNT> table{};
  u32 id = 1;
  // Ids count up from 1 and jump at `gap`: the 28 rows of the classifier get 1 to 24 and then 28
  // to 31. A gap of 0 is never met. Ids index the values of a block, so they have to stay below
  // MOST_OPTIONS.
  for (ZLV_PARAM_DESC& row : table) {
    if (id == gap) id = behind_gap;
    row = {id, 0, 0, id >= first_text && id <= last_text};
    for (const FEW& one : few)
      if (one.id == id) row.initial = one.initial, row.forbidden = one.forbidden;
    ++id;
  }
  return table;
}

constexpr auto CLASSIFIER_TABLE = table_of<28>({{ZLV_STATE, 1, 0}}, ZLV_VERSION, ZLV_VERSION, 25, 28);
constexpr u32 FIXED = ZLV_RESOLUTION_SET | READING;
// Option 15 starts at -30000, which is held as 4294937296 and has to be cast back to a signed
// number. The 71 rows have no gap, and ids 44 to 63 are texts.
constexpr auto PAGE_TABLE = table_of<71>({{1, 5, 0},
                                          {2, 72, 0},
                                          {3, 1, READING},
                                          {4, 1, READING},
                                          {5, 32, READING},
                                          {7, 55, 0},
                                          {8, 109, 0},
                                          {11, 999, 0},
                                          {13, 999, 0},
                                          {15, static_cast<u32>(-30000), 0},
                                          {ZLV_RESOLUTION_MODE, 2, FIXED},
                                          {ZLV_USES_NETWORKS, 1, FIXED},
                                          {18, 1, 0},
                                          {22, 1, 0},
                                          {23, 1, 0},
                                          {25, 102, 0},
                                          {26, 1, 0},
                                          {33, 100, 0},
                                          {34, 1000, 0},
                                          {35, 1, 0},
                                          {40, 1, 0},
                                          {69, 6, 0},
                                          {70, 1, 0}},
                                         44, 63);

struct OPERATION {
  u32 number, forbidden, required;
};
// Compared as a whole to mean that nothing is required; it is not a mask of bits that must be on.
constexpr u32 ANY_STATE = 0xffffff;
// With only ZLV_STARTED in the state word, ZLV_SHUT_DOWN passes and ZLV_START is refused; with a
// state of 0 it is the other way round.
constexpr OPERATION OPERATIONS[] = {{ZLV_READ_FILE, BUSY | FIXED, ANY_STATE},
                                    {ZLV_SHUT_DOWN, 0, ZLV_STARTED},
                                    {ZLV_FORGET_LANGUAGES, BUSY | FIXED, ANY_STATE},
                                    {ZLV_SET_OPTIONS, BUSY, ANY_STATE},
                                    {ZLV_START, BUSY | ZLV_STARTED, 0}};

}  // namespace

// A constexpr variable is local to its file by default; the extern declaration in the included
// header makes these visible to others.
constexpr std::span<const ZLV_PARAM_DESC> ZLV_ENGINE_PARAMS{ENGINE_TABLE}, ZLV_CLASSIFIER_PARAMS{CLASSIFIER_TABLE},
    ZLV_PAGE_PARAMS{PAGE_TABLE};

void ZLV_PARAMS::reset() {
  // Ids without a row in the table become 0 too.
  values_ = {};
  texts_.clear();
  for (const ZLV_PARAM_DESC& row : table_) values_[row.id] = row.initial;
}

// The view points into the block and holds until the text is set again or the block is reset.
std::string_view ZLV_PARAMS::text(u32 id) const {
  const auto found = texts_.find(id);
  return found == texts_.end() ? std::string_view() : found->second;
}

i32 zlv_apply_option(const ZLV_OPTION& option, ZLV_PARAMS& block, u32 state) {
  if (option.id == 0) return ZLV_OK;
  const auto row = std::ranges::find(block.table_, option.id, &ZLV_PARAM_DESC::id);
  if (row == block.table_.end()) return ZLV_BAD_OPTION;
  // One common bit is enough to refuse: options 16 and 17 are locked by 0x40 as well as by 0x80.
  if (state & row->forbidden) return ZLV_REFUSED;
  if (row->is_text)
    block.texts_[option.id] = option.text;
  else
    block.values_[option.id] = option.value;
  return ZLV_OK;
}

i32 zlv_check_operation(const ZLV_ENGINE& engine, u32 operation) {
  const OPERATION* row = std::ranges::find(OPERATIONS, operation, &OPERATION::number);
  const u32 state = engine.classifier_params[ZLV_STATE];
  // An unknown operation is refused, and this test must come first, as there is no row to look
  // into.
  if (row == std::end(OPERATIONS) || (state & row->forbidden)) return ZLV_REFUSED;
  return row->required == ANY_STATE || (state & row->required) == row->required ? ZLV_OK : ZLV_REFUSED;
}

i32 zlv_set_options(ZLV_ENGINE& engine, std::span<const ZLV_OPTION> options) {
  i32 status = zlv_check_operation(engine, ZLV_SET_OPTIONS);
  // Options before the one that fails stay set; nothing is rolled back. If the operation itself is
  // refused, no option is looked at.
  for (const ZLV_OPTION& option : options) {
    if (status != ZLV_OK) break;
    status = zlv_apply_option(option, engine.page_params, engine.classifier_params[ZLV_STATE]);
  }
  return status;
}

void zlv_reset_page_counters(ZLV_ENGINE& engine) {
  // Counter 31 lies behind the gap in the classifier's ids. Id 1 must stay out of this list, since
  // it is the state word.
  for (const u32 counter : {2, 3, 4, 5, 31, 6, 14}) engine.classifier_params[counter] = 0;
}

}  // namespace zenk
