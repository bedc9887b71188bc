/*
 * Defines the built-in templates as an empty span, which yields no entries.
 */
#include "Engine/classifiers/zlv/shapes/builtin_templates.h"

namespace zenk {

const std::span<const BUILTIN_TEMPLATE> ZLV_BUILTIN_TEMPLATES;

}  // namespace zenk
