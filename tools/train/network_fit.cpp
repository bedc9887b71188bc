/*
 * Fits a network in batches: the weights are drawn or taken over, adjusted step by step, and
 * copied out without padding. In each step the slices of a batch go forwards and backwards on the
 * crew's threads, each in its own rows of the shared values and errors. Only then are the weights
 * adjusted, in blocks of rows that read the whole batch. The two stages must not overlap, since
 * the second overwrites weights that the first reads. A second, transposed copy of a layer's
 * weights serves the way back and has to follow every change that the way back will see.
 */
#include "tools/train/network_fit.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <numeric>

#include "drawn/crew.h"
#include "drawn/dice.h"
#include "host/base/steady_math.h"
#include "host/base/wide_code.h"
#include "tools/train/products.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

// A batch is 12 slices: 384 samples, or 768 when learning on. Slices are not counted by threads,
// so the window's gradients are added up in the same groups whatever the size of the crew. No
// slice may exceed LARGER_SLICE, which sizes an array in Fitter::learn.
constexpr i32 SLICE = 32, LARGER_SLICE = 64, SLICES = 12;  // samples; the larger one when a network learns on
constexpr f32 TOP_RATE = 0.0018f, TOP_RATE_LEARNING_ON = 0.0007f, LAST_RATE_SHARE = 0.004f, WEIGHT_DECAY = 1e-5f;
constexpr f32 BENT_DECAY = 0.01f;  // these are rounded to bytes, which leaves large weights no room
constexpr i32 WARM_UP_STEPS = 200;
constexpr size_t BATCHES_A_LINE = 2000;  // of progress

constexpr i32 LANE = PRODUCT_LANE;

// The factors make up for means and squares that start at zero. In step 1 a mean is a tenth of the
// gradient and mean_factor is 1 / (1 - 0.9) = 10, which gives the gradient itself.
struct AdamStep {
  f32 rate = 0, mean_factor = 1, square_factor = 1, decay = WEIGHT_DECAY;
};

// One step of Adam. In the first, the corrected mean is g and the root of the corrected square is
// |g|, so a value moves by about the rate, however large its gradient. The decay pulls at the
// value directly and doesn't pass through the means.
ZENK_WIDE void adjust(const AdamStep& step, const f32* gradients, i32 count, f32* values, f32* means, f32* squares) {
  constexpr f32 MEAN_SHARE = 0.1f, SQUARE_SHARE = 0.001f;
  for (i32 i = 0; i < count; ++i) {
    means[i] += MEAN_SHARE * (gradients[i] - means[i]);
    squares[i] += SQUARE_SHARE * (gradients[i] * gradients[i] - squares[i]);
    // The 1e-8 keeps 0 / 0 out: where gradient, mean and square are zero the stride is 0, and
    // without decay the value stays exactly as it was. Learning only new outputs depends on that.
    const f32 stride = means[i] * step.mean_factor / (std::sqrt(squares[i] * step.square_factor) + 1e-8f);
    values[i] -= step.rate * (stride + step.decay * values[i]);
  }
}

// With the largest taken off first, the largest result is exp(0) = 1. So nothing overflows, and
// the sum that judge divides by is at least 1.
ZENK_WIDE void raise_all(f32* values, i32 count, f32 largest) {
  for (i32 i = 0; i < count; ++i) values[i] = steady_expf(values[i] - largest);
}

constexpr f32 MOST_CERTAIN = 30;  // exp of more is too large

// 1 - 2 / (1 + exp(2x)) is 0 for x = 0. The clamp keeps the power at exp(60), about 1e26, which an
// f32 holds, and loses nothing, since an f32 tanh is already 1 at 30.
ZENK_WIDE void bend_all(f32* values, i32 count) {  // tanh
  for (i32 i = 0; i < count; ++i)
    values[i] = 1 - 2 / (1 + steady_expf(2 * std::clamp(values[i], -MOST_CERTAIN, MOST_CERTAIN)));
}

