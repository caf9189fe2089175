# How every room is compiled. SANITIZE takes a list for -fsanitize, such as "address,undefined" or "thread".
set(SANITIZE "" CACHE STRING "Sanitizers to build with")
option(FUZZ "Build the fuzz targets; needs clang" OFF)

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE RelWithDebInfo CACHE STRING "" FORCE)
endif()
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

# Links in half the time, but warns about the fuzz targets.
find_program(GOLD ld.gold)
if(GOLD AND NOT FUZZ)
    add_link_options(-fuse-ld=gold)
endif()

# Objects name their sources from the project's folder on: the same in every copy of it.
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
add_compile_options(-Wall -Wextra -Werror -Wshadow -Wnon-virtual-dtor -Wformat=2)

# As Debian builds its packages, and Node.js is linked.
if(NOT SANITIZE AND NOT FUZZ)
    add_compile_options(-fstack-protector-strong)
    add_compile_definitions(_FORTIFY_SOURCE=2)
    add_link_options(-Wl,-z,relro,-z,now)
endif()

if(SANITIZE OR FUZZ)
    add_compile_definitions(_GLIBCXX_ASSERTIONS) # the sanitizers don't see a wrong index of a span
endif()
if(SANITIZE)
    add_compile_options(-fsanitize=${SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -O1)
    add_compile_options(-Wno-maybe-uninitialized) # the compiler loses track in instrumented code
    add_link_options(-fsanitize=${SANITIZE})
endif()
if(FUZZ)
    # Another compiler with other warnings: the ordinary build is the one that heeds them. Only this one checks the rules
    # of locks.
    add_compile_options(-Wno-everything -Wthread-safety -include ${CMAKE_SOURCE_DIR}/cmake/standard_mutexes.h)
    add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize-recover=all)
    add_link_options(-fsanitize=address,undefined)
endif()
