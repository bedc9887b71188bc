// Step `answers`: tells whether the classifiers still answer as they did when their confidences were counted.
//
// probe.bin holds some hundred damaged letters as pixels, so that no font has a say in it. manifest.txt has a line for
// each step that counts and each classifier, with a digest of its answers to these letters. Code may change as it likes
// while the answers stay.
#include "tools/train/counted_answers.h"

#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>

#include "Engine/classifiers/csel/csel_engine.h"
#include "host/text/letter_reader.h"
#include "tools/train/letter_classes.h"
#include "tools/train/sample_bits.h"

namespace zenk::train {
namespace {

using drawn::LetterSample;

std::string bytes_of_file(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

class Digest {
 public:
  void add(i64 value) {
    for (int i = 0; i < 8; ++i, value >>= 8) sum_ = (sum_ ^ (static_cast<u64>(value) & 0xff)) * 0x100000001b3;
  }
  std::string text() const {
    char digits[17];
    std::snprintf(digits, sizeof digits, "%016llx", static_cast<unsigned long long>(sum_));
    return digits;
  }

 private:
  u64 sum_ = 0xcbf29ce484222325;
};

// --- The letters ---

// In front of a letter's rows: width, height, x-height, height of capitals, baseline below the top (128: on it).
constexpr size_t HEAD = 5;
constexpr i32 MIDDLE = 128, LONGEST = 255;

std::vector<LetterSample> letters_of(const std::string& probe) {
  std::vector<LetterSample> letters;
  const u8* at = reinterpret_cast<const u8*>(probe.data());
  const u8* const end = at + probe.size();
  while (static_cast<size_t>(end - at) > HEAD) {
    LetterSample letter;
    letter.width = at[0], letter.height = at[1], letter.rows = at + HEAD;
    letter.x_height = at[2], letter.cap_height = at[3], letter.baseline = static_cast<f32>(at[4] - MIDDLE);
    at += HEAD;
    if (end - at < letter.stride() * letter.height) break;
    at += letter.stride() * letter.height;
    letters.push_back(letter);
  }
  if (letters.empty()) throw std::runtime_error("probe.bin is missing or damaged: run script/train probe");
  return letters;
}

// --- The answers ---

using Answers = std::map<std::string, std::string>;  // classifier, digest

Answers answers_now(const TrainingJob& job) {
  const std::string probe = bytes_of_file(job.knowledge + "probe.bin"),
                    network = bytes_of_file(job.knowledge + "pcc.bin");
  const LetterReader pcc(LetterModel::from_bytes({reinterpret_cast<const u8*>(network.data()), network.size()}));
  CSEL_ENGINE csel;
  csel_page_init(csel, 0);
  Digest of_csel, of_pcc;
  for (const LetterSample& letter : letters_of(probe)) {
    const GLYPH_BITS bits = bits_of(letter);
    for (const CSEL_CANDIDATE& answer : csel_classify_message(csel, csel_fill_result(bits)))
      of_csel.add(answer.code), of_csel.add(answer.score);
    const LetterReading reading = pcc.read(image_of(letter));
    for (i32 i = 0; i < reading.count; ++i)
      of_pcc.add(reading.answers[static_cast<size_t>(i)].letter),
          of_pcc.add(reading.answers[static_cast<size_t>(i)].score);
  }
  return {{"csel", of_csel.text()}, {"pcc", of_pcc.text()}};
}

using Manifest = std::map<std::string, Answers>;  // by the step that counted

Manifest read_manifest(const TrainingJob& job) {
  Manifest manifest;
  std::ifstream file(job.knowledge + "manifest.txt");
  for (std::string step, classifier, digest; file >> step >> classifier >> digest;) manifest[step][classifier] = digest;
  return manifest;
}

void compare_answers(const TrainingJob& job) {
  const Manifest manifest = read_manifest(job);
  if (manifest.empty()) throw std::runtime_error("manifest.txt is missing or empty: run script/train scores votes");
  const Answers now = answers_now(job);
  std::string changes;
  for (const auto& [step, counted] : manifest)
    for (const auto& [classifier, digest] : counted)
      if (const auto found = now.find(classifier); found != now.end() && found->second != digest)
        changes +=
            classifier + " answers differently since its confidences were counted: run script/train " + step + "\n";
  if (!changes.empty()) throw std::runtime_error(changes);
}

void draw_probe(const TrainingJob& job) {
  constexpr size_t LETTERS = 250;
  const drawn::LetterSamples samples =
      drawn::draw_letters({.count = 2000, .use = drawn::FontUse::judge, .threads = job.threads});
  std::vector<u8> bytes;
  for (size_t i = 0, kept = 0; i < samples.size() && kept < LETTERS; i += 3) {
    const LetterSample letter = samples[i];
    constexpr f32 LEAST = 10, MOST = 30;  // x-heights of ordinary print
    const i32 baseline = static_cast<i32>(std::lround(letter.baseline)) + MIDDLE;
    if (letter.x_height < LEAST || letter.x_height > MOST || baseline < 0 || baseline > LONGEST ||
        letter.width > LONGEST || letter.height > LONGEST)
      continue;
    for (const i64 value : {i64{letter.width}, i64{letter.height}, i64{std::lround(letter.x_height)},
                            i64{std::lround(letter.cap_height)}, i64{baseline}})
      bytes.push_back(static_cast<u8>(value));
    bytes.insert(bytes.end(), letter.rows, letter.rows + letter.stride() * letter.height);
    ++kept;
  }
  if (!read_manifest(job).empty()) compare_answers(job);  // else a stale count would pass for a new one
  job.write("probe.bin", bytes);
  for (const char* step : {"scores", "votes"}) note_counted_answers(job, step);
}

const Step probe_step{"probe", 1, "the letters that answers are compared by", draw_probe, true};
const Step answers_step{"answers", 80, "whether confidences were counted on the classifiers as they are",
                        compare_answers, true};

}  // namespace

void note_counted_answers(const TrainingJob& job, std::string_view step) {
  Manifest manifest = read_manifest(job);
  Answers& counted = manifest[std::string(step)] = answers_now(job);
  if (step == "scores") counted.erase("pcc");  // it answers with probabilities, and needs no table
  std::string text;
  for (const auto& [counting, answers] : manifest)
    for (const auto& [classifier, digest] : answers) text += counting + " " + classifier + " " + digest + "\n";
  job.write("manifest.txt", {reinterpret_cast<const u8*>(text.data()), text.size()});
}

}  // namespace zenk::train