// --- The network ---

constexpr i32 padded(i32 count) { return (count + LANE - 1) / LANE * LANE; }

// Biases are the weights of one more input, which is always 1. Rows are padded with zeros, which stay zeros.
struct Layer {
  // With 256 values and 192 results, `inputs` is 257, `width` 192 and `turned_width` 272.
  i32 inputs, outputs, width;  // `inputs` counts the 1, `width` is the padded number of outputs
  std::vector<f32> weights;    // a row of outputs for each input
  // The same weights transposed, for the way back. It goes stale with each change of `weights`
  // until turn() has copied the changed rows.
  std::vector<f32> turned;     // a row of inputs for each output
  i32 turned_width;
  std::vector<f32> means, squares;  // of the gradients

  Layer(i32 values, i32 results, f32 reach, drawn::Dice& dice)
      : inputs(values + 1), outputs(results), width(padded(results)), turned_width(padded(inputs)) {
    weights.resize(static_cast<size_t>(inputs) * static_cast<size_t>(width));
    turned.resize(static_cast<size_t>(width) * static_cast<size_t>(turned_width));
    means.resize(weights.size()), squares.resize(weights.size());
    // Stops before the last input, so biases start at 0. The order of the loops decides which
    // weight gets which throw of the dice, and so belongs to what a seed means.
    for (i32 i = 0; i < values; ++i)
      for (i32 j = 0; j < outputs; ++j) weights[at(i, j)] = static_cast<f32>(dice.between(-1, 1)) * reach;
    turn(0, inputs);
  }
  size_t at(i32 input, i32 output) const {
    return static_cast<size_t>(input) * static_cast<size_t>(width) + static_cast<size_t>(output);
  }
  // The given layer must have the same sizes, since its rows are found by this layer's `outputs`.
  // Its rows have no padding, these have. Means and squares aren't touched.
  void take(const FittedLayer& layer) {
    for (i32 i = 0; i < inputs; ++i) {
      // The last input is the constant 1, so its row comes from the biases.
      const auto row =
          i + 1 < inputs ? layer.weights.begin() + static_cast<std::ptrdiff_t>(i) * outputs : layer.biases.begin();
      std::copy_n(row, outputs, weights.begin() + static_cast<std::ptrdiff_t>(at(i, 0)));
    }
    turn(0, inputs);
  }
  // Copies the rows of some inputs only. Blocks of different inputs write different columns of
  // `turned`, so threads can do this side by side.
  void turn(i32 from, i32 to) {
    for (i32 j = 0; j < outputs; ++j)
      for (i32 i = from; i < to; ++i)
        turned[static_cast<size_t>(j) * static_cast<size_t>(turned_width) + static_cast<size_t>(i)] = weights[at(i, j)];
  }
};

// Its weights are a row of kinds for each cell, then their biases.
class WindowFit {
 public:
  WindowFit(const PictureWindow& window, drawn::Dice& dice)
      : window_(window),
        patch_(padded(window.cells() + 1)),
        weights_(static_cast<size_t>((window.cells() + 1) * KINDS)),
        means_(weights_.size()),
        squares_(weights_.size()),
        gradients_(SLICES, weights_) {
    // Even throws within ±reach have a variance of reach² / 3, here 2 / cells, the usual start for
    // rectified values.
    const f32 reach = std::sqrt(6.f / static_cast<f32>(window.cells()));
    for (i32 i = 0; i < window.cells() * KINDS; ++i)
      weights_[static_cast<size_t>(i)] = static_cast<f32>(dice.between(-1, 1)) * reach;
  }

  // The result is KINDS values for each place, row of places after row of places. Negative ones
  // become 0, which learning has to heed on the way back.
  void look(const f32* picture, f32* seen) const {
    // The two numbers behind a left matrix's pointer are the distances from row to row and from
    // column to column. Swapping them, as learn does, reads the same patches transposed.
    multiply({patches_of(picture), patch_, 1}, weights_.data(), KINDS, places(), window_.cells() + 1, KINDS, seen,
             KINDS);
    for (i32 i = 0; i < window_.seen(); ++i) seen[i] = std::max(0.f, seen[i]);
  }

