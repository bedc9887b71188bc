// Word machines: they read a word code by code, and say at each step whether any word goes on like this.
//
// There are three: for the words of the dictionaries, for anything that is spelled like a word, and for numbers. All of
// them know what may stand around a word and inside it: quotes, brackets, full stops, hyphens, apostrophes. A machine
// is a place in that grammar. Each place is made when a search first comes there and kept, so a step that was made
// before costs one look-up, and a handle is a pointer.
#pragma once

#include <array>
#include <memory>
#include <string_view>

#include "host/base/types.h"

namespace zenk {

class DICT_MGR;
class PFSM_FACTORY;

// What the last code was part of. Values from 0 to 126 are languages: of the dictionary that has the word.
enum PFSM_BASE_TYPE : i32 {
  PFSM_ANY_WORD = -1,  // letters of no particular word
  PFSM_DIGIT = 127,    // of a number, with its points and commas
  PFSM_MIXED = 128,
  PFSM_AFTER_I = 129,  // ends an English word that likes to follow "I"
  PFSM_USER_WORD = 130,
  PFSM_DOCUMENT_WORD = 131,
  PFSM_PUNCTUATION = 133,
  PFSM_JOINT = 134,        // between the parts of a compound
  PFSM_SIGN_BEFORE = 138,  // a currency sign or the like, ahead of its number;
  PFSM_SIGN_AFTER = 139,   // a unit behind it. No number has both
};

// Codes that may come next.
class ADVANCE_HINT {
 public:
  static constexpr int MAX_CHOICES = 256;

  void add_choice(u16 code) {  // once; what no longer fits is left out
    for (int i = 0; i < count_; ++i)
      if (choices_[static_cast<unsigned>(i)] == code) return;
    if (count_ < MAX_CHOICES) choices_[static_cast<unsigned>(count_++)] = code;
  }
  int get_count() const { return count_; }
  u16 get_choice(int i) const { return i >= 0 && i < count_ ? choices_[static_cast<unsigned>(i)] : u16{0}; }

 private:
  std::array<u16, MAX_CHOICES> choices_;
  int count_ = 0;
};

// A place in a machine. It lives until its factory forgets it.
class PFSM {
 public:
  i32 get_type() const { return type_; }          // PFSM_BASE_TYPE of the code that led here
  i32 get_end_type() const { return end_type_; }  // the same, knowing that the word ends here
  bool at_end() const { return at_end_; }         // a whole word was read,
  int rarity() const { return rarity_; }          // which is that rare: 0 to WORD_LIST::RAREST
  bool is_dead_end() const { return dead_end_; }  // nothing can follow

 private:
  friend class PFSM_FACTORY;
  friend class PFSM_HANDLE;
  // Most codes that are asked for lead nowhere. Those of ASCII that did are marked here; the factory remembers others.
  bool rejects(u16 code) const { return code < 128 && (rejected_[code >> 6] >> (code & 63) & 1); }

  PFSM_FACTORY* factory_ = nullptr;
  // What its factory has found out about the codes behind it so far.
  mutable std::array<u64, 2> rejected_{};
  mutable u32 first_step_ = 0;
  mutable bool letters_known_ = false;  // those that go on with few words: all others are rejected
  u32 ascii_steps_ = 0;                 // of a place outside the words of a list: its table of steps
  u32 first_place_ = 0;                 // in the word lists
  u16 place_count_ = 0;
  i16 type_ = 0, end_type_ = 0;
  u8 rarity_ = 0;
  bool at_end_ = false, dead_end_ = false;
};

// A machine, or none once a code was rejected. Copying it costs nothing.
class PFSM_HANDLE {
 public:
  explicit PFSM_HANDLE(const PFSM* machine = nullptr) : machine_(machine) {}

  // The machine after the code, null when no word goes on with it.
  const PFSM* advance(u16 code) const { return machine_ && !machine_->rejects(code) ? step(code) : nullptr; }
  bool is_set() const { return machine_ != nullptr; }
  bool at_end() const { return machine_ && machine_->at_end(); }
  const PFSM* get_machine() const { return machine_; }
  bool would_accept(u16 code) const { return advance(code) != nullptr; }
  ADVANCE_HINT hint() const;  // in rising order of codes

 private:
  const PFSM* step(u16 code) const;

  const PFSM* machine_;
};

// Makes the machines for the languages that its dictionaries are set to.
//
// All machines stay good until the languages change, `clear` or `trim`; a search calls `trim` before it begins.
class PFSM_FACTORY {
 public:
  explicit PFSM_FACTORY(DICT_MGR& dictionaries);  // which must outlive it
  ~PFSM_FACTORY();
  PFSM_FACTORY(const PFSM_FACTORY&) = delete;
  PFSM_FACTORY& operator=(const PFSM_FACTORY&) = delete;

  const PFSM* get_dict_machine();
  const PFSM* get_alpha_machine();
  const PFSM* get_number_machine();

  void trim();   // forgets all machines when there are too many
  void clear();  // forgets all machines
  // Whether the dictionaries have the word, in any of its forms; German also without umlauts, as "muessen".
  bool has_word(std::u16string_view text);

 private:
  friend class PFSM_HANDLE;
  struct Machines;
  std::unique_ptr<Machines> machines_;
};

}  // namespace zenk
