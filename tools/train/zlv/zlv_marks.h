// Fits the network that tells accents.
#pragma once

#include "Engine/classifiers/zlv/records/network.h"
#include "drawn/crew.h"
#include "drawn/letter_samples.h"

namespace zenk::train {

// It sees what the engine cuts off the tops of letters. Its codes are classes of marks, 0 for what is none.
ZLV_NETWORK fit_mark_network(const drawn::LetterSamples& letters, i32 threads, drawn::Crew& crew, size_t letters_seen);

}  // namespace zenk::train
