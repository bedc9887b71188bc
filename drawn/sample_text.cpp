/*
 * Writes English prose from fixed lists of phrases and puts soft hyphens into its longer words.
 * Chance comes from the one dice_ that a Writer holds, so the order of calls, and of picks within
 * a call, decides what follows for a given seed. sentence() joins picks from several lists and
 * paragraph() joins sentences, while the essays take turns by the counter next_essay_. Sentences,
 * essays and list items pass through with_soft_hyphens() as their last step, which looks words up
 * in a table built from kDivided when it is first needed.
 */
#include "drawn/sample_text.h"

#include <algorithm>
#include <cctype>
#include <iterator>
#include <unordered_map>

namespace zenk::drawn {
namespace {

// A comma ends an essay, and literals with nothing between them are joined into one. A comma lost
// between two essays would make one long essay of them, and essay() would turn through eleven
// without complaint. Long words stay whole in narrow columns unless kDivided has their parts, so a
// new essay may need new entries there.
constexpr const char* kEssays[] = {
    "The library stands where the old rope works used to be, between the harbour and the market. Its reading room is "
    "long and narrow, because ropes were, and on a winter evening the lamps make a street of light along the tables. "
    "Nobody planned it that way. The town had a roof and no books, then books and no roof, and one wet autumn the two "
    "were brought together in a single week with the help of every cart that could be found.",

    "Rain is measured here every morning at seven. The gauge is a copper funnel over a bottle, and the method has not "
    "changed since 1874: pour the water into a glass, read the line, write the number down. Machines have come and "
    "gone. The copper funnel has been mended twice. When people ask how much it rains, the keeper opens the newest "
    "book and shows them, and when they ask whether it rained more in the past, he opens all the others.",

    "A good map leaves things out. The first surveyor drew every tree along the river, and his sheets are beautiful "
    "and "
    "of no use at all. The second drew only what a stranger would need: the roads, the bridges, the wells, the steep "
    "places where a cart must stop. His map was printed for sixty years. It hangs in the station today, worn pale in "
    "one spot where travellers put a finger to say that they are here.",

    "Printers count in points, bakers in ounces, sailors in knots, and each of them will tell you that the others have "
    "made it needlessly hard. The truth is that a measure fits the hand that uses it. A compositor who picks letters "
    "out of a case all day has no time for fractions. He needs a small thing to count by, and a way to fill the line.",

    "The ferry crosses eleven times a day, and twelve on market days. It carries bicycles, sheep, letters, the doctor, "
    "and once a piano that was played all the way across. There is talk of a bridge. There has been talk of a bridge "
    "for ninety years, and the ferryman, whose grandfather heard it first, says that he will believe in it when he can "
    "stand on it and look down at his boat.",

    "Apples keep best when they do not touch. Lay them on straw in a cool loft, stalk upwards, and look through them "
    "once a week; a single bad one will spoil its neighbours before you can smell it. The early kinds should be eaten "
    "by October. The late ones are hard and sour when they are picked, and it is only after the new year, when there "
    "is nothing else, that anyone finds out how good they are.",

    "In the spring the night train was taken off, and the town noticed for the first time that it had been asleep "
    "beside a railway. People woke at ten past two because nothing happened. After a month they had grown used to "
    "the quiet, and after a year the timetable was printed without the line at the bottom of the page that had said, "
    "in "
    "very small letters, that the train would stop if asked.",

    "The school clock is four minutes fast. Every head teacher has known it, and none has put it right, for a clock "
    "that is a little fast gets a good many children through the door in time. On the day of the great storm it "
    "stopped "
    "at twenty to nine, and that morning, with no hands to trust, the whole school arrived early.",

    "What is written down is not always what was said. The minutes of the council report that the question of the pump "
    "was discussed at length and then put off. Those who were there remember a broken chair, two resignations and a "
    "long speech about frogs. Both accounts are true. The minutes were kept by a man who had to sit beside the same "
    "people again in the following week.",

    "Bees do not care for dark clothes, loud voices or the smell of horses, and they know their keeper only as a calm "
    "shape that comes with smoke. A strong hive holds fifty thousand in June. By December a few thousand are left, "
    "packed in a ball around the queen, each one taking its turn on the cold outside and then moving in again towards "
    "the warmth.",

    "There are three ways over the hill. The road is the longest and goes round by the quarry. The footpath is steep, "
    "with stones set into it like stairs, and it was made by people who had goods to carry and no money for the toll. "
    "The third way is the bed of the stream, which is dry from July until the first heavy rain, and which only "
    "children and foxes use.",

    "A letter from here to the capital took nine days in 1790, three in 1840 and one in 1890, when it left at five in "
    "the afternoon and lay on a breakfast table the next morning. Answers came the same evening. It is easy to forget "
    "how quick paper could be, with enough trains, and enough people who were paid to run.",
};

// These can begin a sentence, so they carry a capital. Behind an opening, sentence() lowers it for
// entries that start with The, A, One or Every, and leaves it for Mrs Alder or Captain Vere. An
// entry with another common first word, say "Some farmers", needs that word added to the test
// there.
constexpr const char* kPeople[] = {"The council",
                                   "The harbour master",
                                   "Mrs Alder",
                                   "The new teacher",
                                   "The keeper of the museum",
                                   "Mr Lowe",
                                   "A group of students",
                                   "The oldest shop in the street",
                                   "The water company",
                                   "Dr Finch",
                                   "The ferryman",
                                   "The committee",
                                   "Every second household",
                                   "The editor of the weekly paper",
                                   "The station master",
                                   "Miss Quill",
                                   "The fire brigade",
                                   "A farmer from the upper valley",
                                   "The choir",
                                   "The baker in Mill Lane",
                                   "The surveyor",
                                   "Captain Vere",
                                   "The treasurer",
                                   "One of the neighbours",
                                   "The Ministry of Works",
                                   "The gardener",
                                   "The union of weavers",
                                   "A visitor from Eastmoor",
                                   "The judge",
                                   "The postman"};

// The past tense suits one person and a group alike, so a deed fits whichever subject is picked:
// "The judge" and "A group of students" can both have "planted a row of lime trees". Entries start
// small and end without a stop, because more may follow.
constexpr const char* kDeeds[] = {"opened a new reading room",
                                  "repaired the old bridge",
                                  "asked for a second opinion",
                                  "bought twelve wooden chairs",
                                  "planted a row of lime trees",
                                  "published the accounts",
                                  "wrote a long letter to the newspaper",
                                  "found a box of photographs",
                                  "counted the boats in the harbour",
                                  "painted the doors green",
                                  "explained the new timetable",
                                  "lost the key to the archive",
                                  "measured the depth of the river",
                                  "promised to lower the price of coal",
                                  "invited the whole neighbourhood",
                                  "moved the market to the square",
                                  "kept a careful record of the weather",
                                  "refused to sign the agreement",
                                  "took the first train home",
                                  "sold the horse and kept the cart",
                                  "read the report aloud",
                                  "changed the name of the street",
                                  "borrowed a ladder and forgot to return it",
                                  "gave a lecture on birds",
                                  "built a small workshop behind the house",
                                  "collected money for the hospital",
                                  "described the accident in detail",
                                  "closed the road to heavy traffic",
                                  "discovered a mistake in the map",
                                  "ordered five hundred copies",
                                  "translated the inscription",
                                  "won the prize for the best honey",
                                  "questioned the figures",
                                  "sent a telegram to the manufacturer",
                                  "delivered the parcels by hand",
                                  "raised the quarterly payment"};

// Set straight behind the deed, with a space and no comma. The two are picked apart from each
// other, so a new entry has to make sense after each of the deeds.
constexpr const char* kWhen[] = {"in the spring of 1912",        "on Monday morning",
                                 "before the harvest",           "at half past nine",
                                 "during the long winter",       "on 14 March",
                                 "after a short discussion",     "within three weeks",
                                 "at the end of the quarter",    "for the first time since 1887",
                                 "without any warning",          "just before midnight",
                                 "in a single afternoon",        "between June and September",
                                 "on the following day",         "at a cost of 350 pounds",
                                 "near the north gate",          "behind the town hall",
                                 "in front of a large audience", "with great patience"};

// Clauses for the forms 5 to 9 of sentence(), which supplies the comma before them and the stop
// after them.
constexpr const char* kWhy[] = {"because the river had risen again",
                                "although nobody had asked for it",
                                "and the newspapers took notice",
                                "which surprised everyone",
                                "so that the work could begin",
                                "but the result was not what had been expected",
                                "while the rest of the town was asleep",
                                "and it has worked ever since",
                                "as the law of 1903 requires",
                                "since there was no other way",
                                "though the experts disagreed",
                                "and 27 families signed the petition",
                                "which is more than can be said of the neighbours",
                                "until the money ran out",
                                "and nobody has complained so far",
                                "because the equipment had arrived too late",
                                "but only a small number of members agreed"};

// The quotation marks and the closing comma come from sentence(), so an entry ends bare. "You
// cannot hurry a river" is printed with a comma after "river" and then, say, "said Ruth Kemp."
constexpr const char* kSayings[] = {"We shall try again next year",     "It was never a question of money",
                                    "You cannot hurry a river",         "I have seen worse, and so have you",
                                    "The figures speak for themselves", "Someone ought to write this down",
                                    "That bridge will outlive us all",  "There is room for everyone",
                                    "Nothing was decided, and quickly", "Ask me again when the rain has stopped"};

// For forms 1 and 2 of sentence(), which adds the comma.
constexpr const char* kOpenings[] = {"Later",          "In fact",      "Once again", "As usual",
                                     "Two days later", "Not long ago", "By chance",  "Meanwhile"};

constexpr const char* kHeadlines[] = {"River Rises After a Week of Rain",
                                      "New Reading Room Opens",
                                      "Market Moves to the Square",
                                      "Bridge Closed Until April",
                                      "A Prize for the Best Honey",
                                      "Harbour Counts Its Boats",
                                      "Letters to the Editor",
                                      "Night Train Taken Off Again",
                                      "School Clock Put Right",
                                      "Council Puts Off Decision",
                                      "Old Maps Found in the Archive",
                                      "Price of Coal Falls",
                                      "Storm Damages Forty Roofs",
                                      "Choir Looks for New Voices",
                                      "Lime Trees for Mill Lane",
                                      "What the Gauges Say",
                                      "Ferry Carries a Piano",
                                      "Weather and Tides",
                                      "From the Upper Valley",
                                      "Notes and Notices"};

// First and last names are picked apart, so twelve of each make 144 people.
constexpr const char* kFirstNames[] = {"Anna",   "Edward", "Ruth", "Thomas", "Clara", "Hugh",
                                       "Martha", "Oliver", "Jane", "Walter", "Iris",  "Peter"};
constexpr const char* kLastNames[] = {"Alder",  "Lowe",   "Finch",  "Quill", "Vere",      "Marsh",
                                      "Whitby", "Thorne", "Jessop", "Kemp",  "Underwood", "Zeal"};

constexpr const char* kPlaces[] = {"Eastmoor",    "Lennford",  "Kirkby",     "Saltmouth",  "Oxley",   "Dunmere",
                                   "Quarry Hill", "Northgate", "Wells",      "Jura Point", "Fenwick", "Zoar",
                                   "Thornby",     "Ashcombe",  "Highbridge", "Muxton"};

// Entries may hold commas and figures, as in "rope, 40 metres": with_soft_hyphens() copies what is
// not a letter unchanged.
constexpr const char* kItems[] = {"two pairs of boots",
                                  "a lantern with oil for six hours",
                                  "copies of all letters",
                                  "the key to the north gate",
                                  "rope, 40 metres",
                                  "a list of the members",
                                  "bread, cheese and apples",
                                  "the minutes of the last meeting",
                                  "an umbrella",
                                  "three sharp pencils",
                                  "tickets for the ferry",
                                  "a map of the upper valley",
                                  "warm blankets",
                                  "the receipt from the workshop"};

// The parts of words from seven letters on, as a printer divides them.
constexpr const char* kDivided[] = {
    "ac-ci-dent",      "ac-counts",       "af-ter-noon",  "agree-ment",    "al-though",     "an-swers",
    "ar-chive",        "ar-rived",        "au-di-ence",   "beau-ti-ful",   "be-cause",      "be-lieve",
    "be-tween",        "bi-cy-cles",      "blan-kets",    "bor-rowed",     "break-fast",    "bri-gade",
    "cap-i-tal",       "cap-tain",        "care-ful",     "car-ries",      "chil-dren",     "col-lected",
    "com-mit-tee",     "com-pany",        "com-plained",  "com-pos-i-tor", "coun-cil",      "dam-ages",
    "de-cem-ber",      "de-cided",        "de-ci-sion",   "de-liv-ered",   "de-scribed",    "dis-agreed",
    "dis-cov-ered",    "dis-cussed",      "dis-cus-sion", "equip-ment",    "every-one",     "ex-pected",
    "ex-perts",        "ex-plained",      "fam-i-lies",   "ferry-man",     "fig-ures",      "fol-low-ing",
    "foot-path",       "frac-tions",      "gar-dener",    "grand-fa-ther", "hap-pened",     "har-bour",
    "har-vest",        "hos-pi-tal",      "house-hold",   "hun-dred",      "in-scrip-tion", "in-vited",
    "lan-tern",        "lec-ture",        "let-ters",     "li-brary",      "long-est",      "ma-chines",
    "man-u-fac-turer", "mean-while",      "mea-sure",     "mea-sured",     "meet-ing",      "mem-bers",
    "mid-night",       "min-istry",       "min-utes",     "mis-take",      "morn-ing",      "need-lessly",
    "neigh-bour-hood", "neigh-bours",     "news-pa-per",  "news-pa-pers",  "noth-ing",      "no-ticed",
    "no-tices",        "oc-to-ber",       "opin-ion",     "or-dered",      "out-live",      "out-side",
    "pa-tience",       "pay-ment",        "pen-cils",     "pe-ti-tion",    "pho-to-graphs", "post-man",
    "print-ers",       "pub-lished",      "quar-ter",     "quar-terly",    "ques-tion",     "ques-tioned",
    "rail-way",        "read-ing",        "re-ceipt",     "re-fused",      "re-mem-ber",    "re-paired",
    "re-quires",       "res-ig-na-tions", "sep-tem-ber",  "some-one",      "sta-tion",      "stu-dents",
    "sur-prised",      "sur-veyor",       "tele-gram",    "them-selves",   "thou-sand",     "tick-ets",
    "time-table",      "to-gether",       "to-wards",     "traf-fic",      "trans-lated",   "trav-ellers",
    "trea-surer",      "um-brella",       "up-wards",     "vis-i-tor",     "warn-ing",      "with-out",
    "work-shop",       "writ-ten"};

}  // namespace

// The remainder by twelve picks the essay: a counter at 29 gives essay 5, then 6, and so on to 11
// and round to 0. Twelve calls in a row bring no repeat, save where the u32 itself wraps. No dice
// are thrown here, so one essay more or less leaves the sentences after it as they were.
std::string Writer::essay() { return with_soft_hyphens(kEssays[next_essay_++ % std::size(kEssays)]); }

std::string Writer::sentence() {
  // One number fixes the shape. 0 is a saying with its speaker; 1 and 2 put an opening before
  // person, deed and time; 3 is person and deed alone; 4 adds the time; 5 to 9 add time and
  // reason. A larger range would bring more of the long form, since the last test below is form >
  // 4.
  const u32 form = dice_.below(10);
  std::string text;
  // A saying returns before anyone is picked from kPeople; its speaker comes from name() instead.
  if (form == 0) return with_soft_hyphens("\u201c" + std::string(any(kSayings)) + ",\u201d said " + name() + ".");
  // Picked before the opening, although it is printed after it. Swapping the two picks would give
  // other text for the same seed.
  std::string who = any(kPeople);
  if (form == 1 || form == 2) {
    text = std::string(any(kOpenings)) + ", ";
    // The space in each prefix makes it match a whole word. "The council" behind "Later, " becomes
    // "Later, the council", while "Dr Finch" matches nothing and keeps its capital.
    if (who.starts_with("The ") || who.starts_with("A ") || who.starts_with("One ") || who.starts_with("Every "))
      who[0] = static_cast<char>(std::tolower(who[0]));
  }
  text += who + ' ' + any(kDeeds);
  // Form 3 stops at the deed and gives the shortest sentences, such as "The choir published the
  // accounts."
  if (form != 3) text += std::string(" ") + any(kWhen);
  // Form 3 fails this test too, so a reason follows a time and not the bare deed. Form 7 may read:
  // "The gardener painted the doors green just before midnight, which surprised everyone."
  if (form > 4) text += std::string(", ") + any(kWhy);
  // Hyphens go in once the sentence is whole, so the phrase lists can stay plain text and the
  // lookup sees complete words.
  return with_soft_hyphens(text + '.');
}

// The space goes before each sentence but the first, so none trails at the end. Zero or a negative
// number gives an empty string. The sentences arrive with their soft hyphens, and no second pass
// is made here.
std::string Writer::paragraph(i32 sentences) {
  std::string text;
  for (i32 i = 0; i < sentences; ++i) text += (i ? " " : "") + sentence();
  return text;
}

// Goes out without soft hyphens, as name() and place() do, so a caller with a narrow column has to
// leave room for the longest word.
std::string Writer::headline() { return any(kHeadlines); }
std::string Writer::name() { return std::string(any(kFirstNames)) + ' ' + any(kLastNames); }
std::string Writer::place() { return any(kPlaces); }
std::string Writer::item() { return with_soft_hyphens(any(kItems)); }

std::string Writer::amount() {
  // The inner throw picks the range and the outer one the number: 1 to 99999, or 1 to 2999. Small
  // amounts thus turn up far more often than an even spread over the wide range would bring them.
  // Adding 1 keeps zero out.
  std::string digits = std::to_string(1 + dice_.below(dice_.below(2) ? 99999 : 2999));
  // Commas go in from the right, so an insertion does not move the places still to come. 12345 has
  // five digits: i starts at 2, gives 12,345 and ends at -1. For 999 it starts at 0 and the loop
  // is skipped. The cast to a signed number comes before the subtraction, since an unsigned 2 - 3
  // would wrap to a huge number.
  for (i32 i = static_cast<i32>(digits.size()) - 3; i > 0; i -= 3) digits.insert(static_cast<size_t>(i), ",");
  return digits;
}

// Splits the text into runs of letters, swaps the runs that the table knows for their marked form
// and copies the rest. The marks take up bytes but are not seen unless a line breaks there, so
// size() of the result says little about its printed width.
std::string with_soft_hyphens(std::string_view text) {
  // The lambda runs once, on the first call, and the language guards that run if several threads
  // arrive together. Afterwards the map is only read.
  static const auto parts = [] {
    std::unordered_map<std::string, std::string> map;
    for (std::string_view divided : kDivided) {
      std::string whole, marked;
      // One entry gives both key and value: "coun-cil" makes the key "council" and, as its value,
      // the same word with a soft hyphen after the n. The plain hyphen is a mark for this loop and
      // goes into neither.
      for (const char c : divided) {
        if (c == '-') {
          marked += "\u00ad";
        } else {
          whole += c, marked += c;
        }
      }
      // emplace keeps what is there, so of two entries for the same word the earlier one counts.
      // Entries have to be in lower case, because the lookup is.
      map.emplace(std::move(whole), std::move(marked));
    }
    return map;
  }();
  // word holds the letters as written, low the same letters in lower case for the lookup. They
  // grow together and are emptied together.
  std::string result, word, low;
  auto end_word = [&] {
    // The length test holds back a short word even if somebody adds it to kDivided. The shortest
    // entries there have seven letters, so they all pass.
    if (const auto found = parts.find(low); word.size() >= 7 && found != parts.end()) {
      // The first letter comes from the text and the rest from the table, from position 1 on, so
      // "Council" keeps its large C. This relies on entries that begin with a letter and not with
      // a hyphen.
      result += word[0];
      result.append(found->second, 1);
    } else {
      // Words not in the table go through as written. So does an empty one, as when a space
      // follows a comma and nothing has been collected.
      result += word;
    }
    word.clear(), low.clear();
  };
  for (const char c : text) {
    // The cast is needed because a negative char, as a byte of a curly quotation mark may be, is
    // no legal argument for isalpha. In the standard C locale such bytes are not letters and are
    // copied one by one below. A plain hyphen or an apostrophe ends a word too.
    if (std::isalpha(static_cast<unsigned char>(c))) {
      word += c, low += static_cast<char>(std::tolower(c));
    } else {
      // The collected word has to go out before the character that ended it.
      end_word();
      result += c;
    }
  }
  // A text may end in a letter. Without this call "warm blankets" would come back as "warm ".
  end_word();
  return result;
}

}  // namespace zenk::drawn
