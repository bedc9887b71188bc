/*
 * Gets a page ready for reading in stages and keeps what was set up for the next page.
 * LoadLangPack reads the shared tables, and SetupPageLanguages registers what reads during page
 * parse. ReloadRecognizers compares languages and resolution with those noted in language_pack()
 * and starts the classifiers in full or merely again; SetCurrentLanguage then narrows classifiers,
 * dictionary and ambiguities to one block. The functions meet in the shared language_pack(),
 * classifier_set() and engine_state().lang_list. An emptied pack.languages is the sign that
 * ReloadRecognizers has to start in full.
 */
#include "Engine/words/page_languages.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/chop/cut_network.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/classifiers/pack/raw_score_tables.h"
#include "Engine/words/search/ambiguity_search.h"
#include "Engine/words/search/dictionaries.h"
#include "Engine/words/search/trigram_table.h"
#include "host/base/log.h"
#include "host/base/memory.h"
#include "host/base/strings.h"

namespace zenk {

namespace {

void take_over_languages(CPage& page, i32 x_res) {
  set_current_page(&page);
  setup_enabled_languages();
  // loaded_resolution stays as it is, so ReloadRecognizers can still tell for which resolution the
  // classifiers were last started in full.
  language_pack().page_resolution = static_cast<u32>(x_res);
}

// True when the page has other languages than those for which everything was set up; the pack then names them.
bool lp_languages_changed(LangPack& pack) {
  const std::vector<u32>& languages = engine_state().lang_list;
  if (pack.languages == languages) return false;
  pack.languages = languages;
  pack.engine_language = -1;
  pack.unknown_language = false;
  for (const u32 language : languages) {
    const i32 group = language_script_group(language);
    // With several primary languages the last in the list stays in the pack. A single language
    // that is not primary for its group is enough to set unknown_language.
    if (script_group_primary_language(static_cast<u32>(group)) == language) {
      pack.engine_language = group;
      pack.language_code = language;
    } else {
      pack.unknown_language = true;
    }
  }
  pack.current_language = languages.empty() ? i32{LANG_NONE} : static_cast<i32>(languages.front());
  return true;
}

void set_up_dictionaries() {
  const std::vector<i32> languages(engine_state().lang_list.begin(), engine_state().lang_list.end());
  dict_mgr().set_langs(languages.data(), static_cast<int>(languages.size()));
  dict_mgr().init_all();
}

// Names the trained file that is missing or damaged.
RECERR language_data_error(const std::string& path) {
  return zTorSetError(ERR_LANGUAGE_DATA, __FILE__, __LINE__, path.c_str());
}

RECERR load_pack() {
  const std::string folder = zTorGetDataPathU8(), pack = folder + "lpdata.bin";
  if (trigram_table_load() < 0) return language_data_error(folder + TRIGRAM_FILE);
  if (raw_scores_load() < 0) return language_data_error(folder + RAW_SCORE_FILE);
  if (const char* missing = cut_networks_load()) return language_data_error(folder + missing);
  // The pack is read last: when a table before it fails, lp_read has not yet filled
  // language_pack(), and the error names the first file that failed.
  return lp_read(language_pack(), pack) < 0 ? language_data_error(pack) : ERR_OK;
}

RECERR check_what_reads(const CLASSIFIER_SET& set) {
  for (const i32 source : {CHOICE::CSEL, CHOICE::PCC, CHOICE::ZLV})
    if (const RECERR code = CheckClassifier(source)) return code;
  if (!classset_can_read(set)) return language_data_error(zTorGetDataPathU8());
  return trigram_table_of_page_load() < 0 ? language_data_error(zTorGetDataPathU8() + trigram_file_of_page()) : ERR_OK;
}

}  // namespace

RECERR LoadLangPack(CPage& page) {
  set_current_page(&page);
  if (IsLangPackLoaded(language_pack())) return ERR_OK;
  try {
    return load_pack();
  } catch (const std::bad_alloc&) {
    // std::bad_alloc is a std::exception too, so it has to be caught first; the handler below
    // would turn it into ERR_EXCEPTION.
    throw;
  } catch (const std::exception& error) {
    ZENK_LOG(LOG_GENERAL, 1, "%s\n", error.what());
    return ERR_EXCEPTION;
  }
}

i32 SetupPageLanguages(CPage& page, i32 x_res, const CLetterCont* pdf_letters) {
  take_over_languages(page, x_res);
  const std::vector<u32>& languages = engine_state().lang_list;
  CLASSIFIER_SET& set = classifier_set();
  // Letters from a PDF go first, even when the list holds LANG_NO_RECOGNITION.
  if (pdf_letters) return classset_register_pdf(set, *pdf_letters);
  if (std::ranges::count(languages, u32{LANG_NO_RECOGNITION}) > 0) return classset_register_dummy(set);
  // The one classifier is now set to other languages than the rest.
  if (language_pack().languages != languages) language_pack().languages.clear();
  return classset_register_for_mode(set, zTorGetDataPathU8(), static_cast<u32>(x_res), languages);
}

i32 CopyEnabledLanguages(CPage& page, i32 x_res) {
  take_over_languages(page, x_res);
  return NO_CLASSIFIER_SLOT;
}

RECERR CheckClassifier(i32 source) {
  // NO_CLASSIFIER_SLOT, as CopyEnabledLanguages returns it, lies outside the slots and so passes
  // as having nothing to check.
  if (source < 0 || source >= NO_CLASSIFIER_SLOT) return ERR_OK;
  const CLASSIFIER_MODULE& slot = classifier_set().slots[source];
  return classifier_module_has_failed(slot) && slot.entries.trained_file
             ? language_data_error(slot.entries.trained_file())
             : ERR_OK;
}

RECERR ReloadRecognizers(CPage& page, i32 x_res) {
  set_current_page(&page);
  setup_enabled_languages();
  LangPack& pack = language_pack();
  CLASSIFIER_SET& set = classifier_set();
  const u32 resolution = static_cast<u32>(x_res);
  // The call also writes the new languages into the pack, which classset_init_all gets below, so
  // it must run whatever the resolution says.
  const bool other_languages = lp_languages_changed(pack);
  // Both notes must agree. If the classifiers were loaded at 300 and page parse then noted 200, a
  // call with 300 still starts them in full, because page_resolution differs.
  const bool other_resolution = resolution != pack.loaded_resolution || resolution != pack.page_resolution;
  if (other_languages || other_resolution || !classset_is_initialised(set)) {
    pack.loaded_resolution = pack.page_resolution = resolution;
    classset_init_all(set, zTorGetDataPathU8(), resolution, pack.languages);
  } else {
    classset_reinit_all(set);
  }
  if (const RECERR code = check_what_reads(set)) {
    pack.languages.clear();  // the next page tries again
    return code;
  }
  // Dictionaries and ambiguities follow only after the check, so a page that fails leaves those of
  // the page before.
  set_up_dictionaries();
  ambig_trie_load(static_cast<i32>(pack.language_code));
  return ERR_OK;
}

void SetCurrentLanguage(i32 language) {
  LangPack& pack = language_pack();
  if (language == pack.current_language) return;
  pack.current_language = language;
  // LANG_NONE is noted and nothing else: classifiers and dictionary keep their last language.
  // Since the note has changed, asking for that language again sets them up anew.
  if (language == LANG_NONE) return;
  const u32 one = static_cast<u32>(language);
  classset_set_languages(classifier_set(),
                         language == LANG_ALL ? std::span<const u32>(engine_state().lang_list) : std::span(&one, 1));
  dict_mgr().init_lang(language);
  ambig_trie_load(language);
}

void ClearRecognitionData() {
  fontstat_table_clear(page_fonts());
  word_machines().clear();
  dict_mgr().clear();
  ambig_trie_clear();
  classset_release_amm(classifier_set());
  tidyup_fastmem();
}

}  // namespace zenk
