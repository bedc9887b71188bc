/*
 * Packs example letters into branches of limited size and reads them back from a file. A letter
 * becomes a fixed head followed by its rows of ink, cut into pieces that each say how long they
 * are and whether another follows. LETTER_BRANCHES::add appends the pieces to the last branch and
 * counts them; read_letter_examples walks the branches of a file, joins the pieces and has
 * letter_of check each letter. Input that does not fit exactly ends in a TextError.
 */
#include "host/text/letter_examples.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "host/base/log.h"

namespace zenk {
namespace {

// The length is one byte and includes the two of PIECE_START, which leaves 253 for content: 300
// bytes make pieces of 255 and 49.
constexpr std::size_t LONGEST_PIECE = 255,
                      PIECE_START = 2;      // its length, and whether the letter goes on in the next one
// The reader takes the length of a branch from 16 bits, so the space above this has to hold one
// more letter.
constexpr std::size_t FULL_BRANCH = 57000;  // bytes in a file, before the letter that fills it
constexpr f32 PARTS = 16;                   // of a pixel, in which places are kept

#pragma pack(push, 1)
// Copied as raw memory both ways, so order, sizes and packing of these 12 bytes are the format
// itself.
struct LETTER_HEAD {  // before the ink
  u16 text[2] = {};
  u8 width = 0, height = 0;
  i16 baseline = 0;
  u16 x_height = 0, cap_height = 0;
};
#pragma pack(pop)

template <class NUMBER>
NUMBER in_parts(f32 pixels) {
  // Clamped first, as the cast could not hold larger values: a height below 0 becomes 0 in a u16.
  // 12.3 pixels are kept as 197 and read back as 12.3125.
  return static_cast<NUMBER>(std::lround(
      std::clamp(pixels * PARTS, f32{std::numeric_limits<NUMBER>::lowest()}, f32{std::numeric_limits<NUMBER>::max()})));
}

std::vector<u8> bytes_of(const LETTER_EXAMPLE& letter) {
  LETTER_HEAD head{.width = static_cast<u8>(letter.width),
                   .height = static_cast<u8>(letter.height),
                   .baseline = in_parts<i16>(letter.baseline),
                   .x_height = in_parts<u16>(letter.x_height),
                   .cap_height = in_parts<u16>(letter.cap_height)};
  // Relies on add having refused texts longer than the array. A single character leaves a 0 behind
  // it, which letter_of skips.
  std::copy(letter.text.begin(), letter.text.end(), head.text);
  std::vector<u8> bytes(sizeof head);
  std::memcpy(bytes.data(), &head, sizeof head);
  bytes.insert(bytes.end(), letter.rows.begin(), letter.rows.end());
  return bytes;
}

[[noreturn]] void damaged() { throw TextError("letters to learn from: damaged file"); }

LETTER_EXAMPLE letter_of(std::span<const u8> bytes) {
  LETTER_HEAD head;
  if (bytes.size() < sizeof head) damaged();
  std::memcpy(&head, bytes.data(), sizeof head);
  LETTER_EXAMPLE letter{.width = head.width,
                        .height = head.height,
                        .baseline = head.baseline / PARTS,
                        .x_height = head.x_height / PARTS,
                        .cap_height = head.cap_height / PARTS};
  for (const u16 character : head.text)
    if (character) letter.text += static_cast<char16_t>(character);
  const std::size_t ink = static_cast<std::size_t>(letter.stride() * letter.height);
  // Also keeps a width of 0 from the loop below, whose step would be 0.
  if (ink == 0 || bytes.size() != sizeof head + ink || letter.text.empty()) damaged();
  letter.rows.assign(bytes.begin() + sizeof head, bytes.end());
  // The unused low bits in the last byte of a row: a width of 10 uses 2 bits there and gives 0x3F,
  // a width of 8 gives 0.
  const u8 spare = static_cast<u8>(0xFF >> ((letter.width - 1) % 8 + 1));
  for (std::size_t i = static_cast<std::size_t>(letter.stride()); i <= ink;
       i += static_cast<std::size_t>(letter.stride()))
    if (letter.rows[i - 1] & spare) damaged();
  return letter;
}

}  // namespace

bool LETTER_BRANCHES::add(const LETTER_EXAMPLE& letter) {
  if (letter.text.empty() || letter.text.size() > std::size(LETTER_HEAD().text) || letter.width < 1 ||
      letter.height < 1 || std::max(letter.width, letter.height) > LETTER_EXAMPLE::LARGEST_SIDE)
    return false;
  // Tested before the letter is added, so a letter never spreads over two branches.
  if (branches_.empty() || branches_.back().payload > FULL_BRANCH) {
    if (branches_.size() == MOST) return false;
    branches_.emplace_back().bytes.resize(HEAD);
  }
  BRANCH& branch = branches_.back();
  const std::vector<u8> bytes = bytes_of(letter);
  for (std::size_t at = 0; at < bytes.size();) {
    const std::size_t part = std::min(bytes.size() - at, LONGEST_PIECE - PIECE_START);
    // Each piece starts at a multiple of 4, with PIECE_HEAD zero bytes before it; payload counts
    // neither these nor the padding.
    branch.bytes.resize((branch.bytes.size() + 3) / 4 * 4 + PIECE_HEAD);
    branch.bytes.push_back(static_cast<u8>(part + PIECE_START));
    branch.bytes.push_back(at + part < bytes.size());
    branch.bytes.insert(branch.bytes.end(), bytes.data() + at, bytes.data() + at + part);
    branch.payload += part + PIECE_START;
    at += part;
    // Counts pieces, not letters, as the reader expects.
    u16 count = 0;
    std::memcpy(&count, &branch.bytes[COUNT_AT], sizeof count);
    ++count;
    std::memcpy(&branch.bytes[COUNT_AT], &count, sizeof count);
  }
  return true;
}

std::vector<LETTER_EXAMPLE> read_letter_examples(std::span<const u8> file) {
  const auto take = [](std::span<const u8>& from, std::size_t length) {
    if (length > from.size()) damaged();
    const std::span<const u8> taken = from.first(length);
    from = from.subspan(length);
    return taken;
  };
  const auto number = [&take](std::span<const u8>& from) {
    const std::span<const u8> bytes = take(from, 2);
    return static_cast<std::size_t>(bytes[0] | bytes[1] << 8);
  };
  std::vector<LETTER_EXAMPLE> letters;
  while (!file.empty()) {
    if (!std::ranges::equal(take(file, sizeof LETTER_RECORD::SIGN), LETTER_RECORD::SIGN)) damaged();
    take(file, 1);  // the branch's number
    std::span<const u8> payload = take(file, number(file));
    std::vector<u8> letter;
    bool goes_on = false;
    for (std::size_t left = number(payload); left > 0; --left) {
      const std::size_t length = payload.empty() ? 0 : payload[0];
      if (length < PIECE_START) damaged();
      const std::span<const u8> piece = take(payload, length);
      letter.insert(letter.end(), piece.begin() + PIECE_START, piece.end());
      goes_on = piece[1] != 0;
      if (goes_on) continue;
      letters.push_back(letter_of(letter));
      letter.clear();
    }
    // The last piece must end its letter, and the counted pieces must use up the payload.
    if (goes_on || !payload.empty()) damaged();
  }
  return letters;
}

}  // namespace zenk
