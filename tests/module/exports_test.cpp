// The module as a host sees it: loaded at run time, through its exported functions alone.
#include <gtest/gtest.h>

#include <cstdio>
#include <functional>
#include <memory>
#include <set>
#include <sstream>
#include <string>

#include "host/base/log.h"
#include "tests/module/loaded_module.h"
#include "zenk/zenk.h"

namespace zenk {
namespace {

// Begins with all expected names as missing and strikes out each one that the module exports. A
// name that cannot be struck out is unexpected. Both sets have to be empty at the end, so adding
// or removing an export means changing this list.
TEST(Exports, TheseAndNoOthers) {
  std::istringstream expected(R"(
    CancelProcess ColorConsImage ColorConsPalette ConsolidateBG CreateHorLineRects DeleteMrcInfo DeleteMrcLayers
    DeleteMrcMemLayers DrawVOQUI FreeOrvelData GetCountSignatureArea GetFrames GetLatinAreas GetLineNumber GetMargins
    GetMrcLayersNew GetMrcMemLayers GetPPClumps GetSignatureImage GetVOQCtrls InitOrvel InitRecognition
    LoadMrcMemLayers LocateOrvelZones OrvelLineRemoval OrvelPCON1 OrvelPostProcess OrvelRecognize OrvelSegmentation
    ParseTable Poly2Shapet QuitOrvel RemoveIncompleteObjects RenderOCRImage SegmentText ShutdownRecognition VoteLines
    free_shape_rects orvel_vp_one show_page_close show_page_impl show_voq_impl
    _ZN4zenk6pd_excaSEOS0_ _ZN4zenk6pd_excaSERKS0_)");
  // The names are split at white space, so the line breaks in the list do not matter.
  std::set<std::string> missing{std::istream_iterator<std::string>(expected), {}}, unexpected;
  // A set drops doubles, so the count shows a name that was listed twice or lost while editing.
  ASSERT_EQ(missing.size(), 44u);

  std::FILE* names =
      popen(("nm -D --defined-only --format=just-symbols " + std::string(LoadedModule::PATH)).c_str(), "r");
  ASSERT_NE(names, nullptr);
  // Reads up to 499 characters and leaves the last byte for the closing zero.
  for (char name[500]; std::fscanf(names, "%499s", name) == 1;)
    if (!missing.erase(name)) unexpected.insert(name);
  pclose(names);
  EXPECT_EQ(missing, std::set<std::string>{});
  EXPECT_EQ(unexpected, std::set<std::string>{});
}

// Tries each function with no page at all and with a page that has been destroyed. Both have to be
// turned away by a code before the page is used.
TEST(Exports, RefuseWhatIsNoPage) {
  const LoadedModule module;
  // Static storage that stays in place after the page in it is destroyed. The address remains
  // readable, so it is the check of the handle that has to refuse it, not a crash.
  alignas(CPage) static char grave[sizeof(CPage)];
  std::destroy_at(new (grave) CPage);
  CLetterCont letters, *found = nullptr;
  CPage* signature = nullptr;
  tagRECT rect;
  MrcLayerSet* layers = nullptr;
  MrcMemLayerSet* memory_layers = nullptr;
  i32 numbers[4];
  const FRAME_CALLBACK on_frame = [](const CELL_INFO*, void*) {};

  for (CPage* page : {static_cast<CPage*>(nullptr), reinterpret_cast<CPage*>(grave)}) {
    // The calls in a braced list run in the order in which they are written, so the number in the
    // failure message is the position here, counted from 0.
    const RECERR codes[] = {
        EXPORT(module, LocateOrvelZones)(page, 0x40404, 0, nullptr, nullptr),
        EXPORT(module, OrvelRecognize)(page, nullptr, nullptr, nullptr, &letters, 0),
        EXPORT(module, OrvelPCON1)(0, page),
        EXPORT(module, OrvelPostProcess)(0, page, false, false, false, 0),
        EXPORT(module, FreeOrvelData)(page, false),
        EXPORT(module, GetMargins)(page, numbers),
        EXPORT(module, GetFrames)(page, on_frame, nullptr),
        EXPORT(module, GetPPClumps)(page, &found),
        EXPORT(module, GetCountSignatureArea)(page, numbers),
        EXPORT(module, GetSignatureImage)(page, 0, &signature, &rect),
        EXPORT(module, ParseTable)(page),
        EXPORT(module, SegmentText)(page),
        EXPORT(module, RenderOCRImage)(page, true),
        EXPORT(module, GetLatinAreas)(page, &letters),
        EXPORT(module, GetMrcLayersNew)(page, 0, nullptr, &layers),
        EXPORT(module, GetMrcMemLayers)(page, &memory_layers),
    };
    for (std::size_t i = 0; i < std::size(codes); ++i) EXPECT_EQ(codes[i], ERR_BAD_HANDLE) << "call " << i;
    // Returns a count and not a code, so -1 stands for the refusal.
    EXPECT_EQ(EXPORT(module, GetLineNumber)(page, 0), -1);
    // The one function here that tells the two apart: no page has a code of its own, and a dead
    // page is a bad handle.
    EXPECT_EQ(EXPORT(module, VoteLines)(page, nullptr, nullptr, nullptr), page ? ERR_BAD_HANDLE : ERR_NO_PAGE);
  }
}

// The page is alive but zone location has not run on it, so the context that these functions read
// from is not there.
TEST(Exports, PageServicesNeedZoneLocation) {
  const LoadedModule module;
  CPage page;
  CLetterCont* found = nullptr;
  CPage* signature = nullptr;
  tagRECT rect;
  i32 box[4] = {1, 2, 3, 4};
  EXPECT_EQ(EXPORT(module, GetMargins)(&page, box), ERR_NO_CONTEXT);
  // A refused call must leave the caller's numbers as they were.
  EXPECT_EQ(box[0], 1);
  EXPECT_EQ(EXPORT(module, GetFrames)(&page, nullptr, nullptr), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, GetPPClumps)(&page, &found), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, GetCountSignatureArea)(&page, box), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, GetSignatureImage)(&page, 0, &signature, &rect), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, GetLineNumber)(&page, 0), -1);
  // Starts out pointing at something, so that the null afterwards proves that the function has
  // cleared it and not just returned 0.
  tagRECT* rects = &rect;
  EXPECT_EQ(EXPORT(module, CreateHorLineRects)(&page, &rects), 0);
  EXPECT_EQ(rects, nullptr);
  // Voting works without a context, and with nothing to vote on it succeeds.
  EXPECT_EQ(EXPORT(module, VoteLines)(&page, nullptr, nullptr, nullptr), ERR_OK);
}

