// The one job that the process runs: its page, languages, progress and the wish to stop it.
//
// One job runs at a time, on the caller's thread. Only the stop word is written from other threads: it is 0 while the
// job may run, else the code with which it is to end, so that flag and code can never disagree. A stage that reaches a
// checkpoint tests cancelled(), returns at once when it is set, and its caller does the same.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/recognition.h"

namespace zenk {

struct ENGINE_STATE {
  std::vector<u32> lang_list;  // enabled languages of the page, ascending; empty until the first set-up
  CPage* page = nullptr;
  i32 progress = 0;  // the last percentage that a stage stored, 0 to 100
  // Set only while the core stage of a recognition runs.
  PROGRESS_CALLBACK progress_callback = nullptr;
  void* progress_context = nullptr;
  bool special_script = false;                          // language 15 or one of 30 to 38 is enabled
  i32 special_lang = 0;                                 // 15 or 30 to 36, 0 none
  bool has_foreign_letters = false;                     // that csel has no shapes of: special scripts and Vietnamese
  u32 lang_groups = 0;                                  // LANG_GROUP_*
  I2BOX page_box;                                       // what debug views may show of the page; empty: everything
  I2BOX debug_focus_box{-32767, -32767, 32767, 32767};  // debug output about boxes outside it is dropped

  u32 lang_count() const { return static_cast<u32>(lang_list.size()); }
  bool cancelled() const { return stop_.load(std::memory_order_acquire) != 0; }
  // The code that goes with a wish to stop; 0 when there is none.
  RECERR error_code() const { return stop_.load(std::memory_order_acquire); }
  void cancel(RECERR code) { stop_.store(code, std::memory_order_release); }
  // The same, but a wish to stop that is there already keeps its code.
  void cancel_unless_stopped(RECERR code) {
    RECERR none = 0;
    stop_.compare_exchange_strong(none, code, std::memory_order_acq_rel);
  }
  void allow() { stop_.store(0, std::memory_order_release); }

  // Null before the first engine_set_file_name, "none" after it was cleared.
  const char* file_path() const { return has_file_ ? file_path_.c_str() : nullptr; }
  const char* file_stem() const { return has_file_ ? file_stem_.c_str() : nullptr; }

 private:
  friend void engine_set_file_name(const char* path);
  std::atomic<RECERR> stop_{0};
  std::string file_path_, file_stem_;
  bool has_file_ = false;
};

enum LANG_GROUP : u32 { LANG_GROUP_LATIN = 1, LANG_GROUP_GREEK = 2, LANG_GROUP_CYRILLIC = 4 };

// Built before any code of the module runs, so that a signal handler may cancel a job.
extern ENGINE_STATE the_engine_state;
inline ENGINE_STATE& engine_state() { return the_engine_state; }

inline void set_current_page(CPage* page) { engine_state().page = page; }
// Rebuilds the languages from the current page. A page without any counts as English.
void setup_enabled_languages();
inline bool special_script_flag() { return engine_state().special_script; }
inline bool is_read_without_csel() { return engine_state().has_foreign_letters; }
inline i32 special_language() { return engine_state().special_lang; }
inline u32 language_group_mask() { return engine_state().lang_groups; }
// The script group 0 to 15 of a language, and the language that stands for a group; 0 for any other number.
i32 language_script_group(u32 language);
u32 script_group_primary_language(u32 group);

// Takes over the path of the current page's file; null: "none".
void engine_set_file_name(const char* path);
inline const char* current_file_stem() { return engine_state().file_stem(); }
inline const char* current_file_path() { return engine_state().file_path(); }

// Tells the host how far the job is, at most 99 percent. An answer other than 0 stops the job with that code; it is
// returned. Without a callback: 0.
u32 report_progress(i32 percent);

}  // namespace zenk
