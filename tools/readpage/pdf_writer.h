// The objects of a PDF file, one after the other.
#pragma once

#include <string>
#include <vector>

namespace readpage {

std::string format(const char* pattern, ...);  // up to 400 bytes

class PdfWriter {
 public:
  // The number of the new object. A stream's dictionary comes without its length.
  int add(const std::string& dictionary) { return add_object("<<" + dictionary + ">>"); }
  int add_stream(const std::string& dictionary, const std::string& data);
  int add_packed_stream(const std::string& dictionary, const std::string& data);
  int next() const { return static_cast<int>(offsets_.size()) + 1; }

  // The whole file.
  std::string finish(int catalog) const;

 private:
  int add_object(const std::string& body);

  std::string bytes_ = "%PDF-1.5\n%\xE2\xE3\xCF\xD3\n";
  std::vector<std::size_t> offsets_;
};

}  // namespace readpage