// Here the page is alive or not asked for, and it is the other arguments that are null.
TEST(Exports, RefuseMissingArguments) {
  const LoadedModule module;
  CPage page;
  RLINE* lines = nullptr;
  EXPECT_EQ(EXPORT(module, OrvelRecognize)(&page, nullptr, nullptr, nullptr, nullptr, 0), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, GetLatinAreas)(&page, nullptr), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, GetMrcLayersNew)(&page, 0, nullptr, nullptr), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, OrvelLineRemoval)(nullptr, nullptr, nullptr, nullptr, 0, 0, nullptr, 0), ERR_NO_IMAGE);
  // Differs from the call before just in having somewhere to put the lines, and then the answer is
  // a missing context and no longer a missing image.
  EXPECT_EQ(EXPORT(module, OrvelLineRemoval)(nullptr, nullptr, &lines, nullptr, 0, 0, nullptr, 0), ERR_NO_CONTEXT);
  EXPECT_EQ(EXPORT(module, RemoveIncompleteObjects)(nullptr, nullptr, 0), ERR_NO_IMAGE);
  EXPECT_EQ(EXPORT(module, ColorConsImage)(nullptr, 0, nullptr, nullptr, 0, nullptr), 0u);
  EXPECT_EQ(EXPORT(module, orvel_vp_one)(nullptr, 2, 0, nullptr), -1);
  // Letting go of nothing is a success, so a caller need not test for null first.
  EXPECT_EQ(EXPORT(module, DeleteMrcLayers)(nullptr), ERR_OK);
}

// What a function returns must also be what the host can look up afterwards as the last error.
TEST(Exports, AFailureIsTheLastError) {
  const LoadedModule module;
  CPage page;
  const std::function<RECERR()> failures[] = {
      [&] { return EXPORT(module, LocateOrvelZones)(nullptr, 0x40404, 0, nullptr, nullptr); },
      [&] { return EXPORT(module, GetMargins)(&page, nullptr); },
      [&] { return EXPORT(module, GetMrcLayersNew)(&page, 0, nullptr, nullptr); },
      [&] { return EXPORT(module, RemoveIncompleteObjects)(nullptr, nullptr, 0); },
      [&] { return EXPORT(module, VoteLines)(nullptr, nullptr, nullptr, nullptr); },
      [&] { return EXPORT(module, LoadMrcMemLayers)(nullptr, nullptr); },
  };
  for (const auto& fail : failures) {
    // Wipes the error of the round before, which could otherwise match the new code by chance.
    zTorSetError(ERR_OK, __FILE__, __LINE__);
    const RECERR code = fail();
    // Without this a call that succeeds would pass, since the code and the wiped error would both
    // be ERR_OK.
    EXPECT_NE(code, ERR_OK) << &fail - failures;
    EXPECT_EQ(zTorPeekLastError(), code) << &fail - failures;
  }
}

}  // namespace
}  // namespace zenk
