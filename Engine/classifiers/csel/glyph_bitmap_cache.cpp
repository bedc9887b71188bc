/*
 * Shrinks cached bitmaps by coding each row as runs, and takes statistics of the runs from the
 * packed form. A packed bitmap begins with a table of two bytes a row, the place of that row's
 * stream. cache_make_room has cache_pack replace a few bitmaps by their packed form, and
 * CACHED_BITMAP::rows gives plain rows back in either state. RUN_HISTOGRAMS::add reads the streams
 * without unpacking the bitmap; the hist functions sum up such counts.
 */
#include "Engine/classifiers/csel/glyph_bitmap_cache.h"

#include <algorithm>
#include <numeric>

#include "Engine/classifiers/csel/run_length_codec.h"

namespace zenk {
namespace {

constexpr std::size_t ROWS = CACHED_BITMAP::ROWS, CACHE_ROWS = 2 * ROWS;

std::optional<std::vector<u8>> pack(const CACHED_BITMAP& bitmap) {
  // Packing has to save an eighth, so at 4 bytes a row at most 112 of 128 may remain. The other
  // limit keeps each place within its 16 bits.
  const std::size_t most = std::min<std::size_t>(28 * bitmap.row_bytes, 0xffff);  // of 32 rows
  std::vector<u8> packed(CACHE_ROWS);
  std::array<std::size_t, ROWS> places{};
  for (std::size_t row = 0; row < ROWS; ++row) {
    const std::vector<u8> stream =
        rle_pack(std::span(bitmap.bytes).subspan(row * bitmap.row_bytes, bitmap.row_bytes), 8 * bitmap.row_bytes);
    const bool is_paper = stream.size() == 1;
    // A blank row stores nothing and points at the zero that ends the stream before it. Say the
    // table takes 64 bytes, row 0 is blank, row 1 has a stream of 3 bytes and the rest are blank:
    // row 1 gets 64, the later rows 66, and row 0 gets 63, which the loop below turns into 66.
    places[row] = packed.size() - is_paper;
    if (!is_paper) packed.insert(packed.end(), stream.begin(), stream.end());
    if (packed.size() > most) return std::nullopt;
  }
  // All rows were blank, and this one zero serves them all.
  if (packed.size() == CACHE_ROWS) packed.push_back(0);
  for (std::size_t row = 0; row < ROWS; ++row) {
    // Before the first stream there is no zero to point at, but there is one at the end.
    const std::size_t place = places[row] < CACHE_ROWS ? packed.size() - 1 : places[row];
    packed[2 * row] = static_cast<u8>(place), packed[2 * row + 1] = static_cast<u8>(place >> 8);
  }
  packed.shrink_to_fit();
  return packed;
}

// Empty when the bitmap is damaged.
std::span<const u8> stream_of_row(const CACHED_BITMAP& packed, std::size_t row) {
  if (packed.bytes.size() <= CACHE_ROWS) return {};
  const std::size_t place = packed.bytes[2 * row] | packed.bytes[2 * row + 1] << 8;
  // The view runs to the end of the bytes, not of the row, since a stream marks its own end. The
  // clamp turns a place beyond the bytes into an empty view.
  return std::span(packed.bytes).subspan(std::min(place, packed.bytes.size()));
}

}  // namespace

std::optional<std::vector<u8>> CACHED_BITMAP::rows() const {
  if (!is_packed) return bytes;
  std::vector<u8> all(ROWS * row_bytes);
  for (std::size_t row = 0; row < ROWS; ++row)
    if (!rle_unpack(std::span(all).subspan(row * row_bytes, row_bytes), stream_of_row(*this, row), 8 * row_bytes))
      return std::nullopt;
  return all;
}

int cache_pack(BITMAP_CACHE_CONTEXT& context) {
  constexpr int AT_ONCE = 8;
  int count = 0;
  while (count < AT_ONCE && context.next < context.bitmaps.size()) {
    // `next` moves on even past a bitmap that is skipped or does not shrink, so later calls do not
    // try it again unless `next` is set back. A result of 0 means that the list is used up.
    CACHED_BITMAP& bitmap = context.bitmaps[context.next++];
    if (bitmap.is_packed || bitmap.is_in_use || bitmap.bytes.size() < ROWS * bitmap.row_bytes) continue;
    if (auto packed = pack(bitmap)) bitmap.bytes = std::move(*packed), bitmap.is_packed = true, ++count;
  }
  return count;
}

bool cache_make_room(BITMAP_CACHE& cache, bool with_second) {
  return cache_pack(cache[0]) > 0 || (with_second && cache_pack(cache[1]) > 0);
}

void RUN_HISTOGRAMS::add(const CACHED_BITMAP& packed) {
  const std::size_t pixels = 8 * packed.row_bytes;
  for (std::size_t row = 0; row < ROWS; ++row) {
    RUN_READER runs(stream_of_row(packed, row));
    std::size_t at = 0, length = 0;
    bool is_ink = false;
    const auto count = [&] {
      std::vector<i32>& histogram = is_ink ? ink : paper;
      // The last entry also takes all longer runs.
      if (length > 0 && !histogram.empty()) ++histogram[std::min(length, histogram.size() - 1)];
    };
    while (const auto run = runs.next()) {
      // Neighbouring runs of one colour count as one. The finished run must be entered before
      // is_ink changes, because that picks the histogram.
      if (run->is_ink != is_ink) count(), length = 0, is_ink = run->is_ink;
      // In a row of 32 pixels with 5 of paper, 3 of ink and then paper to the end, the last run is
      // cut to 24.
      const std::size_t more = std::min(run->length, pixels - at);
      at += more, length += more;
      if (run->length == RUN_READER::TO_THE_END) break;
    }
    count();
  }
}

bool hist_few_short_runs(std::span<const i32> histogram) {
  constexpr std::size_t SHORT = 4;
  if (histogram.empty()) return false;
  const auto sum = [](std::span<const i32> part) { return std::accumulate(part.begin(), part.end(), i64{0}); };
  // Of 100 runs, 4 shorter than SHORT pass and 5 do not. Without a single run 0 < 0 is false.
  return 100 * sum(histogram.first(std::min(SHORT, histogram.size()))) < 5 * sum(histogram);
}

RUN_SUMMARY hist_summary(std::span<const i32> histogram) {
  i64 total = 0, sum = 0;
  for (std::size_t length = 0; length < histogram.size(); ++length)
    total += histogram[length], sum += static_cast<i64>(length) * histogram[length];
  if (total == 0) return {};
  // The mean is in tenths: a run of 2 and one of 5 give 10 * 7 / 2 = 35. On a tie the shorter
  // length counts as most common, here 2.
  return {.total = static_cast<i32>(total),
          .most_common = static_cast<i32>(std::ranges::max_element(histogram) - histogram.begin()),
          .mean = static_cast<i32>(10 * sum / total)};
}

}  // namespace zenk
