// Host settings: collections of keys and values, one inside the other.
//
// A read walks from a collection to its parents, a write stays in the collection. Collection 0 is everyone's last
// parent and holds the defaults. Every thread has a current collection; a worker starts with that of the thread that
// started it. Keys ignore case.
#pragma once

#include "host/base/types.h"

namespace zenk {

i32 kGetSID();        // the current collection of this thread
i32 kSetSID(i32 id);  // makes another one current and answers the one before
inline i32 RmSetSID(i32 id) { return kSetSID(id); }
inline i32 RmGetSID4Log() { return kGetSID(); }
i32 zTorCreateSettingsCollection(i32 parent);
void zTorDeleteSettingsCollection(i32 id);  // the collections below it go to its parent; collection 0 stays

// A collection of its own for a scope: made below the current one, current until the scope ends, then deleted.
class SettingsScope {
 public:
  SettingsScope();
  ~SettingsScope();
  SettingsScope(const SettingsScope&) = delete;
  SettingsScope& operator=(const SettingsScope&) = delete;
  i32 id() const { return id_; }

 private:
  i32 before_, id_;
};

// Another collection that is current until the scope ends.
class SessionScope {
 public:
  explicit SessionScope(i32 id) : before_(kSetSID(id)) {}
  ~SessionScope() { kSetSID(before_); }
  SessionScope(const SessionScope&) = delete;
  SessionScope& operator=(const SessionScope&) = delete;

 private:
  i32 before_;
};

using HSETTING = i32;  // names a key for the life of the process
HSETTING zTorSettingGetHandle(const char* key);
// False, with `value` untouched, when neither the collection nor its parents have the key.
bool zTorSettingGetInt(i32 id, HSETTING setting, i32& value);
void zTorSetIntSetting(i32 id, HSETTING setting, i32 value);
void zTorSetIntSettingU8(i32 id, const char* key, i32 value);

// The progress monitor of a collection. This layer's own services report no progress, so there is none to keep.
inline void zTorSetCBProgMon(i32, void*, void*) {}

// A setting as an object: reads and writes the current collection.
class CIntSetting {
 public:
  CIntSetting(const char* key, i32 initial);  // a value that the defaults hold already stays
  operator int() const;
  CIntSetting& operator=(i32 value);
  CIntSetting(const CIntSetting&) = delete;
  CIntSetting& operator=(const CIntSetting&) = delete;

 private:
  HSETTING setting_;
};
class CEnumSetting : public CIntSetting {
 public:
  using CIntSetting::CIntSetting;
  using CIntSetting::operator=;
};
inline void EnumSetVal(CEnumSetting& setting, i32 value) { setting = value; }
class CBoolSetting {
 public:
  CBoolSetting(const char* key, u32 /*kind*/, bool initial) : value_(key, initial) {}
  operator bool() const { return static_cast<int>(value_) != 0; }
  CBoolSetting& operator=(bool value) {
    value_ = value;
    return *this;
  }

 private:
  CIntSetting value_;
};

// What colours to keep: 0 none, 1 colour, 2 black and white.
void zTorGetRetainColor(i32 id, i32& value);
void zTorGetNongriddedTableDetect(i32 id, bool& value);

// The host's settings that the engine reads. Flags are off, numbers 0, unless a line says otherwise.
extern CBoolSetting sts_bSureText;
extern CBoolSetting sts_imgAWBPostProcEnabled;
extern CBoolSetting sts_imgLineRemovalDetectOnly;
extern CBoolSetting sts_DecompRecognizeStrikethroughText;
extern CBoolSetting sts_RetainColor_UseLocalBGColor;
extern CBoolSetting sts_quoteInOrvel;
extern CIntSetting sts_DecompTableFlags;  // 0x4 stubs and line confirmation, 0x10 convert grey, 0x100 table step
extern CIntSetting sts_DecompLineDetection;
extern CIntSetting sts_PdfProcMode;
extern CIntSetting sts_DecompMinCharCount;
extern CIntSetting sts_formDecompProgressMaxPercent;
extern CIntSetting sts_ProcessingMode;
extern CIntSetting sts_imgResolEnhancement;
extern CIntSetting sts_SpellLang;           // -1: the page's language
extern CIntSetting sts_quoteWiderPartRate;  // 150 percent
// Mixed-raster layers of a page.
extern CBoolSetting sts_bMRCEnableKeepOrveldata;  // a page keeps its engine context after post-processing
extern CBoolSetting sts_bMRCEnablePageparseExtend;
extern CBoolSetting sts_bMRCEnableUseImagette;
extern CIntSetting sts_bMRCEnableMultiSelectorLayer;

}  // namespace zenk
