#include "Engine/classifiers/pack/first_pack.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>
#include <utility>

#include "Core/ocrclass/characters/character_codes.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/table_keys.h"

namespace zenk {

namespace {

// --- Classes ---

// A reject, a wish to join and one to split come first: they are no letters, and have trees of their own.
constexpr std::array<u16, 3> NO_LETTERS = {CODE_REJECT, CODE_JOIN, CODE_SPLIT};
constexpr std::u16string_view BY_FREQUENCY =
    u"etaoinshrdlcumfpgwybvk.,xjqz-TSAICMBPEHDRNWLFOG1029'UJKV358467)(\":;YQXZ?!/&$%*@#+=_[]<>{}|\\^~`";
constexpr u16 UNKNOWN_CLASS = 337;

void add_classes(CLASSIND& classes) {
  const CLASSIND& characters = codepage_class_index();
  classes.reserve(characters.count() + static_cast<i32>(BY_FREQUENCY.size()) + 8);
  for (const u16 code : NO_LETTERS) classes.index_of({&code, 1});
  for (const char16_t character : BY_FREQUENCY) {
    const u16 code = character;
    classes.index_of({&code, 1});
  }
  for (i32 i = 0; i < characters.count(); ++i) {
    const std::span<const u16> codes = choice_codes(*characters.entry(i));
    const bool is_letter = !codes.empty() && codes[0] > CODE_SPACE && codes[0] != UNKNOWN_CLASS;
    if (is_letter) classes.index_of(codes);
  }
  classes.index_of({&UNKNOWN_CLASS, 1});
}

// --- Trees ---

using DIGITS = std::array<i32, 11>;  // of a key; 0 where the rule does not look

// Turns a rule, which gives a share for the digits that it looks at, into a tree.
template <class RULE>
class RULE_TREE {
 public:
  RULE_TREE(std::span<const u32> space, std::span<const int> looks_at, const RULE& rule)
      : space_(space), looks_at_(looks_at), rule_(rule) {
    grow(0);
  }
  std::vector<u32> words;

 private:
  // The word that leads to the node or leaf.
  u32 grow(std::size_t depth) {
    if (depth == looks_at_.size()) return DTABLE_LEAF | static_cast<u32>(-confidence_of_share(rule_(digits_)));
    const std::size_t digit = static_cast<std::size_t>(looks_at_[depth]), node = words.size();
    words.resize(node + 1 + space_[digit]);
    words[node] = static_cast<u32>(digit);
    for (u32 value = 0; value < space_[digit]; ++value) {
      digits_[digit] = static_cast<i32>(value);
      const u32 next = grow(depth + 1);
      words[node + 1 + value] = next;
    }
    digits_[digit] = 0;
    return static_cast<u32>(node);
  }

