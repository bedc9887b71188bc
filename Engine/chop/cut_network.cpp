/*
 * Judges places in a line of ink as cuts, with small networks read from files. A CUT_VIEW lays a
 * grid of cells around a place and keeps running sums of the ink, so that the share of ink in a
 * cell is one subtraction and one product. look fills a strip for neighbouring places, look_along
 * one column of it for a cut that follows a seam, and judge then turns AT_ONCE columns of the
 * strip into one number each. Reading and writing a network share visit_numbers, which fixes the
 * order of the file.
 */
#include "Engine/chop/cut_network.h"

#include <cmath>
#include <cstdio>
#include <string_view>

#include "host/base/strings.h"
#include "host/base/wide_code.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

// Cells, in heights of small letters. They are narrow where letters meet: a pixel aside, a cut takes the tip of a foot
// along.
constexpr f32 CELL_HEIGHT = 0.1f, BELOW = 0.45f;
// Distances from the middle to one side; the constructor mirrors them to the other.
constexpr std::array<f32, CUT_VIEW::COLUMNS / 2 + 1> CELL_EDGES{0,    0.05f, 0.1f,  0.15f, 0.2f, 0.3f,
                                                                0.4f, 0.5f,  0.65f, 0.8f,  1};

constexpr std::string_view TAG = "cuts 1\n";
// A number is stored as a 16-bit count of these steps, so it reaches to about 32 either way.
constexpr f32 WEIGHT_STEPS = 1024;  // to 1

// A network with its file. The constructor tries to load it, and a failed load may be tried again.
struct LOADED_NETWORK {
  const char* name;
  CUT_NETWORK network;

  explicit LOADED_NETWORK(const char* file_name) : name(file_name) { load(); }
  bool load() {
    if (network.loaded) return true;
    std::FILE* file = fopenU8((zTorGetDataPathU8() + name).c_str(), "rb");
    if (!file) return false;
    // One byte more than a proper file has, so that a file that is too long shows by its size and
    // read refuses it.
    std::vector<u8> bytes(network.write().size() + 1);
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file));
    std::fclose(file);
    return network.read(bytes);
  }
};
struct OUTLINE_NETWORK : LOADED_NETWORK {
  OUTLINE_NETWORK() : LOADED_NETWORK("cuts.bin") {}
};
struct WORD_NETWORK : LOADED_NETWORK {
  WORD_NETWORK() : LOADED_NETWORK("wordcuts.bin") {}
};
ProcessObject<OUTLINE_NETWORK> outline_network;
ProcessObject<WORD_NETWORK> word_network;

// Calls visit for all numbers of the network, in the order of the file.
template <class NETWORK, class VISIT>
void visit_numbers(NETWORK& network, VISIT&& visit) {
  // Changing this order makes existing files load as wrong numbers, with no error, as their size
  // stays the same.
  for (auto& value : network.weights) visit(value);
  for (auto& value : network.biases) visit(value);
  for (auto& value : network.last_weights) visit(value);
  visit(network.last_bias);
}

// Places that are judged together share what is fetched of the weights, and none waits for the sums of another.
ZENK_WIDE void add_weighted(const CUT_VIEW::STRIP& strip, const CUT_NETWORK::PLACES& places, const f32* weights,
                            CUT_NETWORK::LAYER* hidden) {
  // HIDDEN must be a multiple of LANES, or the last units would get no sums.
  constexpr i32 LANES = 16, PARTS = CUT_NETWORK::HIDDEN / LANES, COUNT = CUT_NETWORK::AT_ONCE;
  // A typedef: clang keeps no alignment of a type that is named by `using`.
  typedef f32 Lanes __attribute__((vector_size(LANES * sizeof(f32)), aligned(sizeof(f32))));
  Lanes sums[COUNT][PARTS];  // in registers
#pragma GCC unroll 4
  for (i32 k = 0; k < COUNT; ++k)
#pragma GCC unroll 4
    for (i32 part = 0; part < PARTS; ++part) sums[k][part] = *reinterpret_cast<const Lanes*>(&hidden[k][part * LANES]);
  // More than half of the inputs see no ink in any of the places, and count for nothing.
  i32 inked[CUT_VIEW::INPUTS], count = 0;
  for (i32 i = strip.first; i < strip.end; ++i) {
    f32 ink = 0;
    for (i32 k = 0; k < COUNT; ++k) ink += strip.shares[i][places[k]];
    // The index is written each time and kept only if there is ink, which saves a branch. Leaving
    // an input out changes nothing, as its share is zero in all the places.
    inked[count] = i, count += ink > 0;
  }
  for (i32 n = 0; n < count; ++n) {
    const i32 i = inked[n];
#pragma GCC unroll 4
    for (i32 part = 0; part < PARTS; ++part) {
      const Lanes weight = *reinterpret_cast<const Lanes*>(weights + i * CUT_NETWORK::HIDDEN + part * LANES);
#pragma GCC unroll 4
      for (i32 k = 0; k < COUNT; ++k) sums[k][part] += strip.shares[i][places[k]] * weight;
    }
  }
#pragma GCC unroll 4
  for (i32 k = 0; k < COUNT; ++k)
#pragma GCC unroll 4
    for (i32 part = 0; part < PARTS; ++part) *reinterpret_cast<Lanes*>(&hidden[k][part * LANES]) = sums[k][part];
}

