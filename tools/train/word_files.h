// The step `words`: the English dictionary and the trigram scores of all languages.
#pragma once

#include <string>

namespace zenk {

void make_word_files(const std::string& knowledge);  // the folder that the files go to

}  // namespace zenk
