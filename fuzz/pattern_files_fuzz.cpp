// Files of letter patterns: the first byte of the input chooses the kind, the rest is the file.
#include <cstdlib>
#include <cstring>

#include "Orvel/display/patterns/pattern_file.h"
#include "fuzz/input_file.h"
#include "host/base/log.h"
#include "host/text/letter_examples.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  if (size == 0) return 0;
  enum { PATTERNS, SECTIONS, LIST, EXAMPLES, KINDS };
  const int kind = bytes[0] % KINDS;
  const std::span<const u8> rest(bytes + 1, size - 1);
  // Examples are read straight from memory and need no file. A TextError is a proper refusal of
  // bad input.
  if (kind == EXAMPLES) {
    try {
      for (const LETTER_EXAMPLE& letter : read_letter_examples(rest)) letter_inputs(letter.image());
    } catch (const TextError&) {
    }
    return 0;
  }

  const INPUT_FILE input(rest.data(), rest.size());
  // The process number keeps fuzzers that run side by side from using the same names.
  const std::string base = "/tmp/patterns-" + std::to_string(::getpid()),
                    path = base + (kind == SECTIONS ? ".sect" : ".pat");
  ::unlink(path.c_str());
  // The link gives the file in memory a name with the right ending. symlink fails if the name
  // exists, hence the unlink before it.
  if (::symlink(input.path(), path.c_str()) != 0) std::abort();
  CHPATTERN store;
  store.kind = CHPATTERN::GEN;
  // read_pattern_sections has its result dropped by the comma, so sections always count as loaded.
  // A list is asked for by "@" before the path.
  const bool loaded = kind == SECTIONS ? (read_pattern_sections(store, path), true)
                                       : pattern_store_reload(store, (kind == LIST ? "@" : "") + path);
  ::unlink(path.c_str());

  // What was read can be saved, and comes back the same.
  if (kind == PATTERNS && loaded) {
    const std::string saved = base + ".saved";
    // The patterns and the store's list must both name the new file before the save.
    for (const auto& pattern : store.patterns) pattern->file = saved;
    store.files = {saved};
    CHPATTERN again;
    again.kind = CHPATTERN::GEN;
    if (!pattern_store_save_all(store) || !pattern_store_reload(again, saved)) __builtin_trap();
    if (again.patterns.size() != store.patterns.size()) __builtin_trap();
    // The test of the sizes above keeps i inside both lists. Headers are compared byte for byte,
    // in order.
    for (std::size_t i = 0; i < again.patterns.size(); ++i)
      if (std::memcmp(&again.patterns[i]->header, &store.patterns[i]->header, sizeof(PATTERN_HEADER)) != 0)
        __builtin_trap();
    ::unlink(saved.c_str());
  }
  return 0;
}
