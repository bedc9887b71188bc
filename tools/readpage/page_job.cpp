#include "tools/readpage/page_job.h"

#include <cstdio>

#include "host/base/settings.h"
#include "host/pdf/pdf_text.h"
#include "zenk/zenk.h"

namespace readpage {

using namespace zenk;

void StageTimes::next(const char* stage) {
  end();
  stages_.push_back({stage, 0});
  started_ = Clock::now();
  running_ = true;
}

void StageTimes::end() {
  if (running_) stages_.back().seconds = std::chrono::duration<double>(Clock::now() - started_).count();
  running_ = false;
}

std::string StageTimes::text() const {
  std::string lines;
  for (const Stage& stage : stages_) {
    char line[100];
    std::snprintf(line, sizeof line, "%8.3f s  %s\n", stage.seconds, stage.name);
    lines += line;
  }
  return lines;
}

JobResult read_page(CPage& page, const JobRequest& request, ProgressLine& line, StageTimes& times) {
  const auto start = [&](const char* stage) {
    times.next(stage);
    line.stage(stage);
    return stage;
  };
  if (request.colours) zTorSetIntSettingU8(kGetSID(), "Kernel.Img.RetainColor", 1);
  if (request.tables) zTorSetIntSettingU8(kGetSID(), "Kernel.Decomp.Table.Nongridded", 1);
  const char* stage = start("zone location");
  RECERR code = LocateOrvelZones(&page, page.GetPageDescriptor(), request.location_flags, ProgressLine::report, &line);
  if (!code) {
    // Letters are read from the 1-bit images. The scan is the largest block of a page, and reading takes its memory.
    if (!request.colours) page.DropImage(IMAGE_PREPROCESSED);
    stage = start("recognition");
    if (page.isTextualPdf())
      put_pdf_text(page);
    else
      code = OrvelRecognize(&page, ProgressLine::report, &line, nullptr, &page.GetLetters(), 0);
  }
  const u32 session = static_cast<u32>(kGetSID());
  if (!code && request.fonts && !page.isTextualPdf()) {
    stage = start("font attributes");
    code = OrvelPCON1(session, &page);
  }
  if (!code) {
    stage = start("post-processing");
    sts_bSureText = page.isTextualPdf();  // words in pictures are words, too, where the file says so
    code = OrvelPostProcess(session, &page, false, false, false, 0);
  }
  times.end();
  if (code) FreeOrvelData(&page, false);
  return {code, stage};
}

}  // namespace readpage
