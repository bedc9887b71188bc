/*
 * Packs trigram scores into a compact bit stream, reads them back with checks, and looks up how
 * well one character follows two others. Writing and reading walk the same order: a header of
 * counts, the tree of each alphabet but the last, then the word endings of each language that has
 * them. Tables read from disk are kept for the whole process, one for each file, and the languages
 * of the page decide which one a lookup uses. Scores come either from a language's endings, when a
 * space follows, or from a row of the tree.
 */
#include "Engine/words/search/trigram_table.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

#include "Core/ocrclass/characters/character_metrics.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/engine_state.h"
#include "host/base/bit_stream.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

using SCORES = TRIGRAM_SCORES;

// Tables are flat, so a class count in place of `a` gives the size of a whole table: with 30
// classes, cell(alphabet, 30, 0) is 900.
std::size_t cell(int alphabet, int a, int b) { return static_cast<std::size_t>(a * SCORES::CLASSES[alphabet] + b); }
std::size_t cell(int alphabet, int a, int b, int c) {
  return cell(alphabet, a, b) * static_cast<std::size_t>(SCORES::CLASSES[alphabet]) + static_cast<std::size_t>(c);
}

// --- File ---
//
// A tree has a record for each first class: its score, and the records of the classes that follow it; each of these has
// its own score, and the scores of the third classes. A record whose score is NO_TRIGRAM ends there. What follows a
// class is given for all classes (count -W), or as a list with class numbers, whichever is shorter. The header counts
// the middle records, and the scores that stand in lists and in full.

struct FILE_COUNTS {
  // WRITER adds these up as it goes; READER counts them down and fails once one falls below zero.
  i32 records = 0, listed = 0, full = 0;
};

// The stream has no offsets or markers, so every step here must keep the order in which READER
// takes it.
class WRITER {
 public:
  explicit WRITER(BIT_SERIAL& stream) : stream_(stream) {}

  void tree(const TRIGRAM_TREE& tree, int alphabet) {
    const int classes = SCORES::CLASSES[alphabet];
    for (int a = 0; a < classes; ++a) {
      const i16* pairs = &tree.pair[cell(alphabet, a, 0)];
      const int used = static_cast<int>(std::count_if(pairs, pairs + classes, [](i16 s) { return s > NO_TRIGRAM; }));
      put16(tree.single[a]);
      if (tree.single[a] <= NO_TRIGRAM) continue;
      // Listing costs one byte of class number for each used pair; writing in full costs a
      // two-byte NO_TRIGRAM for each unused one. Of 30 classes, 21 used give 18 < 21 and go in
      // full, while 20 used give 20 < 20 and are listed.
      const bool in_full = 2 * (classes - used) < used;
      put8(in_full ? -classes : used);
      counts_.records += in_full ? classes : used;
      for (int b = 0; b < classes; ++b) {
        if (!in_full && pairs[b] <= NO_TRIGRAM) continue;
        if (!in_full) put8(b);
        // Where the pair has no score, only that score is written: triples below such a pair are
        // lost.
        record(pairs[b], &tree.triple[cell(alphabet, a, b, 0)], classes);
      }
    }
  }
  void record(i16 score, const i16* scores, int classes) {
    put16(score);
    if (score <= NO_TRIGRAM) return;
    const int used = static_cast<int>(std::count_if(scores, scores + classes, [](i16 s) { return s > NO_TRIGRAM; }));
    // A full record takes two bytes a class, a listed one three bytes a used class. Of 30 classes,
    // 21 used give 60 < 63 and go in full; 20 used are listed.
    const bool in_full = 2 * classes < 3 * used;
    put8(in_full ? -classes : used);
    (in_full ? counts_.full : counts_.listed) += in_full ? classes : used;
    // All class numbers come before the first score, so the reader can check the list before it
    // stores anything.
    for (int c = 0; !in_full && c < classes; ++c)
      if (scores[c] > NO_TRIGRAM) put8(c);
    for (int c = 0; c < classes; ++c)
      if (in_full || scores[c] > NO_TRIGRAM) put16(scores[c]);
  }
  void endings(const ENDING_TABLE& table, int alphabet) {
    const int classes = SCORES::CLASSES[alphabet];
    counts_.records += classes;
    for (int a = 0; a < classes; ++a) {
      const i16* scores = &table[cell(alphabet, a, 0)];
      const bool empty = std::all_of(scores, scores + classes, [](i16 s) { return s <= NO_TRIGRAM; });
      // The 0 only says that scores follow; READER::endings drops it. A first class without
      // endings shrinks to its two-byte NO_TRIGRAM.
      record(empty ? NO_TRIGRAM : i16{0}, scores, classes);
    }
  }
  const FILE_COUNTS& counts() const { return counts_; }

