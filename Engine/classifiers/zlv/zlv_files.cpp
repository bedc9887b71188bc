/*
 * Loads a shape file or a language file into a ZLV_ENGINE, and writes both kinds as byte vectors.
 * A loader checks the engine's state and the file's size, then the tags, then hands each section
 * by its letter to the reader that fills its part of the engine. The loaders catch ZLV_ERROR and
 * return its status: a bad shape file clears the engine's data, a bad language file puts the
 * selected charset back. The writers use the same heads and letters, so a change to one side needs
 * its match on the other.
 */
#include "Engine/classifiers/zlv/zlv_files.h"

#include <algorithm>

#include "Engine/classifiers/zlv/knowledge_sections.h"
#include "Engine/classifiers/zlv/records/language_charsets.h"

namespace zenk {
namespace {

// Files and sections begin with such heads: two bytes that say nothing, and a number.
u16 read_head(CIoObj& stream) {
  stream.read(2);
  return zlv_read_be16(stream);
}

// A kind is known by its two tags. A section letter that is in neither list makes the file
// invalid.
struct KIND {
  u16 first_tag, second_tag;
  std::string_view required;  // letters of its sections
  std::string_view optional;
};
constexpr KIND SHAPES{124, 86, "mstnc", ""}, LANGUAGE{125, 83, "msqf", "c"};

constexpr std::size_t LANGUAGE_NUMBER_BYTES = 16, LONGEST_LANGUAGE_NAME = 126;

// The first and the last of the four heads may hold anything. The && keeps the reads in file
// order, first tag before second.
void read_tags(CIoObj& stream, const KIND& kind) {
  read_head(stream);
  stream.require(read_head(stream) == kind.first_tag && read_head(stream) == kind.second_tag);
  read_head(stream);
}

void zlv_read_pair_section(CIoObj& stream) { zlv_read_string_pairs(stream); }  // nobody asks for them

// The charset of this language must exist by now, since the name goes into it and it becomes the
// selected one. The length byte can say up to 255, hence the check against 126.
void read_language_name(ZLV_ENGINE& engine, i32 language, CIoObj& stream) {
  const auto name = stream.read(stream.read_byte());
  const auto set = engine.charsets.find(language);
  stream.require(!name.empty() && name.size() <= LONGEST_LANGUAGE_NAME && set != engine.charsets.end());
  set->second->name.assign(name.begin(), name.end());
  zlv_select_charset(engine, *set->second);
}

// Each number is 16 bytes of text without an end mark; the copy into a string gives atoi its
// terminator. Digits followed by blanks work too, as atoi stops at the first character that does
// not belong to the number.
void read_language_numbers(ZLV_ENGINE& engine, CIoObj& stream) {
  for (i32& number : engine.language_numbers) {
    const auto text = stream.read(LANGUAGE_NUMBER_BYTES);
    number = std::atoi(std::string(text.begin(), text.end()).c_str());
  }
}

void read_section(ZLV_ENGINE& engine, char letter, i32 language, CIoObj& stream) {
  // Language 0 stands for the shape file here, which is why zlv_load_language_file refuses that
  // number.
  const bool is_shape_file = language == 0;
  switch (letter) {
    case 'c':
      return zlv_read_pair_section(stream);
    case 'f':
      return read_language_name(engine, language, stream);
    case 'm':
      return zlv_read_models(engine, stream, is_shape_file);
    case 'n':
      return zlv_read_network_section(engine, stream);
    case 'q':
      return read_language_numbers(engine, stream);
    case 's':
      return zlv_read_char_section(engine, language, stream);
    case 't':
      return zlv_read_template_section(engine, stream);
  }
}

// Until each required section was there; what follows is not read.
void read_sections(ZLV_ENGINE& engine, const KIND& kind, i32 language, CIoObj& stream) {
  // Each letter is struck off once its section is read, so the loop ends right behind the last
  // required one. A section may come twice while another is still missing, and is then read again.
  std::string missing(kind.required);
  while (!missing.empty()) {
    const u16 letter = read_head(stream);
    // Compares all 16 bits, so 0x016d is not taken for 'm', which is 0x6d, and the later cast to
    // char loses nothing.
    const auto is_letter = [&](char known) { return letter == static_cast<u8>(known); };
    stream.require(std::ranges::any_of(kind.required, is_letter) || std::ranges::any_of(kind.optional, is_letter));
    read_section(engine, static_cast<char>(letter), language, stream);
    std::erase_if(missing, is_letter);
  }
}

void zlv_read_shape_sections(ZLV_ENGINE& engine, CIoObj& stream) { read_sections(engine, SHAPES, 0, stream); }

// A language whose file is damaged is as unknown as before, and the characters stay those of the last sound file.
void zlv_read_language_sections(ZLV_ENGINE& engine, i32 language, CIoObj& stream) {
  ZLV_CHARSET* const before = engine.charset;
  const bool is_known = engine.charsets.contains(language);
  try {
    read_sections(engine, LANGUAGE, language, stream);
  } catch (const ZLV_ERROR&) {
    // The pointer goes back before the erase, since the name section may have set it to the very
    // charset that is now removed.
    engine.charset = before;
    if (!is_known) engine.charsets.erase(language);
    throw;
  }
}

bool fits_memory(const ZLV_ENGINE& engine, const CIoObj& stream) {
  return stream.left() <= engine.engine_params[ZLV_MEMORY_LIMIT];
}

// The half that read_head skips is written as zeros: 124 becomes the bytes 00 00 00 7c.
void write_head(ZLV_WRITER& out, u16 value) { out.be32(value); }

void write_tags(ZLV_WRITER& out, const KIND& kind) {
  for (const u16 value : {u16{0}, kind.first_tag, kind.second_tag, u16{0}}) write_head(out, value);
}

}  // namespace

// Languages go along with the shapes. The pointer to the selected charset is reset before the
// charsets themselves are cleared, so that it never outlives them.
void zlv_release_language_data(ZLV_ENGINE& engine) {
  zlv_release_models_and_strings(engine);
  engine.charset = nullptr;
  engine.charsets.clear();
  engine.strings.clear(), engine.groups.clear();
  engine.template_sets = {};
  engine.extra_templates.clear();
  engine.networks = {};
  engine.classifier_params[ZLV_SHAPE_SET] = 0;
}

// A file that is too large or has another code page is turned down before the state flag is set,
// so a different one can still be tried. A ZLV_ERROR, even one from the tags, sets the flag and
// also drops the languages loaded earlier.
i32 zlv_load_shape_file(ZLV_ENGINE& engine, CIoObj& stream) {
  if (const i32 status = zlv_check_operation(engine, ZLV_READ_FILE); status != ZLV_OK) return status;
  u32& state = engine.classifier_params[ZLV_STATE];
  if (state & ZLV_HAS_SHAPES) return ZLV_SHAPES_LOADED;
  if (!fits_memory(engine, stream)) return ZLV_NO_MEMORY;
  try {
    read_tags(stream, SHAPES);
    const u16 code_page = read_head(stream);
    stream.require(code_page != 0);
    if (engine.code_page() != 0 && engine.code_page() != code_page) return ZLV_OTHER_SHAPES;
    state |= ZLV_HAS_SHAPES;
    engine.classifier_params[ZLV_SHAPE_SET] = code_page;  // the characters' reader asks for it
    zlv_read_shape_sections(engine, stream);
    return code_page;
  } catch (const ZLV_ERROR& error) {
    state |= ZLV_HAS_SHAPES;  // one file is tried
    zlv_release_language_data(engine);
    return error.status;
  }
}

// No flag bars a second call, so several languages can be loaded one after the other; the name
// section of each selects its charset.
i32 zlv_load_language_file(ZLV_ENGINE& engine, CIoObj& stream) {
  if (const i32 status = zlv_check_operation(engine, ZLV_READ_FILE); status != ZLV_OK) return status;
  if (!fits_memory(engine, stream)) return ZLV_NO_MEMORY;
  try {
    read_tags(stream, LANGUAGE);
    read_head(stream);
    const i32 language = read_head(stream);
    stream.require(language != 0);
    zlv_read_language_sections(engine, language, stream);
    return language;
  } catch (const ZLV_ERROR& error) {
    return error.status;
  }
}

// --- To make such files ---

std::vector<u8> zlv_shape_file(u16 code_page, const ZLV_CHARACTERS& characters,
                               std::span<const ZLV_TEMPLATE_SET> templates, const ZLV_NETWORKS& networks) {
  ZLV_WRITER out;
  write_tags(out, SHAPES);
  write_head(out, code_page);
  write_head(out, 'm');
  zlv_write_models(out, true);
  write_head(out, 's');
  zlv_write_char_section(out, characters);
  write_head(out, 't');
  zlv_write_template_section(out, templates);
  write_head(out, 'n');
  zlv_write_network_section(out, networks);
  // The reader throws these pairs away, but the letter is required for shapes, so the section
  // cannot be left out.
  write_head(out, 'c');
  zlv_write_string_pairs(out, {}, 1);
  return out.bytes();
}

// The name must have 1 to 126 bytes and the language must not be 0, or zlv_load_language_file
// refuses the result. The name section comes after the characters because its reader looks up
// their charset.
std::vector<u8> zlv_language_file(u16 language, const std::string& name, const ZLV_CHARACTERS& characters) {
  ZLV_WRITER out;
  write_tags(out, LANGUAGE);
  write_head(out, 0);
  write_head(out, language);
  write_head(out, 's');
  zlv_write_char_section(out, characters);
  write_head(out, 'm');
  zlv_write_models(out, false);
  write_head(out, 'q');
  // No count goes in front: the reader takes exactly 16 bytes for each element of
  // language_numbers, and sixteen '0' read back as 0.
  for (std::size_t i = 0; i < std::tuple_size_v<decltype(ZLV_ENGINE::language_numbers)> * LANGUAGE_NUMBER_BYTES; ++i)
    out.byte('0');
  write_head(out, 'f');
  out.byte(static_cast<u32>(name.size()));
  for (const char c : name) out.byte(static_cast<u8>(c));
  return out.bytes();
}

}  // namespace zenk
