// Self-describing bit-serial files.
//
// Such a file begins with a header that lists the record types of the program that wrote it, with their fields. A
// reader matches both to its own by position: a field that the file lacks keeps the value that a new record has, one
// that the reader does not know is passed over. So types and fields are only ever added at the end, and a field that is
// no longer written keeps its place with a negative width.
//
// A record has one description, which writes it, reads it, and makes its type for the header:
//
//   void fields(RECORD_PASS& pass, THING& thing) {
//     FIELDS f(pass, THING_RECORD);
//     f.number(16, thing.size);
//     f.retired(32);
//     f.list(PART_RECORD, thing.parts);
//     f.end();
//   }
//
// A failure stays with the stream (BIT_SERIAL::fail): numbers then read as 0, and every list ends.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "host/base/bit_stream.h"
#include "host/base/types.h"

namespace zenk {

enum FIELD_KIND : u8 {
  FIELD_END = 0,
  FIELD_UINT = 1,    // also stands for a layout of the record's own, with any width
  FIELD_FLOAT = 2,   // of 32 or 64 bits
  FIELD_FLAG = 4,    // one bit
  FIELD_RECORD = 5,  // a record of the nested type
  FIELD_LIST = 6,    // a count of 32 bits, and as many records
  FIELD_VECTOR = 8,  // a count of 24 bits, and as many integers of the field's width
  FIELD_ARRAY = 10,  // a count of 24 bits, and as many records
};

struct SCHEMA_FIELD {
  FIELD_KIND kind = FIELD_END;
  i16 width = 1;  // bits; a field of no or a negative width is not in the records
  i16 type = -1;  // the nested record's type

  bool operator==(const SCHEMA_FIELD&) const = default;
};
using SCHEMA_TYPE = std::vector<SCHEMA_FIELD>;
using SCHEMA = std::vector<SCHEMA_TYPE>;

// Creates the file and writes its header. 0, or -1 on failure.
int serialize_schema(const char* file, const SCHEMA& schema, BIT_SERIAL& stream);
// Opens the file and reads its header. 0, or -1 on failure; a file without records is one.
int deserialize_schema(const char* file, BIT_SERIAL& stream, SCHEMA& in_file);
// The header alone, on a stream that is open.
int write_schema(const SCHEMA& schema, BIT_SERIAL& stream);
int read_schema(BIT_SERIAL& stream, SCHEMA& in_file);
inline bool schema_has_field(const SCHEMA& schema, std::size_t type, std::size_t field) {
  return type < schema.size() && field < schema[type].size() && schema[type][field].width > 0;
}

// Logs what is wrong with a file, under its name; -1.
int file_failure(const char* file, const char* reason);

// One way through the records of a file.
class RECORD_PASS {
 public:
  enum MODE {
    DESCRIBING,  // collects the schema
    WRITING,
    READING,
  };
  // No record of a list is shorter, so that a small file cannot ask for much memory.
  static constexpr u64 LEAST_RECORD = 32;  // bits

  explicit RECORD_PASS(MODE mode) : mode(mode) {}
  virtual ~RECORD_PASS() = default;

  const MODE mode;
  BIT_SERIAL stream;
  SCHEMA schema;  // that of the file

  bool reading() const { return mode == READING; }
  bool writing() const { return mode == WRITING; }
  bool failed() const { return stream.failed(); }
  // Reads a count of records that each take as many bits or more; 0 when the file cannot hold them.
  u32 read_count(int width, u64 least_bits);
  // For the end of each record that was read from a list.
  void check_length(u64 begin) {
    if (stream.position() - begin < LEAST_RECORD) stream.fail("a record is too short");
  }
  // Reads what this program has no use for.
  void pass_over(const SCHEMA_FIELD& field);

  template <class T>
  void number(int width, T& member);
  void signed_number(int width, i8& member);
  void real(f32& member);
  void real(f64& member);

 protected:
  // Reads a record of a type that has layouts of its own, and drops it; false for any other type.
  virtual bool drop_record(int /*type*/) { return false; }

