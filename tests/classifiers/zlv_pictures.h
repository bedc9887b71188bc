// Glyphs for zlv, written as text.
#pragma once

#include <string>
#include <vector>

#include "Engine/classifiers/zlv/records/byte_image.h"

namespace zenk {

// Rows of '#' and anything else, each point `size` pixels wide and high.
inline ZLV_IMAGE zlv_picture(const std::vector<std::string>& rows, i32 size = 1) {
  ZLV_IMAGE image(static_cast<i32>(rows[0].size()) * size, static_cast<i32>(rows.size()) * size);
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) image.row(y)[x] = rows[y / size][x / size] == '#';
  return image;
}

inline std::vector<std::string> zlv_rows(const ZLV_IMAGE& image) {
  std::vector<std::string> rows;
  for (i32 y = 0; y < image.height; ++y) {
    std::string& row = rows.emplace_back();
    for (i32 x = 0; x < image.width; ++x) row += image.row(y)[x] != 0 ? '#' : '.';
  }
  return rows;
}

}  // namespace zenk
