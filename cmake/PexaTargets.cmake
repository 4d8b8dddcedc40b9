# Compiler settings for the whole tree, and the functions with which folders declare their libraries, programs and tests.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)
set(CMAKE_CXX_FLAGS_RELEASE "-O2")
set(CMAKE_CXX_FLAGS_DEBUG "-O1 -g1")

# Put all executables into bin, and everything that they load into lib, so that they run directly from the build folder.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_BUILD_RPATH "$ORIGIN/../lib;$ORIGIN")
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)

add_compile_options(-Wall -Wextra -Werror -Wno-invalid-offsetof -fno-omit-frame-pointer)
# member_storage.h and array.h in platform/object_framework access a Ref<T> member as a Ref<Any> or as a plain pointer.
# The compiler may otherwise assume that these accesses can't touch the same memory, and reorder or drop them.
add_compile_options(-fno-strict-aliasing)
if(PEXA_FUZZ)
  add_compile_options(-Wno-error)  # clang has warnings of its own
else()
  # Not with clang, whose shared libraries get the sanitizer's functions from the program.
  add_link_options(-Wl,--no-undefined)
endif()
if(PEXA_SANITIZE)
  add_compile_options(-fsanitize=${PEXA_SANITIZE} -fno-sanitize-recover=all)
  # Without this option, thread-local variables of shared libraries are in memory from malloc. If that memory begins at a
  # page boundary, LeakSanitizer misreads it, and the program crashes when it exits.
  add_compile_options(-ftls-model=initial-exec)
  add_link_options(-fsanitize=${PEXA_SANITIZE})
endif()
set(PEXA_PROGRAM_SOURCES)  # compiled into every program
if(PEXA_SANITIZE MATCHES address)
  set(PEXA_PROGRAM_SOURCES ${CMAKE_SOURCE_DIR}/cmake/leak_suppressions.cpp)
endif()

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(Python3 3.11 EXACT REQUIRED COMPONENTS Interpreter Development.Module Development.Embed)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
pkg_check_modules(PUGIXML REQUIRED IMPORTED_TARGET pugixml)
pkg_check_modules(SQLITE REQUIRED IMPORTED_TARGET sqlite3)
find_package(Boost 1.81 REQUIRED COMPONENTS json iostreams)

enable_testing()
include(GoogleTest)

# pexa_library(NAME [MODULE|STATIC] [SOURCES ...] LINKS ... [PRIVATE_LINKS ...] [TEST_LINKS ...])
#   Declares a shared library of all sources in the current folder. MODULE makes it a plug-in that is loaded at run time,
#   and STATIC a static library. All tests in *_test.cpp become one test program, and those in *_race_test.cpp another one,
#   which also runs with the thread sanitizer. TEST_LINKS names libraries that only the tests use.
function(pexa_library name)
  cmake_parse_arguments(ARG "MODULE;STATIC" "" "SOURCES;LINKS;PRIVATE_LINKS;TEST_LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  list(FILTER sources EXCLUDE REGEX "_(test|bench|fuzz|main)\\.cpp$")
  set(kind SHARED)
  set(linked ${name})
  if(ARG_MODULE)
    set(kind MODULE)
    set(linked "")  # its tests load it
  elseif(ARG_STATIC)
    set(kind STATIC)
  endif()
  add_library(${name} ${kind} ${sources} ${ARG_SOURCES})
  # `name` is the complete file name, without an added "lib", because other programs and scripts load it by that name.
  set_target_properties(${name} PROPERTIES PREFIX "")
  target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/generated)
  target_link_libraries(${name} PUBLIC ${ARG_LINKS} PRIVATE ${ARG_PRIVATE_LINKS} Threads::Threads)
  pexa_note_folder(${name})
  pexa_tests(${name} LINKS ${linked} ${ARG_LINKS} ${ARG_PRIVATE_LINKS} ${ARG_TEST_LINKS})
endfunction()

# pexa_headers(NAME LINKS ...)
#   Declares a library that consists only of the current folder's headers, for code that implements what they declare.
function(pexa_headers name)
  cmake_parse_arguments(ARG "" "" "LINKS" ${ARGN})
  add_library(${name} INTERFACE)
  target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/generated)
  target_link_libraries(${name} INTERFACE ${ARG_LINKS})
  pexa_note_folder(${name} INTERFACE_)
endfunction()

# pexa_host_interface(NAME LINKS ...)
#   Declares an interface of the current folder that the host implements. Callers link NAME, and the host's implementation
#   links NAME-types. To run on another host than the simulated one, change the library that this function links.
function(pexa_host_interface name)
  cmake_parse_arguments(ARG "" "" "LINKS" ${ARGN})
  pexa_headers(${name}-types LINKS ${ARG_LINKS})
  pexa_headers(${name} LINKS ${name}-types $<LINK_ONLY:libsimulatedhost>)
endfunction()

