// Words looked at as a whole, in the greys of the scan: a second opinion on those that letters one by one leave in
// doubt.
//
// For each of them the page's own text stands beside the likeliest words that the picture may show: of a dictionary,
// numbers, or any other. How well the picture fits each, what kind of words they are, and how sure the letters were,
// decide together.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "host/page/page.h"
#include "host/page/printed_text.h"
#include "host/text/dictionary.h"
#include "host/text/word_guesses.h"
#include "host/text/word_network.h"

namespace zenk {

class WHOLE_WORDS {
 public:
  // A word of the page, or two that stand side by side, and how far the neighbours in the line are.
  struct PLACE {
    std::size_t first = 0, end = 0;  // letters
    i32 before = 0, behind = 0;      // pixels
  };
  // One way to read a place; the first one is the page's own.
  struct TEXT {
    // The first three are of a dictionary. A line ends in the PART of a word and a hyphen.
    enum KIND : i32 { FREQUENT, RARE, RAREST, NUMBER, LIKE_A_WORD, OTHER, PART, KINDS };
    struct WORD {
      KIND kind = OTHER;
      i32 length = 0;
      i32 language = -1;  // of its dictionary
    };
    std::u16string text;
    f32 fit = 0;  // logarithm of how likely the picture shows it
    std::vector<WORD> words;
  };

  // Both must outlive it. The page shows the whole scan.
  WHOLE_WORDS(const CImage& scan, CPage& page);
  ~WHOLE_WORDS();

  bool can_look() const { return network_ != nullptr; }
  const std::vector<PLACE>& words() const { return words_; }
  // Words that letters alone leave in doubt.
  bool is_doubtful(const PLACE& word) const;
  // Both as one place, when they may be pieces of one word.
  std::optional<PLACE> torn(std::size_t first_word) const;
  // How likely the letters hold it to be right: the logarithm of the odds.
  f32 odds_of(const PLACE& word) const;

  // The page's own text alone where nothing can be better; none where it cannot be looked at.
  std::vector<TEXT> texts_of(const PLACE& place);
  // The letters of that text in the place that was looked at last. `chance`: that it is right.
  std::vector<LETTER> letters_of(const PLACE& place, const TEXT& text, f32 chance) const;

 private:
  WordPicture picture_of(const PLACE& place) const;
  bool is_raised(const PLACE& word) const;
  TEXT::WORD word_of(std::u16string_view text);
  std::span<const LETTER> letters_at(const PLACE& place) const;

  const CImage& scan_;
  CPage& page_;
  std::vector<PLACE> words_;
  std::shared_ptr<const WordNetwork> network_;
  std::vector<u8> wanted_;  // classes
  DICT_MGR dictionaries_;
  std::unique_ptr<PFSM_FACTORY> machines_;
  std::optional<WordView> view_;  // of the last place
};

// What speaks for a text. `odds`: those of the page's own letters.
inline constexpr std::size_t WHOLE_WORD_FEATURES = 20;
std::array<f32, WHOLE_WORD_FEATURES> features_of(const WHOLE_WORDS::TEXT& text, const WHOLE_WORDS::TEXT& own, f32 odds);

// The first letters of the doubtful words of which a look at the whole leaves no doubt: it confirms them, or knows
// better.
std::vector<std::size_t> settled_words(const CImage& scan, CPage& page);

// Gives the doubtful words of a page the text that they have as a whole, as the reading with this number. How many
// changed. `votes` takes what spoke for it, and still knows the words of others afterwards.
i32 take_whole_words(const CImage& scan, CPage& page, i32 reading, std::vector<WORD_VOTE>* votes = nullptr);

}  // namespace zenk
