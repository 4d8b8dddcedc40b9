# pexa_generate_types(NAME FOLDERS ... [EXCEPT ...] [USES ...])
#   Generates C++ from the schema files in these subfolders, and sets NAME_SOURCES to the generated files, which a library
#   must compile. EXCEPT names subfolders to skip. USES names earlier calls whose types these files use, in the order of
#   their libraries, lowest first. The header of "folder/file.schema" is "folder/file.h". A folder named "schema" isn't part
#   of the header's path.
function(pexa_generate_types name)
  cmake_parse_arguments(ARG "" "" "FOLDERS;EXCEPT;USES" ${ARGN})
  set(output ${CMAKE_BINARY_DIR}/generated)
  set(schema_files "")
  foreach(folder ${ARG_FOLDERS})
    file(GLOB_RECURSE found CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/*.schema)
    list(APPEND schema_files ${found})
  endforeach()
  file(RELATIVE_PATH here ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  foreach(folder ${ARG_EXCEPT})
    list(FILTER schema_files EXCLUDE REGEX "^${here}/${folder}/")
  endforeach()

  set(registration ${here}/${name}_registration.cpp)
  set(skeletons ${here}/${name}_skeletons.h)
  set(sources ${output}/${registration})
  set(headers ${output}/${skeletons})
  foreach(file ${schema_files})
    string(REPLACE "/schema/" "/" made ${file})
    string(REGEX REPLACE "\\.schema$" "" made ${made})
    list(APPEND sources ${output}/${made}.cpp)
    list(APPEND headers ${output}/${made}.h)
  endforeach()

  set(libraries "")
  foreach(used ${ARG_USES})
    get_property(files GLOBAL PROPERTY PEXA_SCHEMA_${used})
    list(APPEND libraries --library ${files})
  endforeach()
  list(APPEND libraries --library ${schema_files})
  set_property(GLOBAL PROPERTY PEXA_SCHEMA_${name} "${schema_files}")

  set(inputs ${libraries})
  list(REMOVE_ITEM inputs --library)
  list(TRANSFORM inputs PREPEND ${CMAKE_SOURCE_DIR}/)
  set(generator ${CMAKE_SOURCE_DIR}/platform/object_framework/generator)
  file(GLOB scripts CONFIGURE_DEPENDS ${generator}/*.py)
  list(FILTER scripts EXCLUDE REGEX "_test\\.py$")
  add_custom_command(
    OUTPUT ${sources} ${headers}
    COMMAND ${Python3_EXECUTABLE} -B ${generator}/generate.py ${output} --registration ${registration}
      --skeletons ${skeletons} ${libraries}
    DEPENDS ${inputs} ${scripts}
    WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
    COMMENT "Types of ${name}" VERBATIM)
  set(${name}_SOURCES ${sources} ${headers} PARENT_SCOPE)
endfunction()

# pexa_types_library(NAME ...): declares a library of generated types, like pexa_library. Its internal references are
# resolved when it is linked, so that it loads quickly in spite of its thousands of small functions.
function(pexa_types_library name)
  pexa_library(${name} ${ARGN})
  target_compile_options(${name} PRIVATE -fvisibility-inlines-hidden)
  set(shared_data ${CMAKE_SOURCE_DIR}/cmake/shared_data.list)
  target_link_options(${name} PRIVATE -Wl,--dynamic-list=${shared_data})
  set_property(TARGET ${name} APPEND PROPERTY LINK_DEPENDS ${shared_data})
endfunction()
