/*
 * Keeps a register of named settings and gives them values from a file or by name. The base
 * constructor enters a threshold in the store; the derived constructor then sets its initial value
 * and calls extract(), which applies a value that already waits under that name. Texts pass
 * through set_value of the threshold, which parses them and assigns, and the assignment calls
 * update(). A value may thus be given before or after its threshold exists, and a named type may
 * be built after the thresholds that use it.
 */
#include "host/base/threshold.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <numeric>
#include <optional>

#include "host/base/log.h"

namespace zenk {
namespace {

// The order of both maps, so names that differ only in case are one key. `is_transparent` lets
// them be searched with a string_view, without building a string.
struct IgnoreCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const {
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                        [](char x, char y) { return lower(x) < lower(y); });
  }
  // Folds A to Z alone, whatever the locale; other bytes stay as they are.
  static char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
};

// The result is a view into `text` and lives no longer than it. "\r" is dropped so that files with
// Windows line ends read the same.
std::string_view trimmed(std::string_view text) {
  const std::size_t first = text.find_first_not_of(" \t\r"), last = text.find_last_not_of(" \t\r");
  return first == std::string_view::npos ? std::string_view() : text.substr(first, last - first + 1);
}

// The thresholds that exist and the values that wait for them. Two modules of a process may each have a threshold of
// one name; a value given by name goes to all of them.
struct ThresholdStore {
  // Kept as text, since the type of a value is not known until its threshold exists.
  std::map<std::string, std::string, IgnoreCase> values;
  // Not owned: each threshold takes itself out in its destructor.
  std::multimap<std::string, THRESHOLD_BASE*, IgnoreCase> thresholds;

  ThresholdStore() {
    const char* path = std::getenv("ZENK_THRESHOLDS");
    if (!path || !*path) return;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      const std::string_view text = trimmed(line);
      const std::size_t equals = text.find('=');
      // Split at the first "=", so a value may contain more of them. " a = b=c " gives "a" the
      // value "b=c"; a later line for the same name replaces an earlier one.
      if (text.empty() || text.front() == '#' || equals == std::string_view::npos) continue;
      values.insert_or_assign(std::string(trimmed(text.substr(0, equals))), trimmed(text.substr(equals + 1)));
    }
  }
};

// Built before the first threshold and never taken down: thresholds of a module may outlive this library's own objects.
ThresholdStore& threshold_store() {
  static ThresholdStore* const the_store = new ThresholdStore;
  return *the_store;
}

void report_bad_value(const char* name, std::string_view text) {
  // The text is a view without a sure terminator, so its length is passed along.
  ZENK_LOG(LOG_GENERAL, 1, "threshold %s: \"%.*s\" is no value for it and is left out", name,
           static_cast<int>(text.size()), text.data());
}

