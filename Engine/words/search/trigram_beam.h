// Reads a word by what its letters look like and how often such characters follow each other.
#pragma once

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "host/base/types.h"

namespace zenk {

struct LangPack;
class WORD_STEPS;

// What the parts of a step count. With `letters` above 0 the trigrams of letters are used, else those of kinds.
struct BEAM_WEIGHTS {
  f32 letters = 0, kinds = 0;
  f32 confidence = 1;  // of the candidates
};

// Appends up to `wanted` readings (at most 50) of the clumps from `start` up to `end`, with ranks from 1 and origin
// VITERBI. Of each clump the best `width` ways to reach it are followed. The number of readings.
int trigram_beam(const LangPack& pack, i32 language, const BEAM_WEIGHTS& weights, CLUMP& start, CLUMP& end,
                 POLY_REGN& region, int wanted, int width, READING_LIST& readings);
// The same for who searches a word more than once.
int trigram_beam(const LangPack& pack, i32 language, const BEAM_WEIGHTS& weights, const WORD_STEPS& word, int wanted,
                 int width, READING_LIST& readings);

}  // namespace zenk
