# What this module needs to compile kernels for the host: clang, and the two parts that go into every kernel.
find_program(CLANG clang-19 REQUIRED)
find_program(LINKER ld REQUIRED)
execute_process(COMMAND ${CLANG} -print-resource-dir OUTPUT_VARIABLE clang_folder
                OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
set(library ${CMAKE_CURRENT_LIST_DIR}/library)
set(builtins ${CMAKE_CURRENT_BINARY_DIR}/builtins.bc)
set(work_group ${CMAKE_CURRENT_BINARY_DIR}/work_group.o)

set(kernel_flags -cc1 -x cl -cl-std=CL2.0 -w -O2 -relaxed-aliasing -triple x86_64-pc-linux-gnu -target-feature +f16c
    -mrelocation-model pic -pic-level 2 -fvisibility=hidden -fsanitize=kernel-address -fsanitize-recover=kernel-address)
add_custom_command(
  OUTPUT ${builtins}
  COMMAND ${CLANG} ${kernel_flags} -internal-isystem ${clang_folder}/include -include opencl-c-base.h
          -disable-llvm-passes -emit-llvm-bc ${library}/builtins.cl -o ${builtins}
  DEPENDS ${library}/builtins.cl VERBATIM)
add_custom_command(
  OUTPUT ${work_group}
  COMMAND ${CLANG} -std=c++20 -O2 -Wall -Wextra -Werror -fPIC -mf16c -fvisibility=hidden -fno-builtin
          -fno-exceptions -I${CMAKE_SOURCE_DIR} -I${CMAKE_SOURCE_DIR}/src -c ${library}/work_group.cpp -o ${work_group}
  DEPENDS ${library}/work_group.cpp ${CMAKE_SOURCE_DIR}/sim/gpu/opencl/launch.h VERBATIM)
add_custom_target(kernel_library DEPENDS ${builtins} ${work_group})
add_dependencies(module_OmniBridgeModule64_dll kernel_library)

list(JOIN kernel_flags " " kernel_flags)
set_property(
  SOURCE ${CMAKE_CURRENT_LIST_DIR}/clang.cpp PROPERTY COMPILE_DEFINITIONS
  CLANG_PROGRAM="${CLANG}" CLANG_HEADERS="${clang_folder}/include" LINKER_PROGRAM="${LINKER}"
  KERNEL_FLAGS="${kernel_flags}" LIBRARY_FOLDER="${library}" BUILTINS_FILE="${builtins}" WORK_GROUP_FILE="${work_group}")

# One folder of compiled kernels serves all presets.
file(GLOB cache_users ${CMAKE_CURRENT_LIST_DIR}/*.cpp ${CMAKE_SOURCE_DIR}/sim/gpu/opencl/*.cpp ${CMAKE_SOURCE_DIR}/sim/gpu/kernels.cpp)
set_property(SOURCE ${cache_users} APPEND PROPERTY COMPILE_DEFINITIONS
             KERNEL_CACHE_FOLDER="${CMAKE_SOURCE_DIR}/build/kernels")
