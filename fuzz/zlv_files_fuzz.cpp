// The first byte says which of zlv's files the others are. Where shapes were read, a glyph is looked at with them.
#include "Engine/classifiers/zlv/engine_lifecycle.h"
#include "Engine/classifiers/zlv/recognize_glyph.h"
#include "Engine/classifiers/zlv/zlv_files.h"

using namespace zenk;

namespace {

// Builds a glyph of 14 by 20 pixels from the bytes and recognizes it. `pixels` must not be empty,
// since its size is a divisor.
void recognize(ZLV_ENGINE& engine, std::span<const u8> pixels) {
  constexpr i32 WIDTH = 14, HEIGHT = 20;
  ZLV_GLYPH_CONTEXT glyph{.bottom = HEIGHT - 1, .right = WIDTH - 1};
  ZLV_GLYPH_PART& part = glyph.parts.emplace_back(ZLV_GLYPH_PART{.bottom = HEIGHT - 1, .right = WIDTH - 1});
  for (i16 y = 0; y < HEIGHT; ++y) {
    // One byte gives the left end of a row that runs to the right edge: 30 % 14 = 2, so from 2 to
    // 13. Short input repeats.
    const i16 first = pixels[static_cast<std::size_t>(y) % pixels.size()] % WIDTH;
    part.runs.push_back({y, first, static_cast<i16>(WIDTH - 1)});
  }
  zlv_image_from_runs(glyph, glyph.image);
  zlv_recognize_glyph(engine, glyph, 2, true, {0, 6, HEIGHT, HEIGHT + 5});
  for (const ZLV_CANDIDATE& candidate : glyph.candidates)
    if (candidate.score > 1000) __builtin_trap();
}

// Follows the word from each start with a fresh state, for at most 30 codes. The end of the word
// is applied even where a step was refused.
void walk(const ZLV_WORD_MACHINE& machine, std::span<const u8> word) {
  for (const u32 start : machine.starts) {
    ZLV_FSM_STATE state{&machine, start};
    for (const u8 code : word.first(std::min<std::size_t>(word.size(), 30)))
      if (!zlv_fsm_step(code, state)) break;
    zlv_fsm_word_end(state);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  // One byte for the choice and at least one for the file, which recognize relies on.
  if (size < 2) return 0;
  const std::span<const u8> file(bytes + 1, size - 1);
  CIoObj stream(file);
  ZLV_ENGINE engine;
  zlv_engine_init(engine, {});
  switch (bytes[0] % 4) {
    case 0:
      // The same bytes serve as the shape file and then as the pixels.
      if (zlv_load_shape_file(engine, stream) > 0) recognize(engine, file);
      break;
    case 1:
      zlv_load_language_file(engine, stream);
      break;
    case 2:
      zlv_load_charset_table(engine, stream);
      break;
    default:
      // This reader reports a bad file by throwing, so ZLV_ERROR is an ordinary outcome here.
      try {
        walk(zlv_read_word_machine(stream), file);
      } catch (const ZLV_ERROR&) {
      }
  }
  return 0;
}
