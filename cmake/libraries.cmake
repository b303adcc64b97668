# The libraries that the system stands on, each as one target.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
pkg_check_modules(FFMPEG REQUIRED IMPORTED_TARGET
                  libavformat libavcodec libswscale libswresample libavutil)
pkg_check_modules(OPENAL REQUIRED IMPORTED_TARGET openal)
pkg_check_modules(GLES REQUIRED IMPORTED_TARGET glesv2)
pkg_check_modules(EGL REQUIRED IMPORTED_TARGET egl)
pkg_check_modules(GLFW REQUIRED IMPORTED_TARGET glfw3)
pkg_check_modules(TINYXML REQUIRED IMPORTED_TARGET tinyxml)
pkg_check_modules(CJSON REQUIRED IMPORTED_TARGET libcjson)

find_library(MBEDCRYPTO_LIBRARY mbedcrypto REQUIRED)
add_library(mbedcrypto UNKNOWN IMPORTED)
set_target_properties(mbedcrypto PROPERTIES IMPORTED_LOCATION ${MBEDCRYPTO_LIBRARY})

add_library(ffmpeg ALIAS PkgConfig::FFMPEG)
add_library(openal ALIAS PkgConfig::OPENAL)
add_library(gles ALIAS PkgConfig::GLES)
add_library(egl ALIAS PkgConfig::EGL)
add_library(glfw_window ALIAS PkgConfig::GLFW)
add_library(tinyxml ALIAS PkgConfig::TINYXML)
add_library(cjson ALIAS PkgConfig::CJSON)
