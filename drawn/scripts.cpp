/*
 * Keeps the characters of each alphabet and hands them out as views. The Latin one is a constant;
 * the three others are put together from its two ends, the ASCII part and the signs, with their
 * own letters between.
 */
#include "drawn/scripts.h"

#include <string>

namespace zenk::drawn {
namespace {

constexpr std::u16string_view LATIN =
    u"!\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`abcdefghijklmnopqrstuvwxyz{|}~"
    u"ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõöøùúûüýþÿŒœŸ"
    u"ĀāĂăĄąĆćČčĎďĐđĒēĖėĘęĚěĞğĢģĪīĮįİıĶķĹĺĻļĽľŁłŃńŅņŇňŐőŔŕŘřŚśŞşŠšŢţŤťŪūŮůŰűŲųŹźŻżŽžȘșȚț"
    u"¿¡«»“”‘’„–—•£€¢¥§°®©±½¼†";

// Pages in another script have plain Latin words, too, and all signs.
std::u16string with_ascii_and_signs(std::u16string_view letters) {
  // From ! to ~ there are 0x7f - 0x21 = 94 characters, and LATIN has to begin with exactly these.
  constexpr std::size_t ASCII_SIZE = 0x7f - u'!';
  std::u16string alphabet(LATIN.substr(0, ASCII_SIZE));
  alphabet += letters;
  // The signs run from ¿ to the end, so that character must stay first among them.
  return alphabet += LATIN.substr(LATIN.find(u'¿'));
}

}  // namespace

std::u16string_view letter_alphabet(Script script) {
  // Static, because the returned views point into these strings.
  static const std::u16string greek =
      with_ascii_and_signs(u"ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩαβγδεζηθικλμνξοπρστυφχψωςάέήίόύώϊϋΐΰΆΈΉΊΌΎΏΪΫ·");
  static const std::u16string cyrillic = with_ascii_and_signs(
      u"АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюяЁёЂђЃѓЄєЅѕІіЇїЈјЉљЊњЋћЌќЎўЏџҐґѐѝ№");
  static const std::u16string vietnamese = with_ascii_and_signs(
      u"àáãảạăằắẵẳặâầấẫẩậèéẽẻẹêềếễểệìíĩỉịòóõỏọôồốỗổộơờớỡởợùúũủụưừứữửựỳýỹỷỵđ"
      u"ÀÁÃẢẠĂẰẮẴẲẶÂẦẤẪẨẬÈÉẼẺẸÊỀẾỄỂỆÌÍĨỈỊÒÓÕỎỌÔỒỐỖỔỘƠỜỚỠỞỢÙÚŨỦỤƯỪỨỮỬỰỲÝỸỶỴĐ");
  switch (script) {
    case Script::GREEK:
      return greek;
    case Script::CYRILLIC:
      return cyrillic;
    case Script::VIETNAMESE:
      return vietnamese;
    default:
      return LATIN;
  }
}

}  // namespace zenk::drawn
