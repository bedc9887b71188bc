// The classifiers of the process, each in the slot of its number.
//
// The number that a candidate carries as its source is also the slot of the classifier that made it. Which of them run,
// and in which order, say the classification passes. One that cannot start, or is switched off, is left out.
#pragma once

#include <array>
#include <span>
#include <string>

#include "Core/ocrclass/places/box_grid.h"
#include "Engine/classifiers/slot/classifier_module.h"
#include "host/base/types.h"
#include "host/page/known_letters.h"

namespace zenk {

inline constexpr i32 NO_CLASSIFIER_SLOT = 16;

struct CLASSIFIER_SET {
  std::array<CLASSIFIER_MODULE, NO_CLASSIFIER_SLOT> slots;  // by CHOICE::SOURCE
  BOX_GRID<const KNOWN_LETTER_BOX> known_letters;           // of the caller, who keeps them meanwhile
  bool initialised = false;
};

CLASSIFIER_SET& classifier_set();

// --- Starting and ending ---

// Starts all classifiers for text. One that cannot start is named in the log and left out.
void classset_init_all(CLASSIFIER_SET& set, const std::string& data_path, u32 resolution,
                       std::span<const u32> languages);
bool classset_can_read(const CLASSIFIER_SET& set);  // false when no classifier for text has started
// Start one classifier for page parse; its number.
i32 classset_register_for_mode(CLASSIFIER_SET& set, const std::string& data_path, u32 resolution,
                               std::span<const u32> languages);
i32 classset_register_pdf(CLASSIFIER_SET& set, const CLetterCont& letters);  // which must outlive it
i32 classset_register_dummy(CLASSIFIER_SET& set);

void classset_reinit_all(CLASSIFIER_SET& set);
void classset_set_resolution_all(CLASSIFIER_SET& set, u32 resolution);
void classset_set_languages(CLASSIFIER_SET& set, std::span<const u32> languages);
void classset_reset_option_words(CLASSIFIER_SET& set);
void classset_release_amm(CLASSIFIER_SET& set);  // amm forgets the page's shapes
void classset_shutdown(CLASSIFIER_SET& set);
void classset_shutdown_pdf(CLASSIFIER_SET& set);

// Null for a number without a classifier that has started, as NO_CLASSIFIER_SLOT is one.
CLASSIFIER_MODULE* classset_get_module(CLASSIFIER_SET& set, i32 source);
inline bool classset_is_initialised(const CLASSIFIER_SET& set) { return set.initialised; }

// --- Letters that the caller has known in advance ---

void classset_load_letter_boxes(CLASSIFIER_SET& set, const KNOWN_LETTERS* letters);  // null: none
void classset_clear_letter_boxes(CLASSIFIER_SET& set);
// Adds the code of the one known letter with exactly that box, as zlv's. False when there is none.
bool classset_known_letter_candidate(CLASSIFIER_SET& set, LETTER_REC& letter);

// Whether the reference boxes of a test name a code for the letter, which becomes a candidate. They are asked even when
// they are not to read letters with the classifiers.
bool classset_pclass_match(CLASSIFIER_SET& set, const LETTER_TO_READ& letter);

}  // namespace zenk
