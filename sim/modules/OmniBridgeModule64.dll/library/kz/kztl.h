#pragma once

#include <kz/kz.h>

// Loads and stores of any type, at an offset in bytes.
#define kz_load(type, buffer, offset) (*(const __global type*)((buffer) + (offset)))
#define kz_store(type, buffer, offset, value) (*(__global type*)((buffer) + (offset)) = (value))
