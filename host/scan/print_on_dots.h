// Tells print from the dots that it stands on. Private to host/.
#pragma once

#include <vector>

#include "host/image/image.h"

namespace zenk {

// A step by which the dots of a screen come to lie on dots again.
struct ScreenStep {
  i32 x = 0, y = 0;  // pixels
};

// The steps of the screen that the samples show, which are squares of one size without print, or nearly; none when its
// dots lie about. Those that led from dots to dots in another part of the page are `known`, and are tried first.
std::vector<ScreenStep> find_screen_steps(const CImage& image, const std::vector<tagRECT>& samples,
                                          const std::vector<ScreenStep>& known);

// The length that hardly any dot exceeds, in pixels along a row.
i32 measure_dot_length(const CImage& image, const std::vector<tagRECT>& samples);

// Both leave in `area`, a piece of the page with nothing beside the dots, what is print. What stands on a dot is print
// when there is print on both sides of it. `screen`, of the same size, is set where there are dots for certain, or
// print on them: at the edges of an area steps lead astray. After a yes of `stopped` the print is not whole.
void keep_print_on_screen(CImage& area, const CImage& screen, const std::vector<ScreenStep>& steps, i32 dot_length,
                          bool (*stopped)());
// For dots that lie about: print is what holds lines longer than any in the samples.
void keep_print_on_dither(CImage& area, const CImage& page, const std::vector<tagRECT>& samples, bool (*stopped)());

// Cuts the print from the greys of an area whose dots are so fine that a slight blur makes an even grey of them; false
// when they are coarser. `samples` are parts of it without print.
bool cut_print_on_even_grey(CImage grey, const std::vector<tagRECT>& samples, CImage& print);

}  // namespace zenk
