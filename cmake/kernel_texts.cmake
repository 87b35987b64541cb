# Embeds the kernels of src/ml/kernels/ in the driver. For each NAME.cl (OpenCL C) or NAME.kz (KZ source), the generated
# "ml/kernels/kernel_texts.h" declares `const KernelCode& kernel_text::NAME()`. Code that several kernels share is in
# .clh and .kzh files.
set(kernel_folder ${CMAKE_SOURCE_DIR}/src/ml/kernels)
set(generated_folder ${CMAKE_BINARY_DIR}/generated)
file(GLOB_RECURSE kernel_files CONFIGURE_DEPENDS ${kernel_folder}/*.cl ${kernel_folder}/*.kz)
file(GLOB_RECURSE kernel_fragments CONFIGURE_DEPENDS ${kernel_folder}/*.clh ${kernel_folder}/*.kzh)

set(declarations)
foreach(kernel IN LISTS kernel_files)
  get_filename_component(name ${kernel} NAME_WE)
  string(APPEND declarations "const KernelCode& ${name}();\n")
endforeach()
file(CONFIGURE OUTPUT ${generated_folder}/ml/kernels/kernel_texts.h CONTENT [[
#pragma once

#include "shader/kernel_code.h"

namespace BRIVO::kernel_text {
${declarations}}
]])
include_directories(${generated_folder})

set(KERNEL_TEXTS_SOURCE ${generated_folder}/ml/kernels/kernel_texts.cpp)
add_custom_command(
  OUTPUT ${KERNEL_TEXTS_SOURCE}
  COMMAND ${CMAKE_COMMAND} "-DKERNELS=${kernel_files}" -DSOURCE_FOLDER=${CMAKE_SOURCE_DIR}/src
          -DOUTPUT=${KERNEL_TEXTS_SOURCE} -P ${CMAKE_CURRENT_LIST_DIR}/embed_kernels.cmake
  DEPENDS ${kernel_files} ${kernel_fragments} ${CMAKE_CURRENT_LIST_DIR}/embed_kernels.cmake
  COMMENT "Embedding the kernels"
  VERBATIM)