ZENK_WIDE void add_row(std::span<const u8> ink, i32* sums) {
  for (std::size_t i = 0; i < ink.size(); ++i) sums[i] += ink[i];
}

}  // namespace

CUT_VIEW::CUT_VIEW(const UPRIGHT_INK& ink, i32 baseline, i32 unit) {
  const auto height = static_cast<f32>(unit);
  constexpr i32 MIDDLE = COLUMNS / 2;
  edges_[MIDDLE] = 0;
  for (i32 i = 1; i <= MIDDLE; ++i) {
    const i32 edge = static_cast<i32>(std::lround(height * CELL_EDGES[i]));
    // A cell is at least one pixel wide, or its area below would be zero. With a unit of 4 the
    // first edge rounds to 0 and becomes 1; with 20 the edges are 1, 2, 3, 4, 6 and so on.
    edges_[MIDDLE + i] = std::max(edge, edges_[MIDDLE + i - 1] + 1);
    edges_[MIDDLE - i] = -edges_[MIDDLE + i];
  }
  margin_ = edges_[COLUMNS];
  // The margins let the outermost cells of a place at either end of the ink stay inside the row.
  // The one more is for the running sum, which has an entry before the first pixel.
  length_ = ink.width + 2 * margin_ + 1;
  sums_.assign(static_cast<std::size_t>(ROWS * length_ + STRIP_WIDTH), 0);  // a strip may reach beyond the ink
  i32 bottom = bounds_[0] = baseline + static_cast<i32>(std::lround(height * BELOW));
  for (i32 row = 0; row < ROWS; ++row) {
    const f32 above = BELOW - CELL_HEIGHT * static_cast<f32>(row + 1);
    // Rows go upwards from below the baseline, each at least a pixel high. With a unit of 20 and
    // the baseline at 30, bounds_ starts 39, 37, 35.
    const i32 top = std::min(bottom - 1, baseline + static_cast<i32>(std::lround(height * above)));
    const i32 upper = std::max(0, top), lower = std::min(bottom, ink.height);
    if (upper < lower) {
      first_row_ = std::min(first_row_, row), end_row_ = row + 1;
      i32* sums = &sums_[static_cast<std::size_t>(row * length_)];
      for (i32 y = upper; y < lower; ++y) add_row(ink.row(y), sums + margin_ + 1);
      // Afterwards entry margin_ + x holds the ink left of column x, so place u lies between
      // columns u - 1 and u.
      for (i32 i = margin_ + 1, sum = 0; i < length_; ++i) sums[i] = sum += sums[i];
      // The full area counts, also where the row was clipped to the image: what lies outside is
      // paper.
      for (i32 i = 0; i < COLUMNS; ++i)
        shares_[row * COLUMNS + i] = 1.f / static_cast<f32>((bottom - top) * (edges_[i + 1] - edges_[i]));
    }
    bottom = bounds_[row + 1] = top;
  }
}