  // Has to come before a slice's first learn in every batch, because learn adds to what is there.
  void start(i32 slice) { std::ranges::fill(gradients_[static_cast<size_t>(slice)], 0.f); }
  // `errors`: the gradients of what was seen of the picture.
  void learn(i32 slice, const f32* picture, const f32* errors) {
    thread_local std::vector<f32> part;
    part.resize(weights_.size());
    // Each cell's row gathers its value times the errors, over all places. The patches are cut out
    // again, as the thread's buffer has held other samples since look.
    multiply({patches_of(picture), 1, patch_}, errors, KINDS, window_.cells() + 1, places(), KINDS, part.data(), KINDS);
    // Each slice has sums of its own, so threads need no lock here.
    auto& sums = gradients_[static_cast<size_t>(slice)];
    for (size_t i = 0; i < sums.size(); ++i) sums[i] += part[i];
  }
  // Runs on one thread once all slices are done, and adds them up in their order, not in that in
  // which they finished: sums of floats depend on it. The total lies in slice 0 until start clears
  // it.
  void adjust_all(const AdamStep& step) {
    auto& sums = gradients_[0];
    for (size_t slice = 1; slice < gradients_.size(); ++slice)
      for (size_t i = 0; i < sums.size(); ++i) sums[i] += gradients_[slice][i];
    adjust(step, sums.data(), static_cast<i32>(sums.size()), weights_.data(), means_.data(), squares_.data());
  }

  // The biases go right behind the weights, as the row of the last input.
  void take(const FittedLayer& layer) {
    std::ranges::copy(layer.biases, std::ranges::copy(layer.weights, weights_.begin()).out);
  }
  FittedLayer result() const {
    const auto biases = weights_.end() - KINDS;
    return {window_.cells(), KINDS, {weights_.begin(), biases}, {biases, weights_.end()}};
  }

 private:
  static constexpr i32 KINDS = PictureWindow::KINDS;
  // The window's rows go to multiply without padding, so they have to fill whole lanes.
  static_assert(KINDS == LANE);

  i32 places() const { return window_.places * window_.places; }

  // A row for each place: the cells in the window, and a 1 for the biases.
  const f32* patches_of(const f32* picture) const {
    // Belongs to the thread: the next call on it overwrites what the returned pointer shows. It is
    // cleared each time, so cells beyond the picture's edges count as 0.
    thread_local std::vector<f32> patches;
    patches.assign(static_cast<size_t>(places() * patch_), 0.f);
    f32* patch = patches.data();
    for (i32 v = 0; v < window_.places; ++v)
      for (i32 u = 0; u < window_.places; ++u, patch += patch_) {
        const i32 left = u * window_.step - window_.margin, top = v * window_.step - window_.margin;
        // Keeps to the part of the window that lies on the picture. With a picture of 20, side 5,
        // step 2 and margin 1, place 0 starts at -1 and reads columns 1 to 4 of the window; place
        // 9 starts at 17 and reads columns 0 to 2.
        const i32 first = std::max(0, -left), last = std::min(window_.side, window_.picture - left);
        for (i32 y = std::max(0, -top); y < std::min(window_.side, window_.picture - top); ++y)
          for (i32 x = first; x < last; ++x)
            patch[y * window_.side + x] = picture[(top + y) * window_.picture + left + x];
        patch[window_.cells()] = 1;
      }
    return patches.data();
  }

  const PictureWindow window_;
  const i32 patch_;  // the length of its row
  std::vector<f32> weights_, means_, squares_;
  std::vector<std::vector<f32>> gradients_;  // of each slice
};