template <class NUMBER>
std::optional<NUMBER> parse_number(std::string_view text) {
  text = trimmed(text);
  // from_chars takes no leading plus sign.
  if (text.starts_with('+')) text.remove_prefix(1);
  NUMBER value{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The whole text must be the number: "12x" fails, and so does "1.5" for an integer or a number
  // out of range.
  if (text.empty() || error != std::errc() || end != text.data() + text.size()) return {};
  // from_chars also reads "inf" and "nan", which are refused here.
  if constexpr (std::is_floating_point_v<NUMBER>)
    if (!std::isfinite(value)) return {};
  return value;
}

// The position of a name in a list with commas between its entries.
std::optional<i32> position_in_list(std::string_view list, std::string_view name) {
  for (i32 position = 0;; ++position) {
    const std::size_t comma = list.find(',');
    // Compared with case, unlike the names of thresholds. In "all,tt,ct,mt" the name "ct" is at 2.
    if (trimmed(list.substr(0, comma)) == name) return position;
    if (comma == std::string_view::npos) return {};
    list.remove_prefix(comma + 1);
  }
}

// A type either spells out its list after "bits:" or "enum:", or is the name of a THRESHOLD_TYPE
// that holds such a text.
bool names_another_type(std::string_view type) { return !type.starts_with("bits:") && !type.starts_with("enum:"); }

// Empty without a type, and also while the THRESHOLD_TYPE of that name is not yet built; extract()
// relies on the latter.
std::string_view resolve_type(const char* type) {
  if (!type) return {};
  const std::string_view text = type;
  if (!names_another_type(text)) return text;
  const auto at = threshold_store().thresholds.find(text);
  const auto* named =
      at == threshold_store().thresholds.end() ? nullptr : dynamic_cast<const THRESHOLD_TYPE*>(at->second);
  return named ? std::string_view(named->value) : std::string_view();
}

std::optional<i32> parse_integer(std::string_view text, std::string_view type) {
  text = trimmed(text);
  if (type.starts_with("bits:")) {
    i32 mask = 0;
    // An empty text is no mask of 0 but a failure, as it is no number either.
    bool all_known = !text.empty();
    for (std::string_view rest = text; all_known && !rest.empty();) {
      const std::size_t comma = rest.find(',');
      const auto bit = position_in_list(type.substr(5), trimmed(rest.substr(0, comma)));
      // One unknown name spoils the whole mask. Positions from 32 on are refused, since shifting a
      // 32-bit value so far is undefined.
      all_known = bit && *bit < 32;
      if (all_known) mask |= static_cast<i32>(1u << *bit);
      rest = comma == std::string_view::npos ? std::string_view() : rest.substr(comma + 1);
    }
    if (all_known) return mask;
  } else if (type.starts_with("enum:")) {
    if (const auto position = position_in_list(type.substr(5), text)) return position;
  }
  // Any type also takes a plain number, which is not checked against the list.
  return parse_number<i32>(text);
}

// How many letters must be changed, added or left out to turn one name into the other; 0 when `known` contains `given`.
std::size_t distance_to(std::string_view known, std::string_view given) {
  const auto same = [](char a, char b) { return IgnoreCase::lower(a) == IgnoreCase::lower(b); };
  if (std::search(known.begin(), known.end(), given.begin(), given.end(), same) != known.end()) return 0;
  std::vector<std::size_t> row(given.size() + 1);  // distances of what was read of `known` to each start of `given`
  // Before a letter of `known` is read, reaching the first i letters of `given` takes i additions.
  std::iota(row.begin(), row.end(), std::size_t{0});
  for (const char c : known) {
    // One row serves for the whole table. `diagonal` keeps the value of the previous row that is
    // about to be overwritten. For known "ab" and given "ac" the row goes from 0 1 2 to 1 0 1 to 2
    // 1 1, and the answer is 1.
    std::size_t diagonal = row[0]++;
    for (std::size_t i = 0; i < given.size(); ++i) {
      const std::size_t changed = diagonal + !same(c, given[i]);
      diagonal = row[i + 1];
      // The cheapest of changing a letter, adding one of `given` and leaving out one of `known`.
      row[i + 1] = std::min({changed, row[i] + 1, diagonal + 1});
    }
  }
  return row.back();
}

}  // namespace

// Only registers. The derived part does not exist yet, so a virtual set_value could not reach it
// from here; that is why derived constructors call extract() themselves. A threshold with a null
// name stays out of the store and takes no value by name.
THRESHOLD_BASE::THRESHOLD_BASE(const char* name, const char* description, const char* type)
    : name_(name), description_(description), type_(type) {
  if (name_) threshold_store().thresholds.emplace(name_, this);
}

THRESHOLD_BASE::~THRESHOLD_BASE() {
  if (!name_) return;
  // Several thresholds may share the name, so the entry is found by its address.
  auto [at, last] = threshold_store().thresholds.equal_range(std::string_view(name_));
  while (at != last && at->second != this) ++at;
  if (at != last) threshold_store().thresholds.erase(at);
}

void THRESHOLD_BASE::extract() {
  if (!name_) return;
  const auto at = threshold_store().values.find(std::string_view(name_));
  if (at == threshold_store().values.end() || set_value(at->second.c_str())) return;
  // A text such as "tt" cannot be read before its named type exists. It is not reported then,
  // because the constructor of THRESHOLD_TYPE tries again.
  const bool waits_for_type = type_ && names_another_type(type_) && resolve_type(type_).empty();
  if (!waits_for_type) report_bad_value(name_, at->second);
}