  std::span<const u32> space_;
  std::span<const int> looks_at_;
  const RULE& rule_;
  DIGITS digits_{};
};

template <class RULE>
void add_tree(DTABLE& table, std::initializer_list<int> looks_at, const RULE& rule) {
  dtable_add_tree(table, RULE_TREE<RULE>(table.sizes, {looks_at.begin(), looks_at.size()}, rule).words);
}

// All classes but those that have trees already.
template <class RULE>
void add_default_tree(DTABLE& table, std::initializer_list<int> looks_at, const RULE& rule) {
  add_tree(table, looks_at, rule);
  table.default_tree = table.tree_count - 1;
}

// The tree of the last class before the letters serves these all.
void share_last_tree(DTABLE& table) {
  while (table.tree_count < std::ssize(NO_LETTERS)) {
    table.roots.push_back(table.roots.back());
    ++table.tree_count;
  }
}

DTABLE empty_table(LP_QUESTION::KIND kind, std::size_t i) {
  const std::span<const u32> space = lp_key_space(kind, static_cast<i32>(i));
  DTABLE table;
  dtable_init(table, {space.begin(), space.end()}, 0);
  return table;
}

f64 none(const DIGITS&) { return 0; }

// --- Confidences ---

constexpr f64 MOST_CERTAIN = 0.9995;  // nothing is ever certain

// How often a code is right by what csel (rows) and pcc (columns) say of it.
constexpr f64 BY_CSEL_AND_PCC[4][5] = {
    // pcc silent, names it first, names it later, rejects, names another code
    {0.5, 0.97, 0.05, 0.05, 0.01},     // csel silent
    {0.985, 0.9995, 0.3, 0.7, 0.1},    // names it first
    {0.02, 0.97, 0.05, 0.02, 0.003},   // names it later
    {0.01, 0.85, 0.03, 0.01, 0.001}};  // names another code

// What the others add to its log-odds.
constexpr f64 BY_ZLV[4] = {0, 2, -1, -1.5};
constexpr f64 BY_AMM[5] = {0, 4, -0.5, -1.5, -2.5};  // the page's own print is the best witness

f64 shifted(f64 share, f64 evidence) {
  const f64 odds = share / (1 - share) * std::exp(evidence);
  return std::min(odds / (1 + odds), MOST_CERTAIN);
}

DTABLE confidence_table(std::size_t context) {
  DTABLE table = empty_table(LP_QUESTION::CONFIDENCE, context);
  add_tree(table, {0}, none);
  share_last_tree(table);
  if (context < FIXED_FP) {
    add_default_tree(table, {0, 1}, [](const DIGITS& votes) {
      const int zlv = std::min(votes[1], 3), pcc = std::max(votes[1] - 3, 0);
      return shifted(BY_CSEL_AND_PCC[votes[0]][pcc], pcc > 0 ? 0 : BY_ZLV[zlv]);
    });
  } else {
    add_default_tree(table, {0, 1, 2, 4}, [](const DIGITS& votes) {
      return shifted(BY_CSEL_AND_PCC[votes[0]][votes[2]], BY_ZLV[votes[1]] + BY_AMM[votes[4]]);
    });
  }
  return table;
}

// A lone stroke is an 'I' unless pcc names '1' first. Their gap is wider than what the next word may add to one of
// them.
DTABLE i1_table(std::size_t context) {
  DTABLE table = empty_table(LP_QUESTION::I_OR_1, context);
  constexpr f64 LIKELY = 0.9, UNLIKELY = 0.2;
  const auto add = [&](f64 share, f64 share_when_one) {
    if (context < FIXED_FP)
      add_default_tree(table, {3, 4}, [=](const DIGITS& votes) {
        const bool pcc_says_one = votes[3] == 1 && votes[4] == 0;
        return pcc_says_one ? share_when_one : share;
      });
    else
      add_default_tree(table, {6}, [=](const DIGITS& votes) { return votes[6] == 1 ? share_when_one : share; });
  };
  add(LIKELY, UNLIKELY);
  add(UNLIKELY, LIKELY);
  return table;
}

// --- Segmentation ---

constexpr f64 WHOLE = 0.97;   // of letters of which nothing more is known
constexpr f64 REFUSED = 0.6;  // csel reads the letter, pcc refuses it
constexpr f64 REJECTED = 0.5;

// The reference candidate of a letter is a reject when csel rejects it, and when pcc does. The votes are those on this
// reject, so that csel agrees in the first case only.
enum CSEL_ON_REJECT { CSEL_REJECTS = 1, CSEL_READS = 3 };

void add_first_before_cuts(DTABLE& table) {
  const auto shape = [](const DIGITS& digits) {
    constexpr f64 BY_WIDTH[4] = {1, 0.97, 0.85, 0.6};
    const bool separable = digits[7] != 0;
    return BY_WIDTH[digits[4]] * (separable ? 0.85 : 1);
  };
  add_tree(table, {0, 4, 7}, [&](const DIGITS& digits) {
    const f64 share = digits[0] == CSEL_REJECTS ? REJECTED : digits[0] == CSEL_READS ? REFUSED : WHOLE;
    return share * shape(digits);
  });
  share_last_tree(table);
  add_default_tree(table, {0, 4, 7}, [&](const DIGITS& digits) {
    constexpr f64 BY_CSEL[4] = {0.9, 0.99, 0.97, 0.95};
    return BY_CSEL[digits[0]] * shape(digits);
  });
}

void add_next_before_cuts(DTABLE& table) {
  constexpr f64 APART = 0.985, UNSURE = 0.9;
  add_tree(table, {0, 4}, [](const DIGITS& digits) {
    return digits[0] == CSEL_READS ? REFUSED : digits[4] >= 2 ? APART : UNSURE;
  });
  share_last_tree(table);
  add_default_tree(table, {0, 2, 4}, [](const DIGITS& digits) {
    const bool both_read = digits[0] == 1 && digits[2] == 1;
    return both_read || digits[4] >= 2 ? APART : UNSURE;
  });
}

DTABLE segmentation_table(std::size_t i) {
  DTABLE table = empty_table(LP_QUESTION::SEGMENTATION, i);
  const auto by_digit = [&](int digit, std::array<f64, 5> shares) {
    add_default_tree(table, {digit}, [=](const DIGITS& digits) { return shares[digits[digit]]; });
  };
  switch (i) {
    case 4:
      add_default_tree(table, {0, 4}, [](const DIGITS& digits) {
        constexpr f64 BY_WIDTH[7] = {0.97, 0.93, 0.93, 0.85, 0.85, 0.7, 0.9};
        return BY_WIDTH[digits[0]] * (digits[4] ? 0.6 : 1);
      });
      break;
    case 5:  // no font has told how wide the letter should be
      add_default_tree(table, {4}, [](const DIGITS& digits) { return 0.9 * (digits[4] ? 0.6 : 1); });
      break;
    case 6:
      by_digit(0, {0.8, 0.98, 0.9, 0.5, 0.6});
      break;
    case 7:
      by_digit(1, {0.9, 0.95, 0.98, 0.98});
      break;
    case 8:
      add_first_before_cuts(table);
      break;
    case 9:
      add_next_before_cuts(table);
      break;
    case 10:
    case 12:
      by_digit(0, {0.95, 0.98, 0.9, 0.8});
      break;
    default:
      add_default_tree(table, {0}, [](const DIGITS&) { return WHOLE; });
  }
  return table;
}

// --- Words ---

DTABLE word_table(std::size_t i) {
  constexpr std::size_t JUNK_GROUP = 3;
  DTABLE table = empty_table(LP_QUESTION::WORD, i);
  if (i % 4 == JUNK_GROUP) {
    add_default_tree(table, {0, 5}, [](const DIGITS& digits) {
      constexpr f64 BY_WORST_LETTER[6] = {0.99, 0.98, 0.95, 0.9, 0.7, 0.3};
      const bool in_dictionary = digits[5] != 0;
      return BY_WORST_LETTER[digits[0]] * (in_dictionary ? 1 : 0.7);
    });
    return table;
  }
  add_default_tree(table, {0, 7}, [](const DIGITS& digits) {
    constexpr f64 BY_WORST_LETTER[6] = {1, 0.97, 0.9, 0.75, 0.5, 0.3};
    // What a dictionary says: nothing, this reading, another one, this one of two, the weaker of two, two others.
    const int digit = digits[0];
    const f64 by_dictionary = digit == 0    ? 0.6
                              : digit <= 3  ? 0.97
                              : digit <= 6  ? 0.25
                              : digit <= 10 ? 0.97
                              : digit <= 13 ? 0.5
                                            : 0.2;
    return by_dictionary * BY_WORST_LETTER[digits[7]];
  });
  return table;
}

template <std::size_t N, class MAKE>
void fill(std::array<DTABLE, N>& tables, MAKE make) {
  for (std::size_t i = 0; i < N; ++i) tables[i] = make(i);
}

}  // namespace

LP_TABLES first_pack() {
  LP_TABLES pack;
  add_classes(pack.classes);
  pack.class_count = pack.classes.count();
  const std::size_t classes = static_cast<std::size_t>(pack.class_count);
  pack.widths.assign(classes + 1, {1, 0});
  for (std::vector<LP_CLASS_MODEL>& models : pack.class_models) models.resize(classes);
  for (std::size_t i = 0; i < pack.top_classes.size(); ++i)
    pack.top_classes[i] = static_cast<i32>(NO_LETTERS.size() + i);
  fill(pack.confidence_tables, confidence_table);
  fill(pack.i1_tables, i1_table);
  fill(pack.segmentation_tables, segmentation_table);
  fill(pack.word_tables, word_table);
  return pack;
}

CHOP_MODEL first_chop_model() {
  CHOP_MODEL model;
  model.classes.reserve(0);
  dtable_init(model.table, {1}, 0);
  add_default_tree(model.table, {0}, none);
  model.loaded = true;
  return model;
}

}  // namespace zenk
