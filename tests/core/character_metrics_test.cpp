/*
 * Looks up the metric class of single characters and compares it with a table of expected values,
 * from Latin and Cyrillic letters to signs and symbols.
 */
#include "Core/ocrclass/characters/character_metrics.h"

#include <gtest/gtest.h>

using namespace zenk;

TEST(CharacterMetrics, EachKindOfCharacter) {
  struct Row {
    char16_t character;
    CHAR_METRIC metric;
  };
  // An empty pair of braces expects the default metric, as for the line break and the Chinese
  // character.
  const Row rows[] = {{u'a', {3, 3, 3, 2}},       {u'A', {2, 3, 2, 2}},  {u'l', {18, 14, 3, 2}},
                      {u'—', {19, 0, 20, 0}},     {u'€', {8, 0, 8, 0}},  {u'Ж', {2, 32, 2, 2}},
                      {u'ж', {3, 32, 3, 2}},      {u'\'', {5, 2, 5, 3}}, {u'¾', {4, 0, 4, 0}},
                      {u'■', {12, 0, 11, 0}},     {u'\n', {}},           {u'中', {}},
                      {u'\u017F', {3, 21, 3, 2}}, {u'\u203F', {}},       {u'\u2040', {}}};
  for (const Row& row : rows) EXPECT_EQ(char_metric_class(row.character), row.metric) << std::hex << int{row.character};
}
