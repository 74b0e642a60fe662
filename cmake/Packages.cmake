# The system packages behind the names that the rooms use. packaging/packages.txt installs them.
find_package(Threads REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(CURL REQUIRED)
find_package(LibXml2 REQUIRED)
find_package(Boost 1.74 REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc)
find_package(ZLIB REQUIRED)
find_package(nlohmann_json REQUIRED)
# Used by its headers alone. Many programs have another version of their own, and the dynamic linker
# would mix its functions with those of a shared one.
find_package(spdlog REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(CARES REQUIRED IMPORTED_TARGET libcares)
pkg_check_modules(PULSE REQUIRED IMPORTED_TARGET libpulse)
pkg_check_modules(PIPEWIRE REQUIRED IMPORTED_TARGET libpipewire-0.3)
set_property(TARGET PkgConfig::PULSE PkgConfig::PIPEWIRE PROPERTY INTERFACE_COMPILE_OPTIONS "")  # -D_REENTRANT
pkg_check_modules(DBUS REQUIRED IMPORTED_TARGET dbus-1)
pkg_check_modules(SRTP REQUIRED IMPORTED_TARGET libsrtp2)
pkg_check_modules(SQLITE REQUIRED IMPORTED_TARGET sqlite3)  # for SOCI, which says nothing of itself
pkg_check_modules(OPUS REQUIRED IMPORTED_TARGET opus)
pkg_check_modules(SPANDSP REQUIRED IMPORTED_TARGET spandsp)
pkg_check_modules(SPEEXDSP REQUIRED IMPORTED_TARGET speexdsp)
pkg_check_modules(VPX REQUIRED IMPORTED_TARGET vpx)
pkg_check_modules(OPENH264 REQUIRED IMPORTED_TARGET openh264)
pkg_check_modules(LDAP REQUIRED IMPORTED_TARGET ldap)
pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb xcb-shm xcb-randr xcb-composite xcb-damage
                  xcb-xfixes xcb-shape)

add_library(soci INTERFACE)
target_link_libraries(soci INTERFACE soci_sqlite3 soci_core PkgConfig::SQLITE)
if(ORVANE_SANITIZE STREQUAL "address")
    target_compile_options(soci INTERFACE -fno-sanitize=vptr)  # it hides the types of its objects
endif()

add_library(boost INTERFACE)
target_link_libraries(boost INTERFACE Boost::boost)
target_compile_definitions(boost INTERFACE BOOST_ASIO_NO_DEPRECATED BOOST_ERROR_CODE_HEADER_ONLY)

add_library(voice INTERFACE)  # what the voice engine stands on
target_link_libraries(voice INTERFACE PkgConfig::OPUS PkgConfig::SPANDSP PkgConfig::SPEEXDSP
    # The archive: its options travel by the address of a symbol, which a shared library that hides
    # its symbols does not have in common with another.
    -l:libwebrtc_audio_processing.a)

add_library(nss INTERFACE)  # what Debian's libsrtp2 encrypts through; others do without
pkg_check_modules(NSS QUIET nss)
if(NSS_FOUND)
    target_include_directories(nss SYSTEM INTERFACE ${NSS_INCLUDE_DIRS})
    target_compile_definitions(nss INTERFACE ORVANE_HAS_NSS)
    # NSS opens the other two by itself, and does nothing without them. Programs that bring their
    # libraries along take what the linker names.
    target_link_libraries(nss INTERFACE nss3
        -Wl,--push-state,--no-as-needed -lsoftokn3 -lfreeblpriv3 -Wl,--pop-state)
endif()

add_library(video INTERFACE)  # what the video engine stands on
target_link_libraries(video INTERFACE PkgConfig::VPX PkgConfig::OPENH264 yuv)

if(ORVANE_TESTS)
    find_package(GTest REQUIRED)
    find_package(benchmark REQUIRED)
endif()