# Keep the files of tests in memory if possible. Otherwise, the tests would spend most of their time waiting for the disk.
set(PEXA_TEST_ENVIRONMENT)
if(IS_DIRECTORY /dev/shm)
  set(PEXA_TEST_ENVIRONMENT "TMPDIR=/dev/shm")
endif()

# The main function of all test programs, which runs each test in its own process.
add_library(test-main STATIC ${CMAKE_SOURCE_DIR}/cmake/test_main.cpp)
target_link_libraries(test-main PUBLIC GTest::gmock)

# pexa_tests(NAME LINKS ...): declares the test programs of the current folder.
function(pexa_tests name)
  cmake_parse_arguments(ARG "" "" "LINKS" ${ARGN})
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  set(racing ${tests})
  list(FILTER racing INCLUDE REGEX "_race_test\\.cpp$")
  list(FILTER tests EXCLUDE REGEX "_race_test\\.cpp$")
  if(tests)
    pexa_test_program(${name}_test unit "${tests}" "${ARG_LINKS}")
  endif()
  if(racing)
    pexa_test_program(${name}_race_test race "${racing}" "${ARG_LINKS}")
  endif()
endfunction()

function(pexa_test_program program label sources links)
  pexa_program(${program} SOURCES ${sources} LINKS ${links} test-main)
  # NO_PRETTY_VALUES gives ctest the same test names that --gtest_filter accepts.
  gtest_discover_tests(${program} DISCOVERY_MODE PRE_TEST NO_PRETTY_VALUES PROPERTIES TIMEOUT 300 LABELS ${label}
    ENVIRONMENT "${PEXA_TEST_ENVIRONMENT}")
endfunction()

# pexa_script_test(FILE): declares a test script, which runs in this build's Python interpreter and loads its modules.
function(pexa_script_test file)
  get_filename_component(name ${file} NAME_WE)
  add_test(NAME ${name} COMMAND python ${CMAKE_CURRENT_SOURCE_DIR}/${file})
  # daemon_test starts the daemon about a hundred times, which is slow on a busy machine with sanitizers.
  set_tests_properties(${name} PROPERTIES TIMEOUT 600
    ENVIRONMENT "PYTHONPATH=${CMAKE_LIBRARY_OUTPUT_DIRECTORY};PYTHONDONTWRITEBYTECODE=1;${PEXA_TEST_ENVIRONMENT}")
endfunction()

# pexa_scenario(FILE): declares a test that runs as the main script of a daemon, with a simulated clock and host.
function(pexa_scenario file)
  get_filename_component(name ${file} NAME_WE)
  add_test(NAME ${name}_scenario
    COMMAND ${CMAKE_SOURCE_DIR}/tests/run_scenario $<TARGET_FILE:pexamgmtd> ${CMAKE_CURRENT_SOURCE_DIR}/${file})
  set_tests_properties(${name}_scenario PROPERTIES TIMEOUT 300 ENVIRONMENT "${PEXA_TEST_ENVIRONMENT}")
endfunction()

# pexa_program(NAME SOURCES ... LINKS ...): declares an executable.
function(pexa_program name)
  cmake_parse_arguments(ARG "" "" "SOURCES;LINKS" ${ARGN})
  add_executable(${name} ${ARG_SOURCES} ${PEXA_PROGRAM_SOURCES})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/generated)
  target_link_libraries(${name} PRIVATE ${ARG_LINKS})
endfunction()

# pexa_install_files(FILE ...): copies scripts and settings to lib, where the modules are.
function(pexa_install_files)
  foreach(file ${ARGN})
    configure_file(${file} ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${file} COPYONLY)
  endforeach()
endfunction()

# Records which folder builds which library, and what that library links. .ci/lint checks the dependencies between folders.
function(pexa_note_folder name)
  file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  set_property(GLOBAL APPEND PROPERTY PEXA_LINK_TABLE
    "${folder} ${name} $<JOIN:$<TARGET_PROPERTY:${name},${ARGN}LINK_LIBRARIES>, >")
endfunction()

function(pexa_write_link_table)
  get_property(rows GLOBAL PROPERTY PEXA_LINK_TABLE)
  list(JOIN rows "\n" table)
  file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/link_table.txt CONTENT "${table}\n")
endfunction()

# pexa_fuzz_target(NAME LINKS ...): declares the fuzz target in NAME.cpp. Every build tests it with the inputs saved in
# NAME_inputs/. To search for new inputs: cmake --preset fuzz, build NAME, then run build/fuzz/bin/NAME NAME_inputs/
function(pexa_fuzz_target name)
  cmake_parse_arguments(ARG "" "" "LINKS" ${ARGN})
  if(PEXA_FUZZ)
    pexa_program(${name} SOURCES ${name}.cpp LINKS ${ARG_LINKS})
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
  else()
    pexa_program(${name} SOURCES ${name}.cpp ${CMAKE_SOURCE_DIR}/cmake/replay_inputs.cpp LINKS ${ARG_LINKS})
    add_test(NAME ${name} COMMAND ${name} ${CMAKE_CURRENT_SOURCE_DIR}/${name}_inputs)
  endif()
endfunction()
