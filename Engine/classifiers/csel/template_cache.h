// Numbers the letters of a page by their looks: prints of the same letter get the same number.
#pragma once

#include <span>

#include "Engine/classifiers/records/cps_record.h"

namespace zenk {

class PIXELS;

// Gives each letter without a template index the one of the template that it matches, or a new one. Stops behind the
// record CPS::END. Throws HaltError when a page starts within a page.
void setTemplIdx2CPS(const PIXELS& page, std::span<CPS> records);

// The end of a page: the next one counts from 1 again.
void tm_clear_templates();

}  // namespace zenk
