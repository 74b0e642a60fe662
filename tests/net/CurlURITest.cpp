#include "net/CurlURI.h"

#include <gtest/gtest.h>

#include "net/HttpDate.h"

namespace qesh {
namespace {

TEST(CurlURI, Parts) {
    const struct {
        const char *url, *scheme, *userInfo, *host, *port, *path;
        bool valid;
    } cases[] = {
        {"https://h.org/a/b", "https", "", "h.org", "443", "a/b", true},
        {"http://h.org:8080/x?y=1#z", "http", "", "h.org", "8080", "x?y=1#z", true},
        {"HTTPS:\\\\\\h.org\\a\\b", "HTTPS", "", "h.org", "443", "a/b", true},
        {"Https://h.org", "Https", "", "h.org", "", "", false},
        {"h.org:5061", "http", "", "h.org", "5061", "", true},
        {"https://u:p@h.org/a", "http", "https://u:p", "h.org", "80", "a", true},
        {"ftp://h.org", "ftp", "", "h.org", "", "", false},
        {"", "http", "", "", "80", "", false},
        // Marks of the authority mean nothing behind it.
        {"https://h.org/a:b/c", "https", "", "h.org", "443", "a:b/c", true},
        {"https://h.org/~bob@work/c", "https", "", "h.org", "443", "~bob@work/c", true},
        {"https://h.org?from=a/b@c:d", "https", "", "h.org", "443", "?from=a/b@c:d", true},
        {"localhost/a:b", "http", "", "localhost", "80", "a:b", true},
    };
    for (const auto& c : cases) {
        const CurlURI uri(c.url);
        EXPECT_EQ(uri.rawUrl, c.url);
        EXPECT_EQ(uri.scheme, c.scheme) << c.url;
        EXPECT_EQ(uri.userInfo, c.userInfo) << c.url;
        EXPECT_EQ(uri.host, c.host) << c.url;
        EXPECT_EQ(uri.port, c.port) << c.url;
        EXPECT_EQ(uri.path, c.path) << c.url;
        EXPECT_EQ(uri.valid, c.valid) << c.url;
    }
}

TEST(HttpDate, ReadsWhatServersWrite) {
    EXPECT_EQ(formatHttpDate(784111777), "Sun, 06 Nov 1994 08:49:37 GMT");
    EXPECT_EQ(formatHttpDate(-1), "");
    const struct {
        const char* text;
        std::int64_t time;
    } cases[] = {
        {"Sun, 06 Nov 1994 08:49:37 GMT", 784111777},
        {"Sunday, 06-Nov-94 08:49:37 GMT", 784111777},
        {"Sun, 06 NOV 1994 08:49:37 GMT", 784111777},
        {"Thu, 29 Feb 2024 00:00:00 GMT", 1709164800},
        {"Sun Nov  6 08:49:37 1994", 0},
        {"06 Nov 1994 08:49:37 GMT", 0},
        {"Sun, 00 Nov 1994 08:49:37 GMT", 0},
        {"Sun, 06 Nov 1994 08:49:37 -0500", 0},
        {"Sun, 06 Nov 1994 08:49", 0},
        {"", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(parseHttpDate(c.text), c.time) << c.text;
}

}  // namespace
}  // namespace qesh