class Fitter {
 public:
  // Keeps a reference to the plan, which must outlive it. The dice serve the window, then the
  // layers, then the shuffling in fit; another order would give other weights for the same seed.
  explicit Fitter(const NetworkPlan& plan)
      : plan_(plan),
        slice_(plan.learned.empty() ? SLICE : LARGER_SLICE),
        batch_(SLICES * slice_),
        sizes_(plan.sizes),
        crew_(plan.threads),
        dice_(plan.seed) {
    if (plan.window) {
      window_.emplace(*plan.window, dice_);
      // What the window sees replaces the picture, and other inputs stay. A picture of 20 a side
      // and 8 places turn 400 inputs into 8 * 8 * 16 = 1024.
      sizes_[0] += plan.window->seen() - plan.window->picture * plan.window->picture;
      samples_.resize(static_cast<size_t>(batch_) * static_cast<size_t>(plan.sizes[0]));
    }
    for (size_t k = 0; k + 1 < sizes_.size(); ++k) {
      const f32 reach = (k == 0 ? 0.8f : 1.2f) * std::sqrt(3.f / static_cast<f32>(sizes_[k]));
      layers_.emplace_back(sizes_[k], sizes_[k + 1], reach, dice_);
    }
    for (size_t k = 0; k < sizes_.size(); ++k) {
      // One more than the values, for the constant 1 that stands behind them in each row.
      widths_.push_back(padded(sizes_[k] + 1));
      values_.emplace_back(static_cast<size_t>(batch_) * static_cast<size_t>(widths_[k]));
    }
    errors_ = values_;
    // A layer of 257 inputs gives 17 blocks, the last with a single row. Layers below the first
    // that learns get none, so their weights never change. This needs layers_ to be complete.
    for (size_t k = first_learning_layer(); k < layers_.size(); ++k)
      for (i32 row = 0; row < layers_[k].inputs; row += ROWS)
        blocks_.push_back({k, row, std::min(row + ROWS, layers_[k].inputs)});
    if (plan.learned.empty()) return;
    if (window_) window_->take(plan.learned[0]);
    // With a window the learned layers are one ahead of these, since the window comes first there.
    // The weights drawn above are overwritten.
    for (size_t k = 0; k < layers_.size(); ++k) layers_[k].take(plan.learned[k + window_.has_value()]);
  }

