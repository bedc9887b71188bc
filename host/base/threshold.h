// Tunable values: global objects with a name, a default and a current value that the host may replace.
//
// A threshold is read by a plain load of its `value`; inner loops do so. One with a name is known to the store: a value
// stored under its name (the file named by ZENK_THRESHOLDS, lines "name=value", or preset_threshold) replaces the
// default while it is constructed, and the functions below reach it by name, whatever the case. Thresholds are globals
// of many files; nothing here depends on the order in which they are built.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/base/types.h"

namespace zenk {

// What all kinds share: the name's place in the registry.
class THRESHOLD_BASE {
 public:
  THRESHOLD_BASE(const THRESHOLD_BASE&) = delete;
  THRESHOLD_BASE& operator=(const THRESHOLD_BASE&) = delete;

  const char* name() const { return name_; }
  const char* description() const { return description_; }
  const char* type() const { return type_; }
  virtual std::string value_text() const = 0;
  // Sets the value from a text; false leaves it as it was.
  virtual bool set_value(const char* text) = 0;

 protected:
  THRESHOLD_BASE(const char* name, const char* description, const char* type);
  virtual ~THRESHOLD_BASE();
  // Applies the stored value, if the store holds one for this name. Called last by the constructor of each kind.
  void extract();
  // The same again for the thresholds that give this name as their type and may be older than the type.
  static void extract_all_of_type(const char* type);

 private:
  const char* name_;
  const char* description_;
  const char* type_;
};

template <class KIND, class CALLBACK>
class THRESHOLD : public THRESHOLD_BASE {
 public:
  using callback_type = CALLBACK;
  // A callback runs after each change of the value. Each stands in the list once.
  void add_callback(CALLBACK callback) {
    remove_callback(callback);
    callbacks_.push_back(callback);
  }
  void remove_callback(CALLBACK callback) { std::erase(callbacks_, callback); }

 protected:
  using THRESHOLD_BASE::THRESHOLD_BASE;
  void update() {
    const std::vector<CALLBACK> callbacks = callbacks_;
    for (CALLBACK callback : callbacks) callback(static_cast<KIND*>(this));
  }

 private:
  std::vector<CALLBACK> callbacks_;
};

// A whole number. The type text says how a text becomes a value: "bits:a,b" (bit i has the i-th name; several names
// with commas between them set several bits), "enum:a,b" (the position of the name), or the name of a THRESHOLD_TYPE
// that holds such a text and is looked up only when it is needed.
class INT_THRESHOLD : public THRESHOLD<INT_THRESHOLD, void (*)(INT_THRESHOLD*)> {
 public:
  i32 value;
  const i32 initial;

  INT_THRESHOLD(const char* name, i32 initial, const char* type = nullptr, const char* description = nullptr);
  operator i32() const { return value; }
  i32 operator=(i32 v);
  std::string value_text() const override;
  bool set_value(const char* text) override;
};

template <class NUMBER>
class REAL_THRESHOLD : public THRESHOLD<REAL_THRESHOLD<NUMBER>, void (*)(REAL_THRESHOLD<NUMBER>*)> {
 public:
  NUMBER value;
  const NUMBER initial;

  REAL_THRESHOLD(const char* name, NUMBER initial, const char* type = nullptr, const char* description = nullptr);
  operator NUMBER() const { return value; }
  NUMBER operator=(NUMBER v);
  std::string value_text() const override;
  bool set_value(const char* text) override;
};
extern template class REAL_THRESHOLD<f32>;
extern template class REAL_THRESHOLD<f64>;
using FLOAT_THRESHOLD = REAL_THRESHOLD<f32>;
using DOUBLE_THRESHOLD = REAL_THRESHOLD<f64>;

// A text in a buffer of fixed size; empty means off. `value` is never null.
class ARRAY_THRESHOLD : public THRESHOLD<ARRAY_THRESHOLD, void (*)(ARRAY_THRESHOLD*)> {
 public:
  char* value;
  u8 fresh = 0;  // set when a text has been given; who uses it up clears it

  ARRAY_THRESHOLD(const char* name, const char* initial, u32 size, const char* description = nullptr,
                  const char* type = nullptr);
  // Cuts what does not fit and returns the buffer.
  char* operator=(const char* text);
  bool is_set() const { return *value != 0; }
  std::string value_text() const override { return value; }
  bool set_value(const char* text) override;

 private:
  std::vector<char> buffer_;
};

// A named "enum:" or "bits:" text that other thresholds give as their type.
class THRESHOLD_TYPE : public THRESHOLD<THRESHOLD_TYPE, void (*)(THRESHOLD_TYPE*)> {
 public:
  const char* value;

  THRESHOLD_TYPE(const char* name, const char* value);
  std::string value_text() const override { return value; }
  bool set_value(const char*) override { return false; }
};

// By name. An unknown name gives 0, null and false.
i32 get_int_value(const char* name);
char* get_value(const char* name);  // release with free_value
void free_value(char* text);
bool set_value(const char* name, const char* text, u32 = 0, bool = false);

// Stores a value for a threshold that may not exist yet; one that exists takes it at once. False when an existing one
// refuses the text.
bool preset_threshold(std::string_view name, std::string_view text);
// All named thresholds that exist, sorted by name.
std::vector<std::string> threshold_names();
// Up to five names that somebody may have meant who gave `name`: a part of them, or nearly the same letters.
std::vector<std::string> nearest_threshold_names(std::string_view name);

// Thresholds of the host framework that the engine reads or writes.
extern INT_THRESHOLD orv_log_time;            // non-zero: log the time of each stage
extern INT_THRESHOLD Info_DecompositionTime;  // output, hundredths of a second
extern INT_THRESHOLD Info_RecBlockingTime;    // output, hundredths of a second
extern FLOAT_THRESHOLD Info_co_time;          // output: time of the core stage
extern ARRAY_THRESHOLD arg_p;                 // box file of the page, for test runs
extern ARRAY_THRESHOLD arg_o;                 // base name of test dumps
extern ARRAY_THRESHOLD arg_t;                 // ground-truth file; set: compare
extern INT_THRESHOLD force_fail;              // report a failed letter conversion
extern ARRAY_THRESHOLD force_fail_engine;     // output: the step that failed
extern INT_THRESHOLD zenk_show_def;           // start options of the page view
extern INT_THRESHOLD zenk_show_page;          // which page views show
extern const char* const zenk_show_pagebits;  // the bit names of zenk_show_page

}  // namespace zenk
