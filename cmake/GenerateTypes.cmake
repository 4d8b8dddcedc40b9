# pexa_generate_types(NAME FOLDERS ... [EXCEPT ...] [USES ...])
#   Turns the schema files in and below these folders of the current one into C++ and sets NAME_SOURCES to what a library
#   compiles of it. USES names what earlier calls generated and these files refer to, the lowest library first.
#   "folder/file.schema" is included as "folder/file.h"; a folder named schema drops out of the path.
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

# pexa_types_library(NAME ...): like pexa_library, for generated types. What thousands of small functions refer to is
# settled when linking, which leaves little to look up while loading.
function(pexa_types_library name)
  pexa_library(${name} ${ARGN})
  target_compile_options(${name} PRIVATE -fvisibility-inlines-hidden)
  set(shared_data ${CMAKE_SOURCE_DIR}/cmake/shared_data.list)
  target_link_options(${name} PRIVATE -Wl,--dynamic-list=${shared_data})
  set_property(TARGET ${name} APPEND PROPERTY LINK_DEPENDS ${shared_data})
endfunction()
