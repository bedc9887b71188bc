/*
 * Translates between a comma-separated list of names with numbers and the flat DISPLAY_CONTROLS
 * record. Both directions go through the table FIELDS, which maps a name to an offset and a width,
 * and then copy raw bytes, so no code is needed for a single field. Reading a list changes only
 * what it names and hands back the items it does not know.
 */
#include "Orvel/display/records/display_controls.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "host/base/log.h"

namespace zenk {

namespace {

// A field of the record: where it begins, how many bytes a number has, and how many of them have the same value.
struct FIELD {
  std::string_view name;
  // `bytes` may be at most 4, because values pass through an i32.
  std::size_t offset, bytes, count = 1;
};
// Takes offset and width from the member itself, so they follow a change of its type. Groups and
// single array elements need their numbers written out.
#define ZENK_FIELD(name, field) \
  { name, offsetof(DISPLAY_CONTROLS, field), sizeof(DISPLAY_CONTROLS::field) }
// The names are those of the list and may differ from the members: "boxes" sets `box_outlines`. A
// member without an entry can be neither set nor listed, and the order here is the order of
// `display_controls_list`.
constexpr FIELD FIELDS[] = {
    ZENK_FIELD("image", image),
    ZENK_FIELD("boxes", box_outlines),
    ZENK_FIELD("statistics", statistics),
    ZENK_FIELD("regions", regions),
    ZENK_FIELD("picks_inside", picks_inside),
    ZENK_FIELD("text_letters", text_letters),
    ZENK_FIELD("clump_boxes", clump_boxes),
    ZENK_FIELD("outlines", clump_outlines),
    ZENK_FIELD("rules", rules),
    {"outline_lists", offsetof(DISPLAY_CONTROLS, outline_lists), 1, 4},
    ZENK_FIELD("cell_map", cell_map),
    ZENK_FIELD("column_cuts", column_cuts),
    ZENK_FIELD("lines", lines),
    ZENK_FIELD("profiles", profiles),
    ZENK_FIELD("readings", readings),
    ZENK_FIELD("word_window", word_window),
    ZENK_FIELD("zones", zones),
    ZENK_FIELD("words", words),
    ZENK_FIELD("letters", letters),
    {"cuts", offsetof(DISPLAY_CONTROLS, cuts), 1, 5},
    ZENK_FIELD("letter_boxes", letter_boxes),
    ZENK_FIELD("letter_codes", letter_codes),
    {"other_codes", offsetof(DISPLAY_CONTROLS, other_codes), 1, 2},
    ZENK_FIELD("letter_baselines", letter_baselines),
    ZENK_FIELD("letter_source", letter_source),
    ZENK_FIELD("word_boxes", word_boxes),
    {"module_value_1", offsetof(DISPLAY_CONTROLS, module_values) + 0, 2},
    {"module_value_2", offsetof(DISPLAY_CONTROLS, module_values) + 2, 2},
    {"module_value_3", offsetof(DISPLAY_CONTROLS, module_values) + 4, 2},
    {"module_mask_1", offsetof(DISPLAY_CONTROLS, module_masks) + 0, 4},
    {"module_mask_2", offsetof(DISPLAY_CONTROLS, module_masks) + 4, 4},
    {"module_mask_3", offsetof(DISPLAY_CONTROLS, module_masks) + 8, 4},
    ZENK_FIELD("picks_patterns", picks_patterns),
    ZENK_FIELD("pattern_click_deletes", pattern_click_deletes),
    ZENK_FIELD("pattern_click_copies", pattern_click_copies),
    ZENK_FIELD("patterns_are_edited", patterns_are_edited),
    ZENK_FIELD("makes_patches", makes_patches),
    ZENK_FIELD("picks_nodes", picks_nodes),
    ZENK_FIELD("wants_thresholds", wants_thresholds),
    ZENK_FIELD("command", command),
    ZENK_FIELD("clump_label", clump_label),
    ZENK_FIELD("clump_colours", clump_colours),
    ZENK_FIELD("region_colours", region_colours),
    ZENK_FIELD("word_label", word_label),
    ZENK_FIELD("statistic", statistic),
    ZENK_FIELD("letter_colours", letter_colours),
    ZENK_FIELD("report", report),
    ZENK_FIELD("truth_class", truth_class),
    ZENK_FIELD("truth_error", truth_error),
    ZENK_FIELD("counter", counter),
    ZENK_FIELD("counter_on", counter_on),
};
#undef ZENK_FIELD

// Numbers are little-endian on both sides, so the low bytes of a wider one are the number.
void set_field(DISPLAY_CONTROLS& controls, const FIELD& field, i32 value) {
  u8* const place = reinterpret_cast<u8*>(&controls) + field.offset;
  // A group gets the same value throughout, so "cuts=1" sets five bytes. Higher bytes are dropped:
  // 300 in a one-byte field becomes 44.
  for (std::size_t i = 0; i < field.count; ++i) std::memcpy(place + i * field.bytes, &value, field.bytes);
}

i32 field_value(const DISPLAY_CONTROLS& controls, const FIELD& field) {
  // Must start at 0, since a narrow field fills only the low bytes. A one-byte 255 thus reads as
  // 255, while a four-byte -1 stays -1. Of a group, the first number is read.
  i32 value = 0;
  std::memcpy(&value, reinterpret_cast<const u8*>(&controls) + field.offset, field.bytes);
  return value;
}

}  // namespace

std::string change_display_controls(DISPLAY_CONTROLS& controls, std::string_view list) {
  std::string unknown;
  while (!list.empty()) {
    const std::string_view item = list.substr(0, list.find(','));
    // Takes the comma along; the last item has none, and removing more than is left would be
    // undefined.
    list.remove_prefix(std::min(item.size() + 1, list.size()));
    if (item.empty()) continue;
    // Without "=" this is the item's length, so the whole item is the name.
    const std::size_t equals = std::min(item.find('='), item.size());
    // A bare name switches on. `from_chars` leaves the value alone when it finds no number, so
    // "lines=x" also gives 1.
    i32 value = 1;
    if (equals < item.size()) std::from_chars(item.data() + equals + 1, item.data() + item.size(), value);
    const auto field = std::ranges::find(FIELDS, item.substr(0, equals), &FIELD::name);
    if (field != std::end(FIELDS))
      set_field(controls, *field, value);
    else
      unknown.append(unknown.empty() ? "" : ",").append(item);
  }
  return unknown;
}

std::string display_controls_list(const DISPLAY_CONTROLS& controls) {
  std::string list;
  // Defaults other than 0 are listed too: a fresh record gives "image=255", the three module
  // values, "command=-1" and "counter=-1".
  for (const FIELD& field : FIELDS)
    if (const i32 value = field_value(controls, field); value != 0)
      list.append(list.empty() ? "" : ",").append(field.name).append("=").append(std::to_string(value));
  return list;
}

DISPLAY_CONTROLS display_controls_of(std::string_view list) {
  // Starts from the defaults, which stay for whatever the list does not name.
  DISPLAY_CONTROLS controls;
  const std::string unknown = change_display_controls(controls, list);
  if (!unknown.empty()) ZENK_LOG(LOG_JOB, 1, "page_views: no view is called \"%s\"", unknown.c_str());
  return controls;
}

}  // namespace zenk
