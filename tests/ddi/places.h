#pragma once

#include <gtest/gtest.h>

#include <cstddef>
#include <span>

// Checks offsets and sizes in the records that the runtime or the kernel-mode driver fills or reads. The
// numbers come from the platform's documentation, if it has them, never from the driver's headers.

// A struct that extends an older one has no standard layout, but `offsetof` works for its fields anyway.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

#define AT(record, field) #record "." #field, offsetof(record, field)
#define SIZE(record) "sizeof " #record, sizeof(record)
#define LENGTH(constant) #constant, constant

namespace ddi {

struct Place {
    const char* what;
    std::size_t here;
    std::size_t documented;
};

inline void ExpectPlaces(std::span<const Place> places) {
    for (const Place& place : places) EXPECT_EQ(place.here, place.documented) << place.what;
}

}  // namespace ddi
