#include "host/text/word_machines.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <span>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"
#include "host/text/word_list.h"

namespace zenk {
namespace {

constexpr u16 LINE_BREAK = 10;  // how a search tells that a word goes on in the next line
constexpr u16 COMPOUND_JOINT = u'|';
constexpr u16 EM_DASH = 0x2014;
constexpr int MAX_MARKS = 4;  // in a row, on either side of a word
constexpr u32 MIN_COMPOUND_PART = 4;
constexpr std::size_t MAX_PLACES = 48;
constexpr std::size_t MAX_MACHINES = 400000;

constexpr std::u16string_view OPENING_MARKS = u"\"'([“”„‟‘‚«»‹›¿¡•-–—";
constexpr std::u16string_view CLOSING_MARKS = u".,;:!?)]\"'”“’‘»«›‹…*†";
constexpr std::u16string_view DASHES = u"-–—/";
constexpr std::u16string_view LONE_SIGNS = u"&-–—•*+/=§©®…½¼¾<>|~#@";
constexpr std::u16string_view SIGNS_BEFORE_NUMBERS = u"$£€¥§№";
constexpr std::u16string_view SEPARATORS = u".,:'";

// Units and endings of numbers. Left out are single letters that print makes like digits.
constexpr std::string_view UNITS =
    "%\n‰\n°\n°C\n°F\n′\n″\n½\n¼\n¾\n€\n£\n$\n¢\nam\npm\na.m\np.m\nbn\ncc\ncl\ncm\ncm²\ne\ner\nft\nha\nhp\nin\nk\nkB\n"
    "kHz\nkW\nkWh\nkg\nkm\nkm²\nlb\nlbs\nm\nmg\nml\nmm\nmph\nm²\nm³\nnd\noz\np\npp\npt\npx\nrd\nst\nth\nx\nyd\n×\n"
    "GB\nGHz\nGW\nHz\nKB\nMB\nMHz\nMW\nTB\nV\nW\nème\nère\nº\nª";

bool one_of(std::u16string_view set, u16 code) { return set.find(static_cast<char16_t>(code)) != set.npos; }

// Greek words in capitals lose their accents: what a capital may stand for besides its own small letter.
std::u16string_view accented_in_list(u16 capital) {
  constexpr std::u16string_view CAPITALS = u"ΑΕΗΙΟΥΩ", ACCENTED[] = {u"ά", u"έ", u"ή", u"ίϊΐ", u"ό", u"ύϋΰ", u"ώ"};
  const std::size_t at = CAPITALS.find(static_cast<char16_t>(capital));
  return at == CAPITALS.npos ? std::u16string_view() : ACCENTED[at];
}

// Typographic forms as word lists write them.
u16 plain_form(u16 code) {
  if (code == 0x2019 || code == 0x02bc) return u'\'';
  if (code == 0x2010 || code == 0x2011) return u'-';
  return code;
}

// One way in which the codes so far can be understood. A machine is the set of all these ways.
struct PLACE {
  enum PHASE : u8 {
    OPENING,  // before the word: `depth` marks so far. It goes on as the root of `form`
    WORD,     // in a word list: `depth` letters of the words in `range`
    SOFT_HYPHEN,
    PART,      // behind a hyphen or the like: another word must follow
    ELIDED,    // behind an article that has lost its vowel
    COMPOUND,  // behind a joint
    APOSTROPHE_S,
    DONE,  // a word that can take nothing but marks
    CLOSING,
    LETTER,    // a single letter,
    INITIALS,  // and with its full stop
    DIGITS,    // `form` is the last one
    SEPARATOR,
    SIGN,  // before a number
    UNIT,
    ANY,  // letters of any word
    ANY_APOSTROPHE,
    LONE,
  };
  enum FORM : u8 { AS_LISTED, CAPITAL, UPPER, LOWERED };                       // of WORD
  enum PATTERN : u8 { ONE_CAPITAL, SMALL, CAPITALISED, CAPITALS, NO_LETTER };  // of ANY
  enum ROOT : u8 { DICTIONARY, ALPHABETIC, NUMBER };                           // of OPENING and PART