 private:
  void put8(int value) { stream_.write_bits(static_cast<u8>(value), 8); }
  void put16(i16 value) { stream_.write_bits(static_cast<u16>(value), 16); }

  BIT_SERIAL& stream_;
  FILE_COUNTS counts_;
};

// Fills tables that already hold NO_TRIGRAM everywhere, so what a list leaves out needs no
// writing. After a failure counts come back as 0, which keeps the loops from running on bad data.
class READER {
 public:
  READER(BIT_SERIAL& stream, const FILE_COUNTS& declared) : stream_(stream), left_(declared) {}

  void tree(TRIGRAM_TREE& tree, int alphabet) {
    const int classes = SCORES::CLASSES[alphabet];
    for (int a = 0; a < classes; ++a) {
      const i16 score = tree.single[a] = get16();
      if (score <= NO_TRIGRAM) continue;
      const int count = get_count(classes, left_.records, left_.records);
      int last = -1;
      for (int i = 0; i < (count < 0 ? classes : count); ++i) {
        const int b = count < 0 ? i : get_class(last, classes);
        // Must come before the cell is used: after a failure `b` is 0 and would overwrite the
        // first pair.
        if (stream_.failed()) return;
        tree.pair[cell(alphabet, a, b)] = record(&tree.triple[cell(alphabet, a, b, 0)], classes);
      }
    }
  }
  i16 record(i16* scores, int classes) {
    const i16 score = get16();
    if (score <= NO_TRIGRAM) return score;
    const int count = get_count(classes, left_.full, left_.listed);
    if (count < 0) {
      for (int c = 0; c < classes; ++c) scores[c] = get16();
      return score;
    }
    // A count is a signed byte, so a list has at most 127 classes.
    std::array<int, 128> listed;
    int last = -1;
    for (int i = 0; i < count; ++i) listed[i] = get_class(last, classes);
    if (stream_.failed()) return score;
    for (int i = 0; i < count; ++i) scores[listed[i]] = get16();
    return score;
  }
  void endings(ENDING_TABLE& table, int alphabet) {
    const int classes = SCORES::CLASSES[alphabet];
    // Unlike the trees, endings start out empty, and get their size only for languages that the
    // file has.
    table.assign(cell(alphabet, classes, 0), NO_TRIGRAM);
    take(left_.records, classes);
    for (int a = 0; a < classes && !stream_.failed(); ++a) record(&table[cell(alphabet, a, 0)], classes);
  }

 private:
  i16 get16() { return static_cast<i16>(stream_.read_bits(16)); }
  void take(i32& left, int count) {
    left -= count;
    if (left < 0) stream_.fail("it holds more records than it says");
  }
  // A count of listed classes, or below 0 when all of them follow.
  int get_count(int classes, i32& left_in_full, i32& left_listed) {
    // The sign tells the two forms apart: with 30 classes, -30 means that all follow, 0 to 30 is a
    // list, and anything else is damage.
    const int count = static_cast<i8>(stream_.read_bits(8));
    if (count > classes || (count < 0 && count != -classes)) stream_.fail("a count fits no alphabet");
    if (stream_.failed()) return 0;
    take(count < 0 ? left_in_full : left_listed, count < 0 ? classes : count);
    return stream_.failed() ? 0 : count;
  }
  int get_class(int& last, int classes) {
    const int number = static_cast<int>(stream_.read_bits(8));
    // Numbers must rise strictly, which also rules out duplicates. `last` starts at -1 so that
    // class 0 may come first.
    if (number <= last || number >= classes) stream_.fail("a class stands out of order");
    return last = stream_.failed() ? 0 : number;
  }

  BIT_SERIAL& stream_;
  FILE_COUNTS left_;
};

// Null when the file is damaged.
std::unique_ptr<TRIGRAM_SCORES> read_scores(BIT_SERIAL& stream) {
  FILE_COUNTS declared;
  for (i32* count : {&declared.records, &declared.listed, &declared.full})
    *count = static_cast<i32>(stream.read_bits(32));
  const u32 languages = stream.read_bits(32);
  // Read into a table of its own, so that damage halfway through never reaches the caller's
  // scores.
  auto read = std::make_unique<TRIGRAM_SCORES>();
  READER reader(stream, declared);
  for (int alphabet = SCORES::COARSE; alphabet < SCORES::PART && !stream.failed(); ++alphabet)
    reader.tree(read->trees[alphabet], alphabet);
  for (u32 i = 0; i < languages && !stream.failed(); ++i) {
    const u32 language = stream.read_bits(32);
    // The failure also keeps the next loop from starting, so `endings` is not indexed out of its
    // range.
    if (language >= SCORES::LANGUAGES) stream.fail("it speaks of an unknown language");
    for (int alphabet = SCORES::COARSE; alphabet <= SCORES::PART && !stream.failed(); ++alphabet)
      reader.endings(read->endings[language][alphabet], alphabet);
  }
  return stream.failed() ? nullptr : std::move(read);
}

