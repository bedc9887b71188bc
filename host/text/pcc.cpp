#include "host/text/pcc.h"

#include <string>

#include "host/base/strings.h"

namespace zenk {
namespace {

std::string folder;
std::string error_text;

}  // namespace

void _pcc_set_path(const char* path, i32, const i32* languages, i32 count) {
  folder = path && *path ? path : zTorGetDataPathU8();
  if (!folder.ends_with('/')) folder += '/';
  _pcc_set_langs(languages, count);
}

i32 _pcc_init() {
  error_text = "missing: " + folder + "pcc.bin";
  return 1;
}

i32 _pcc_error_code() { return error_text.empty() ? 0 : 1; }
const char* _pcc_error_text() { return error_text.c_str(); }
i32 _pcc_error_family() { return 0; }
void _pcc_set_langs(const i32*, i32) {}
void _pcc_page_init() {}
void _pcc_page_end() {}
void _pcc_end() {}

i32 _pcc_set_bitmap(i32, i32, const u8*, i32, i32, i32) { return 0; }
void _pcc_set_sublines(i32, i32, i32) {}
const PCC_RESULT* _pcc_classify_bitmap1(i32) { return nullptr; }
const PCC_RESULT* _pcc_classify_bitmap2(i32, i32) { return nullptr; }
u32 _pcc_join_bitmap(i32) { return 0; }
bool _pcc_get_bitmap(u8*, i32, i32, i32) { return false; }

i32 _pcc_length(i32) { return 0; }
i32 _pcc_decompose(i32, i16*, i32) { return 0; }
i32 _pcc_compose(const i16*, i32) { return 0; }
u16 _pcc_int_2_U(i32) { return 0; }
i32 _pcc_U_2_int(u16) { return 0; }

}  // namespace zenk
