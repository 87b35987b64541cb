#pragma once

#include <gtest/gtest.h>

#include <cstddef>
#include <span>

// Where the platform documents the fields of the records that the runtime or the kernel-mode driver fills or
// reads, and how large the records are. The numbers are those of its pages, never of the driver's headers.

// One that continues an older record is no standard layout; it lies as the platform's all the same.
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
