/*
 * Compares the mean densities of bold and regular, or italic and upright, words within a zone or a
 * line, and corrects the minority or the whole group. Sums are weighted by word length, so long
 * words count for more. Most corrections go through the votes of a word, which may use up a stored
 * vote for the other side before BOLD changes. Zones are runs of neighbouring words, so the words
 * must be in page order with those of one zone together.
 */
#include "Engine/fcon/bold/line_bold_rules.h"

#include <algorithm>
#include <span>

#include "Engine/fcon/bold/upright_test.h"
#include "Engine/fcon/bold/word_bold_rules.h"

namespace zenk {
namespace {

using WORDS = std::span<GALLEY_WORD>;

// Calls use(words) for each run of words of one zone.
template <class USE>
void for_each_zone(std::vector<GALLEY_WORD>& words, USE use) {
  // The inner loop first compares a word with itself, so a run has at least one word and the outer
  // loop moves on.
  for (std::size_t from = 0, end; from < words.size(); from = end) {
    for (end = from; end < words.size() && words[end].zone == words[from].zone;) ++end;
    use(WORDS(words).subspan(from, end - from));
  }
}

void vote(WORDS words, bool bold) {
  for (GALLEY_WORD& word : words) bold ? word_vote_bold(word) : word_vote_regular(word);
}

// Words of one kind: how many, how long, how dark.
struct SUM {
  // `votes` is filled by WEIGHTS alone, with bold votes for bold words and regular votes for
  // regular ones; in zone_italic_rule it stays 0.
  i32 words = 0, length = 0, votes = 0, testable = 0, upright = 0;
  f32 density = 0;

  void add(const GALLEY_WORD& word, f32 darkness) {
    ++words, length += word.length, density += static_cast<f32>(word.length * word.mean_density) * darkness;
    testable += word.slant_testable, upright += word.slant_upright;
  }
  // Words of length 4 at 30 and length 6 at 40 give 36. An empty sum gives 0, which callers must
  // read as no such words, not as light ones.
  f32 mean() const { return length ? density / static_cast<f32>(length) : 0; }
};

struct WEIGHTS {
  SUM bold, regular;