// --- Scores ---

struct LoadedScores {
  std::unique_ptr<const TRIGRAM_SCORES> scores;  // null until somebody asks
  // Set only after a file was read. `scores` may hold the blank table of trigram_table() while
  // this is still false, and a later load then replaces it.
  bool loaded = false;
};
ProcessObject<LoadedScores> loaded_table, greek_table, cyrillic_table, eastern_table, vietnamese_table;

// Returns 0 when the table is there, -1 otherwise. A failure leaves the table as it was and is not
// remembered, so the next call tries the file again.
int load(LoadedScores& table, const char* file) {
  if (table.loaded) return 0;
  const std::string path = zTorGetDataPathU8() + file;
  BIT_SERIAL stream;
  if (stream.open(path.c_str()) < 0) {
    ZENK_LOG(LOG_GENERAL, 1, "%s cannot be read", path.c_str());
    return -1;
  }
  auto scores = read_scores(stream);
  if (!scores) {
    ZENK_LOG(LOG_GENERAL, 1, "%s is damaged: %s", path.c_str(), stream.reason());
    return -1;
  }
  // Frees a blank table made earlier; references to it must not be kept across the first
  // successful load.
  table.scores = std::move(scores);
  table.loaded = true;
  return 0;
}

}  // namespace

// Everything starts without a score. `endings` stay empty, which is how a language without endings
// is told.
TRIGRAM_SCORES::TRIGRAM_SCORES() {
  for (int alphabet = COARSE; alphabet < PART; ++alphabet) {
    TRIGRAM_TREE& tree = trees[alphabet];
    const int classes = CLASSES[alphabet];
    tree.single.assign(static_cast<std::size_t>(classes), NO_TRIGRAM);
    tree.pair.assign(cell(alphabet, classes, 0), NO_TRIGRAM);
    tree.triple.assign(cell(alphabet, classes, 0, 0), NO_TRIGRAM);
  }
}

int trigram_write(const TRIGRAM_SCORES& scores, BIT_SERIAL& stream) {
  // The header stands first but its counts are known only after the walk, so the body is gathered
  // in memory.
  BIT_SERIAL body;
  body.create_array();
  WRITER writer(body);
  for (int alphabet = SCORES::COARSE; alphabet < SCORES::PART; ++alphabet)
    writer.tree(scores.trees[alphabet], alphabet);
  u32 languages = 0;
  for (u32 language = 0; language < SCORES::LANGUAGES; ++language) {
    // The first alphabet speaks for all: a language has endings for every alphabet or for none.
    if (scores.endings[language][0].empty()) continue;
    ++languages;
    body.write_bits(language, 32);
    for (int alphabet = SCORES::COARSE; alphabet <= SCORES::PART; ++alphabet)
      writer.endings(scores.endings[language][alphabet], alphabet);
  }
  const FILE_COUNTS& counts = writer.counts();
  for (const i32 count : {counts.records, counts.listed, counts.full}) stream.write_bits(static_cast<u32>(count), 32);
  stream.write_bits(languages, 32);
  return stream.write_bytes(body.bytes().data(), static_cast<u32>(body.bytes().size() * 8));
}

// On damage returns -1 and leaves `scores` untouched.
int trigram_read(TRIGRAM_SCORES& scores, BIT_SERIAL& stream) {
  const auto read = read_scores(stream);
  if (read) scores = std::move(*read);
  return read ? 0 : -1;
}

int trigram_table_load() { return load(loaded_table.get(), TRIGRAM_FILE); }

namespace {

// One such language in the page's list is enough.
bool is_eastern_page() {
  return std::ranges::any_of(engine_state().lang_list, [](u32 number) {
    const LANGUAGE& language = language_row(static_cast<i32>(number));
    return language.group == LANGUAGE::CENTRAL || language.group == LANGUAGE::TURKISH ||
           language.group == LANGUAGE::BALTIC || language.number == LANG_ICELANDIC;
  });
}

struct TableOfPage {
  LoadedScores& table;
  const char* file;

