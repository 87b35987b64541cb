#pragma once

#include <iosfwd>

#include "base/hash.h"

// 32 hexadecimal digits, the low word first. The stream stays hexadecimal and goes on filling with zeros.
// Nothing uses it yet.
void WriteHash128Hex(std::ostream& text, const ShaderHash128& hash);
