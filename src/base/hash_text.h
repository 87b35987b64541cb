#pragma once

#include <iosfwd>

#include "base/hash.h"

// Writes 32 hexadecimal digits, the low word first. The stream stays in hexadecimal mode with zero fill.
// Nothing uses it yet.
void WriteHash128Hex(std::ostream& text, const ShaderHash128& hash);