  WORD_LIST::RANGE range;
  u8 phase = OPENING, depth = 0, form = 0;
  u8 list = 0;
  u8 rarity = 0;  // of the word before the marks

  bool operator==(const PLACE&) const = default;
  u64 hash() const {  // of a place that is in no word
    return u64{phase} | u64{depth} << 8 | u64{form} << 16 | u64{list} << 24 | u64{rarity} << 32;
  }
};

struct LIST {
  enum KIND : u8 { WORDS, ELIDED_WORDS, NUMBER_UNITS };
  KIND kind;
  i32 language;
  std::shared_ptr<const WORD_LIST> words;
  std::vector<u32> after_i;  // numbers of the words that like to follow "I", sorted
};

}  // namespace

struct PFSM_FACTORY::Machines {
  explicit Machines(PFSM_FACTORY& factory, DICT_MGR& dictionaries) : factory_(factory), dictionaries_(dictionaries) {}

  const PFSM* root(PLACE::ROOT kind);
  const PFSM* step(const PFSM& machine, u16 code) {
    if (machine.ascii_steps_ && code < 128) {
      const PFSM* next = ascii_steps_[machine.ascii_steps_][code];
      if (!next) next = make_step(machine, code);
      return ascii_steps_[machine.ascii_steps_][code] = next;
    }
    if (const u32 known = find_step(machine, code)) return steps_[known].machine;
    const PFSM* const next = make_step(machine, code);
    if (next || code >= 128) {
      steps_.push_back({next, machine.first_step_, code});
      machine.first_step_ = static_cast<u32>(steps_.size() - 1);
    }
    return next;
  }
  ADVANCE_HINT hint(const PFSM& machine);
  void forget();
  bool too_many() const { return machines_.size() > MAX_MACHINES; }
  bool is_any(LANGUAGE::TRAIT trait) const {
    return std::ranges::any_of(lists_, [trait](const LIST& list) { return language_row(list.language).has(trait); });
  }

 private:
  struct STEP {
    const PFSM* machine = nullptr;  // null: rejected
    u32 next = 0;                   // of the same machine
    u16 code = 0;
  };

  void use_dictionaries();
  u32 find_step(const PFSM& machine, u16 code);  // 0: nobody has asked for it
  const PFSM* make_step(const PFSM& machine, u16 code);
  u16 listed_letter(u16 code) const;
  void reject_letters(const PFSM& machine);
  const PFSM* add(std::span<const PLACE> places);
  PFSM& make_machine(std::span<const PLACE> places);
  bool complete(const PLACE& place) const;
  i32 type_of(const PLACE& place) const;
  u8 rarity_of(const PLACE& place) const {
    return place.phase == PLACE::WORD ? lists_[place.list].words->rarity(place.range.first) : place.rarity;
  }

  void go(const PLACE& place, u16 code);
  void put(const PLACE& place) {
    if (next_.size() < MAX_PLACES) next_.push_back(place);
  }
  void begin(u8 root, u16 code);
  void begin_word(u16 code);
  void begin_compound_part(u16 code);
  void begin_any(u16 code);
  void begin_number(u16 code);
  void begin_unit(u16 code, u16 last_digit);
  void in_word(const PLACE& place, u16 code);
  void in_any(const PLACE& place, u16 code);
  void in_digits(const PLACE& place, u16 code);
  void after_word(u16 code, u8 root, u8 rarity = 0);
  void put_word(const WORD_LIST::RANGE& range, u32 depth, u8 form, std::size_t list);

