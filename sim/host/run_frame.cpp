#include <cstdio>

#include "sim/driver.h"

int main() {
    const sim::Driver driver;
    std::puts("The driver is loaded.");
}
