# The system packages behind the names that the rooms use. packaging/packages.txt installs them.
find_package(Threads REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(CURL REQUIRED)
find_package(LibXml2 REQUIRED)
find_package(Boost 1.74 REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(spdlog REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(CARES REQUIRED IMPORTED_TARGET libcares)

add_library(boost INTERFACE)
target_link_libraries(boost INTERFACE Boost::boost)
target_compile_definitions(boost INTERFACE BOOST_ASIO_NO_DEPRECATED BOOST_ERROR_CODE_HEADER_ONLY)

if(ORVANE_TESTS)
    find_package(GTest REQUIRED)
    find_package(benchmark REQUIRED)
endif()
