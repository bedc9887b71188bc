// Drawn letters as zlv gets them, and an engine that has learned a few by heart.
#pragma once

#include <algorithm>
#include <map>

#include "Engine/classifiers/zlv/recognize_glyph.h"
#include "Engine/classifiers/zlv/shapes/match_sample.h"
#include "Engine/classifiers/zlv/shapes/template_search.h"
#include "drawn/letter_samples.h"

namespace zenk {

// Unpacks the sample's bits to one byte a pixel and gathers the same ink as runs, so that the
// image and the one part describe the same glyph. The image counts from 0, the runs and edges from
// TOP and LEFT, and bottom and right are inclusive: a height of 10 gives rows 200 to 209.
inline ZLV_GLYPH_CONTEXT zlv_glyph(const drawn::LetterSample& sample, ZLV_LINES& lines) {
  constexpr i16 LEFT = 100, TOP = 200;  // on a page
  ZLV_GLYPH_CONTEXT glyph{.top = TOP,
                          .bottom = static_cast<i16>(TOP + sample.height - 1),
                          .left = LEFT,
                          .right = static_cast<i16>(LEFT + sample.width - 1),
                          .image = ZLV_IMAGE(sample.width, sample.height)};
  ZLV_GLYPH_PART& part = glyph.parts.emplace_back();
  part.top = glyph.top, part.bottom = glyph.bottom, part.left = glyph.left, part.right = glyph.right;
  for (i32 y = 0; y < sample.height; ++y) {
    u8* row = glyph.image.row(y);
    for (i32 x = 0; x < sample.width; ++x) {
      // The leftmost pixel is the highest bit: x = 10 takes byte 1 of the row, shifted right by 5.
      row[x] = sample.rows[y * sample.stride() + x / 8] >> (7 - x % 8) & 1;
      if (row[x] == 0) continue;
      // Ink after a blank opens a run, and further ink moves its last pixel. The test for x == 0
      // has to come first, as row[-1] lies outside the row.
      if (x == 0 || row[x - 1] == 0)
        part.runs.push_back({static_cast<i16>(TOP + y), static_cast<i16>(LEFT + x), static_cast<i16>(LEFT + x)});
      part.runs.back().last = static_cast<i16>(LEFT + x);
    }
  }
  const auto row = [&](f32 above) { return TOP + static_cast<i32>(sample.baseline - above); };
  lines = {row(sample.cap_height), row(sample.x_height), row(0), row(-sample.x_height / 2)};
  return glyph;
}

// Gives the engine the printable characters of ASCII, without accents.
inline void zlv_add_ascii(ZLV_ENGINE& engine) {
  auto set = std::make_unique<ZLV_CHARSET>();
  for (u16 code = '!'; code < 127; ++code) {
    set->infos[code] = std::make_unique<ZLV_CHAR_INFO>();
    *set->infos[code] = {.code = code, .unicode = code, .class_flags = ZLV_CHAR_INFO::ENABLED | 8, .script = 0};
    set->enabled[code] = set->present[code] = 1;
  }
  set->enabled[ZLV_SPLIT] = 1;
  // The pointer is taken before the move, which leaves `set` null; charsets[0] then owns what
  // engine.charset points to.
  engine.charset = set.get();
  engine.charsets[0] = std::move(set);
  engine.page_params[ZLV_USES_NETWORKS] = 1;
}

// Each glyph that no template of its character resembles becomes one.
inline void zlv_learn(ZLV_ENGINE& engine, const drawn::LetterSamples& samples, i32 radius, u8 limit) {
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const drawn::LetterSample drawn = samples[i];
    ZLV_LINES lines;
    ZLV_SAMPLE sample;
    if (drawn.kind != drawn::SampleKind::letter || drawn.text.size() != 1 || !engine.charset->has(drawn.text[0]) ||
        !zlv_make_sample(engine, zlv_glyph(drawn, lines).image, false, sample))
      continue;
    auto& templates = engine.template_sets[sample.is_small ? 1 : 0].templates;
    sample.entry.code = drawn.text[0];
    sample.entry.limit = limit;
    // A sample is known if a template has its code, lies nearer than `radius` and differs by less
    // than 2 in aspect. Templates added earlier in this loop count too, so the order of the
    // samples decides which ones are kept.
    const bool is_known = std::ranges::any_of(templates, [&](const ZLV_TEMPLATE_ENTRY& entry) {
      return entry.code == sample.entry.code && zlv_template_distance(entry, sample.entry) < radius &&
             std::abs(entry.aspect - sample.entry.aspect) < 2;
    });
    if (!is_known) templates.push_back(sample.entry);
  }
}

}  // namespace zenk
