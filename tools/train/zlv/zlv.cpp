// Step `zlv`: the letters that zlv knows, as templates and networks, and the characters of each language. Step
// `judge-zlv` tells how well it reads.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <map>

#include "Engine/classifiers/zlv/engine_lifecycle.h"
#include "Engine/classifiers/zlv/recognize_glyph.h"
#include "Engine/classifiers/zlv/records/charset_table.h"
#include "Engine/classifiers/zlv/records/language_charsets.h"
#include "Engine/classifiers/zlv/zlv_files.h"
#include "drawn/letter_samples.h"
#include "host/base/strings.h"
#include "host/text/languages.h"
#include "tools/train/step.h"
#include "tools/train/zlv/zlv_groups.h"
#include "tools/train/zlv/zlv_marks.h"
#include "tools/train/zlv/zlv_networks.h"
#include "tools/train/zlv/zlv_samples.h"
#include "tools/train/zlv/zlv_templates.h"

namespace zenk::train {
namespace {

using drawn::LetterSample;
using drawn::SampleKind;

// `name` comes from the caller and not from the row, so one language can be written for two code
// pages: English goes to its usual file and, with the characters of the Central page, to
// asciieng.lng.
void write_language(const TrainingJob& job, CodePage page, const LANGUAGE& language, const std::string& name) {
  const ZlvCharacters characters = zlv_characters(page, language.number);
  // Two numbers of the same language are at work: `number` chooses the characters, while the file
  // itself carries `zlv`, the engine's own number, which `load` gets back when it reads the file.
  job.write(name + ".lng", zlv_language_file(static_cast<u16>(language.zlv), name,
                                             {characters.strings, characters.groups, characters.infos}));
}

// Rows without a `zlv_file` are passed over. The stem drops folder and extension of the row's
// path, as `write_language` puts ".lng" on again.
void write_languages(const TrainingJob& job, CodePage page, LANGUAGE::GROUP group) {
  for (const LANGUAGE& language : all_languages()) {
    // The Brazilian row names a file that another row writes already. Writing it here too would
    // replace that file under the same name.
    const bool shares_file = language.number == LANG_BRAZILIAN;
    if (language.group == group && language.zlv_file && !shares_file)
      write_language(job, page, language, std::filesystem::path(language.zlv_file).stem().string());
  }
}

// Of all languages only Vietnamese needs more than its own file says: its letters stand in no shape file.
void write_charset_table(const TrainingJob& job) {
  constexpr i32 VIETNAMESE = 31;  // the engine's number
  ZLV_CHARSET letters;
  zlv_add_vietnamese_letters(letters);
  ZLV_CHARSET_ENTRY vietnamese{.name = "vietnam"};
  // The counter is wider than the byte that is stored: a u8 would go from 255 back to 0 and never
  // end the loop.
  for (u16 code = 0; code < 256; ++code)
    if (letters.enabled[code]) vietnamese.included.push_back(static_cast<u8>(code));
  const std::string table = zlv_charset_table_text({{VIETNAMESE, vietnamese}});
  job.write("charsettable.chr", {reinterpret_cast<const u8*>(table.data()), table.size()});
}

struct ShapePlan {
  CodePage page;
  const char* file;
  size_t groups;  // of templates, each with a network
  i32 hidden;     // values of these
  // A larger distance lets more letters share one template, so the pages of `make_other_files`,
  // with 52, get by with fewer of them.
  i32 near = 42;  // distance within which letters share a template
  // For each network, and more than there are letters, so samples come round again: 10'000'000
  // against at most 2'200'000 drawn is over four times each. A quick run draws fewer letters but
  // keeps this number, so what it saves is drawing and measuring, not fitting.
  size_t letters_seen = 10'000'000;
};

// The steps build on each other: templates are chosen first, then each sample is matched to one,
// the matches decide which templates form a group, and only then can a network be fitted for each
// group. The file is written last, so an exception on the way leaves none from this run.
void make_shapes(const TrainingJob& job, const drawn::LetterSamples& letters, const ShapePlan& plan) {
  constexpr size_t UNDAMAGED = 80'000;  // of which templates are made
  constexpr i32 HIDDEN_OF_SMALL = 60, HIDDEN_OF_DIGITS = 30;
  drawn::Crew crew(job.threads);
  // Must stay as it is until the end: `low`, `digits` and `taken` point into it, and `matched`
  // goes by the same index.
  const std::vector<ZlvSample> samples = measure_zlv_samples(letters, plan.page, crew);
  show_progress("%s: %zu letters measured", plan.file, samples.size());
  std::vector<const ZlvSample*> low, digits;
  for (const ZlvSample& sample : samples) {
    // A low sample goes here whatever its code, so the digits' network gets none of them. Digits
    // are learned twice, by their own network and by those of the groups, which leave out nothing
    // but low samples.
    if (sample.is_low)
      low.push_back(&sample);
    else if (sample.code >= '0' && sample.code <= '9')
      digits.push_back(&sample);
  }
  // A draw of its own, without damage, so that no template shows a broken letter. The damaged
  // samples from above serve for grouping and fitting.
  const std::array<ZLV_TEMPLATE_SET, 2> templates = choose_zlv_templates(
      measure_zlv_samples(
          drawn::draw_letters(
              {.count = UNDAMAGED, .script = plan.page.script, .damaged = false, .threads = job.threads}),
          plan.page, crew),
      plan.near);
  // With -1 in place of a language number, the characters are those of the whole page, as one
  // shape file serves all its languages.
  const ZlvCharacters all = zlv_characters(plan.page, -1);
  const ZLV_CHARACTERS characters{all.strings, all.groups, all.infos};
  ZLV_NETWORKS networks;
  // `networks` is still empty here, so this file, held in memory only, makes the match depend on
  // the templates alone. The same call at the end, with the networks filled in, gives the file
  // that is kept.
  const std::vector<u16> matched =
      match_templates(samples, letters, zlv_shape_file(plan.page.windows, characters, templates, networks), crew);
  // Maps a code to its group, from 1 to `plan.groups`. It is read with codes of templates
  // (`matched[i]`) as well as with all codes below ZLV_CODES.
  networks.group_of = group_templates(samples, matched, plan.groups);
  show_progress("%zu and %zu templates", templates[0].templates.size(), templates[1].templates.size());

  networks.digits = fit_zlv_network(
      {.samples = digits, .hidden = HIDDEN_OF_DIGITS, .letters_seen = plan.letters_seen, .threads = job.threads});
  // Fitted from the drawn letters themselves, not from the measured samples as the other networks
  // are.
  networks.marks = fit_mark_network(letters, job.threads, crew, plan.letters_seen);
  networks.small_glyphs = fit_zlv_network(
      {.samples = low, .hidden = HIDDEN_OF_SMALL, .letters_seen = plan.letters_seen, .threads = job.threads});
  // Groups count from 1, so element 0 stays an empty network: 5 groups take 6 elements.
  networks.by_group.resize(plan.groups + 1);
  for (size_t group = 1; group <= plan.groups; ++group) {
    // A sample follows the template that it matched, not its own code: an 'o' so worn that it fell
    // to a template of 'c' is learned in the group of 'c'. Samples whose own code belongs to
    // another group can therefore be among these.
    std::vector<const ZlvSample*> taken;
    for (size_t i = 0; i < samples.size(); ++i)
      if (!samples[i].is_low && networks.group_of[matched[i]] == group) taken.push_back(&samples[i]);
    // The codes of this group's templates, in rising order.
    std::vector<u16> own;
    for (u16 code = 0; code < ZLV_CODES; ++code)
      if (networks.group_of[code] == group) own.push_back(code);
    networks.by_group[group] = fit_zlv_network({.samples = taken,
                                                .codes = own,
                                                .hidden = plan.hidden,
                                                .letters_seen = plan.letters_seen,
                                                .threads = job.threads});
    show_progress("group %zu: %zu letters, %d outputs", group, taken.size(), networks.by_group[group].outputs());
  }
  job.write(plan.file, zlv_shape_file(plan.page.windows, characters, templates, networks));
}

// One draw of letters serves both Western and Central pages. `make_shapes` measures it anew for
// each, since the same letter may have another code there.
void make_files(const TrainingJob& job) {
  constexpr size_t SAMPLES = 2'200'000, QUICK_SAMPLES = 400'000;
  constexpr f64 WORN = 0.15;  // zlv is asked where print is bad
  write_charset_table(job);
  write_languages(job, WESTERN, LANGUAGE::WESTERN);
  write_languages(job, CENTRAL, LANGUAGE::CENTRAL);
  // Under a name of its own, as the Western page has an English file too.
  write_language(job, CENTRAL, language_row(LANG_ENGLISH), "asciieng");
  const drawn::LetterSamples letters =
      drawn::draw_letters({.count = job.quick ? QUICK_SAMPLES : SAMPLES, .worn = WORN, .threads = job.threads});
  make_shapes(job, letters, {.page = WESTERN, .file = "latin1.shp", .groups = 5, .hidden = 200});
  make_shapes(job, letters, {.page = CENTRAL, .file = "latin2.shp", .groups = 4, .hidden = 120});
}

// Languages that few pages are in: smaller networks, and fewer letters to learn from.
struct OtherPages {
  CodePage page;
  const char* shapes;
  i32 language;  // with a file of its own; LANG_NONE: none has one
};
// Unlike in `make_files`, the letters are drawn for the script of the page, so each page needs its
// own draw.
void make_other_files(const TrainingJob& job, const OtherPages& pages) {
  constexpr size_t SAMPLES = 500'000, QUICK_SAMPLES = 100'000;
  constexpr f64 WORN = 0.15;
  // A row without a file is no error: for Baltic pages only the shapes are written.
  if (const LANGUAGE& language = language_row(pages.language); language.zlv_file)
    write_language(job, pages.page, language, std::filesystem::path(language.zlv_file).stem().string());
  const drawn::LetterSamples letters = drawn::draw_letters({.count = job.quick ? QUICK_SAMPLES : SAMPLES,
                                                            .script = pages.page.script,
                                                            .worn = WORN,
                                                            .threads = job.threads});
  make_shapes(
      job, letters,
      {.page = pages.page, .file = pages.shapes, .groups = 3, .hidden = 50, .near = 52, .letters_seen = 2'000'000});
}

// --- Judging ---

struct Judged {
  // Each judged sample counts once in `all`. For letters `right` means that the first candidate is
  // the wanted one, so it is never above `among`. For touching pairs it means that the engine
  // asked for more work, which is another test than `among`. `silent` counts those without any
  // candidate.
  i32 all = 0, right = 0, among = 0, silent = 0;
};

// On false the engine is not ready to read: a file did not open, no shapes were loaded or the
// language has no positive number. Files are looked for in `job.knowledge`, so the steps that
// write them have to run first.
bool load(ZLV_ENGINE& engine, const TrainingJob& job, const char* shapes, const char* language) {
  constexpr ZLV_OPTION PAGE[] = {{26, 3}, {ZLV_USES_NETWORKS, 1}, {ZLV_RESOLUTION_MODE, 1}};
  CIoFileObj shape_file, language_file;
  zlv_engine_init(engine, {});
  zlv_set_options(engine, PAGE);
  const bool is_open = shape_file.Open(job.knowledge + shapes) && language_file.Open(job.knowledge + language);
  if (!is_open || zlv_load_shape_file(engine, shape_file) < 1) return false;
  // The number comes from the file, so the caller needs to know no more than the file's name.
  const i32 number = zlv_load_language_file(engine, language_file);
  zlv_activate_languages(engine, zlv_select_languages(engine, {&number, 1}));
  zlv_apply_resolution_options(engine);
  return number > 0;
}

// Reads letters in the fonts kept for judging and prints the shares and the commonest mistakes.
// The engine must have come through `load`, as its charset is used without a check.
void judge_letters(ZLV_ENGINE& engine, const TrainingJob& job, CodePage page, bool damaged) {
  constexpr size_t JUDGED = 120'000;
  constexpr f32 LEAST_X_HEIGHT = 14, MOST_X_HEIGHT = 30;
  const drawn::LetterSamples samples = drawn::draw_letters({.count = JUDGED,
                                                            .use = drawn::FontUse::judge,
                                                            .script = page.script,
                                                            .damaged = damaged,
                                                            .threads = job.threads});
  Judged letters, accented, marks, pairs;
  // By the letter drawn and the code read for it, which is 0 if there was no candidate or none
  // with a single known code.
  std::map<std::pair<char16_t, u16>, i32> mistakes;
  std::chrono::duration<f64, std::micro> spent{};
  for (size_t i = 0; i < samples.size(); ++i) {
    const LetterSample sample = samples[i];
    if (sample.x_height < LEAST_X_HEIGHT || sample.x_height > MOST_X_HEIGHT) continue;
    const bool is_letter = sample.kind == SampleKind::letter && sample.text.size() == 1;
    // Goes on with single letters and touching pairs only. A sample of kind `letter` with more
    // than one character is dropped as well.
    if (!is_letter && sample.kind != SampleKind::touching) continue;
    // For a pair the right answer is no letter but the wish to split it.
    const u16 wanted = is_letter ? zlv_shape_code(page, sample.text[0], false) : u16{ZLV_SPLIT};
    if (wanted == 0) continue;
    // The page has more letters than the language may use, and one that is not in its charset
    // could not be read at all. Five languages are judged on the same Western page, each by its
    // own letters.
    if (is_letter && !engine.charset->has(zlv_shape_code(page, sample.text[0]))) continue;
    ZLV_GLYPH_CONTEXT glyph = zlv_glyph_of(sample);
    // Heights count up from the baseline, rows count down: with the baseline at row 40 and an
    // x-height of 20, small letters begin at row 20, and the last line, half an x-height below the
    // baseline, is row 50.
    const auto row = [&](f32 height) { return static_cast<i32>(std::lround(sample.baseline - height)); };
    const ZLV_LINES lines{row(sample.cap_height), row(sample.x_height), row(0), row(-sample.x_height / 2)};
    // The clock runs for the recognition alone, not for making the glyph or comparing the answer.
    const auto start = std::chrono::steady_clock::now();
    const bool is_more = zlv_recognize_glyph(engine, glyph, 2, true, lines);
    spent += std::chrono::steady_clock::now() - start;
    // Gives 0 for a candidate of several codes or of an unknown one. That never counts as right,
    // since samples with 0 as the wanted code are skipped above.
    const auto shape_of = [&](const ZLV_CANDIDATE& candidate) -> u16 {
      const ZLV_CHAR_INFO* info = engine.charset->info(candidate.codes[0]);
      return candidate.codes.size() == 1 && info ? zlv_shape_code(page, info->unicode, false) : u16{0};
    };
    // Pairs are sorted out first, so the text is looked at for single letters only. '7' goes to
    // `letters`, '?' to `marks` and 'é' (0xE9) to `accented`. So do the letters of Greek and
    // Cyrillic, all of them above 0x80: on those pages the line "accented" tells about the plain
    // alphabet.
    Judged& judged = !is_letter                     ? pairs
                     : !ChrUIsAlNum(sample.text[0]) ? marks
                     : sample.text[0] < 0x80        ? letters
                                                    : accented;
    ++judged.all;
    judged.silent += glyph.candidates.empty();
    const u16 first = glyph.candidates.empty() ? u16{0} : shape_of(glyph.candidates[0]);
    judged.right += is_letter ? first == wanted : is_more;
    judged.among += std::ranges::find(glyph.candidates, wanted, shape_of) != glyph.candidates.end();
    if (is_letter && first != wanted) ++mistakes[{sample.text[0], first}];
  }
  // Each timed call has added one to exactly one of the four counts, so their sum is the number of
  // calls. The 1 keeps an empty run from dividing by zero.
  std::printf("%s letters in unknown fonts, %.1f us each\n", damaged ? "Damaged" : "Clean",
              spent.count() / std::max(1, letters.all + accented.all + marks.all + pairs.all));
  const auto print = [](const char* name, const Judged& j) {
    if (j.all)
      std::printf("  %-16s %7d, right %6.2f %%, among %6.2f %%, silent %5.2f %%\n", name, j.all, 100. * j.right / j.all,
                  100. * j.among / j.all, 100. * j.silent / j.all);
  };
  print("letters, digits", letters), print("accented", accented), print("marks", marks), print("touching pairs", pairs);
  std::vector<std::pair<i32, std::string>> sorted;
  // Counts are negated so that the rising sort puts the commonest first: 12 and 3 become -12 and
  // -3. Equal counts follow by their text. Printing turns the sign again.
  for (const auto& [mistake, count] : mistakes) {
    const ZLV_CHAR_INFO* info = engine.charset->info(mistake.second);
    // Silent samples and unknown codes appear as '?'.
    const char16_t read = info ? info->unicode : u'?';
    sorted.emplace_back(-count, utf8({&mistake.first, 1}) + " as " + utf8({&read, 1}));
  }
  std::ranges::sort(sorted);
  for (size_t i = 0; i < std::min<size_t>(sorted.size(), 30); ++i)
    std::printf("%s%s %d", i ? ", " : "  ", sorted[i].second.c_str(), -sorted[i].first);
  std::puts("");
}

// Baltic pages are not judged, as no language file is written for them.
void judge_files(const TrainingJob& job) {
  struct Judged {
    CodePage page;
    const char *shapes, *language;
  };
  constexpr Judged FILES[] = {{WESTERN, "latin1.shp", "english.lng"},   {WESTERN, "latin1.shp", "french.lng"},
                              {WESTERN, "latin1.shp", "german.lng"},    {WESTERN, "latin1.shp", "spanish.lng"},
                              {WESTERN, "latin1.shp", "italian.lng"},   {CENTRAL, "latin2.shp", "polish.lng"},
                              {TURKISH, "turkish.shp", "turkish.lng"},  {GREEK, "greek.shp", "greek.lng"},
                              {CYRILLIC, "cyrillic.shp", "russian.lng"}};
  // A new engine for each pair of files, so nothing loaded for one language reaches the next. If
  // files are missing, the others are still judged.
  for (const auto& [page, shapes, language] : FILES) {
    ZLV_ENGINE engine;
    std::printf("%s: ", language);
    if (load(engine, job, shapes, language))
      for (const bool damaged : {false, true}) judge_letters(engine, job, page, damaged);
    else
      std::puts("its files are missing or damaged");
  }
}

const Step fit_step{"zlv", 17, "templates, networks and characters of zlv", make_files};
// The lambdas fix page, file and language, so that one function serves four steps, which are
// handed nothing but the job.
const Step turkish_step{"zlv-turkish", 17, "the same for Turkish pages", [](const TrainingJob& job) {
                          make_other_files(job, {TURKISH, "turkish.shp", LANG_TURKISH});
                        }};
const Step baltic_step{"zlv-baltic", 17, "the same for Baltic pages", [](const TrainingJob& job) {
                         make_other_files(job, {BALTIC, "baltic.shp", LANG_NONE});
                       }};
const Step greek_step{"zlv-greek", 17, "the same for Greek pages", [](const TrainingJob& job) {
                        make_other_files(job, {GREEK, "greek.shp", LANG_GREEK});
                      }};
const Step cyrillic_step{"zlv-cyrillic-pages", 17, "the same for Cyrillic pages", [](const TrainingJob& job) {
                           make_other_files(job, {CYRILLIC, "cyrillic.shp", LANG_RUSSIAN});
                         }};
const Step judge_step{"judge-zlv", 18, "how well zlv reads fonts that it does not know", judge_files, true};

}  // namespace
}  // namespace zenk::train