  void fit() {
    std::vector<u32> order(plan_.samples);
    std::iota(order.begin(), order.end(), 0);
    // Rounds down: of 1000 samples in batches of 384 a pass learns 768, and the shuffling decides
    // which 232 it leaves out.
    const size_t batches = order.size() / batch_, steps = batches * static_cast<size_t>(plan_.passes);
    const auto start = std::chrono::steady_clock::now();
    // New outputs start from scratch even in a network that learns on, so they get the higher rate
    // as well.
    const bool is_all_new = plan_.learned.empty() || !plan_.first_new.empty();  // of what learns
    const f32 top_rate = is_all_new ? TOP_RATE : TOP_RATE_LEARNING_ON;
    // The shares of the means and squares that are still their starting zeros: 0.9 and 0.999 to
    // the power of the steps so far. They run on through all passes, as the means do.
    f32 mean_rest = 1, square_rest = 1;
    size_t step = 0;
    for (i32 pass = 1; pass <= plan_.passes; ++pass) {
      for (size_t i = order.size() - 1; i > 0; --i) std::swap(order[i], order[dice_.below(static_cast<u32>(i + 1))]);
      f64 loss = 0;
      for (size_t batch = 0; batch < batches; ++batch) {
        ++step;
        const f32 done = static_cast<f32>(step) / static_cast<f32>(steps);
        // Falls smoothly from 1 to 0: halfway it is 1 - 0.25 * 2 = 0.5. The rate then ends at
        // LAST_RATE_SHARE of its top rather than at 0. In the warm-up it is also scaled down, in
        // step 50 to a quarter.
        const f32 falling = 1 - done * done * (3 - 2 * done);
        mean_rest *= 0.9f, square_rest *= 0.999f;
        // No decay while only new outputs learn: it would shrink the known weights, too, although
        // their gradients are zero.
        const AdamStep adam{.rate = top_rate * std::min(1.f, static_cast<f32>(step) / WARM_UP_STEPS) *
                                    (falling * (1 - LAST_RATE_SHARE) + LAST_RATE_SHARE),
                            .mean_factor = 1 / (1 - mean_rest),
                            .square_factor = 1 / (1 - square_rest),
                            .decay = !plan_.first_new.empty() ? 0
                                     : plan_.bent             ? BENT_DECAY
                                                              : WEIGHT_DECAY};
        crew_.run(SLICES,
                  [&](i32 slice) { learn(slice, &order[batch * batch_ + static_cast<size_t>(slice) * slice_]); });
        // Waits for all slices, which read the window's weights. With new outputs to learn, the
        // window stays as it was and no slice has gathered gradients for it.
        if (window_ && plan_.first_new.empty()) window_->adjust_all(adam);
        // Blocks share no rows of weights, means or squares, and they only read values_ and
        // errors_, so they may run in any order.
        crew_.run(static_cast<i32>(blocks_.size()),
                  [&](i32 block) { adjust_block(blocks_[static_cast<size_t>(block)], adam); });
        loss += std::accumulate(losses_.begin(), losses_.end(), 0.) / batch_;
        if (batch % BATCHES_A_LINE == BATCHES_A_LINE - 1 || batch + 1 == batches) {
          const std::chrono::duration<f64> seconds = std::chrono::steady_clock::now() - start;
          show_progress("pass %d of %d, %3zu %%, loss %.4f, %.0f s", pass, plan_.passes, 100 * (batch + 1) / batches,
                        loss / static_cast<f64>(batch + 1), seconds.count());
        }
      }
    }
  }

  // Leaves out the padding and makes the last row the biases. The window comes first, as the
  // constructor expects it in `learned`, so a result can be learned on from.
  std::vector<FittedLayer> result() const {
    std::vector<FittedLayer> result;
    if (window_) result.push_back(window_->result());
    for (const Layer& layer : layers_) {
      FittedLayer fitted{layer.inputs - 1, layer.outputs, {}, {}};
      for (i32 i = 0; i < layer.inputs; ++i) {
        const auto row = layer.weights.begin() + static_cast<std::ptrdiff_t>(layer.at(i, 0));
        auto& to = i + 1 < layer.inputs ? fitted.weights : fitted.biases;
        to.insert(to.end(), row, row + layer.outputs);
      }
      result.push_back(std::move(fitted));
    }
    return result;
  }

 private:
  static constexpr i32 ROWS = 16;

  // A layer whose first new output is its number of outputs has nothing new. With {256, 192, 400}
  // for layers of 256, 208 and 500 outputs the answer is 1. It is 0 when all learn.
  size_t first_learning_layer() const {
    size_t k = 0;
    while (k < plan_.first_new.size() && plan_.first_new[k] == layers_[k].outputs) ++k;
    return k;
  }
  // What a layer knew before has made no mistake.
  void forgive_known(size_t layer, i32 first) {
    // New outputs stand behind the known ones, so the known are the first of each row. Their zeros
    // give their weights no gradient and pass nothing on to the layers below.
    if (plan_.first_new.empty()) return;
    for (i32 s = first; s < first + slice_; ++s)
      std::fill_n(row(errors_[layer + 1], layer + 1, s), plan_.first_new[layer], 0.f);
  }
  struct Block {  // rows of a layer's weights that one thread adjusts
    size_t layer;
    i32 from, to;
  };

  f32* row(std::vector<f32>& values, size_t k, i32 sample) {
    return values.data() + static_cast<std::ptrdiff_t>(sample) * widths_[k];
  }

