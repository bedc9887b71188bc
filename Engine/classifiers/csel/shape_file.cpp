// The file form of csel's shapes: section 0 limits and classes, 1 the pair tests, 2 and on the clusters. Numbers are
// little-endian.
#include <algorithm>

#include "Core/ocrclass/characters/character_classes.h"
#include "Engine/classifiers/csel/shape_library.h"

namespace zenk {
namespace {

// The four limits are u16 and make 8 bytes, the six u16 of a class 12. A test has three single
// bytes and a bias of 4, which leaves 45 for its weights. These sizes must change together with
// the field functions below, as the size checks in read_shapes rest on them.
constexpr std::size_t LIMIT_BYTES = 8, CLASS_BYTES = 12, COUNT_BYTES = 2, TEST_BYTES = 52, CLUSTER_BYTES = 96;
// 341 * 96 = 32736 bytes; one more cluster would take a section past 32768. Only the writer keeps
// to this: read_shapes takes any whole number of clusters.
constexpr std::size_t CLUSTERS_A_SECTION = 341;

// Does not know where its bytes end, so the caller has to compare the size of the section with the
// records before reading them.
class FIELD_READER {
 public:
  explicit FIELD_READER(std::span<const u8> bytes) : next_(bytes.data()) {}
  template <class T>
  void operator()(T& value) {
    u64 bits = 0;
    // Starts at the last byte, which is the highest: 34 12 becomes 0x1234. The cast back to T
    // restores the sign, so that 0xff read as i8 is -1.
    for (std::size_t i = sizeof(T); i-- > 0;) bits = bits << 8 | next_[i];
    value = static_cast<T>(bits);
    next_ += sizeof(T);
  }

 private:
  const u8* next_;
};

class FIELD_WRITER {
 public:
  explicit FIELD_WRITER(std::vector<u8>& bytes) : bytes_(bytes) {}
  template <class T>
  void operator()(const T& value) {
    // A negative value is widened with its sign first, and its low bytes are then the right ones:
    // -2 as i32 gives fe ff ff ff.
    for (std::size_t i = 0; i < sizeof(T); ++i) bytes_.push_back(static_cast<u8>(static_cast<u64>(value) >> 8 * i));
  }

