// Puts drawings together: a chart or a machine is one picture, though its lines pass for rules and its wheels for
// letters.
//
// A picture grows over what touches it as long as it meets no running text. Its outline becomes a rectangle; one that
// text flows around keeps its own.
#pragma once

namespace zenk {

struct BlockingJob;

// What has gone into a picture leaves the lists.
void join_drawings(BlockingJob& job);

}  // namespace zenk
