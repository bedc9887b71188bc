/*
 * Decodes UTF-8 into UTF-16 one character at a time, and loads files as raw bytes without looking
 * at their encoding. The two functions are independent.
 */
#include "host/text/unicode_text.h"

#include <filesystem>
#include <fstream>
#include <system_error>

#include "host/base/types.h"

namespace zenk {

bool append_utf8(std::string_view bytes, std::u16string& text) {
  constexpr u32 LEAST[] = {0, 0x80, 0x800, 0x10000}, LAST = 0x10ffff;
  for (std::size_t i = 0; i < bytes.size();) {
    const u8 lead = static_cast<u8>(bytes[i++]);
    const int more = lead < 0x80 ? 0 : lead < 0xc0 ? -1 : lead < 0xe0 ? 1 : lead < 0xf0 ? 2 : lead < 0xf8 ? 3 : -1;
    if (more < 0 || i + static_cast<std::size_t>(more) > bytes.size()) return false;
    u32 code = more == 0 ? lead : lead & (0x3fu >> more);
    for (int k = 0; k < more; ++k) {
      const u8 next = static_cast<u8>(bytes[i++]);
      if ((next & 0xc0) != 0x80) return false;
      code = code << 6 | (next & 0x3f);
    }
    // Forms longer than needed are refused too: c0 80 gives 0, below the 0x80 that two bytes must
    // reach.
    if (code < LEAST[more] || code > LAST) return false;
    if (code >= 0x10000) {
      // 0xd7c0 is 0xd800 - (0x10000 >> 10), so 0x1f600 becomes the pair 0xd83d, 0xde00.
      text.push_back(static_cast<char16_t>(0xd7c0 + (code >> 10)));
      code = 0xdc00 | (code & 0x3ff);
    }
    text.push_back(static_cast<char16_t>(code));
  }
  return true;
}

std::optional<std::string> read_text_file(const std::string& path) {
  std::error_code error;
  const auto size = std::filesystem::file_size(path, error);  // an error for all but plain files
  std::ifstream file(path, std::ios::binary);
  if (error || !file) return {};
  std::string bytes(size, '\0');
  file.read(bytes.data(), static_cast<std::streamsize>(size));
  if (file.bad()) return {};
  // Fewer bytes than `size` may have come if the file shrank after it was measured.
  bytes.resize(static_cast<std::size_t>(file.gcount()));
  return bytes;
}

}  // namespace zenk
