/*
 * Keeps a list of reset functions and runs it backwards, either on request or when the list itself
 * is destroyed. ProcessObject adds an entry for each object it makes. The engine's settings and
 * its lock are defined here as well.
 */
#include "thresholds/startup.h"

#include <exception>
#include <utility>
#include <vector>

namespace zenk {
namespace {

struct ResetList {
  std::mutex mutex;
  std::vector<std::function<void()>> resets;

  // The returned failure is dropped here, because an exception that leaves a destructor ends the
  // process.
  ~ResetList() { run(); }

  // A reset may use an object that has just gone and so bring it back; the loop ends when that is gone, too.
  std::exception_ptr run() {
    std::exception_ptr failure;
    // An empty function means that the list is used up, so at_shutdown must not be given one.
    while (const std::function<void()> reset = take_latest()) {
      try {
        reset();
      } catch (...) {
        if (!failure) failure = std::current_exception();
      }
    }
    return failure;
  }

  std::function<void()> take_latest() {
    // The lock ends with this call, before the reset runs; a reset that calls at_shutdown would
    // otherwise block on it.
    const std::lock_guard lock(mutex);
    if (resets.empty()) return {};
    std::function<void()> latest = std::move(resets.back());
    resets.pop_back();
    return latest;
  }
};

ResetList& reset_list() {
  // Made on first call, so it is ready however early another file registers a reset.
  static ResetList list;
  return list;
}

}  // namespace

void at_shutdown(std::function<void()> reset) {
  ResetList& list = reset_list();
  const std::lock_guard lock(list.mutex);
  list.resets.push_back(std::move(reset));
}

void shut_down_process_objects() {
  if (const std::exception_ptr failure = reset_list().run()) std::rethrow_exception(failure);
}

CBoolSetting sts_bKeepOcrImage{"Kernel.OcrMgr.Images.KeepOcrImage", 0, false};
CBoolSetting sts_bFindCheckboxes{"Kernel.Decomp.FindCheckboxes", 0, false};
CBoolSetting sts_bEnableFCon{"Kernel.OcrMgr.EnableFCon", 0, true};
CBoolSetting sts_bPostProcessNoisy{"Kernel.Ocr.PostProcess.Noisy", 1, true};
CRITICAL_SECTION_T engine_critical_section;

}  // namespace zenk
