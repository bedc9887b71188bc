// What a cut is worth: tangents, shape, costs and value of chop points.
//
// A good cut is short, runs along the letters' slant, and joins two deep corners that turn inwards. Its quality factor
// says how good, lower is better; costs decide which points become partners, and the value, higher is better, ranks the
// cuts for the choppers. A trained model may add a score: 35577 times the logarithm of the share of such cuts that part
// two letters.
#pragma once

#include <limits>
#include <optional>
#include <span>

#include "Core/ocrclass/characters/class_index.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Engine/analysis/decision_table.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL;

// --- The trained model ---

struct CHOP_MODEL {
  CLASSIND classes;  // what the letter with the cut reads as
  bool loaded = false;
  DTABLE table;  // by class and shape feature
};
CHOP_MODEL& chop_model();  // the process has one; empty until the language pack has read it

void chop_model_free(CHOP_MODEL& model);
inline bool chop_model_loaded(const CHOP_MODEL& model) { return model.loaded; }
i32 chop_model_lookup(const CHOP_MODEL& model, i32 letter_class, i32 feature);
// 0, or -1 on failure, which leaves the model empty.
int chop_model_read(CHOP_MODEL& model, BIT_SERIAL& stream);
int chop_model_write(const CHOP_MODEL& model, BIT_SERIAL& stream);

// --- Geometry ---

// What cuts are measured by.
struct CUT_SCALE {
  i32 unit = 20;         // height of the small letters, in pixels
  I2COORD slant{0, -1};  // the way cuts should run, upwards
};

// How the way turns from u to v: 0 straight on, 1 a right angle to the right, -1 one to the left, 2 and -2 back.
// Seen from the ink, which lies on the left, corners that turn inwards are positive.
f32 turn_measure(I2COORD u, I2COORD v);
// The cost of a cut along d from a point with that direction: its squared length, with more for what leans away from
// the slant; -1 when it leans by more than 45 degrees or runs the other way.
i32 chop_dir_cost(I2COORD d, int direction, const CUT_SCALE& scale);
// Sets the directions in which the outline comes to the point and leaves it.
void chop_pt_tangents(CHOP_PT& chop, i32 unit);

// How far the parts on one side of a cut reach beyond it, as chain from a to e or as path of several cuts.
i32 chain_overhang(const CHOP_PT& a, const CHOP_PT* e);
struct CUT_ENDS {
  CHOP_PT* start = nullptr;
  CHOP_PT* end = nullptr;
};
i32 path_overhang(std::span<const CUT_ENDS> path);

// --- Scores ---

// The last point of the chain that begins at the point; null when it has no partner or the chain breaks off.
CHOP_PT* chop_chain_end(const CHOP_PT& start);
// The shape of the chain as one number, for the model; also kept in the point.
i32 chop_pt_feature(CHOP_PT& chop, i32 unit);
// The quality factor of the cut from a to `end`, or of a's own chain. `overhang` counts against it; without one it is
// taken from the points. The cut leaves a towards `near_start` and comes to its end from `near_end`, when these are
// given.
f32 chop_quality(const CHOP_PT& a, i32 unit, const CHOP_PT* end = nullptr, std::optional<i32> overhang = {},
                 const CHOP_PT* near_start = nullptr, const CHOP_PT* near_end = nullptr);
// The first asks the model, for a letter that reads so; without one it does what the second does, which sets value and
// partner cost.
void chop_pt_score(CHOP_PT& chop, const CHOICE& top_candidate, const CUT_SCALE& scale);
void chop_pt_score_geometry(CHOP_PT& chop, const CUT_SCALE& scale);

// --- Costs ---

inline constexpr i32 NO_CUT = std::numeric_limits<i32>::max();

// Of a cut to the partner, or to another point; -1 when it cannot run so.
i32 chop_pair_cost(const CHOP_PT& a, const CUT_SCALE& scale, const CHOP_PT* partner = nullptr);
struct CHAIN_COST {
  i32 cost = NO_CUT;  // of the way from end to end
  i64 links = 0;      // of all its cuts, summed

  bool operator<(const CHAIN_COST& other) const { return cost != other.cost ? cost < other.cost : links < other.links; }
};
CHAIN_COST chop_chain_cost(const CHOP_PT& a, const CUT_SCALE& scale);
CHAIN_COST chop_path_cost(std::span<const CUT_ENDS> path, const CUT_SCALE& scale);

}  // namespace zenk