  PFSM_FACTORY& factory_;
  DICT_MGR& dictionaries_;
  u32 revision_ = ~0u;
  std::vector<LIST> lists_;
  std::deque<PFSM> machines_;
  std::vector<PLACE> places_;                              // of all machines
  std::vector<STEP> steps_;                                // of all machines; number 0 stands for none
  std::unordered_multimap<u64, const PFSM*> of_no_word_;   // by PLACE::hash
  std::vector<std::array<const PFSM*, 128>> ascii_steps_;  // of these; number 0 stands for none
  std::array<const PFSM*, 3> roots_{};
  std::vector<PLACE> next_;  // scratch of a step
};

// --- Machines ---

void PFSM_FACTORY::Machines::forget() {
  machines_.clear();
  places_.clear();
  steps_.assign(1, {});
  of_no_word_.clear();
  ascii_steps_.assign(1, {});
  roots_ = {};
}

void PFSM_FACTORY::Machines::use_dictionaries() {
  if (revision_ == dictionaries_.revision()) return;
  revision_ = dictionaries_.revision();
  forget();
  lists_.clear();
  for (const DICT_MGR::DICTIONARY& dictionary : dictionaries_.in_use()) {
    LIST& list = lists_.emplace_back(LIST{LIST::WORDS, dictionary.language, dictionary.words, {}});
    if (dictionary.after_i) {
      const WORD_LIST& words = *dictionary.words;
      for (u32 i = 0; i < dictionary.after_i->size(); ++i) {
        const u32 at = words.find(dictionary.after_i->word(i));
        if (at < words.size()) list.after_i.push_back(at);
      }
      std::sort(list.after_i.begin(), list.after_i.end());
    }
    if (const std::string_view elisions = language_row(dictionary.language).elisions; !elisions.empty())
      lists_.push_back({LIST::ELIDED_WORDS, dictionary.language, std::make_shared<const WORD_LIST>(elisions), {}});
  }
  lists_.push_back({LIST::NUMBER_UNITS, LANG_NONE, std::make_shared<const WORD_LIST>(UNITS), {}});
}

const PFSM* PFSM_FACTORY::Machines::root(PLACE::ROOT kind) {
  use_dictionaries();
  const PFSM*& machine = roots_[kind];
  if (!machine) {
    PLACE place;
    place.form = kind;
    machine = add({&place, 1});
  }
  return machine;
}

// `machine` has not rejected the code.
u32 PFSM_FACTORY::Machines::find_step(const PFSM& machine, u16 code) {
  // Few codes go on from most places. From the first letters many do, and the frequent ones come to stand in front.
  for (u32 last = 0, i = machine.first_step_; i; last = std::exchange(i, steps_[i].next)) {
    if (steps_[i].code != code) continue;
    if (last) {
      steps_[last].next = steps_[i].next;
      steps_[i].next = std::exchange(machine.first_step_, i);
    }
    return i;
  }
  return 0;
}

// Few words are left behind most beginnings, and most letters that are asked for are in none of them. One look at these
// words tells all such letters.
void PFSM_FACTORY::Machines::reject_letters(const PFSM& machine) {
  constexpr u32 FEW = 32;
  constexpr u64 CAPITALS = 0x07fffffe, SMALL_LETTERS = CAPITALS << 32;  // of the codes from 64 on
  machine.letters_known_ = true;
  u64 next = 0;
  for (const PLACE& place : std::span(places_).subspan(machine.first_place_, machine.place_count_)) {
    if (place.phase != PLACE::WORD || place.range.last - place.range.first > FEW) return;
    const WORD_LIST& words = *lists_[place.list].words;
    words.visit_next(place.range, place.depth, [&next](u16 letter, const WORD_LIST::RANGE&) {
      if (letter >= 64 && letter < 128) next |= u64{1} << (letter & 63);
    });
    if (place.form == PLACE::UPPER) next |= next >> 32 & CAPITALS;
  }
  machine.rejected_[1] |= (CAPITALS | SMALL_LETTERS) & ~next;
}

const PFSM* PFSM_FACTORY::Machines::make_step(const PFSM& machine, u16 code) {
  if (!machine.letters_known_) {
    reject_letters(machine);
    if (machine.rejects(code)) return nullptr;
  }
  next_.clear();
  const u16 plain = plain_form(code);
  for (u32 i = 0; i < machine.place_count_; ++i) {
    const PLACE place = places_[machine.first_place_ + i];
    go(place, code);
    // As an apostrophe the quotation mark belongs to words; as a quotation mark it has been looked at.
    if (plain != code && (place.phase == PLACE::WORD || place.phase == PLACE::ANY)) go(place, plain);
  }
  if (const u16 listed = listed_letter(code); listed != code) {
    // The machine behind the plain letter is the same, or searches would follow each word once with every accent.
    if (next_.empty()) return step(machine, listed);
    for (u32 i = 0; i < machine.place_count_; ++i)
      if (const PLACE place = places_[machine.first_place_ + i]; place.phase == PLACE::WORD) go(place, listed);
  }
  if (!next_.empty()) return add(next_);
  if (code < 128) machine.rejected_[code >> 6] |= u64{1} << (code & 63);
  return nullptr;
}

// English lists have many foreign words and names without the accents that they are printed with: "Muller".
u16 PFSM_FACTORY::Machines::listed_letter(u16 code) const {
  constexpr u16 FIRST_ACCENTED = 0xc0;
  if (code < FIRST_ACCENTED || !is_any(LANGUAGE::PLAIN_LISTS)) return code;
  const u16 plain = letter_without_marks(code);
  return plain == u'i' ? code : plain;  // dirt beside its dot looks like an accent
}

// Places outside the words of a list are few, so that searches come to the same ones by many ways: there is one machine
// for each set of them.
const PFSM* PFSM_FACTORY::Machines::add(std::span<const PLACE> places) {
  if (!std::ranges::all_of(places, [](const PLACE& place) { return place.range.empty(); }))
    return &make_machine(places);
  u64 hash = 0;
  for (const PLACE& place : places) hash = hash * 0x9e3779b97f4a7c15 + place.hash();
  const auto [first, last] = of_no_word_.equal_range(hash);
  for (auto known = first; known != last; ++known) {
    const PFSM& machine = *known->second;
    if (std::ranges::equal(std::span(places_).subspan(machine.first_place_, machine.place_count_), places))
      return &machine;
  }
  PFSM& made = make_machine(places);
  made.ascii_steps_ = static_cast<u32>(ascii_steps_.size());
  ascii_steps_.emplace_back();
  of_no_word_.emplace(hash, &made);
  return &made;
}

PFSM& PFSM_FACTORY::Machines::make_machine(std::span<const PLACE> places) {
  PFSM& machine = machines_.emplace_back();
  machine.factory_ = &factory_;
  machine.first_place_ = static_cast<u32>(places_.size());
  machine.place_count_ = static_cast<u16>(places.size());
  places_.insert(places_.end(), places.begin(), places.end());

  // A word of a dictionary says most, a whole one before a beginning; marks say least.
  const auto weight = [&](const PLACE& place) {
    const i32 type = type_of(place);
    const bool of_dictionary = (type >= 0 && type < PFSM_DIGIT) || type == PFSM_AFTER_I;
    const int kind = of_dictionary              ? 0
                     : type == PFSM_DIGIT       ? 2
                     : type == PFSM_ANY_WORD    ? 4
                     : type == PFSM_PUNCTUATION ? 8
                                                : 6;
    return kind + !complete(place);
  };
  int best = 100, best_end = 100;
  machine.dead_end_ = true;
  for (const PLACE& place : places) {
    const int w = weight(place);
    if (w < best) {
      best = w;
      machine.type_ = static_cast<i16>(type_of(place));
    }
    if (complete(place) && w < best_end) {
      best_end = w;
      machine.end_type_ = static_cast<i16>(type_of(place));
      machine.rarity_ = rarity_of(place);
      machine.at_end_ = true;
    } else if (complete(place) && w == best_end) {
      machine.rarity_ = std::min(machine.rarity_, rarity_of(place));
    }
    machine.dead_end_ &= place.phase == PLACE::CLOSING && place.depth >= MAX_MARKS;
  }
  return machine;
}

bool PFSM_FACTORY::Machines::complete(const PLACE& place) const {
  switch (place.phase) {
    case PLACE::WORD:
    case PLACE::UNIT:
      return lists_[place.list].words->complete(place.range, place.depth);
    case PLACE::DONE:
    case PLACE::CLOSING:
    case PLACE::INITIALS:
    case PLACE::DIGITS:
    case PLACE::ANY:
    case PLACE::LONE:
      return true;
    default:
      return false;
  }
}

i32 PFSM_FACTORY::Machines::type_of(const PLACE& place) const {
  const LIST& list = lists_[place.list];
  switch (place.phase) {
    case PLACE::WORD:
      if (complete(place) && std::binary_search(list.after_i.begin(), list.after_i.end(), place.range.first))
        return PFSM_AFTER_I;
      return list.language;
    case PLACE::SOFT_HYPHEN:
    case PLACE::ELIDED:
    case PLACE::APOSTROPHE_S:
      return list.language;
    case PLACE::DONE:
      return place.form == PLACE::NUMBER ? PFSM_SIGN_AFTER : list.language;
    case PLACE::COMPOUND:
      return PFSM_JOINT;
    case PLACE::DIGITS:
    case PLACE::SEPARATOR:
      return PFSM_DIGIT;
    case PLACE::SIGN:
      return PFSM_SIGN_BEFORE;
    case PLACE::UNIT:
      return PFSM_SIGN_AFTER;
    case PLACE::LETTER:
    case PLACE::INITIALS:
    case PLACE::ANY:
    case PLACE::ANY_APOSTROPHE:
      return PFSM_ANY_WORD;
    default:
      return PFSM_PUNCTUATION;
  }
}

// --- The grammar ---

void PFSM_FACTORY::Machines::go(const PLACE& place, u16 code) {
  PLACE same = place;
  switch (place.phase) {
    case PLACE::OPENING:
      if (place.depth < MAX_MARKS && one_of(OPENING_MARKS, code)) {
        ++same.depth;
        put(same);
      }
      if (place.depth == 0 && place.form != PLACE::NUMBER && one_of(LONE_SIGNS, code)) put({.phase = PLACE::LONE});
      begin(place.form, code);
      break;
    case PLACE::WORD:
      in_word(place, code);
      break;
    case PLACE::SOFT_HYPHEN:
      same.phase = PLACE::WORD;
      if (code == LINE_BREAK) put(same);
      break;
    case PLACE::PART:
      if (code == LINE_BREAK)
        put(same);
      else
        begin(place.form, code);
      if (place.form == PLACE::DICTIONARY) begin_number(code);
      if (plain_form(code) == u'\'') put({.phase = PLACE::SEPARATOR});  // "1690-'91"
      break;
    case PLACE::ELIDED:
      begin_word(code);
      break;
    case PLACE::COMPOUND:
      begin_compound_part(code);
      break;
    case PLACE::APOSTROPHE_S:
      same.phase = PLACE::DONE;
      if (code == u's' || code == u'S') put(same);
      break;
    case PLACE::DONE:
      after_word(code, PLACE::DICTIONARY, place.rarity);
      break;
    case PLACE::CLOSING:
      ++same.depth;
      if (place.depth < MAX_MARKS && one_of(CLOSING_MARKS, code)) put(same);
      if (code == EM_DASH) put({.phase = PLACE::PART, .form = place.form});  // "Second Generation.—Joseph"
      break;
    case PLACE::LETTER:
      if (code == u'.') put({.phase = PLACE::INITIALS, .form = place.form});
      // A lone letter may count or abbreviate; with other marks it is dirt that looks like one.
      if (one_of(place.form == PLACE::ONE_CAPITAL ? u".,;:)]\"'”’-–—/" : u")]\"'”’", code))
        after_word(code, PLACE::DICTIONARY);
      break;
    case PLACE::INITIALS:
      if (place.form == PLACE::ONE_CAPITAL ? ChrUIsUpper(code) : ChrUIsLower(code))
        put({.phase = PLACE::LETTER, .form = place.form});
      after_word(code, PLACE::DICTIONARY);
      break;
    case PLACE::DIGITS:
      in_digits(place, code);
      break;
    case PLACE::SEPARATOR:
    case PLACE::SIGN:
      if (ChrUIsDigit(code)) put({.phase = PLACE::DIGITS, .form = static_cast<u8>(code)});
      break;
    case PLACE::UNIT:
      same.range = lists_[place.list].words->next(place.range, place.depth, code);
      ++same.depth;
      if (!same.range.empty()) put(same);
      if (complete(place)) after_word(code, PLACE::DICTIONARY);
      break;
    case PLACE::ANY:
      in_any(place, code);
      break;
    case PLACE::ANY_APOSTROPHE:
      begin_any(code);
      break;
    default:
      break;
  }
}

// What may stand first in a word, or behind a hyphen.
void PFSM_FACTORY::Machines::begin(u8 root, u16 code) {
  if (root == PLACE::NUMBER) return begin_number(code);
  if (root == PLACE::ALPHABETIC) return begin_any(code);
  begin_word(code);
  if (ChrUIsUpper(code)) put({.phase = PLACE::LETTER, .form = PLACE::ONE_CAPITAL});
  if (ChrUIsLower(code) && code != u'l') put({.phase = PLACE::LETTER, .form = PLACE::SMALL});
}

// A listed word may be printed as it is, with a capital, or in capitals.
void PFSM_FACTORY::Machines::begin_word(u16 code) {
  const u16 plain = plain_form(code), small = ChrUConv2Lower(plain);
  for (std::size_t i = 0; i < lists_.size(); ++i) {
    if (lists_[i].kind == LIST::NUMBER_UNITS) continue;
    const WORD_LIST& words = *lists_[i].words;
    const WORD_LIST::RANGE listed = words.next(words.all(), 0, plain);
    put_word(listed, 1, PLACE::AS_LISTED, i);
    if (small == plain) continue;
    const WORD_LIST::RANGE with_small = words.next(words.all(), 0, small);
    put_word(with_small, 1, PLACE::CAPITAL, i);
    put_word(with_small, 1, PLACE::UPPER, i);
    put_word(listed, 1, PLACE::UPPER, i);
    for (const char16_t accented : accented_in_list(plain))
      put_word(words.next(words.all(), 0, accented), 1, PLACE::UPPER, i);
  }
}

// Inside a compound a noun has lost its capital.
void PFSM_FACTORY::Machines::begin_compound_part(u16 code) {
  const u16 other = ChrUIsUpper(code) ? ChrUConv2Lower(code) : ChrUConv2Upper(code);
  const u8 form = ChrUIsUpper(code) ? PLACE::UPPER : PLACE::LOWERED;
  for (std::size_t i = 0; i < lists_.size(); ++i) {
    if (lists_[i].kind != LIST::WORDS) continue;
    const WORD_LIST& words = *lists_[i].words;
    put_word(words.next(words.all(), 0, code), 1, form, i);
    if (other != code) put_word(words.next(words.all(), 0, other), 1, form, i);
  }
}

void PFSM_FACTORY::Machines::put_word(const WORD_LIST::RANGE& range, u32 depth, u8 form, std::size_t list) {
  if (range.empty()) return;
  PLACE place{.range = range,
              .phase = PLACE::WORD,
              .depth = static_cast<u8>(depth),
              .form = form,
              .list = static_cast<u8>(list)};
  if (lists_[list].kind == LIST::ELIDED_WORDS && complete(place)) place.phase = PLACE::ELIDED;
  put(place);
}

void PFSM_FACTORY::Machines::in_word(const PLACE& place, u16 code) {
  const LIST& list = lists_[place.list];
  const WORD_LIST& words = *list.words;
  if (place.form != PLACE::UPPER) {
    put_word(words.next(place.range, place.depth, code), place.depth + 1u, place.form, place.list);
  } else if (!ChrUIsLower(code)) {
    const u16 small = ChrUConv2Lower(code);
    put_word(words.next(place.range, place.depth, code), place.depth + 1u, place.form, place.list);
    if (small != code) put_word(words.next(place.range, place.depth, small), place.depth + 1u, place.form, place.list);
    for (const char16_t accented : accented_in_list(code))
      put_word(words.next(place.range, place.depth, accented), place.depth + 1u, place.form, place.list);
  }
  if (list.kind != LIST::WORDS) return;
  if (code == u'-' && place.depth >= 2) {
    PLACE hyphen = place;
    hyphen.phase = PLACE::SOFT_HYPHEN;
    put(hyphen);
  }
  if (!complete(place) || (place.form == PLACE::LOWERED && place.depth < MIN_COMPOUND_PART)) return;
  const u8 rarity = rarity_of(place);
  after_word(code, PLACE::DICTIONARY, rarity);
  if (code == u'\'' && language_row(list.language).has(LANGUAGE::POSSESSIVE_S))
    put({.phase = PLACE::APOSTROPHE_S, .list = place.list, .rarity = rarity});
  if (code == COMPOUND_JOINT && place.depth >= MIN_COMPOUND_PART) put({.phase = PLACE::COMPOUND});
}

void PFSM_FACTORY::Machines::after_word(u16 code, u8 root, u8 rarity) {
  if (one_of(CLOSING_MARKS, code)) put({.phase = PLACE::CLOSING, .depth = 1, .form = root, .rarity = rarity});
  if (one_of(DASHES, code)) put({.phase = PLACE::PART, .form = root});
}

void PFSM_FACTORY::Machines::begin_any(u16 code) {
  if (ChrUIsUpper(code))
    put({.phase = PLACE::ANY, .form = PLACE::ONE_CAPITAL});
  else if (ChrUIsAlpha(code))
    put({.phase = PLACE::ANY, .form = PLACE::SMALL});
}

void PFSM_FACTORY::Machines::in_any(const PLACE& place, u16 code) {
  const bool upper = ChrUIsUpper(code);
  PLACE same = place;
  if (upper && (place.form == PLACE::ONE_CAPITAL || place.form == PLACE::CAPITALS)) {
    same.form = PLACE::CAPITALS;
    put(same);
  } else if (!upper && ChrUIsAlpha(code) && place.form != PLACE::CAPITALS) {
    same.form = place.form == PLACE::SMALL ? PLACE::SMALL : PLACE::CAPITALISED;
    put(same);
  }
  if (code == u'\'') put({.phase = PLACE::ANY_APOSTROPHE});
  after_word(code, PLACE::ALPHABETIC);
}

void PFSM_FACTORY::Machines::begin_number(u16 code) {
  if (ChrUIsDigit(code))
    put({.phase = PLACE::DIGITS, .form = static_cast<u8>(code)});
  else if (one_of(SIGNS_BEFORE_NUMBERS, code))
    put({.phase = PLACE::SIGN});
  else if (one_of(u".+±−<>=≈", code))
    put({.phase = PLACE::SEPARATOR});
}

void PFSM_FACTORY::Machines::in_digits(const PLACE& place, u16 code) {
  if (ChrUIsDigit(code)) {
    put({.phase = PLACE::DIGITS, .form = static_cast<u8>(code)});
    return;
  }
  if (one_of(SEPARATORS, code)) put({.phase = PLACE::SEPARATOR});
  after_word(code, PLACE::DICTIONARY);
  begin_unit(code, place.form);
}

// Ordinals and decades must fit their number, or a misread "Is" is a number, too.
void PFSM_FACTORY::Machines::begin_unit(u16 code, u16 last_digit) {
  if (code == u's' && last_digit == u'0') put({.phase = PLACE::DONE, .form = PLACE::NUMBER});
  const u16 needed = code == u's' ? u'1' : code == u'n' ? u'2' : code == u'r' ? u'3' : last_digit;
  if (last_digit != needed) return;
  const std::size_t units = lists_.size() - 1;
  const WORD_LIST& words = *lists_[units].words;
  const WORD_LIST::RANGE range = words.next(words.all(), 0, code);
  if (!range.empty()) put({.range = range, .phase = PLACE::UNIT, .depth = 1, .list = static_cast<u8>(units)});
}

// --- What may come next ---

ADVANCE_HINT PFSM_FACTORY::Machines::hint(const PFSM& machine) {
  std::vector<u16> codes;
  const auto add_both_cases = [&](u16 code) {
    codes.push_back(code);
    codes.push_back(ChrUConv2Upper(code));
    codes.push_back(ChrUConv2Lower(code));
  };
  bool any_letter = false;
  for (u32 i = 0; i < machine.place_count_; ++i) {
    const PLACE& place = places_[machine.first_place_ + i];
    if (place.phase == PLACE::WORD || place.phase == PLACE::UNIT)
      lists_[place.list].words->visit_next(place.range, place.depth,
                                           [&](u16 code, const WORD_LIST::RANGE&) { add_both_cases(code); });
    else
      any_letter = true;
  }
  if (any_letter)
    for (u16 code = 0xc0; code < 0x180; ++code) codes.push_back(code);
  for (u16 code = 33; code < 127; ++code) codes.push_back(code);
  for (const std::u16string_view set : {OPENING_MARKS, CLOSING_MARKS, DASHES, LONE_SIGNS, SIGNS_BEFORE_NUMBERS})
    codes.insert(codes.end(), set.begin(), set.end());
  std::sort(codes.begin(), codes.end());
  codes.erase(std::unique(codes.begin(), codes.end()), codes.end());
  ADVANCE_HINT hint;
  for (const u16 code : codes)
    if (!machine.rejects(code) && step(machine, code)) hint.add_choice(code);
  return hint;
}

// --- Interfaces ---

const PFSM* PFSM_HANDLE::step(u16 code) const { return machine_->factory_->machines_->step(*machine_, code); }
ADVANCE_HINT PFSM_HANDLE::hint() const {
  return machine_ ? machine_->factory_->machines_->hint(*machine_) : ADVANCE_HINT{};
}

PFSM_FACTORY::PFSM_FACTORY(DICT_MGR& dictionaries) : machines_(std::make_unique<Machines>(*this, dictionaries)) {}
PFSM_FACTORY::~PFSM_FACTORY() = default;

const PFSM* PFSM_FACTORY::get_dict_machine() { return machines_->root(PLACE::DICTIONARY); }
const PFSM* PFSM_FACTORY::get_alpha_machine() { return machines_->root(PLACE::ALPHABETIC); }
const PFSM* PFSM_FACTORY::get_number_machine() { return machines_->root(PLACE::NUMBER); }

void PFSM_FACTORY::trim() {
  if (machines_->too_many()) machines_->forget();
}
void PFSM_FACTORY::clear() { machines_->forget(); }

namespace {

struct SPELLED_OUT {
  std::u16string_view two;
  char16_t one;
};
// What German writes where a machine lacks the letters.
constexpr SPELLED_OUT UMLAUTS[] = {{u"ae", u'ä'}, {u"oe", u'ö'}, {u"ue", u'ü'},
                                   {u"Ae", u'Ä'}, {u"Oe", u'Ö'}, {u"Ue", u'Ü'}};
constexpr SPELLED_OUT SHARP_S[] = {{u"ss", u'ß'}};

std::u16string contracted(std::u16string text, std::span<const SPELLED_OUT> letters) {
  for (const auto& [two, one] : letters)
    for (std::size_t at = text.find(two); at != text.npos; at = text.find(two, at + 1)) text.replace(at, 2, 1, one);
  return text;
}

}  // namespace

bool PFSM_FACTORY::has_word(std::u16string_view text) {
  const auto accepts = [this](std::u16string_view word) {
    PFSM_HANDLE handle(get_dict_machine());
    for (const char16_t code : word) handle = PFSM_HANDLE(handle.advance(code));
    return !word.empty() && handle.at_end();
  };
  if (accepts(text)) return true;
  if (!machines_->is_any(LANGUAGE::UMLAUTS_AS_TWO)) return false;
  const std::u16string whole(text), umlauts = contracted(whole, UMLAUTS), both = contracted(umlauts, SHARP_S);
  return (umlauts != whole && accepts(umlauts)) || (both != umlauts && accepts(both));
}

}  // namespace zenk