void THRESHOLD_BASE::extract_all_of_type(const char* type) {
  for (const auto& [name, threshold] : threshold_store().thresholds)
    if (threshold->type_ && std::string_view(threshold->type_) == type) threshold->extract();
}

INT_THRESHOLD::INT_THRESHOLD(const char* name, i32 initial_value, const char* type, const char* description)
    : THRESHOLD(name, description, type), value(initial_value), initial(initial_value) {
  // Last, because a waiting value must replace the initial one. `initial` keeps the built-in value
  // in either case.
  extract();
}

i32 INT_THRESHOLD::operator=(i32 v) {
  value = v;
  // After the store, so that update() finds the new value. It is called even when the value did
  // not change.
  update();
  return value;
}

std::string INT_THRESHOLD::value_text() const { return std::to_string(value); }

bool INT_THRESHOLD::set_value(const char* text) {
  const auto parsed = parse_integer(text, resolve_type(type()));
  // A text that cannot be read leaves the value as it was and calls no update().
  if (parsed) *this = *parsed;
  return parsed.has_value();
}

template <class NUMBER>
REAL_THRESHOLD<NUMBER>::REAL_THRESHOLD(const char* name, NUMBER initial_value, const char* type,
                                       const char* description)
    : THRESHOLD<REAL_THRESHOLD<NUMBER>, void (*)(REAL_THRESHOLD<NUMBER>*)>(name, description, type),
      value(initial_value),
      initial(initial_value) {
  this->extract();
}

template <class NUMBER>
NUMBER REAL_THRESHOLD<NUMBER>::operator=(NUMBER v) {
  value = v;
  this->update();
  return value;
}

template <class NUMBER>
std::string REAL_THRESHOLD<NUMBER>::value_text() const {
  // to_chars without a format writes the shortest text that reads back as the same number, which
  // fits easily.
  char text[64];
  const auto [end, error] = std::to_chars(text, text + sizeof text, value);
  return std::string(text, error == std::errc() ? end : text);
}

template <class NUMBER>
bool REAL_THRESHOLD<NUMBER>::set_value(const char* text) {
  const auto parsed = parse_number<NUMBER>(text);
  if (parsed) *this = *parsed;
  return parsed.has_value();
}

// The members are defined in this file, so the two number types are instantiated here for all
// users.
template class REAL_THRESHOLD<f32>;
template class REAL_THRESHOLD<f64>;

// `size` counts the terminator, and at least one byte is kept for it. A longer text is cut: size 4
// keeps "abc" of "abcdef".
ARRAY_THRESHOLD::ARRAY_THRESHOLD(const char* name, const char* initial, u32 size, const char* description,
                                 const char* type)
    : THRESHOLD(name, description, type), buffer_(std::max(size, 1u)) {
  // Points into the vector, which must therefore not be resized.
  value = buffer_.data();
  // Passed as an argument and not as the format, so that a "%" in the text stays plain.
  if (initial) std::snprintf(value, buffer_.size(), "%s", initial);
  extract();
}

char* ARRAY_THRESHOLD::operator=(const char* text) {
  const std::string copy = text ? text : "";  // the text may lie in the buffer itself
  std::snprintf(value, buffer_.size(), "%s", copy.c_str());
  // Set by an assignment, also one from extract(), but not by copying the initial text in the
  // constructor.
  fresh = 1;
  update();
  return value;
}

// Refuses nothing: a text that is too long is cut, not reported.
bool ARRAY_THRESHOLD::set_value(const char* text) {
  *this = text;
  return true;
}

// `value` is set before the thresholds of this type try again, since they read it through
// resolve_type.
THRESHOLD_TYPE::THRESHOLD_TYPE(const char* name, const char* text) : THRESHOLD(name, nullptr, nullptr), value(text) {
  extract_all_of_type(name);
}

// 0 also when the name is unknown or belongs to a threshold that is no integer; the caller cannot
// tell these from a value of 0.
i32 get_int_value(const char* name) {
  const auto at = threshold_store().thresholds.find(std::string_view(name));
  const auto* threshold =
      at == threshold_store().thresholds.end() ? nullptr : dynamic_cast<const INT_THRESHOLD*>(at->second);
  return threshold ? threshold->value : 0;
}