  // Values of a slice, forwards, then the gradients of these, backwards.
  void learn(i32 slice, const u32* samples) {
    const i32 first = slice * slice_;
    std::array<i32, LARGER_SLICE> classes;
    for (i32 s = 0; s < slice_; ++s) {
      f32* inputs = row(values_[0], 0, first + s);
      // plan_.sample is called from several threads at once, so it must bear that.
      classes[static_cast<size_t>(s)] =
          window_ ? look(first + s, samples[s], inputs) : plan_.sample(samples[s], inputs);
      inputs[sizes_[0]] = 1;
    }
    const size_t last = layers_.size();
    for (size_t k = 0; k < last; ++k) {
      const Layer& layer = layers_[k];
      f32* results = row(values_[k + 1], k + 1, first);
      multiply({row(values_[k], k, first), widths_[k], 1}, layer.weights.data(), layer.width, slice_, layer.inputs,
               layer.width, results, widths_[k + 1]);
      // The last outputs stay as they are: judge makes shares of them itself.
      if (k + 1 == last) break;
      for (i32 s = 0; s < slice_; ++s, results += widths_[k + 1]) {
        if (plan_.bent) bend_all(results, layer.outputs);
        for (i32 j = 0; j < layer.outputs && !plan_.bent; ++j) results[j] = std::max(0.f, results[j]);
        // Set after the product, which writes whole padded rows and may cover this place.
        results[layer.outputs] = 1;
      }
    }
    // judge may overwrite the outputs. That does no harm, since the way back and the adjusting
    // read only the values that go into a layer.
    f64& loss = losses_[static_cast<size_t>(slice)] = 0;
    for (i32 s = 0; s < slice_; ++s)
      loss += judge(row(values_[last], last, first + s), classes[static_cast<size_t>(s)],
                    row(errors_[last], last, first + s));
    forgive_known(last - 1, first);
    // The window learns from the gradients of what it showed.
    const size_t lowest = !plan_.first_new.empty() ? first_learning_layer() + 1 : window_ ? 0 : 1;
    // Finds the errors of values k from those of k + 1. A layer learns from the errors of its
    // outputs, so the errors of the inputs are needed only by a window. Three layers without one
    // stop after k = 2 and 1.
    for (size_t k = last; k-- > lowest;) {
      const Layer& layer = layers_[k];
      f32* errors = row(errors_[k], k, first);
      multiply({row(errors_[k + 1], k + 1, first), widths_[k + 1], 1}, layer.turned.data(), layer.turned_width, slice_,
               layer.outputs, padded(layer.inputs), errors, widths_[k]);
      const f32* values = row(values_[k], k, first);
      // The slope of each value's curve, told from the value itself: 1 - v² for a tanh, 1 or 0 for
      // a rectified one. What the window saw (k = 0) is rectified even when the rest is bent.
      for (i32 i = 0; i < slice_ * widths_[k]; ++i)
        errors[i] = plan_.bent && k > 0 ? errors[i] * (1 - values[i] * values[i]) : values[i] > 0 ? errors[i] : 0;
      if (k > 0) forgive_known(k - 1, first);
    }
    if (!window_ || !plan_.first_new.empty()) return;
    window_->start(slice);
    for (i32 s = first; s < first + slice_; ++s) window_->learn(slice, inputs_of(s), row(errors_[0], 0, s));
  }

  // A sample's inputs when a window looks at them.
  f32* inputs_of(i32 sample) { return samples_.data() + static_cast<std::ptrdiff_t>(sample) * plan_.sizes[0]; }
  // Writes what the first layer sees of a sample, and answers its class.
  i32 look(i32 place, u32 sample, f32* seen) {
    const f32* inputs = inputs_of(place);
    // Fills the row that `inputs` points to, so it must come before the window looks. The row is
    // kept for the window's learning.
    const i32 found = plan_.sample(sample, inputs_of(place));
    window_->look(inputs, seen);
    std::copy(inputs + plan_.window->picture * plan_.window->picture, inputs + plan_.sizes[0],
              seen + plan_.window->seen());
    return found;
  }

