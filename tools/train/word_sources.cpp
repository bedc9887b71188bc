#include "tools/train/word_sources.h"

#include <fstream>
#include <map>
#include <stdexcept>
#include <string_view>

namespace zenk {
namespace {

constexpr const char* ENGLISH_FOLDER = "/usr/share/dict/scowl/";
constexpr const char* ENGLISH_KINDS[] = {"english", "american", "british"};

// Of two letters nearly everything is an abbreviation somewhere, and each of them makes a misread word look right.
constexpr std::string_view TWO_LETTERS =
    " ah am an as at ax be by de do eh el en et ex go ha he hi ho if in is it la le lo ma me my no of oh ok on or ox "
    "pa "
    "pi re so to un up us van von we ye vs Ed Jo Al Di Le La De El St Mr Ms Dr Jr Sr PM AM TV UK US EU UN CD PC ID OK "
    "AD BC CV DC GP HQ IQ IT LA MP NY PR VP ii iv vi ix xi xv xx ";

// Invoices, receipts and letterheads are full of these, and general lists lack them.
constexpr const char* BUSINESS_WORDS[] = {
    "AUD",  "Bhd", "CHF", "EUR",  "GBP", "GST",   "GmbH",  "IBAN", "LLC",  "POS",  "Pte",     "Pty",
    "SGD",  "SKU", "Sdn", "UOM",  "USD", "acct",  "admin", "amt",  "attn", "auth", "barcode", "btl",
    "cafe", "chg", "chk", "cont", "ctn", "cust",  "desc",  "encl", "excl", "ext",  "gms",     "hotline",
    "incl", "inv", "kgs", "lbs",  "ltr", "mfg",   "nett",  "pax",  "pcs",  "pkg",  "pkt",     "pkts",
    "plc",  "pls", "qty", "svc",  "tel", "trans", "trx",   "txn"};

// Receipts in English come from Malaysia, too: its currency, what its addresses are made of, and what is eaten there.
constexpr const char* MALAYSIAN_WORDS[] = {
    "Alam",       "Ampang",    "Bahru",    "Bandar",  "Bangi",    "Batu",    "Bukit",         "Bunga",
    "Cheras",     "Damansara", "Darul",    "Desa",    "Ehsan",    "Impian",  "Indah",         "Industri",
    "Ipoh",       "Jalan",     "Jaya",     "Jln",     "Johor",    "Kajang",  "Kampung",       "Kedah",
    "Kedai",      "Kembangan", "Kepong",   "Kinrara", "Klang",    "Kota",    "Kuala",         "Lorong",
    "Lumpur",     "Maju",      "Melaka",   "Merdeka", "Mewah",    "Muda",    "Nasi",          "Negeri",
    "Pahang",     "Pandan",    "Pasar",    "Penang",  "Perak",    "Perdana", "Perindustrian", "Permai",
    "Perniagaan", "Persiaran", "Petaling", "Pinang",  "Puchong",  "Pulau",   "Puteri",        "Putra",
    "RM",         "Rakyat",    "Rawang",   "Raya",    "Restoran", "Runcit",  "Seksyen",       "Selangor",
    "Sembilan",   "Semenyih",  "Sentosa",  "Sentral", "Sentul",   "Sepang",  "Serdang",       "Seremban",
    "Seri",       "Setia",     "Shah",     "Sri",     "Subang",   "Sungai",  "Syarikat",      "Taman",
    "Utama",      "Wangsa",    "Wilayah",  "ais",     "ayam",     "baki",    "bungkus",       "cukai",
    "daging",     "goreng",    "ikan",     "jumlah",  "kasih",    "kopi",    "kosong",        "lemak",
    "makanan",    "mee",       "minuman",  "roti",    "tarik",    "teh",     "telur",         "terima",
    "tunai"};

// What is written short is met more often than it is counted: in timetables and dictionaries, below pictures, in
// addresses and dates.
constexpr const char* SHORT_FORMS[] = {"Apr", "Aug",  "Dec", "Feb",  "Fri", "Inc",    "Jan",  "Jul", "Jun",
                                       "Ltd", "Mar",  "Mon", "Nov",  "Oct", "Sat",    "Sep",  "St",  "Sun",
                                       "Thu", "Tue",  "Wed", "adj",  "adv", "approx", "arr",  "dep", "etc",
                                       "fig", "figs", "hrs", "ibid", "max", "min",    "mins", "vol", "vs"};

// What notes and references of books are made of.
constexpr const char* REFERENCES[] = {
    "Bibl", "Cf",   "Chas", "Chron", "Cor", "Deut", "Edw",  "Eng",   "Esq",   "Exod", "Ezek", "Gen",  "Geo",   "Heb",
    "Hist", "Hon",  "Ibid", "Isa",   "Jas", "Jer",  "Josh", "Journ", "Lev",   "Lond", "MSS",  "Matt", "Neh",   "Num",
    "Phil", "Proc", "Prov", "Psa",   "Rev", "Rom",  "Sam",  "Soc",   "Thess", "Thos", "Tim",  "chap", "chaps", "cit",
    "eds",  "fol",  "fols", "foll",  "lib", "loc",  "pp",   "sect",  "seq",   "sqq",  "tom",  "viz",  "vols"};

// Of names and learned phrases.
constexpr const char* PARTICLES[] = {"al", "de", "del", "der", "des", "du", "el", "et", "las", "los", "van", "von"};

bool is_word(const std::string& word) {
  if (word.size() >= 2 && word.compare(word.size() - 2, 2, "'s") == 0) return false;  // a rule of the word machine
  if (word.size() == 1) return word == "a" || word == "A" || word == "I";
  return word.size() > 2 || TWO_LETTERS.find(' ' + word + ' ') != TWO_LETTERS.npos;
}

using WORDS = std::map<std::string, char>;  // with how rare they are, as WORD_LIST reads it

// `capitals`: only words that begin with one.
void add_list(const std::string& name, char rarity, WORDS& words, bool capitals = false) {
  std::ifstream file(ENGLISH_FOLDER + name);
  for (std::string word; std::getline(file, word);)
    if (is_word(word) && (!capitals || (word[0] >= 'A' && word[0] <= 'Z'))) words.emplace(word, rarity);
}

}  // namespace

std::vector<std::string> english_dictionary() {
  WORDS words;
  // From the smallest lists on, which hold the most frequent words.
  for (const char* size : {"10", "20", "35", "40", "50", "55", "60"}) {
    const char rarity = size[0] <= '2' ? '0' : size[0] <= '4' ? '1' : '2';
    for (const std::string kind : ENGLISH_KINDS) {
      add_list(kind + "-words." + size, rarity, words);
      add_list(kind + "-contractions." + size, rarity, words);
      if (size[0] != '6') {
        add_list(kind + "-upper." + size, rarity, words);
        add_list(kind + "-proper-names." + size, rarity, words);
      }
      add_list(kind + "-abbreviations." + size, rarity, words, size[0] >= '5');
    }
  }
  if (words.size() < 50000) throw std::runtime_error("the English words are missing: install scowl");
  WORDS numerals;
  add_list("special-roman-numerals.35", '1', numerals);
  for (const auto& [small, rarity] : numerals) {
    std::string numeral = small;
    for (char& c : numeral) c = static_cast<char>(c - 'a' + 'A');
    if (numeral.find_first_not_of("IVX") == numeral.npos) words.emplace(numeral, rarity);
  }
  for (const char* particle : PARTICLES) words.emplace(particle, '2');
  for (const char* word : REFERENCES) words[word] = '0';
  for (const char* word : BUSINESS_WORDS) words.emplace(word, '1');
  for (const char* word : MALAYSIAN_WORDS) words.emplace(word, '1');
  for (const char* word : SHORT_FORMS) words[word] = '0';
  std::vector<std::string> lines;
  for (const auto& [word, rarity] : words) lines.push_back(word + '\t' + rarity);
  return lines;
}

}  // namespace zenk