ZENK_WIDE void CUT_VIEW::look(i32 u, STRIP& strip) const {
  // Cells outside this range are not written and may hold old values, so readers must keep to it.
  // The maximum makes the range empty when no row meets the image.
  strip.first = first_row_ * COLUMNS, strip.end = std::max(first_row_, end_row_) * COLUMNS;
  for (i32 cell = strip.first; cell < strip.end; ++cell) {
    const i32* sums = &sums_[static_cast<std::size_t>(cell / COLUMNS * length_ + margin_ + u)];
    const i32 *from = sums + edges_[cell % COLUMNS], *to = sums + edges_[cell % COLUMNS + 1];
    for (i32 k = 0; k < STRIP_WIDTH; ++k) strip.shares[cell][k] = static_cast<f32>(to[k] - from[k]) * shares_[cell];
  }
}

void CUT_VIEW::look_along(std::span<const i32> seam, i32 column, STRIP& strip) const {
  strip.first = first_row_ * COLUMNS, strip.end = std::max(first_row_, end_row_) * COLUMNS;
  for (i32 row = first_row_; row < end_row_; ++row) {
    // One point of the seam stands for the whole row of cells, which is taken straight. The seam
    // must not be empty, as the clamp would have no valid range.
    const i32 middle = std::clamp((bounds_[row] + bounds_[row + 1]) / 2, 0, static_cast<i32>(seam.size()) - 1);
    const i32* sums = &sums_[static_cast<std::size_t>(row * length_ + margin_ + seam[middle])];
    for (i32 i = 0, cell = row * COLUMNS; i < COLUMNS; ++i, ++cell)
      strip.shares[cell][column] = static_cast<f32>(sums[edges_[i + 1]] - sums[edges_[i]]) * shares_[cell];
  }
}

std::array<f32, CUT_NETWORK::AT_ONCE> CUT_NETWORK::judge(const CUT_VIEW::STRIP& strip, const PLACES& places) const {
  // Each place starts from a copy of the biases, and the list has to match AT_ONCE: further places
  // would start from zeros.
  LAYER hidden[AT_ONCE] = {biases, biases, biases, biases};
  add_weighted(strip, places, weights.data(), hidden);
  std::array<f32, AT_ONCE> odds;
  odds.fill(last_bias);
  // Hidden units below zero count for nothing. The result is a plain sum that may be negative, not
  // a probability.
  for (i32 j = 0; j < HIDDEN; ++j)
    for (i32 k = 0; k < AT_ONCE; ++k) odds[k] += std::max(0.f, hidden[k][j]) * last_weights[j];
  return odds;
}

bool CUT_NETWORK::read(std::span<const u8> bytes) {
  loaded = false;
  constexpr std::size_t NUMBERS = CUT_VIEW::INPUTS * HIDDEN + 2 * HIDDEN + 1;
  if (bytes.size() != TAG.size() + 2 * NUMBERS || !std::equal(TAG.begin(), TAG.end(), bytes.begin())) return false;
  const u8* at = bytes.data() + TAG.size();
  visit_numbers(*this, [&at](f32& value) {
    // The low byte comes first, whatever the machine: the bytes 00 FE give -512, which is -0.5.
    value = static_cast<f32>(static_cast<i16>(at[0] | at[1] << 8)) / WEIGHT_STEPS;
    at += 2;
  });
  return loaded = true;
}

std::vector<u8> CUT_NETWORK::write() const {
  std::vector<u8> bytes(TAG.begin(), TAG.end());
  visit_numbers(*this, [&bytes](const f32& value) {
    // Larger values are held at the limit, as they would wrap round and change sign in 16 bits.
    const auto steps = static_cast<i32>(std::lround(std::clamp(value * WEIGHT_STEPS, -32767.f, 32767.f)));
    bytes.push_back(static_cast<u8>(steps)), bytes.push_back(static_cast<u8>(steps >> 8));
  });
  return bytes;
}

// The network comes back even if its file could not be read; `loaded` tells.
const CUT_NETWORK& cut_network() { return outline_network.get().network; }
const CUT_NETWORK& word_cut_network() { return word_network.get().network; }

const char* cut_networks_load() {
  // Fetching the objects already tries both files, so load only reads again what failed. The
  // result names the first file that still fails, or is null when both networks are ready.
  for (LOADED_NETWORK* file : std::initializer_list<LOADED_NETWORK*>{&outline_network.get(), &word_network.get()})
    if (!file->load()) return file->name;
  return nullptr;
}

}  // namespace zenk
