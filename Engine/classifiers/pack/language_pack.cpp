/*
 * Holds the process's pack and leads to its contents. A question goes from lp_ask through lp_table
 * to one decision table, and its answer goes back to the caller and to the observer, if there is
 * one. The codes of candidates are turned into dense classes here, too.
 */
#include "Engine/classifiers/pack/language_pack.h"

#include "thresholds/startup.h"

namespace zenk {

namespace {

constexpr u16 UNKNOWN_CLASS_CODE = 337;  // the class that stands for all that the pack does not know

ProcessObject<LangPack> process_pack;

}  // namespace

LangPack& language_pack() { return process_pack.get(); }

i32 lp_class_of_codes(const LangPack& pack, std::span<const u16> codes) {
  const i32 known = pack.classes.find(codes);
  if (known >= 0 || !pack.loaded) return known;
  return pack.classes.find({&UNKNOWN_CLASS_CODE, 1});
}

DTABLE& lp_table(LP_TABLES& pack, LP_QUESTION::KIND kind, i32 table) {
  const std::size_t at = static_cast<std::size_t>(table);
  switch (kind) {
    case LP_QUESTION::CONFIDENCE:
      return pack.confidence_tables[at];
    case LP_QUESTION::I_OR_1:
      return pack.i1_tables[at];
    case LP_QUESTION::SEGMENTATION:
      return pack.segmentation_tables[at];
    case LP_QUESTION::WORD:
      break;
  }
  return pack.word_tables[at];
}

i32 lp_ask(const LangPack& pack, LP_QUESTION question) {
  const DTABLE& table = lp_table(pack, question.kind, question.table);
  question.answer = dtable_lookup(table, question.tree, question.key, question.second);
  // The answer is filled in first, so the observer gets the question complete.
  if (pack.observer) pack.observer(question);
  return question.answer;
}

}  // namespace zenk
