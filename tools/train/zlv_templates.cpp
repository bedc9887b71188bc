/*
 * Picks templates for each character by clustering its samples. Entries are grouped by code; for
 * each code, starts are spread out, then letters are gathered around the nearest middle and the
 * middles are moved, for a few rounds. The final middles become templates with a distance limit
 * taken from their own members. Characters are worked on in parallel, and the results are joined
 * in the order of their codes before one template is moved to a fixed place.
 */
#include "tools/train/zlv_templates.h"

#include <algorithm>
#include <bit>
#include <map>

#include "Engine/classifiers/zlv/shapes/template_search.h"
#include "drawn/dice.h"

namespace zenk::train {
namespace {

using Entries = std::vector<ZLV_TEMPLATE_ENTRY>;

// Members are places in the entries of one character, as is the middle, so those entries must not
// be reordered while clusters exist.
struct Cluster {
  size_t middle = 0;  // place of its template
  std::vector<size_t> members;
};

// The next template is drawn by how far a letter lies from those before.
std::vector<Cluster> spread_out_starts(const Entries& entries, size_t count, drawn::Dice& dice) {
  std::vector<Cluster> clusters{{dice.below(static_cast<u32>(entries.size())), {}}};
  std::vector<u64> nearest(entries.size(), ~u64{0});
  while (clusters.size() < count) {
    u64 sum = 0;
    for (size_t i = 0; i < entries.size(); ++i) {
      const u64 distance = static_cast<u64>(zlv_template_distance(entries[i], entries[clusters.back().middle]));
      // Weights are squared distances to the nearest start: a letter at distance 10 is 25 times as
      // likely to be drawn as one at distance 2.
      sum += nearest[i] = std::min(nearest[i], distance * distance);
    }
    // Every letter coincides with a start already, so there are fewer clusters than asked for.
    if (sum == 0) break;
    // Walks along the weights until the drawn place is used up. With weights 0, 4, 9 and place 5,
    // it passes the first two and chooses the third.
    u64 place = static_cast<u64>(dice.unit() * static_cast<f64>(sum));
    size_t chosen = 0;
    while (chosen + 1 < entries.size() && place >= nearest[chosen]) place -= nearest[chosen++];
    clusters.push_back({chosen, {}});
  }
  return clusters;
}

void gather(const Entries& entries, std::vector<Cluster>& clusters) {
  for (Cluster& cluster : clusters) cluster.members.clear();
  for (size_t i = 0; i < entries.size(); ++i)
    std::ranges::min_element(clusters, {}, [&](const Cluster& cluster) {
      return zlv_template_distance(entries[i], entries[cluster.middle]);
    })->members.push_back(i);
  // Of two middles at the same distance the earlier cluster gets the letter, so a cluster can end
  // up empty. It must go, as find_middle would have nothing to choose from.
  std::erase_if(clusters, [](const Cluster& cluster) { return cluster.members.empty(); });
}

// The member with the shortest way to some of the others.
void find_middle(const Entries& entries, Cluster& cluster) {
  constexpr size_t MOST_COMPARED = 150;
  // Keeps the work to at most 150 by 150 distances: 3000 members give a step of 21 and 143
  // compared.
  const size_t step = cluster.members.size() / MOST_COMPARED + 1;
  i64 shortest = -1;
  for (size_t i = 0; i < cluster.members.size(); i += step) {
    i64 sum = 0;
    for (size_t j = 0; j < cluster.members.size(); j += step)
      sum += zlv_template_distance(entries[cluster.members[i]], entries[cluster.members[j]]);
    if (shortest < 0 || sum < shortest) shortest = sum, cluster.middle = cluster.members[i];
  }
}

Entries templates_of(const Entries& entries, size_t count, drawn::Dice& dice) {
  constexpr int ROUNDS = 4;
  constexpr size_t FEWEST = 3;  // a smaller cluster is an accident of damage
  constexpr f64 KEPT = 0.95;    // share of a cluster within the limit
  std::vector<Cluster> clusters = spread_out_starts(entries, count, dice);
  for (int round = 0; round < ROUNDS; ++round) {
    gather(entries, clusters);
    for (Cluster& cluster : clusters) find_middle(entries, cluster);
  }
  // The last round moved the middles after gathering, so the members are gathered again for the
  // limits to fit the final middles.
  gather(entries, clusters);
  Entries templates;
  for (const Cluster& cluster : clusters) {
    if (cluster.members.size() < FEWEST && clusters.size() > 1) continue;
    std::vector<i32> distances;
    for (const size_t member : cluster.members)
      distances.push_back(zlv_template_distance(entries[member], entries[cluster.middle]));
    // Rounded down: of 11 distances this is place 9, the second largest, so one far member doesn't
    // widen the limit.
    const auto limit = distances.begin() + static_cast<std::ptrdiff_t>(KEPT * static_cast<f64>(distances.size() - 1));
    std::ranges::nth_element(distances, limit);
    constexpr i32 LEAST_LIMIT = 12, MOST_LIMIT = 255;
    templates.push_back(entries[cluster.middle]);
    templates.back().limit = static_cast<u8>(std::clamp(*limit, LEAST_LIMIT, MOST_LIMIT));
  }
  return templates;
}

// In the grid an upright bar looks like a dash; the search takes the template at this place for it instead.
void put_bar_in_place(ZLV_TEMPLATE_SET& set) {
  constexpr size_t PLACE_OF_BAR = 59;
  const auto ink = [](const ZLV_TEMPLATE_ENTRY& entry) {
    int sum = 0;
    for (const u8 bits : entry.bits) sum += std::popcount(bits);
    return entry.character() == 'l' ? sum : -1;
  };
  if (set.templates.size() > PLACE_OF_BAR)
    std::iter_swap(set.templates.begin() + PLACE_OF_BAR, std::ranges::max_element(set.templates, {}, ink));
}

}  // namespace

ZLV_TEMPLATE_SET fit_zlv_templates(const std::vector<const ZlvSample*>& samples, size_t most, drawn::Crew& crew) {
  constexpr size_t MOST_SAMPLES = 3000;
  std::map<u16, Entries> by_code;
  for (const ZlvSample* sample : samples)
    if (Entries& entries = by_code[sample->code]; sample->code != ZLV_SPLIT && entries.size() < MOST_SAMPLES) {
      entries.push_back(sample->entry);
      entries.back().code = sample->code;
    }
  // Split samples made an empty group above; without this, entries[0] below would read from
  // nothing.
  by_code.erase(ZLV_SPLIT);
  std::vector<Entries> characters, templates(by_code.size());
  for (auto& [code, entries] : by_code) characters.push_back(std::move(entries));
  crew.run(static_cast<i32>(characters.size()), [&](i32 item) {
    const Entries& entries = characters[static_cast<size_t>(item)];
    // The seed is the character's own code, so its draws don't depend on which thread takes it or
    // when.
    drawn::Dice dice(entries[0].code);
    templates[static_cast<size_t>(item)] = templates_of(entries, entries[0].code < 0x80 ? most : most / 2, dice);
  });
  ZLV_TEMPLATE_SET set;
  for (const Entries& entries : templates) set.templates.insert(set.templates.end(), entries.begin(), entries.end());
  // Only now, since the place is counted through the joined set and not within one character.
  put_bar_in_place(set);
  return set;
}

}  // namespace zenk::train
