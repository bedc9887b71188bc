// Makes the language pack: how sure letters, cuts and words are, by what the classifiers say of them.
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/bit_stream.h"
#include "tools/train/step.h"

#include <stdexcept>

namespace zenk::train {
namespace {

void make_language_pack(const TrainingJob& job) {
  LangPack pack;
  lp_read(pack, "");
  if (lp_write_file(pack, job.knowledge + "lpdata.bin") < 0)
    throw std::runtime_error("cannot write " + job.knowledge + "lpdata.bin");
}

const Step step{"votes", 70, "how far votes can be trusted", make_language_pack};

}  // namespace
}  // namespace zenk::train
