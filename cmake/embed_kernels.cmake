# A script: writes the texts of KERNELS into the source file OUTPUT.
cmake_minimum_required(VERSION 3.25)

# A compile request carries one text and no include path, so each `#include "NAME.clh"` or `.kzh` is replaced by that
# file, or by nothing if the text has it already. The name is relative to the folder of the including file or to src/.
function(read_with_fragments path result)
  file(READ ${path} text)
  get_filename_component(folder ${path} DIRECTORY)
  while(text MATCHES "#include \"([^\"]+\\.(clh|kzh))\"")
    set(line ${CMAKE_MATCH_0})
    set(fragment_path ${folder}/${CMAKE_MATCH_1})
    if(NOT EXISTS ${fragment_path})
      set(fragment_path ${SOURCE_FOLDER}/${CMAKE_MATCH_1})
    endif()
    file(REAL_PATH ${fragment_path} fragment_path)
    set(fragment "")
    if(NOT fragment_path IN_LIST included)
      list(APPEND included ${fragment_path})
      read_with_fragments(${fragment_path} fragment)
    endif()
    string(REPLACE "${line}" "${fragment}" text "${text}")
  endwhile()
  set(${result} "${text}" PARENT_SCOPE)
  set(included ${included} PARENT_SCOPE)
endfunction()

set(source "#include \"ml/kernels/kernel_texts.h\"\n\nnamespace BRIVO::kernel_text {\n")
foreach(kernel IN LISTS KERNELS)
  get_filename_component(name ${kernel} NAME_WE)
  set(included)
  read_with_fragments(${kernel} text)

  # The hash covers whole words only: line ends pad the last one, before the terminating zero.
  string(LENGTH "${text}" length)
  math(EXPR missing "3 - ${length} % 4")
  string(REPEAT "\n" ${missing} padding)

  set(kind OpenClSource)
  if(kernel MATCHES "\\.kz$")
    set(kind KzSource)
  endif()
  string(APPEND source "
const KernelCode& ${name}() {
    static constexpr u8 Text[] = R\"kernel(${text}${padding})kernel\";
    static const KernelCode code(Text, MlKernelCodeKind::${kind});
    return code;
}
")
endforeach()
file(WRITE ${OUTPUT} "${source}\n}\n")
