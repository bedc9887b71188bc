/*
 * Keeps integer settings in one store for the whole process, behind one reader-writer lock. A key
 * becomes a number once, and values lie under that number in collections linked to their parents;
 * a read climbs these links until a value turns up or collection 0 has been searched. The setting
 * objects hold such a number and take the collection from a thread-local variable, which the
 * scopes switch and put back. A function that holds the lock must not call another that takes it,
 * because it is not recursive.
 */
#include "host/base/settings.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <utility>
#include <vector>

#include "host/base/log.h"

namespace zenk {
namespace {

constexpr i32 DEFAULTS = 0;  // the collection at the root

struct Collection {
  i32 parent = DEFAULTS;
  std::vector<std::pair<HSETTING, i32>> values;  // sorted by setting
};

struct Store {
  std::shared_mutex mutex;
  std::map<std::string, HSETTING> handles;  // keys in small letters
  std::map<i32, Collection> collections{{DEFAULTS, {}}};
  i32 last_id = DEFAULTS;
};

// Built before the first setting object and never taken down: setting objects are globals of several libraries.
Store& store() {
  static Store* const the_store = new Store;
  return *the_store;
}

// A new thread begins with collection 0; it takes over another one by calling kSetSID itself.
thread_local i32 current_collection = DEFAULTS;

// Folds A to Z alone, whatever the locale, so `Kernel.Ocr` and `KERNEL.OCR` share a handle.
std::string folded(const char* key) {
  std::string text = key;
  for (char& c : text)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + 32);
  return text;
}

// Answers the entry or the place where it would keep the order, so callers must test for the end
// and compare the setting.
auto place_of(auto& values, HSETTING setting) {
  return std::lower_bound(values.begin(), values.end(), setting,
                          [](const auto& entry, HSETTING wanted) { return entry.first < wanted; });
}

void put(Collection& collection, HSETTING setting, i32 value, bool replace) {
  const auto at = place_of(collection.values, setting);
  if (at == collection.values.end() || at->first != setting)
    collection.values.insert(at, {setting, value});
  else if (replace)
    at->second = value;
}

}  // namespace

i32 kGetSID() { return current_collection; }
i32 kSetSID(i32 id) { return std::exchange(current_collection, id); }

i32 zTorCreateSettingsCollection(i32 parent) {
  Store& s = store();
  const std::unique_lock lock(s.mutex);
  // The right side of an assignment is evaluated first, so the parent is looked up before the new
  // collection exists. With last_id 4 and parent 5, the new collection 5 falls under 0 instead of
  // becoming its own parent, where a read would climb forever.
  s.collections[++s.last_id].parent = s.collections.contains(parent) ? parent : DEFAULTS;
  return s.last_id;
}

void zTorDeleteSettingsCollection(i32 id) {
  Store& s = store();
  const std::unique_lock lock(s.mutex);
  const auto at = s.collections.find(id);
  if (id == DEFAULTS || at == s.collections.end()) return;
  // Relinked before the erase: with 7 below 3 below 0, deleting 3 puts 7 below 0. A link to a
  // deleted collection would lead a read to the end of the map.
  for (auto& [other_id, other] : s.collections)
    if (other.parent == id) other.parent = at->second.parent;
  s.collections.erase(at);
}

SettingsScope::SettingsScope() : before_(kGetSID()), id_(zTorCreateSettingsCollection(before_)) { kSetSID(id_); }

SettingsScope::~SettingsScope() {
  // Put back first, so that this thread does not keep a deleted collection. The scope must end on
  // the thread that began it.
  kSetSID(before_);
  zTorDeleteSettingsCollection(id_);
}

HSETTING zTorSettingGetHandle(const char* key) {
  Store& s = store();
  const std::unique_lock lock(s.mutex);
  // The size is taken before the insertion, so new keys get 0, 1, 2 and so on, and a known key
  // keeps its number.
  return s.handles.try_emplace(folded(key), static_cast<HSETTING>(s.handles.size())).first->second;
}

bool zTorSettingGetInt(i32 id, HSETTING setting, i32& value) {
  Store& s = store();
  const std::shared_lock lock(s.mutex);
  auto at = s.collections.find(id);
  // A read through a deleted collection gets the defaults, whereas zTorSetIntSetting drops a write
  // to one.
  if (at == s.collections.end()) at = s.collections.find(DEFAULTS);
  // Ends at 0, because a parent has a smaller number than its children, also after a deletion.
  for (;; at = s.collections.find(at->second.parent)) {
    const auto& values = at->second.values;
    const auto found = place_of(values, setting);
    if (found != values.end() && found->first == setting) {
      value = found->second;
      return true;
    }
    if (at->first == DEFAULTS) return false;
  }
}