 private:
  void pass_over_record(int type);
  int nesting_ = 0;
};

// The fields of one record, in the order of its type. `first` continues a record whose earlier fields are done.
template <class PASS>
class FIELDS {
 public:
  FIELDS(PASS& pass, int type, std::size_t first = 0) : pass_(pass), type_(static_cast<std::size_t>(type)), at_(first) {
    if (pass.reading() && type_ < pass.schema.size()) in_file_ = &pass.schema[type_];
  }

  // An integer, read back as it was: one that the width cannot hold is an error.
  template <class T>
  void number(int width, T& member) {
    if (next({FIELD_UINT, static_cast<i16>(width)})) pass_.number(width, member);
  }
  void signed_number(int width, i8& member) {
    if (next({FIELD_UINT, static_cast<i16>(width)})) pass_.signed_number(width, member);
  }
  void real(f32& member) {
    if (next({FIELD_FLOAT, 32})) pass_.real(member);
  }
  void real(f64& member) {
    if (next({FIELD_FLOAT, 64})) pass_.real(member);
  }
  template <class T>
  void flag(T& flags, u32 mask) {
    if (!next({FIELD_FLAG, 1})) return;
    bool on = (flags & mask) != 0;
    pass_.number(1, on);
    flags = static_cast<T>(on ? flags | mask : flags & ~mask);
  }
  template <class T>
  void record(int type, T& member) {
    if (next({FIELD_RECORD, 1, static_cast<i16>(type)})) fields(pass_, member);
  }
  template <template <class> class LIST, class T>
  void list(int type, LIST<T>& records) {
    if (next({FIELD_LIST, 1, static_cast<i16>(type)})) list_records(pass_, records);
  }
  // True when the caller is to write or read the field now, in its own layout.
  bool own(int width, FIELD_KIND kind = FIELD_UINT, int type = -1) {
    return next({kind, static_cast<i16>(width), static_cast<i16>(type)});
  }
  // An integer or flag that is not written any more.
  void retired(int width) {
    if (next({width == 1 ? FIELD_FLAG : FIELD_UINT, static_cast<i16>(-width)})) pass_.stream.read_bits(width);
  }
  void end() {
    for (; in_file_ && at_ < in_file_->size() && !pass_.failed(); ++at_) pass_.pass_over((*in_file_)[at_]);
  }

 private:
  bool next(SCHEMA_FIELD field) {
    const std::size_t at = at_++;
    if (pass_.reading()) return in_file_ && at < in_file_->size() && (*in_file_)[at].width > 0;
    if (pass_.writing()) return field.width > 0;
    if (pass_.schema.size() <= type_) pass_.schema.resize(type_ + 1);
    pass_.schema[type_].push_back(field);
    return false;
  }

  PASS& pass_;
  std::size_t type_, at_;
  const SCHEMA_TYPE* in_file_ = nullptr;
};

template <class T>
void RECORD_PASS::number(int width, T& member) {
  const u32 kept = width == 32 ? 0xffffffff : (1u << width) - 1;
  if (reading()) {
    member = static_cast<T>(stream.read_bits(width));
    return;
  }
  if (static_cast<T>(static_cast<u32>(member) & kept) != member) stream.fail("a number does not fit its field");
  stream.write_bits(static_cast<u32>(member), width);
}

template <class T>
DLIST_ITERATOR<T> place_in(DLIST<T>& list) {
  return DLIST_ITERATOR<T>(list);
}
template <class T>
SLIST_ITERATOR<T> place_in(SLIST<T>& list) {
  return SLIST_ITERATOR<T>(list);
}

// A list with its count, in the order in which it stands. A record that fails is not added.
template <class PASS, template <class> class LIST, class T>
void list_records(PASS& pass, LIST<T>& records) {
  if (pass.writing()) {
    pass.stream.write_bits(static_cast<u32>(records.size()), 32);
    for (T* record : records) fields(pass, *record);
    return;
  }
  auto end = place_in(records);
  for (u32 count = pass.read_count(32, PASS::LEAST_RECORD); count > 0; --count) {
    const u64 begin = pass.stream.position();
    auto record = std::make_unique<T>();
    fields(pass, *record);
    pass.check_length(begin);
    if (pass.failed()) return;
    end.append(record.release());
  }
}

}  // namespace zenk
