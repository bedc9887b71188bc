/*
 * Finds text zones that belong to pictures by measuring how much of their outline has pictures
 * near it, at three distances. Each zone gets an ENTRY with its letter sizes; convert() then turns
 * texts into labels, and these count as pictures for the texts that remain. Afterwards the texts
 * inside each original picture are settled together, which can undo single conversions. The zones
 * themselves are changed only once the spreading has ended.
 */
#include "Engine/pcon/text_near_graphics.h"

#include <algorithm>
#include <array>
#include <vector>

namespace zenk {

namespace {

// Distances at which a picture is near, half as near, and close.
enum REACH { NEAR, MID, CLOSE, REACHES };

// Sums over the pictures around one text zone, for each reach. A picture that holds the zone adds
// four contacts and one full perimeter at each reach: for a zone of 100 by 20 pixels, 20 + 20 +
// 100 + 100 = 240.
struct CONTACTS {
  std::array<i64, REACHES> length{};  // along the sides of the zone
  std::array<i32, REACHES> count{};
};

struct ENTRY {
  enum STATE { NEITHER, TEXT, GRAPHIC, CONVERTED } state = NEITHER;
  tagRECT box;
  i64 perimeter = 0;
  i32 letters = 0;
  // Without letters the mean stays 0 and largest minus least is -1000, so is_label accepts no such
  // zone.
  i32 mean = 0, least = 1000, largest = 0;  // sizes of the letters, hundredths of an inch
  i32 around = -1;                          // the picture that holds it
};

// What a text of small letters needs to be taken for a label, by their size in hundredths of an inch.
struct SIZE_RULE {
  i32 letters, contacts;  // fewer letters, and so many contacts
  f64 mid, close;         // weights of the lengths
};
// Indexed by the mean size less one, for sizes 1 to 14.
constexpr SIZE_RULE SIZE_RULES[] = {{75, 1, 4.0, 9.0}, {75, 1, 4.0, 9.0}, {75, 1, 4.0, 9.0}, {75, 1, 4.0, 8.6},
                                    {75, 1, 3.0, 5.5}, {75, 1, 2.5, 5.0}, {40, 2, 2.0, 5.0}, {40, 3, 2.0, 4.5},
                                    {40, 3, 2.0, 4.5}, {35, 3, 2.0, 4.0}, {35, 3, 2.0, 3.5}, {30, 3, 2.0, 3.0},
                                    {20, 3, 2.0, 3.0}, {10, 3, 2.0, 3.0}};

class LABELS {
 public:
  LABELS(std::span<ZONE_STAT> zones, std::span<const LETTER> letters, tagSIZE dpi) : zones_(zones), dpi_(dpi) {
    for (const ZONE_STAT& zone : zones) entries_.push_back(entry_of(zone, letters));
  }

  void convert() {
    // A converted text may bring its neighbours into contact with a picture, so the texts are gone
    // through again. Each further pass needs a conversion in the last one, which bounds the loop
    // by the number of texts.
    for (bool converted = true; converted;) {
      converted = false;
      for (ENTRY& entry : entries_)
        if (entry.state == ENTRY::TEXT && is_label(entry, contacts_of(entry))) {
          entry.state = ENTRY::CONVERTED;
          converted = true;
        }
    }
    for (std::size_t k = 0; k < entries_.size(); ++k)
      if (entries_[k].state == ENTRY::GRAPHIC) settle_inside(static_cast<i32>(k));
    // Only labels that settle_inside left in the state CONVERTED are still to be written.
    for (std::size_t i = 0; i < entries_.size(); ++i)
      if (entries_[i].state == ENTRY::CONVERTED) zones_[i].become(ZONE_STAT::GRAPHIC, ZONE_STAT::BECOMES_GRAPHIC);
  }

 private:
  ENTRY entry_of(const ZONE_STAT& zone, std::span<const LETTER> letters) const {
    ENTRY entry{.box = zone.box};
    entry.state = zone.kind == ZONE_STAT::TEXT      ? ENTRY::TEXT
                  : zone.kind == ZONE_STAT::GRAPHIC ? ENTRY::GRAPHIC
                                                    : ENTRY::NEITHER;
    if (entry.state != ENTRY::TEXT || zone.letters == 0) return entry;
    entry.letters = zone.letters;
    entry.perimeter = 2 * (i64{zone.box.width()} + zone.box.height());
    i64 sum = 0;
    for (const LETTER& letter : letters.subspan(zone.first, zone.letters)) {
      // At 300 dpi a letter of size 36 gives 12.
      const i32 size = letter.size * 100 / std::max(dpi_.cy, 1);
      sum += size;
      entry.least = std::min(entry.least, size);
      entry.largest = std::max(entry.largest, size);
    }
    entry.mean = static_cast<i32>(sum / zone.letters);
    return entry;
  }

  bool is_picture(const ENTRY& entry) const {
    constexpr i32 LONGEST = 45;  // times its height: what is longer is a rule
    // At least 1, so that the size test comes before the divisions below and keeps both divisors
    // above zero.
    const i32 least = std::max(dpi_.cy / 7, 1), w = entry.box.width(), h = entry.box.height();
    return (entry.state == ENTRY::GRAPHIC || entry.state == ENTRY::CONVERTED) && w >= least && h >= least &&
           h / w <= LONGEST && w / h <= LONGEST;
  }