void zTorSetIntSetting(i32 id, HSETTING setting, i32 value) {
  Store& s = store();
  const std::unique_lock lock(s.mutex);
  const auto at = s.collections.find(id);
  if (at == s.collections.end())
    ZENK_LOG(LOG_GENERAL, 2, "no settings collection %d: a value is left out", id);
  else
    put(at->second, setting, value, true);
}

void zTorSetIntSettingU8(i32 id, const char* key, i32 value) {
  zTorSetIntSetting(id, zTorSettingGetHandle(key), value);
}

CIntSetting::CIntSetting(const char* key, i32 initial) : setting_(zTorSettingGetHandle(key)) {
  Store& s = store();
  const std::unique_lock lock(s.mutex);
  put(s.collections[DEFAULTS], setting_, initial, false);
}

// Each conversion locks and searches anew, so a write by another thread to the same collection
// shows at the next read.
CIntSetting::operator int() const {
  i32 value = 0;
  zTorSettingGetInt(kGetSID(), setting_, value);
  return value;
}

CIntSetting& CIntSetting::operator=(i32 value) {
  zTorSetIntSetting(kGetSID(), setting_, value);
  return *this;
}

namespace {

// Read by key only, with a default of 1 that starts a worker for the detection. There is one filling method to detect.
const CIntSetting detect_filling_method{"Kernel.OcrMgr.DetectFillingMethod", 0};

i32 value_or_zero(i32 id, const char* key) {
  i32 value = 0;
  zTorSettingGetInt(id, zTorSettingGetHandle(key), value);
  return value;
}

}  // namespace

void zTorGetRetainColor(i32 id, i32& value) { value = value_or_zero(id, "Kernel.Img.RetainColor"); }
void zTorGetNongriddedTableDetect(i32 id, bool& value) {
  value = value_or_zero(id, "Kernel.Decomp.Table.Nongridded") != 0;
}

CBoolSetting sts_bSureText{"Kernel.Ocr.SureText", 0, false};
CBoolSetting sts_imgAWBPostProcEnabled{"Kernel.Img.AWB.PostProcEnabled", 0, false};
CBoolSetting sts_imgLineRemovalDetectOnly{"Kernel.Img.LineRemoval.DetectOnly", 0, false};
CBoolSetting sts_DecompRecognizeStrikethroughText{"Kernel.Decomp.RecognizeStrikethroughText", 0, false};
CBoolSetting sts_RetainColor_UseLocalBGColor{"Kernel.Img.RetainColor.UseLocalBGColor", 0, false};
CBoolSetting sts_quoteInOrvel{"Kernel.Ocr.Quote.InOrvel", 0, false};
CIntSetting sts_DecompTableFlags{"Kernel.Decomp.Table.Flags", 0};
CIntSetting sts_DecompLineDetection{"Kernel.Decomp.LineDetection", 0};
CIntSetting sts_PdfProcMode{"Kernel.Pdf.ProcMode", 0};
CIntSetting sts_DecompMinCharCount{"Kernel.Decomp.MinCharCount", 0};
CIntSetting sts_formDecompProgressMaxPercent{"Kernel.Form.Decomp.ProgressMaxPercent", 0};
CIntSetting sts_ProcessingMode{"Kernel.ProcessingMode", 0};
CIntSetting sts_imgResolEnhancement{"Kernel.Img.ResolEnhancement", 0};
CIntSetting sts_SpellLang{"Kernel.Spell.Lang", -1};
CIntSetting sts_quoteWiderPartRate{"Kernel.Ocr.Quote.WiderPartRate", 150};
CBoolSetting sts_bMRCEnableKeepOrveldata{"Kernel.Mrc.KeepOrveldata", 0, false};
CBoolSetting sts_bMRCEnablePageparseExtend{"Kernel.Mrc.PageparseExtend", 0, false};
CBoolSetting sts_bMRCEnableUseImagette{"Kernel.Mrc.UseImagette", 0, true};
CIntSetting sts_bMRCEnableMultiSelectorLayer{"Kernel.Mrc.MultiSelectorLayer", 0};

}  // namespace zenk
