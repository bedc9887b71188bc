// Takes a page through the engine, as every host does.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "host/page/page.h"
#include "tools/readpage/job_watch.h"

namespace readpage {

// How long the stages of a page took, in their order.
class StageTimes {
 public:
  void next(const char* stage);  // ends the stage before
  void end();
  std::string text() const;  // a line for each stage

 private:
  using Clock = std::chrono::steady_clock;
  struct Stage {
    const char* name;
    double seconds;
  };
  std::vector<Stage> stages_;
  Clock::time_point started_;
  bool running_ = false;
};

struct JobResult {
  zenk::RECERR code = zenk::ERR_OK;
  const char* failed_stage = "";  // of a code that is not 0
};

struct JobRequest {
  zenk::u32 location_flags = 0;
  bool colours = false;  // the page was loaded in colour, and they are wanted
  bool tables = false;   // also those without rules
  bool fonts = false;    // how letters are set takes a twentieth of the time, and the text does without it
};

// The engine's data of the page is released on every way out; zones and letters stay on the page.
JobResult read_page(zenk::CPage& page, const JobRequest& request, ProgressLine& line, StageTimes& times);

}  // namespace readpage