// The caller owns the copy and returns it through free_value; null for an unknown name.
char* get_value(const char* name) {
  const auto at = threshold_store().thresholds.find(std::string_view(name));
  return at == threshold_store().thresholds.end() ? nullptr : strdup(at->second->value_text().c_str());
}

void free_value(char* text) { std::free(text); }

// Goes on after a refusal, so thresholds of the same name that accept the text keep it although
// the result is false. False also when none has the name. The text is not kept for thresholds made
// later; preset_threshold does that.
bool set_value(const char* name, const char* text, u32, bool) {
  const auto [first, last] = threshold_store().thresholds.equal_range(std::string_view(name));
  bool done = first != last;
  for (auto at = first; at != last; ++at) {
    if (at->second->set_value(text)) continue;
    report_bad_value(name, text);
    done = false;
  }
  return done;
}

bool preset_threshold(std::string_view name, std::string_view text) {
  const std::string value(text), key(name);
  const bool exists = threshold_store().thresholds.contains(key);
  // A text that an existing threshold refuses is not stored. Without a threshold it is stored
  // unchecked, and extract() judges it later.
  if (exists && !set_value(key.c_str(), value.c_str())) return false;
  threshold_store().values.insert_or_assign(key, value);
  return true;
}

// The map is ordered, so thresholds of one name follow each other and comparing with the last
// entry is enough to list it once.
std::vector<std::string> threshold_names() {
  std::vector<std::string> names;
  for (const auto& [name, threshold] : threshold_store().thresholds)
    if (names.empty() || names.back() != name) names.push_back(name);
  return names;
}

std::vector<std::string> nearest_threshold_names(std::string_view name) {
  constexpr std::size_t MOST = 5;
  struct Candidate {
    // The order of the fields is the order of sorting: distance, then length, then name.
    std::size_t distance, length;
    std::string name;
    auto operator<=>(const Candidate&) const = default;
  };
  std::vector<Candidate> candidates;
  // The braces evaluate from left to right, so distance and length are taken before the name is
  // moved away.
  for (std::string& known : threshold_names())
    candidates.push_back({distance_to(known, name), known.size(), std::move(known)});
  std::sort(candidates.begin(), candidates.end());
  std::vector<std::string> nearest;
  // Keeps names at most one step worse than the best: of the distances 0, 1, 1, 2 the first three
  // stay. Moving a name out leaves the distance of the first candidate readable.
  for (Candidate& candidate : candidates)
    if (nearest.size() < MOST && candidate.distance <= candidates.front().distance + 1)
      nearest.push_back(std::move(candidate.name));
  return nearest;
}

INT_THRESHOLD orv_log_time{"orv_log_time", 0};
INT_THRESHOLD Info_DecompositionTime{"Info_DecompositionTime", 0};
INT_THRESHOLD Info_RecBlockingTime{"Info_RecBlockingTime", 0};
FLOAT_THRESHOLD Info_co_time{"Info_co_time", 0};
// Room for 1023 characters and the terminator.
ARRAY_THRESHOLD arg_p{"arg_p", nullptr, 1024};
ARRAY_THRESHOLD arg_o{"arg_o", nullptr, 1024};
ARRAY_THRESHOLD arg_t{"arg_t", nullptr, 1024};
INT_THRESHOLD force_fail{"force_fail", 0};
ARRAY_THRESHOLD force_fail_engine{"force_fail_engine", nullptr, 1024};
INT_THRESHOLD zenk_show_def{"zenk_show_def", 0};
// The position in the list is the bit: "tt,mt" gives 1 << 1 | 1 << 3 = 10, and the text "10" gives
// the same.
const char* const zenk_show_pagebits = "bits:all,tt,ct,mt";
INT_THRESHOLD zenk_show_page{"zenk_show_page", 0, zenk_show_pagebits};

namespace {
// Reached by name only.
INT_THRESHOLD img_textongraphic{"img_textongraphic", 0};
INT_THRESHOLD save_enable{"save_enable", 0};
INT_THRESHOLD spell_AddInternationalDict{"spell_AddInternationalDict", 0};
}  // namespace

}  // namespace zenk