  // The gradients of a sample's outputs; its loss.
  f64 judge(f32* outputs, i32 right, f32* errors) const {
    const i32 count = layers_.back().outputs;
    if (plan_.bent) return judge_each(outputs, count, right, errors);
    const f32 largest = *std::max_element(outputs, outputs + count);
    raise_all(outputs, count, largest);
    f32 sum = 0;
    for (i32 j = 0; j < count; ++j) sum += outputs[j];
    // The gradient of softmax loss is share minus target. Two equal outputs have shares of 0.5,
    // which gives 0.5 for the wrong and -0.5 for the right one. Dividing by the batch makes it a
    // mean, so a batch's size doesn't scale the gradients.
    for (i32 j = 0; j < count; ++j) errors[j] = outputs[j] / sum / batch_;
    errors[right] -= 1.f / batch_;
    // The floor keeps the log finite: no sample counts more than about 46.
    return -steady_log(std::max(outputs[right] / sum, 1e-20f));
  }

  // Every class gives a gradient, but only the right one counts in the loss, so the loss shown is
  // not all that is being lowered.
  f64 judge_each(const f32* outputs, i32 count, i32 right, f32* errors) const {
    constexpr f32 LEAST_ODDS = -12, HOLD = 0.01f;  // beyond this a class is as good as ruled out
    f64 loss = 0;
    for (i32 j = 0; j < count; ++j) {
      const f32 output = std::clamp(outputs[j], -MOST_CERTAIN, MOST_CERTAIN);
      const f32 share = 1 / (1 + steady_expf(-output));
      errors[j] = (share - static_cast<f32>(j == right)) / batch_;
      // Draws very low outputs back up: at -14 it adds 0.01 * -2 = -0.02 before the division, far
      // more than the share of about 8e-7 that pushes down.
      if (output < LEAST_ODDS) errors[j] += HOLD * (output - LEAST_ODDS) / batch_;
      if (j == right) loss -= steady_log(std::max(share, 1e-20f));
    }
    return loss;
  }

  void adjust_block(const Block& block, const AdamStep& step) {
    Layer& layer = layers_[block.layer];
    const i32 rows = block.to - block.from;
    thread_local std::vector<f32> gradients;
    gradients.resize(static_cast<size_t>(ROWS) * static_cast<size_t>(layer.width));
    const size_t k = block.layer;
    // Values transposed times errors: each row of the result belongs to one input and sums over
    // the whole batch in the order of its samples, whichever thread does it.
    multiply({values_[k].data() + block.from, 1, widths_[k]}, errors_[k + 1].data(), widths_[k + 1], rows, batch_,
             layer.width, gradients.data(), layer.width);
    const size_t start = layer.at(block.from, 0);
    adjust(step, gradients.data(), rows * layer.width, &layer.weights[start], &layer.means[start],
           &layer.squares[start]);
    // Without a window nothing goes back through layer 0, so its transposed copy may stay stale.
    if (k > 0 || window_) layer.turn(block.from, block.to);
  }

  const NetworkPlan& plan_;
  const i32 slice_, batch_;  // samples
  std::vector<i32> sizes_;   // of the plan; the first is what the first layer sees
  drawn::Crew crew_;
  drawn::Dice dice_;
  std::optional<WindowFit> window_;
  std::vector<f32> samples_;  // inputs of the batch, for the window
  std::vector<Layer> layers_;
  std::vector<Block> blocks_;
  std::vector<i32> widths_;                        // of the rows below
  std::vector<std::vector<f32>> values_, errors_;  // of all layers, a row for each sample of the batch
  std::array<f64, SLICES> losses_{};
};

}  // namespace

std::vector<FittedLayer> fit_network(const NetworkPlan& plan) {
  Fitter fitter(plan);
  fitter.fit();
  return fitter.result();
}

}  // namespace zenk::train