  int load() const { return zenk::load(table, file); }
};

// The order decides for mixed pages: one with both Cyrillic and Greek gets the Cyrillic table, and
// the eastern table is used only when none of the earlier cases holds.
TableOfPage table_of_page() {
  const u32 groups = language_group_mask();
  if (groups & LANG_GROUP_CYRILLIC) return {cyrillic_table.get(), CYRILLIC_TRIGRAM_FILE};
  if (groups & LANG_GROUP_GREEK) return {greek_table.get(), GREEK_TRIGRAM_FILE};
  if (is_read_without_csel()) return {vietnamese_table.get(), VIETNAMESE_TRIGRAM_FILE};
  if (is_eastern_page()) return {eastern_table.get(), EASTERN_TRIGRAM_FILE};
  return {loaded_table.get(), TRIGRAM_FILE};
}

}  // namespace

const char* trigram_file_of_page() { return table_of_page().file; }
int trigram_table_of_page_load() { return table_of_page().load(); }

// Loads the page's own table on first use, but not the common one: that needs trigram_table_load()
// beforehand. Without it, or when the page's file fails and the common one was not loaded, the
// result is a blank table rather than an error.
const TRIGRAM_SCORES& trigram_table() {
  if (const TableOfPage own = table_of_page(); &own.table != &loaded_table.get() && own.load() == 0)
    return *own.table.scores;
  LoadedScores& table = loaded_table.get();
  if (!table.scores) table.scores = std::make_unique<const TRIGRAM_SCORES>();
  return *table.scores;
}

// Mode 1 goes by coarse classes, any other mode by letter and fine classes together.
i32 trigram_score(const TRIGRAM_SCORES& scores, const TRIGRAM_CODE& c1, const TRIGRAM_CODE& c2, const TRIGRAM_CODE& c3,
                  i32 language, int mode) {
  const CHAR_METRIC &a = c1.metric, &b = c2.metric, &c = c3.metric;
  if (c3.code == CODE_SPACE && language >= 0 && language < SCORES::LANGUAGES) {
    const auto& endings = scores.endings[language];
    const auto ending = [&](SCORES::ALPHABET alphabet, int first, int second) -> i32 {
      return endings[alphabet][cell(alphabet, first, second)];
    };
    // Fine and letter endings are added and the part they share is taken off once: 5 and 7 with a
    // part of 4 give 10 * 8 = 80. A language without endings falls through to the tree.
    if (!endings[0].empty())
      return 10 * (mode == 1 ? ending(SCORES::COARSE, a.coarse, b.coarse)
                             : ending(SCORES::FINE, a.fine, b.fine) + ending(SCORES::LETTER, a.letter, b.letter) -
                                   ending(SCORES::PART, a.part, b.part));
  }
  return trigram_row(scores, c1, c2, mode).score(c);
}

// The higher the cost, the less likely the spelling; an empty word costs 0.
f32 cost_of_spelling(std::u16string_view word, i32 language) {
  constexpr int BY_LETTER = 2;
  // A score of 81920 stands for a factor of ten, so this turns scores into natural logarithms: a
  // sum of -81920 costs about 2.3.
  constexpr f32 UNIT = 2.302585f / 81920;  // of a confidence
  u16 before = CODE_NULL, last = CODE_SPACE;
  i64 sum = 0;
  // One step past the end adds the closing space. "ab" sums (space, a, b) and (a, b, space); the
  // first step has no full context yet and adds nothing.
  for (std::size_t i = 0; i <= word.size(); ++i) {
    const u16 code = i < word.size() ? u16{word[i]} : u16{CODE_SPACE};
    if (before != CODE_NULL) sum += trigram_score(trigram_table(), before, last, code, language, BY_LETTER);
    before = last, last = code;
  }
  return static_cast<f32>(-sum) * UNIT;
}

// Looks up all that depends on the first two characters once, so that many third ones can be
// scored against it, as the beam search does. The row points into `scores` and must not outlive
// them.
TRIGRAM_ROW trigram_row(const TRIGRAM_SCORES& scores, const TRIGRAM_CODE& c1, const TRIGRAM_CODE& c2, int mode) {
  TRIGRAM_ROW row;
  const auto find = [&](SCORES::ALPHABET alphabet, int first, int second) {
    const TRIGRAM_TREE& tree = scores.trees[alphabet];
    // A word's first character counts as well: nothing else speaks of it.
    if (c1.code == CODE_SPACE) row.start += tree.pair[cell(alphabet, first, second)];
    return &tree.triple[cell(alphabet, first, second, 0)];
  };
  const CHAR_METRIC &a = c1.metric, &b = c2.metric;
  if (mode == 1) {
    row.coarse = find(SCORES::COARSE, a.coarse, b.coarse);
  } else {
    // Both lookups add to `start` after a space, so a word's beginning counts by letter and by
    // fine class.
    row.letter = find(SCORES::LETTER, a.letter, b.letter);
    row.fine = find(SCORES::FINE, a.fine, b.fine);
  }
  return row;
}

}  // namespace zenk