  CONTACTS contacts_of(ENTRY& entry) const {
    const tagRECT& box = entry.box;
    const std::array<tagSIZE, REACHES> reaches{
        tagSIZE{dpi_.cx * 7 / 16, dpi_.cx * 7 / 16}, {dpi_.cx / 4, dpi_.cy / 4}, {dpi_.cx / 8, dpi_.cy / 8}};
    CONTACTS contacts;
    for (const ENTRY& other : entries_) {
      if (&other == &entry || !is_picture(other)) continue;
      // Noted for texts that stay text, too, since settle_inside weighs both. If several pictures
      // hold the zone, the last in the list counts.
      if (intersection(box, other.box) == box) entry.around = static_cast<i32>(&other - entries_.data());
      for (int reach = 0; reach < REACHES; ++reach) {
        const auto [x, y] = reaches[reach];
        // Each is the zone grown on one side only, so a picture that overlaps the zone itself
        // touches all four.
        const tagRECT left{std::max(box.left - x, 0), box.top, box.right, box.bottom},
            right{box.left, box.top, box.right + x, box.bottom},
            above{box.left, std::max(box.top - y, 0), box.right, box.bottom},
            below{box.left, box.top, box.right, box.bottom + y};
        const auto touch = [&](const tagRECT& grown, bool is_upright) {
          const tagRECT common = intersection(grown, other.box);
          if (common.is_empty()) return;
          // The reach decides whether there is a contact; the length is measured against the zone
          // as it is.
          const tagRECT along = intersection(box, other.box);
          contacts.length[reach] += std::max(is_upright ? along.height() : along.width(), 0);
          ++contacts.count[reach];
        };
        touch(left, true), touch(right, true), touch(above, false), touch(below, false);
      }
    }
    return contacts;
  }

  static bool is_label(const ENTRY& e, const CONTACTS& contacts) {
    const auto [near, mid, close] = contacts.length;
    const auto [near_count, mid_count, close_count] = contacts.count;
    const i32 inner = mid_count + close_count, spread = e.largest - e.least;
    if (e.mean >= 1 && e.mean <= std::ssize(SIZE_RULES)) {
      // A text of mean size 10 inside one picture has lengths of one perimeter each. Its weighted
      // sum is 2 + 4 = 6 perimeters where 2 are enough, so it is a label if it has fewer than 35
      // letters.
      const SIZE_RULE& rule = SIZE_RULES[e.mean - 1];
      const f64 weighted = rule.mid * static_cast<f64>(mid) + rule.close * static_cast<f64>(close);
      if (weighted >= 2.0 * static_cast<f64>(e.perimeter) && e.letters < rule.letters && inner >= rule.contacts &&
          10 * mid > 4 * e.perimeter)
        return true;
      // Longer texts need more: one picture gives at most 3 perimeters over the three reaches, so
      // at least two have to surround the zone.
      if (e.letters >= rule.letters && e.letters < 2 * rule.letters && near + mid + close >= 6 * e.perimeter &&
          spread >= 10 && inner >= rule.contacts)
        return true;
    } else if (e.mean >= 15 && e.mean <= 19) {
      if (3 * mid >= 2 * e.perimeter && 2 * close >= e.perimeter && e.letters < 40 && inner > 6) return true;
    } else if (e.mean >= 20 && e.mean <= 49) {
      if (e.letters < 3 && inner > 0) return true;
    }
    // Reached by texts of any size that met no rule above: few letters of very mixed sizes with a
    // picture along more than half of the outline.
    if (e.letters < 45 && spread >= 25 && near_count + inner > 0 && near > e.perimeter / 2) return true;
    return e.letters < 6 && e.mean >= 41 && e.mean <= 79 && std::min({near_count, mid_count, close_count}) >= 4 &&
           mid >= e.perimeter && close >= e.perimeter;
  }

  // A picture with much text of its own keeps it; one with some labels takes in the rest, too.
  void settle_inside(i32 picture) {
    constexpr i32 LONG_TEXT = 20, MUCH_TEXT = 200;  // letters
    i64 text_area = 0, label_area = 0;
    i32 text_letters = 0, label_letters = 0, labels = 0;
    for (const ENTRY& e : entries_) {
      if (e.around != picture) continue;
      const i64 area = i64{e.box.width()} * e.box.height();
      if (e.state == ENTRY::TEXT) text_area += area, text_letters += e.letters;
      if (e.state == ENTRY::CONVERTED) label_area += area, label_letters += e.letters, ++labels;
    }
    // Labels of 1000 pixels and 50 letters in 5 zones beside text of 400 pixels and 20 letters
    // give no text: 800 and 40 are not more, and 10 letters a label are not many. The remaining
    // text then becomes graphic as well.
    const bool is_text = 2 * text_area > label_area || 2 * text_letters > label_letters ||
                         (labels > 0 && label_letters / labels > LONG_TEXT);
    // Labels and text both keep the state they have.
    if (!is_text && text_letters > MUCH_TEXT) return;
    for (std::size_t i = 0; i < entries_.size(); ++i) {
      if (entries_[i].around != picture) continue;
      if (!is_text) zones_[i].become(ZONE_STAT::GRAPHIC, ZONE_STAT::BECOMES_GRAPHIC);
      // Keeps the final loop of convert() away from these zones. When the picture counts as text,
      // this is what takes back its labels.
      entries_[i].state = ENTRY::NEITHER;
    }
  }

  std::span<ZONE_STAT> zones_;
  const tagSIZE dpi_;
  std::vector<ENTRY> entries_;
};

}  // namespace

void convert_text_near_graphics(std::span<ZONE_STAT> zones, std::span<const LETTER> letters, tagSIZE dpi) {
  LABELS(zones, letters, dpi).convert();
}

}  // namespace zenk
