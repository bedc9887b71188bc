// "lpdata.bin": a schema header, the chop model, and the language pack.
//
// Only the prune tables at the end depend on the header. All counts are held against what the file still has, and all
// class numbers against its classes.
#include <cmath>
#include <utility>

#include "Engine/analysis/bit_schema.h"
#include "Engine/chop/chop_scoring.h"
#include "Engine/classifiers/pack/first_pack.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/bit_stream.h"

namespace zenk {

namespace {

constexpr u32 VERSION = 16;
constexpr int VERSION_BITS = 20, CLASS_BITS = 16;
// The order is that of the tables in the file, and the place of a source here is its field number
// in PACK_RECORD.
constexpr std::array<int, 4> PRUNED_SOURCES = {CHOICE::CSEL, CHOICE::PCC, CHOICE::ZLV, CHOICE::AMM};

// --- Prune tables ---

enum RECORD_TYPE : i16 { PRUNE_ROW_RECORD, PRUNE_TABLE_RECORD, PACK_RECORD };
// Places of the fields in a row record; pack_schema() has to list them in the same order.
enum ROW_FIELD : std::size_t { ROW_ALLOWANCE, ROW_CLASSES, ROW_ALLOWANCES };
constexpr int COUNT_BITS = 24, ALLOWANCE_BITS = 8, LISTED_CLASS_BITS = 10;
constexpr i32 MOST_PRUNED_CLASSES = 1 << LISTED_CLASS_BITS;

// The records stand in the order of RECORD_TYPE, since they refer to each other by that number.
// The last one has a table for each of PRUNED_SOURCES.
SCHEMA pack_schema() {
  const SCHEMA_FIELD table = {FIELD_RECORD, 1, PRUNE_TABLE_RECORD};
  return {{{FIELD_UINT, ALLOWANCE_BITS}, {FIELD_VECTOR, LISTED_CLASS_BITS}, {FIELD_VECTOR, ALLOWANCE_BITS}},
          {{FIELD_ARRAY, 1, PRUNE_ROW_RECORD}},
          {table, table, table, table}};
}

// Checks a count before anything is allocated for it: 1000 numbers of 8 bits need 8000 bits still
// to come. The product is taken in 64 bits, so it does not wrap. After a failure the count is 0,
// and callers' loops and vectors stay empty.
u32 read_count(BIT_SERIAL& stream, int width, u64 bits_each) {
  const u32 count = stream.read_bits(width);
  if (count * bits_each > stream.bits_left()) stream.fail("a count is larger than the file");
  return stream.failed() ? 0 : count;
}

template <class T>
std::vector<T> read_numbers(BIT_SERIAL& stream, int width) {
  std::vector<T> numbers(read_count(stream, COUNT_BITS, static_cast<u64>(width)));
  for (T& number : numbers) number = static_cast<T>(stream.read_bits(width));
  return numbers;
}

LP_PRUNE_ROW read_prune_row(BIT_SERIAL& stream, const SCHEMA_TYPE& fields, i32 classes) {
  // A field that the schema lacks has width 0 and is not read; the row then keeps its default for
  // it.
  const auto width = [&](ROW_FIELD field) { return field < fields.size() ? std::max<int>(fields[field].width, 0) : 0; };
  LP_PRUNE_ROW row;
  if (width(ROW_ALLOWANCE) > 0) row.allowance = static_cast<u8>(stream.read_bits(ALLOWANCE_BITS));
  if (width(ROW_CLASSES) > 0) row.listed = read_numbers<u16>(stream, width(ROW_CLASSES));
  if (width(ROW_ALLOWANCES) > 0) row.allowances = read_numbers<i8>(stream, width(ROW_ALLOWANCES));
  // As the list is ascending, its last class is the largest, and one comparison bounds them all.
  // Both lists must be equally long because an allowance belongs to the class at the same place.
  const bool is_sound = row.listed.size() == row.allowances.size() && std::ranges::is_sorted(row.listed) &&
                        (row.listed.empty() || row.listed.back() < classes);
  if (!is_sound) stream.fail("a list of classes is in disorder");
  return row;
}

void read_prune_tables(LP_TABLES& pack, BIT_SERIAL& stream, const SCHEMA& schema) {
  // Without a table record the prune tables stay empty, which means that nothing is pruned.
  if (!schema_has_field(schema, PRUNE_TABLE_RECORD, 0) || schema.empty()) return;
  const SCHEMA_TYPE& fields = schema[PRUNE_ROW_RECORD];
  // The listed classes are kept in 16 bits, so wider numbers would lose their upper part.
  for (const SCHEMA_FIELD& field : fields)
    if (field.width > 16) return stream.fail("a list of classes has numbers that are too wide");
  for (std::size_t i = 0; i < PRUNED_SOURCES.size(); ++i) {
    // A source without a field has no count in the stream either; reading one would put all that
    // follows out of step.
    if (!schema_has_field(schema, PACK_RECORD, i)) continue;
    LP_PRUNE_TABLE& table = pack.prune_tables[PRUNED_SOURCES[i]];
    for (u32 left = read_count(stream, COUNT_BITS, 1); left > 0 && !stream.failed(); --left) {
      // Rows are indexed by dense class, so there may be at most class_count of them. The failure
      // ends the loop after this row.
      if (std::ssize(table) >= pack.class_count) stream.fail("more classes are pruned than there are");
      table.push_back(read_prune_row(stream, fields, pack.class_count));
    }
  }
}

void write_prune_table(const LP_PRUNE_TABLE& table, BIT_SERIAL& stream) {
  stream.write_bits(static_cast<u32>(table.size()), COUNT_BITS);
  for (const LP_PRUNE_ROW& row : table) {
    stream.write_bits(row.allowance, ALLOWANCE_BITS);
    stream.write_bits(static_cast<u32>(row.listed.size()), COUNT_BITS);
    for (const u16 listed : row.listed) {
      // Ten bits hold classes up to 1023; a larger one would be cut to another class.
      if (listed >= MOST_PRUNED_CLASSES) stream.fail("a pruned class has too large a number");
      stream.write_bits(listed, LISTED_CLASS_BITS);
    }
    stream.write_bits(static_cast<u32>(row.allowances.size()), COUNT_BITS);
    // A negative allowance goes out as its byte, -3 as 253, and read_numbers<i8> turns it back
    // into -3.
    for (const i8 allowance : row.allowances) stream.write_bits(static_cast<u8>(allowance), ALLOWANCE_BITS);
  }
}

// --- Widths and models ---

void write_real(f32 value, BIT_SERIAL& stream) { stream.write_bytes(&value, 32); }

// Refuses infinities and NaN, so that a measure that came through here can be reckoned with.
f32 read_real(BIT_SERIAL& stream) {
  f32 value = 0;
  stream.read_bytes(&value, 32);
  if (!std::isfinite(value)) stream.fail("a measure is not a number");
  return value;
}

LP_WIDTH read_width(BIT_SERIAL& stream) {
  LP_WIDTH width{.mean = read_real(stream)};
  // Not through read_real: a deviation that is not finite does not spoil the file but becomes 0,
  // which means no statistics.
  stream.read_bytes(&width.deviation, 32);
  if (!std::isfinite(width.deviation)) width.deviation = 0;
  return width;
}

// The four numbers of a line; the file has the last one before the third.
template <class LINE>
void write_line(const LINE& line, BIT_SERIAL& stream) {
  for (const f32 value : {line.slope, line.offset, line.d, line.c}) write_real(value, stream);
}
template <class LINE>
void read_line(LINE& line, BIT_SERIAL& stream) {
  for (f32* value : {&line.slope, &line.offset, &line.d, &line.c}) *value = read_real(stream);
}

void write_side(const LP_SIDE_MODEL& side, BIT_SERIAL& stream) {
  stream.write_bits(side.word, 16);
  write_line(side, stream);
}
LP_SIDE_MODEL read_side(BIT_SERIAL& stream) {
  LP_SIDE_MODEL side{.word = stream.read_bits(16)};
  read_line(side, stream);
  return side;
}

// A model without its terms takes 16 + 2 * 144 = 304 bits, a term 144.
constexpr u64 MODEL_BITS = 16 + 2 * (16 + 4 * 32), TERM_BITS = 16 + 4 * 32;

// Reads in two passes, as the file has the heads of all models first and their terms after them.
// The first pass sizes the vectors of terms, and the second fills them in the same order. For 100
// classes the four sets of heads alone need 4 * 304 * 100 = 121600 bits, which is checked before
// anything is resized.
void read_models(LP_TABLES& pack, BIT_SERIAL& stream) {
  if (4 * MODEL_BITS * static_cast<u64>(pack.class_count) > stream.bits_left()) return stream.fail();
  u64 terms = 0;
  for (std::vector<LP_CLASS_MODEL>& models : pack.class_models) {
    models.resize(static_cast<std::size_t>(pack.class_count));
    for (LP_CLASS_MODEL& model : models) {
      const u32 count = stream.read_bits(16);
      // The sum runs over all models, because their terms share what is left of the stream; counts
      // that pass one by one may be too many together.
      terms += count;
      if (terms * TERM_BITS > stream.bits_left()) return stream.fail("a count is larger than the file");
      model.terms.resize(count);
      model.left = read_side(stream);
      model.right = read_side(stream);
    }
  }
  for (std::vector<LP_CLASS_MODEL>& models : pack.class_models)
    for (LP_CLASS_MODEL& model : models)
      for (LP_PAIR_TERM& term : model.terms) {
        term.other = static_cast<i32>(stream.read_bits(CLASS_BITS));
        read_line(term, stream);
        // Sixteen unsigned bits cannot give a negative class, so the upper bound is enough.
        if (term.other >= pack.class_count) return stream.fail("a model speaks of a class that is not there");
      }
}

// Must keep the order of read_models: first the counts and sides of all models, then all terms.
void write_models(const LP_TABLES& pack, BIT_SERIAL& stream) {
  for (const std::vector<LP_CLASS_MODEL>& models : pack.class_models)
    for (const LP_CLASS_MODEL& model : models) {
      if (model.terms.size() >> 16) stream.fail("a model has too many terms");
      stream.write_bits(static_cast<u32>(model.terms.size()), 16);
      write_side(model.left, stream);
      write_side(model.right, stream);
    }
  for (const std::vector<LP_CLASS_MODEL>& models : pack.class_models)
    for (const LP_CLASS_MODEL& model : models)
      for (const LP_PAIR_TERM& term : model.terms) {
        stream.write_bits(static_cast<u32>(term.other), CLASS_BITS);
        write_line(term, stream);
      }
}

// --- The whole ---

// Calls visit(table) for each decision table in the order of the file.
template <class PACK, class VISIT>
void for_each_table(PACK& pack, VISIT&& visit) {
  // The confidence and I-or-1 tables alternate by context. Reading and writing both go through
  // here, so their orders cannot part.
  for (std::size_t i = 0; i < LP_TABLES::CONTEXTS; ++i) {
    visit(pack.confidence_tables[i]);
    visit(pack.i1_tables[i]);
  }
  for (auto& table : pack.segmentation_tables) visit(table);
  for (auto& table : pack.word_tables) visit(table);
}

// Fills the tables in the order in which lp_write puts them out; as nothing in the stream marks a
// section, a step moved here must be moved there as well. Failures stay in the stream, where
// lp_read looks for them at the end.
void read_tables(LP_TABLES& pack, CHOP_MODEL& chops, BIT_SERIAL& stream, const SCHEMA& schema) {
  if (stream.read_bits(VERSION_BITS) != VERSION) return stream.fail("it is of another version");
  if (chop_model_read(chops, stream) < 0) return stream.fail();
  if (classind_deserialize(pack.classes, stream) < 0) return stream.fail();
  pack.class_count = static_cast<i32>(stream.read_bits(CLASS_BITS));
  // Fewer are allowed: the classes beyond class_count are known but have no statistics.
  if (pack.class_count > pack.classes.count()) return stream.fail("it has statistics of more classes than there are");
  pack.widths.resize(static_cast<std::size_t>(pack.class_count) + 1);
  for (LP_WIDTH& width : pack.widths) width = read_width(stream);
  for (i32& top : pack.top_classes) {
    // All 32 bits are kept, so that -1 for none comes back as -1.
    top = static_cast<i32>(stream.read_bits(32));
    if (top < -1 || top >= pack.class_count) return stream.fail("a frequent class is not there");
  }
  read_models(pack, stream);
  for_each_table(pack, [&](DTABLE& table) {
    // The visit runs over all tables even after a failure; this test keeps the later ones from
    // reading on.
    if (!stream.failed() && dtable_deserialize(table, stream) < 0) stream.fail();
  });
  if (!stream.failed()) read_prune_tables(pack, stream, schema);
}

}  // namespace

int lp_read(LangPack& pack, const std::string& path) {
  // Everything is read into locals first, so that a file that fails halfway leaves both the pack
  // and the chop model as they were.
  LP_TABLES tables;
  CHOP_MODEL chops;
  if (path.empty()) {
    tables = first_pack();
    chops = first_chop_model();
  } else {
    BIT_SERIAL stream;
    SCHEMA schema;
    if (deserialize_schema(path.c_str(), stream, schema) < 0) return -1;
    read_tables(tables, chops, stream, schema);
    if (stream.failed()) return file_failure(path.c_str(), stream.reason());
  }
  tables.loaded = true;
  // Assigns the base part alone: the languages and the observer belong to LangPack and stay.
  static_cast<LP_TABLES&>(pack) = std::move(tables);
  chop_model() = std::move(chops);
  return 0;
}

int lp_write(const LangPack& pack, BIT_SERIAL& stream) {
  stream.write_bits(VERSION, VERSION_BITS);
  if (chop_model_write(chop_model(), stream) < 0 || classind_serialize(pack.classes, stream) < 0) return -1;
  const std::size_t count = static_cast<std::size_t>(pack.class_count);
  // The file holds one class count and no sizes for widths or models, so these must fit it
  // exactly: for 100 classes 101 widths and 100 models in each set.
  const bool complete = pack.widths.size() == count + 1 &&
                        std::ranges::all_of(pack.class_models, [&](const auto& set) { return set.size() == count; });
  if (!complete || count >> CLASS_BITS) stream.fail("the statistics are not those of its classes");
  stream.write_bits(static_cast<u32>(count), CLASS_BITS);
  for (const LP_WIDTH& width : pack.widths) {
    write_real(width.mean, stream);
    write_real(std::isfinite(width.deviation) ? width.deviation : 0, stream);
  }
  for (const i32 top : pack.top_classes) stream.write_bits(static_cast<u32>(top), 32);
  write_models(pack, stream);
  for_each_table(pack, [&](const DTABLE& table) { dtable_serialize(table, stream); });
  for (const int source : PRUNED_SOURCES) write_prune_table(pack.prune_tables[source], stream);
  return stream.failed() ? -1 : 0;
}

int lp_write_file(const LangPack& pack, const std::string& path) {
  BIT_SERIAL stream;
  if (serialize_schema(path.c_str(), pack_schema(), stream) < 0 || lp_write(pack, stream) < 0) return -1;
  return stream.close();
}

// Drops the process's chop model as well, since it came with the pack. The tables fall back to
// their defaults, with loaded false and no frequent classes.
void lp_free_tables(LangPack& pack) {
  chop_model_free(chop_model());
  static_cast<LP_TABLES&>(pack) = {};
}

}  // namespace zenk
