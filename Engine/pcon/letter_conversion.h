// How a page's letters are set: turns them into records, has these looked at, and keeps what is found in the letters.
#pragma once

#include <span>
#include <vector>

#include "Engine/classifiers/records/cps_record.h"
#include "host/page/page.h"

namespace zenk {

// The whole conversion of a page. Letters whose attributes are fixed keep them; on an error all letters do.
RECERR pcon1(CPage& page);

// A page's start, its letters with the breaks between them, its end and the end mark. Nothing without letters.
std::vector<CPS> Letter2CPS(std::span<const LETTER> letters, const CPage& page);

}  // namespace zenk
