// How well real documents are read that were scanned badly.
//
//   document_scans_bench READPAGE FOLDER [WAY...]
//
// FOLDER holds pages (LANGUAGE-NAME.png) with their true text (LANGUAGE-NAME.txt), as `bench/document_pages FOLDER`
// makes them. They are scanned in several ways, which stay in FOLDER/WAY, and READPAGE reads them all: another build
// shows what a change has brought. Words count whatever their order. What was read lies beside each scan, as NAME.read.
#include <glib.h>
#include <leptonica/allheaders.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "drawn/dice.h"
#include "drawn/scan_damage.h"
#include "drawn/typed_page.h"

namespace zenk {
namespace {

namespace fs = std::filesystem;
using drawn::GreyStrip;
using drawn::ScanDamage;

// Scans pages of known text badly, has an outside program read the pictures, and compares the
// words of both texts without regard to order. main calls judge for each way that is wanted; judge
// spreads the pages over threads, where scan or type makes a picture if there is none yet, and
// read starts the program and counts. Pictures stay on disk, so another build reads the same ones,
// and a change to a way shows only after its folder is emptied. The threads share a counter and
// write each result to a place of its own.
struct PixDeleter {
  void operator()(PIX* pix) const { pixDestroy(&pix); }
};
using PixPtr = std::unique_ptr<PIX, PixDeleter>;

// --- Scans ---

struct WAY {
  const char* name;
  // With dpi this decides how large the print seems. At 2/3 and 200 dpi letters keep their true
  // size; at 0.65 and 300 dpi, type of 10 points looks like 6.5.
  f32 scale;  // of a drawing at 300 dpi
  // Written into the picture for the reader; the scaling does not use it.
  i32 dpi;
  ScanDamage damage;
  // A scan of two values; a grey one, whose print is paler from row to row; the page's words typed anew, which wants
  // the fonts of `script/install train`.
  enum : u8 { cut, fading, typed } kind = cut;
};

const WAY WAYS[] = {
    {"sharp", 1, 300, {.blur = 0.8, .grain = {.amount = 0.05}, .threshold = 0.5}},
    {"thin", 1, 300, {.blur = 1, .grain = {.amount = 0.05}, .threshold = 0.6}},
    {"heavy", 1, 300, {.spread = 1.2, .flow = 1.5, .blur = 1, .grain = {.amount = 0.05}, .threshold = 0.4}},
    {"worn", 1, 300, {.uneven = {0.15, 40}, .worn = {0.15, 4}, .blur = 1, .grain = {.amount = 0.1}, .threshold = 0.4}},
    {"coarse", 2 / 3.f, 200, {.blur = 0.6, .grain = {.amount = 0.05}, .threshold = 0.5}},
    {"small", 0.65f, 300, {.blur = 0.7, .grain = {.amount = 0.05}, .threshold = 0.45}},
    {"faded", 1, 300, {.blur = 1.1}, WAY::fading},
    {"typed", 1, 300, {}, WAY::typed},
};

GreyStrip ink_of(PIX* grey) {
  GreyStrip strip{pixGetWidth(grey), pixGetHeight(grey), {}};
  strip.ink.reserve(static_cast<std::size_t>(strip.width) * static_cast<std::size_t>(strip.height));
  for (i32 y = 0; y < strip.height; ++y) {
    // Leptonica pads each row to whole 32-bit words, so a row is found by words per line and not
    // by width.
    const l_uint32* const row = pixGetData(grey) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(grey);
    // Ink is the opposite of grey, from 0 for white to 1 for black: a grey of 51 gives 204 / 255 =
    // 0.8.
    for (i32 x = 0; x < strip.width; ++x) strip.ink.push_back(static_cast<f32>(255 - GET_DATA_BYTE(row, x)) / 255);
  }
  return strip;
}

PixPtr cut_scan(GreyStrip strip, const WAY& way) {
  PixPtr pix(pixCreate(strip.width, strip.height, 1));
  const std::vector<u8> ink = drawn::scanned(std::move(strip), way.damage);
  // Taken from the picture, because the strip has been moved away by now.
  const i32 width = pixGetWidth(pix.get());
  // The ink comes row after row: with a width of 1000, entry 2345 is column 345 of row 2. A new
  // picture is blank, so only ink needs setting.
  for (std::size_t i = 0; i < ink.size(); ++i)
    if (ink[i]) pixSetPixel(pix.get(), static_cast<i32>(i) % width, static_cast<i32>(i) / width, 1);
  return pix;
}

// As receipts are that lay in the sun: on grainy paper, with the ink half gone above and nearly all of it below.
PixPtr faded_scan(const GreyStrip& strip, drawn::Dice dice) {
  constexpr f64 PAPER = 232, MOST_INK = 0.6, LEAST_INK = 0.16, GRAIN = 3;
  PixPtr pix(pixCreate(strip.width, strip.height, 8));
  for (i32 y = 0; y < strip.height; ++y) {
    // The ink falls evenly from 0.6 in the top row towards 0.16 at the bottom. Halfway down it is
    // 0.38, and full print there has a grey of 232 * 0.62, about 144, before the grain.
    const f64 ink = MOST_INK + (LEAST_INK - MOST_INK) * y / strip.height;
    l_uint32* const row = pixGetData(pix.get()) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(pix.get());
    for (i32 x = 0; x < strip.width; ++x) {
      const f64 grey = PAPER * (1 - ink * strip.row(y)[x]) + dice.between(-2 * GRAIN, 2 * GRAIN);
      SET_DATA_BYTE(row, x, static_cast<u8>(std::clamp(grey, 0., 255.)));
    }
  }
  // A mean over 3 by 3 pixels, which softens both the grain and the edges of the letters.
  return PixPtr(pixBlockconv(pix.get(), 1, 1));
}

void scan(const fs::path& page, const WAY& way, const fs::path& to) {
  // A failure at any step passes on as null, so the one check below covers reading, conversion and
  // scaling.
  const PixPtr read(pixRead(page.c_str())), grey(read ? pixConvertTo8(read.get(), 0) : nullptr);
  const PixPtr scaled(grey ? pixScaleAreaMap(grey.get(), way.scale, way.scale) : nullptr);
  if (!scaled) throw std::runtime_error("cannot read " + page.string());
  // The file's size serves as seed, so a page gets the same damage whenever its scan is made
  // again, and pages of different sizes get different damage.
  const u32 seed = static_cast<u32>(fs::file_size(page));
  WAY seeded = way;
  seeded.damage.grain.seed = seeded.damage.uneven.seed = seed, seeded.damage.worn.seed = seed + 1;
  const PixPtr scan = way.kind == WAY::fading ? faded_scan(ink_of(scaled.get()), drawn::Dice(seed))
                                              : cut_scan(ink_of(scaled.get()), seeded);
  pixSetResolution(scan.get(), way.dpi, way.dpi);
  if (pixWrite(to.c_str(), scan.get(), IFF_PNG)) throw std::runtime_error("cannot write " + to.string());
}

// On paper of its own, at any resolution, as a JPEG, and its text beside it.
void type(const fs::path& page, const fs::path& to) {
  std::ifstream file(fs::path(page).replace_extension(".txt"));
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  // Seeded by the length of the text, which makes the typed page repeatable. The order of the
  // draws matters: one more in between would change all that follow.
  drawn::Dice dice(text.size());
  const drawn::TypedPage typed = drawn::typed_page(text, dice.next());
  const f64 paper = dice.between(170, 250), ink = dice.between(0.45, 0.95), grain = dice.between(0, 5);
  const PixPtr pix(pixCreate(typed.ink.width, typed.ink.height, 8));
  for (i32 y = 0; y < typed.ink.height; ++y) {
    l_uint32* const row = pixGetData(pix.get()) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(pix.get());
    for (i32 x = 0; x < typed.ink.width; ++x) {
      const f64 grey = paper * (1 - ink * typed.ink.row(y)[x]) + dice.between(-2 * grain, 2 * grain);
      SET_DATA_BYTE(row, x, static_cast<u8>(std::clamp(grey, 0., 255.)));
    }
  }
  // 300 stands here twice and so comes up in two of five cases.
  constexpr i32 RESOLUTIONS[] = {150, 200, 240, 300, 300};
  const i32 dpi = RESOLUTIONS[dice.below(std::size(RESOLUTIONS))];
  const PixPtr scan(pixScaleAreaMap(pix.get(), static_cast<f32>(dpi) / 300, static_cast<f32>(dpi) / 300));
  pixSetResolution(scan.get(), dpi, dpi);
  if (pixWriteJpeg(to.c_str(), scan.get(), 75, 0)) throw std::runtime_error("cannot write " + to.string());
  // The words are judged against the text that typed_page returns, not the page's own file; judge
  // looks for it beside the picture.
  std::ofstream(fs::path(to).replace_extension(".txt")) << typed.text;
}

// --- Words ---

// Files and readers write the same word with other signs.
std::string plain(const std::string& word) {
  constexpr std::array<std::string_view, 2> ALIKE[] = {{"\u2018", "'"},  {"\u2019", "'"}, {"\u201c", "\""},
                                                       {"\u201d", "\""}, {"\u2013", "-"}, {"\u2014", "-"}};
  // Ligatures come apart, and letters get their accents.
  const std::unique_ptr<gchar, decltype(&g_free)> composed(g_utf8_normalize(word.c_str(), -1, G_NORMALIZE_ALL_COMPOSE),
                                                           g_free);
  std::string result = composed ? composed.get() : word;
  for (const auto& [sign, other] : ALIKE)
    for (std::size_t at = 0; (at = result.find(sign, at)) != result.npos; at += other.size())
      result.replace(at, sign.size(), other);
  return result;
}

std::map<std::string, i32> words_of(const fs::path& text) {
  std::ifstream file(text);
  std::map<std::string, i32> words;
  // A file that cannot be opened gives no words, so a page whose reading failed counts as wholly
  // lost.
  for (std::string word; file >> word;) ++words[plain(word)];
  return words;
}

struct RESULT {
  std::string page;
  i32 words = 0, right = 0, wrong = 0;  // wrong: printed, but not on the page
  f64 seconds = 0;
};

RESULT read(const std::string& readpage, const fs::path& scan, const fs::path& truth) {
  const fs::path text = fs::path(scan).replace_extension(".read");
  // The language is the first two letters of the file name, "de" for de-letter.png. With exec the
  // reader takes the shell's place, so the status and the time below are its own.
  const std::string command = "exec " + readpage + " --language " + scan.stem().string().substr(0, 2) + " '" +
                              scan.string() + "' >'" + text.string() + "' 2>/dev/null";
  const pid_t child = fork();
  // If the shell cannot be started, _exit ends the child at once, without flushing output buffers
  // copied from the parent.
  if (child == 0) execl("/bin/sh", "sh", "-c", command.c_str(), nullptr), _exit(1);
  rusage used{};
  int status = 0;
  // Waits for this very child, since other threads have children running at the same time, and
  // gets the time it used.
  wait4(child, &status, 0, &used);
  if (status) std::printf("%s failed (%d)\n", scan.c_str(), status);
  RESULT result{.page = scan.stem().string()};
  // Only processor time in user mode counts; waiting for the disk or for a free core does not.
  result.seconds = static_cast<f64>(used.ru_utime.tv_sec) + static_cast<f64>(used.ru_utime.tv_usec) / 1e6;
  std::map<std::string, i32> there = words_of(truth);
  for (const auto& [word, count] : there) result.words += count;
  for (const auto& [word, count] : words_of(text)) {
    // A word is right as often as both sides have it. Read 5 times but printed 3 times, it adds 3
    // right and 2 wrong; a word that is not on the page is known 0 times.
    const i32 known = std::min(count, there[word]);
    result.right += known, result.wrong += count - known;
  }
  return result;
}

void judge(const std::string& readpage, const fs::path& folder, const WAY& way) {
  std::vector<fs::path> pages;
  // Only FOLDER itself is searched, so the scans in the folders of the ways are not taken for
  // pages.
  for (const fs::directory_entry& entry : fs::directory_iterator(folder))
    if (entry.path().extension() == ".png") pages.push_back(entry.path());
  // A directory is listed in no certain order; sorting gives each run the same one.
  std::ranges::sort(pages);
  fs::create_directory(folder / way.name);
  // Has its full size before the threads start, so each can write to its own entry without a lock.
  std::vector<RESULT> results(pages.size());
  std::atomic<std::size_t> next = 0;
  const auto work = [&] {
    // next++ is atomic, so no two threads get the same page, and a thread that is done early takes
    // more.
    for (std::size_t i = next++; i < pages.size(); i = next++) {
      const bool typed = way.kind == WAY::typed;
      const fs::path image = (folder / way.name / pages[i].filename()).replace_extension(typed ? ".jpg" : ".png");
      if (!fs::exists(image)) typed ? type(pages[i], image) : scan(pages[i], way, image);
      results[i] = read(readpage, image, fs::path(typed ? image : pages[i]).replace_extension(".txt"));
    }
  };
  std::vector<std::jthread> workers;
  for (unsigned i = 0; i < std::max(std::thread::hardware_concurrency(), 1u); ++i) workers.emplace_back(work);
  // Destroying a jthread joins it, so all results are complete from here on.
  workers.clear();

  RESULT all;
  for (const RESULT& page : results)
    all.words += page.words, all.right += page.right, all.wrong += page.wrong, all.seconds += page.seconds;
  // At least 1, so that a folder without pages does not divide by zero.
  const f64 count = std::max<f64>(static_cast<f64>(results.size()), 1);
  std::printf("%-8s %5zu %7d  %.4f %6d %8.2f  ", way.name, results.size(), all.words,
              static_cast<f64>(all.right) / std::max(all.words, 1), all.wrong, all.seconds / count);
  constexpr std::size_t WORST = 3;
  // Sorts by the number of words lost, most first, for the three names at the end of the line.
  std::ranges::sort(results, std::greater(), [](const RESULT& page) { return page.words - page.right; });
  for (std::size_t i = 0; i < std::min(WORST, results.size()); ++i)
    std::printf(" %s (%d)", results[i].page.c_str(), results[i].words - results[i].right);
  std::printf("\n");
  std::fflush(stdout);
}

}  // namespace
}  // namespace zenk

int main(int count, char** arguments) {
  using namespace zenk;
  if (count < 3) return std::fprintf(stderr, "usage: document_scans_bench READPAGE FOLDER [WAY...]\n"), 1;
  std::printf("%-8s pages   words  right   false  seconds   words lost most on\n", "");
  // Comes after the check of count, since arguments + 3 must not lie beyond the end. Without
  // further arguments the list is empty and all ways are run.
  const std::vector<std::string_view> wanted(arguments + 3, arguments + count);
  for (const WAY& way : WAYS)
    if (wanted.empty() || std::ranges::find(wanted, way.name) != wanted.end()) judge(arguments[1], arguments[2], way);
}
