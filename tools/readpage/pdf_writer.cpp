/*
 * Builds a PDF file in memory. Objects are appended to one growing string and their starting
 * offsets kept in a list, from which finish makes the cross-reference table and the trailer. An
 * object's number is its place in that list, counted from 1.
 */
#include "tools/readpage/pdf_writer.h"

#include <leptonica/allheaders.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>

namespace readpage {

std::string format(const char* pattern, ...) {
  char text[400];
  va_list values;
  va_start(values, pattern);
  std::vsnprintf(text, sizeof text, pattern, values);
  va_end(values);
  return text;
}

int PdfWriter::add_stream(const std::string& dictionary, const std::string& data) {
  return add_object("<<" + dictionary + format("/Length %zu>>\nstream\n", data.size()) + data + "\nendstream");
}

int PdfWriter::add_packed_stream(const std::string& dictionary, const std::string& data) {
  std::size_t size = 0;
  const std::unique_ptr<l_uint8, void (*)(void*)> packed(
      zlibCompress(reinterpret_cast<const l_uint8*>(data.data()), data.size(), &size), std::free);
  // Packing that fails or saves nothing leaves the data as a plain stream without a filter.
  if (!packed || size >= data.size()) return add_stream(dictionary, data);
  return add_stream(dictionary + "/Filter/FlateDecode", std::string(packed.get(), packed.get() + size));
}

std::string PdfWriter::finish(int catalog) const {
  std::string end = format("xref\n0 %d\n0000000000 65535 f \n", next());
  // An entry has to be exactly 20 bytes long, so the space before the line end must stay.
  for (const std::size_t offset : offsets_) end += format("%010zu 00000 n \n", offset);
  return bytes_ + end +
         format("trailer\n<</Size %d/Root %d 0 R>>\nstartxref\n%zu\n%%%%EOF\n", next(), catalog, bytes_.size());
}

int PdfWriter::add_object(const std::string& body) {
  offsets_.push_back(bytes_.size());
  bytes_ += format("%zu 0 obj\n", offsets_.size()) + body + "\nendobj\n";
  return static_cast<int>(offsets_.size());
}

}  // namespace readpage
