// Small networks of whole numbers: weights are signed bytes, so that every machine computes the same.
#pragma once

#include <array>
#include <vector>

#include "Engine/classifiers/zlv/records/char_info.h"
#include "host/base/types.h"

namespace zenk {

struct ZLV_LAYER {
  u8 kind = 0;  // kept
  i32 inputs = 0, outputs = 0;
  std::vector<i8> biases;   // one an output
  std::vector<i8> weights;  // the inputs of output 0 first
  i32 scale = 0;
};

struct ZLV_NETWORK {
  u8 header = 0;                  // kept
  std::vector<ZLV_LAYER> layers;  // 1 or 2; none: the engine has no such network
  std::vector<u16> codes;         // what each output stands for
  std::vector<i32> activations;   // of the last evaluation: -499 to 499 for each output

  bool empty() const { return layers.empty(); }
  i32 inputs() const { return empty() ? 0 : layers.front().inputs; }
  i32 outputs() const { return empty() ? 0 : layers.back().outputs; }
};

// All of an engine. The first two are read and kept; nobody asks them.
struct ZLV_NETWORKS {
  ZLV_NETWORK first, second;
  ZLV_NETWORK digits;                    // the third: what a doubtful digit is
  ZLV_NETWORK marks;                     // the fourth: which accent
  ZLV_NETWORK small_glyphs;              // the extra one: 91 inputs
  std::vector<ZLV_NETWORK> by_group;     // from 1 on: look-alikes that templates confuse; 91 inputs
  std::vector<u16> first_code;           // of each group
  std::array<u8, ZLV_CODES> group_of{};  // by code, 0 none
};

inline constexpr i32 ZLV_FEATURES = 91;  // inputs of most networks: twice the bytes of zlv_make_feature_vector

}  // namespace zenk
