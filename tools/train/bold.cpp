// Samples of regular and bold letters, by which the font recogniser tells letters that have none of the other weight
// beside them: bold300.knb.
#include <algorithm>
#include <stdexcept>
#include <string>

#include "Engine/fcon/bold/bold_samples.h"
#include "Engine/fcon/records/letter_measures.h"
#include "drawn/drawn_page.h"
#include "tools/train/counting_pages.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

// The same number of each, all with four styles.
constexpr const char* SERIF[] = {"Liberation Serif", "Baskervald ADF Std", "C059",
                                 "URW Bookman",      "DejaVu Serif",       "Caladea",
                                 "FreeSerif",        "Linux Libertine O"};
constexpr const char* SANS[] = {"Liberation Sans", "Nimbus Sans", "DejaVu Sans", "Lato",
                                "Roboto",          "URW Gothic",  "Gillius ADF", "Libris ADF Std"};
constexpr i32 FONTS = std::size(SERIF);
// The size that make_bold_samples expects counts FONTS families for every style, serif or not.
static_assert(std::size(SANS) == FONTS);

// The order here is the order of the blocks within a style, and draw_style matches letters to it
// by index.
constexpr std::string_view CHARACTERS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr f64 SMALLEST = 6;  // points; each further sample of a block is a point larger

// Each character by itself, measured as on a page.
std::vector<BOLD_SAMPLE> measure(const drawn::Font& font) {
  // The spaces keep neighbours apart, so that no letter touches the next when it is measured.
  std::string text;
  for (const char c : CHARACTERS) text += std::string(1, c) + "  ";
  drawn::Page page{.width = 400, .height = 400};
  page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                       .columns = {{10, 10, 380, 380}}});
  const drawn::Drawing drawing = drawn::draw(page);
  const PIXELS image(const_cast<CImage&>(drawing.bw));
  std::vector<BOLD_SAMPLE> samples;
  for (const drawn::Letter& letter : drawing.letters) {
    GALLEY_LETTER measured{.code = static_cast<i32>(letter.character),
                           .left = letter.box.left,
                           .top = letter.box.top,
                           .width = letter.box.width(),
                           .height = letter.box.height()};
    // Has to run before stroke_run is read below, since only this call can have set it.
    const i32 ink = letter_ink_and_stroke(measured, image);
    // Measures are stored in a signed byte, so 200 becomes 127 and does not turn negative.
    const auto byte = [](i32 value) { return static_cast<i8>(std::min(value, 127)); };
    samples.push_back({byte(measured.width), byte(measured.height), byte(measured.stroke_run), static_cast<i16>(ink)});
  }
  return samples;
}

// Draws every family at every size for one style, whose bits choose serif, bold and italic.
// Samples arrive font by font and leave character by character: a block has a tag, the character,
// the number of samples and then the samples.
std::vector<u8> draw_style(i32 style) {
  std::vector<std::vector<BOLD_SAMPLE>> of_character(CHARACTERS.size());
  for (const char* family : style& BOLD_SAMPLES::SERIF ? SERIF : SANS)
    for (i32 size = 0; size < BOLD_SAMPLES::BLOCK; ++size) {
      const std::vector<BOLD_SAMPLE> samples = measure({.family = family,
                                                        .size = SMALLEST + size,
                                                        .bold = (style & BOLD_SAMPLES::BOLD) != 0,
                                                        .italic = (style & BOLD_SAMPLES::ITALIC) != 0});
      // Counts on one letter for each character, in the order of CHARACTERS. A letter that was not
      // drawn leaves a block short, which shows in the size of the whole file.
      for (std::size_t i = 0; i < samples.size(); ++i) of_character[i].push_back(samples[i]);
    }
  std::vector<u8> bytes;
  // Two bytes, the lower one first: 300 is written as 0x2c, 0x01.
  const auto put = [&](i32 value) {
    bytes.push_back(static_cast<u8>(value)), bytes.push_back(static_cast<u8>(value >> 8));
  };
  for (std::size_t i = 0; i < CHARACTERS.size(); ++i) {
    const std::string_view tag = BOLD_SAMPLES::TAGS[style];
    bytes.insert(bytes.end(), tag.begin(), tag.end());
    put(CHARACTERS[i]), put(static_cast<i32>(of_character[i].size()));
    for (const BOLD_SAMPLE& sample : of_character[i]) {
      for (const i8 value : {sample.width, sample.height, sample.stroke_run}) bytes.push_back(static_cast<u8>(value));
      put(sample.ink);
    }
  }
  return bytes;
}

void make_bold_samples(const TrainingJob& job) {
  // A block has 8 bytes in front, 4 of them for the tag and 2 each for character and count. A
  // sample takes 5: three measures of one byte and the ink in two. A change to what draw_style
  // writes needs the same change here.
  const std::size_t expected =
      BOLD_SAMPLES::STYLES * CHARACTERS.size() * (8 + 5 * static_cast<std::size_t>(FONTS * BOLD_SAMPLES::BLOCK));
  std::vector<u8> file;
  // Processes hand back 32-bit words, so each byte travels in a word of its own. The answers come
  // joined in the order of the styles, whichever finished first.
  for (const u32 byte : in_processes(job.threads, BOLD_SAMPLES::STYLES, [](i32 style) {
         const std::vector<u8> bytes = draw_style(style);
         return std::vector<u32>(bytes.begin(), bytes.end());
       }))
    file.push_back(static_cast<u8>(byte));
  // A lost process or a missing letter makes the file shorter; throwing here keeps it from being
  // written.
  if (file.size() != expected) throw std::runtime_error("not all letters could be drawn");
  job.write("bold300.knb", file);
}

const Step step{"bold", 30, "samples of regular and bold letters", make_bold_samples};

}  // namespace
}  // namespace zenk::train