 private:
  std::vector<u8>& bytes_;
};

// The fields of each record in the order of the file, for reader and writer alike.
template <class FIELD, class TABLES>
void limit_fields(FIELD&& field, u16& classes, TABLES& tables) {
  field(classes), field(tables.surest), field(tables.last), field(tables.limit);
}
template <class FIELD, class CLASS>
void class_fields(FIELD&& field, CLASS& c) {
  field(c.code), field(c.zones), field(c.lowest), field(c.highest), field(c.first), field(c.count);
}
template <class FIELD, class TEST>
void test_fields(FIELD&& field, TEST& test) {
  field(test.a), field(test.b), field(test.shift);
  for (auto& weight : test.weights) field(weight);
  field(test.bias);
}
template <class FIELD, class CLUSTER>
void cluster_fields(FIELD&& field, CLUSTER& cluster) {
  // Written as 0, and whatever is read into it is dropped. The first spare byte brings the
  // constant to offset 2, the second fills the record up to its size.
  u8 spare = 0;
  field(cluster.shape_class), field(spare), field(cluster.constant);
  for (auto& mean : cluster.mean) field(mean);
  for (auto& weight : cluster.weight) field(weight);
  for (auto& holes : cluster.holes) field(holes);
  field(spare);
}

// What the search relies on: clusters stand by classes, and distances fit 16 bits.
bool is_sound(const SHAPE_TABLES& tables) {
  // A feature that is 255 off gives 255 * 128 = 32640, which still fits i16. The constant with its
  // holes comes to 12000 + 4 * 255 = 13020 at most; 44 features of at most 400 each lead to 30620,
  // still below the FAR of the search.
  constexpr int MOST_WEIGHT = 128, MOST_CONSTANT = 12000, MOST_SHIFT = 30;
  if (tables.surest >= tables.last || tables.classes.empty() || tables.clusters.size() > MOST_SHAPE_CLUSTERS)
    return false;
  // The classes must share out the clusters without gap or overlap: with counts 2 and 3, `first`
  // has to be 0 and 2, and there must be 5 clusters. `next` is compared with their number before
  // the loop uses it as a bound.
  std::size_t next = 0;
  for (std::size_t c = 0; c < tables.classes.size(); ++c) {
    const SHAPE_CLASS& one = tables.classes[c];
    if (one.code >= CLASS_CODES || one.first != next || one.count < 1) return false;
    next += one.count;
    if (next > tables.clusters.size()) return false;
    for (std::size_t k = one.first; k < next; ++k)
      if (tables.clusters[k].shape_class != c || tables.clusters[k].constant > MOST_CONSTANT ||
          std::ranges::any_of(tables.clusters[k].weight, [](u8 weight) { return weight > MOST_WEIGHT; }))
        return false;
  }
  const auto by_pair = [](const SHAPE_PAIR_TEST& test) { return std::pair(test.a, test.b); };
  return next == tables.clusters.size() && std::ranges::is_sorted(tables.tests, {}, by_pair) &&
         std::ranges::all_of(tables.tests, [&](const SHAPE_PAIR_TEST& test) {
           return test.a < test.b && test.b < tables.classes.size() && test.shift <= MOST_SHIFT;
         });
}

}  // namespace

bool read_shapes(std::span<const std::span<const u8>> sections, SHAPE_TABLES& tables) {
  if (sections.size() < 3 || sections[0].size() < LIMIT_BYTES || sections[1].size() < COUNT_BYTES) return false;
  // Filled aside and moved over only after is_sound, which is how `tables` stays as it was on
  // failure.
  SHAPE_TABLES found;
  FIELD_READER classes(sections[0]), tests(sections[1]);
  u16 count = 0;
  limit_fields(classes, count, found);
  // The sizes must match exactly: two classes need 8 + 2 * 12 = 32 bytes.
  if (count > MOST_SHAPE_CLASSES || sections[0].size() != LIMIT_BYTES + count * CLASS_BYTES) return false;
  found.classes.resize(count);
  for (SHAPE_CLASS& one : found.classes) class_fields(classes, one);
  tests(count);
  if (sections[1].size() != COUNT_BYTES + count * TEST_BYTES) return false;
  found.tests.resize(count);
  for (SHAPE_PAIR_TEST& test : found.tests) test_fields(tests, test);
  for (const std::span<const u8> section : sections.subspan(2)) {
    if (section.size() % CLUSTER_BYTES) return false;
    FIELD_READER clusters(section);
    for (std::size_t i = 0; i < section.size() / CLUSTER_BYTES; ++i)
      cluster_fields(clusters, found.clusters.emplace_back());
  }
  if (!is_sound(found)) return false;
  tables = std::move(found);
  return true;
}

std::vector<std::vector<u8>> shape_sections(const SHAPE_TABLES& tables) {
  std::vector<std::vector<u8>> sections(2);
  FIELD_WRITER classes(sections[0]), tests(sections[1]);
  u16 count = static_cast<u16>(tables.classes.size());
  limit_fields(classes, count, tables);
  for (const SHAPE_CLASS& one : tables.classes) class_fields(classes, one);
  tests(static_cast<u16>(tables.tests.size()));
  for (const SHAPE_PAIR_TEST& test : tables.tests) test_fields(tests, test);
  for (std::size_t k = 0; k < tables.clusters.size(); ++k) {
    if (k % CLUSTERS_A_SECTION == 0) sections.emplace_back();
    // A new writer each time, because emplace_back may move the sections. For the same reason
    // `classes` and `tests` must not be written to once this loop has begun.
    cluster_fields(FIELD_WRITER(sections.back()), tables.clusters[k]);
  }
  return sections;
}

}  // namespace zenk