  explicit WEIGHTS(std::span<const GALLEY_WORD> words) {
    constexpr f32 OF_ITALICS = 1.1f;  // they are lighter by so much
    for (const GALLEY_WORD& word : words) {
      // The italic correction applies to bold words alone: a bold italic word of density 30 counts
      // as 33, a regular italic one as 30.
      if (word.has(GALLEY_WORD::BOLD))
        bold.add(word, word.has(GALLEY_WORD::ITALIC) ? OF_ITALICS : 1), bold.votes += word.bold_votes;
      else
        regular.add(word, 1), regular.votes += word.regular_votes;
    }
  }
};

void word_count_slant_letters(GALLEY_WORD& word, const GALLEY& galley) {
  word.slant_testable = word.slant_upright = 0;
  for (const GALLEY_LETTER& letter : galley.of(word)) {
    if (!(letter.slant_mark & GALLEY_LETTER::TESTABLE)) continue;
    ++word.slant_testable;
    word.slant_upright += letter.slant_mark & GALLEY_LETTER::IS_UPRIGHT ? 1 : 0;
  }
}

void set_slants(WORDS words, SLANT_STATE state, GALLEY& galley) {
  for (GALLEY_WORD& word : words) word_set_slant(word, state, galley);
}

}  // namespace

void zone_bold_by_letters(FCON_BOLD_CTX& context) {
  constexpr f32 LETTERS_FOR_EACH = 6.0f, IN_ZONE = 6.2f;
  const f32 letters = static_cast<f32>(context.galley.letters.size());
  // At most 6 letters of the page for one bold mark. A zone of 300 letters with 50 pieces of
  // evidence has 6.0 and turns bold; with 48 it has 6.25 and does not.
  if (context.bold_marks <= 0 || letters / static_cast<f32>(context.bold_marks) > LETTERS_FOR_EACH) return;
  for_each_zone(context.galley.words, [&](WORDS zone) {
    i32 length = 0, evidence = 0;
    for (const GALLEY_WORD& word : zone) length += word.length, evidence += word.bold_evidence;
    if (evidence <= 0 || static_cast<f32>(length) / static_cast<f32>(evidence) >= IN_ZONE) return;
    for (GALLEY_WORD& word : zone)
      if (word.regular_votes < 3) word.set(GALLEY_WORD::BOLD, true);
  });
}

void zone_bold_balance(FCON_BOLD_CTX& context, i32 page_density) {
  // Carried from zone to zone and not reset, so a zone is judged by what came before it and the
  // order of zones matters.
  bool page_is_darker = false;  // than a large zone without bold words
  for_each_zone(context.galley.words, [&](WORDS zone) {
    const auto [bold, regular] = WEIGHTS(zone);
    const f32 dark = bold.mean(), light = regular.mean();
    bool looks_at_page = true;
    // Without bold words `dark` is 0 and this fails. Otherwise bold that is light in itself and
    // hardly darker than the rest is voted down.
    if ((regular.words == 0 || dark < light + 5.0f) && dark > 20.0f && dark < 40.0f) {
      vote(zone, false);
    } else if (bold.words >= 7 && regular.words >= 8) {
      // Too alike to be two weights, so the zone gets one. Bold wins if it is at least as long and
      // regular votes are at most an eighth of its length: with 80 bold letters against 60, up to
      // 10 votes.
      if (dark < light + 1.7f) {
        vote(zone, !(bold.length < regular.length || regular.votes > bold.length / 8));
      } else if (page_is_darker && std::min(4, bold.votes / 8) > regular.votes && dark < light + 3.0f &&
                 bold.votes > (bold.length + regular.length) / 16) {
        vote(zone, true);
        looks_at_page = false;
      } else if (dark < light + 5.0f && (bold.length <= regular.length || bold.words / 3 < regular.words)) {
        // With regular words at 35, an italic of 36 is voted down (41.4 is below 42) and one of 37
        // is left alone. An upright word of 45 or more gets a mere vote, which its bold votes can
        // absorb; a lighter one loses BOLD at once.
        for (GALLEY_WORD& word : zone) {
          const f32 density = static_cast<f32>(word.mean_density);
          if (word.has(GALLEY_WORD::ITALIC)) {
            if (density * 1.15f < light + 7.0f) word_vote_regular(word);
          } else if (density >= light + 10.0f) {
            word_vote_regular(word);
          } else {
            word.set(GALLEY_WORD::BOLD, false);
          }
        }
      }
    }
    if (looks_at_page && !page_is_darker && regular.words > 70 && bold.words == 0 &&
        light + 3.0f < static_cast<f32>(page_density))
      page_is_darker = regular.length / 16 < regular.votes;
  });
}

void zone_italic_rule(FCON_BOLD_CTX& context) {
  GALLEY& galley = context.galley;
  for_each_zone(galley.words, [&](WORDS zone) {
    SUM italic, upright;
    i32 bold = 0;
    for (GALLEY_WORD& word : zone) {
      // Counting must come before word_set_slant below, which wipes the IS_UPRIGHT marks of the
      // letters that are counted here.
      word_count_slant_letters(word, galley);
      const bool is_italic =
          !word.has(GALLEY_WORD::UPRIGHT) && (word.has(GALLEY_WORD::ITALIC) || context.font_of(word).slant > 3);
      (is_italic ? italic : upright).add(word, 1);
      bold += word.has(GALLEY_WORD::BOLD);
      word_set_slant(word, is_italic ? SLANT_STATE::italic : SLANT_STATE::upright, galley);
    }
    const f32 dark = upright.mean(), light = italic.mean();
    // More than eight bold words for one that is not: 17 of 19 pass, 16 of 18 do not.
    const bool is_bold = bold > 8 * (static_cast<i32>(zone.size()) - bold);
    if (light > 0 && dark > 0 && is_bold && dark < light + 2.0f) {
      if (upright.words * 5 < italic.words) {
        if (dark > 50.0f && italic.upright < 3 && upright.upright < 2 && upright.words > 5)
          set_slants(zone, SLANT_STATE::italic, galley);
      } else if (dark > 50.0f && italic.upright > 30) {
        if (upright.upright > 100 && upright.testable * 3 < upright.upright * 4 && upright.words > 20)
          set_slants(zone, SLANT_STATE::upright, galley);
        return;
      }
    }
    // No letter of the zone showed upright stems. With 30 upright words it takes 11 italic ones,
    // and then at least 12 testable letters in both kinds, before the zone is made italic.
    if (italic.upright == 0 && upright.upright == 0 && std::min(10, upright.words / 3) < italic.words &&
        italic.words < italic.testable && italic.words < upright.testable)
      set_slants(zone, SLANT_STATE::italic, galley);
  });
}

void line_bold_contrast(FCON_BOLD_CTX& context, f32 factor) {
  // With more than one letter in twenty marked regular, the line contrast is not used.
  if (context.regular_marks > std::ssize(context.galley.letters) / 20) return;
  std::vector<GALLEY_WORD>& words = context.galley.words;
  for (std::size_t from = 0, end; from < words.size(); from = end) {
    for (end = from + 1; end < words.size() && !words[end - 1].has(GALLEY_WORD::ENDS_LINE);) ++end;
    const WORDS line = WORDS(words).subspan(from, end - from);
    const auto [bold, regular] = WEIGHTS(line);
    if (!bold.length || !regular.length || line.size() < 3) continue;
    const f32 dark = bold.mean(), light = regular.mean();
    const auto is_minority = [](const SUM& a, const SUM& b) {
      // Up to two words against more, or less than a third of the other's letters.
      return (a.words <= 2 && a.words < b.words) || 3 * a.length < b.length;
    };
    if (is_minority(bold, regular)) {
      // With a factor of 1.1 and regular words at 40, bold ones below 44 lose. They are voted down
      // twice, since the first vote may only use up a bold vote; two or more bold votes can still
      // hold the word.
      if (dark < light * factor || (bold.words == 1 && dark < light + factor))
        for (GALLEY_WORD& word : line)
          if (word.has(GALLEY_WORD::BOLD)) word_vote_regular(word), word_vote_regular(word);
    } else if (is_minority(regular, bold) && (dark < light * factor || (regular.words == 1 && dark < light + factor))) {
      for (GALLEY_WORD& word : line)
        if (!word.has(GALLEY_WORD::BOLD)) word_vote_bold(word);
    }
  }
}

}  // namespace zenk
