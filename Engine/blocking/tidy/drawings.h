// Puts drawings together: a chart or a machine is one picture, though its lines pass for rules and its wheels for
// letters.
//
// A picture grows over what touches it as long as it meets no running text. Its outline becomes a rectangle; one that
// text flows around keeps its own.
#pragma once

namespace zenk {

struct BlockingJob;

// Solid blocks are no letters: the bars of a chart, or what was blacked out. To be called before texts are joined.
void find_solid_blocks(BlockingJob& job);
// What has gone into a picture leaves the lists.
void join_drawings(BlockingJob& job);

}  // namespace zenk
