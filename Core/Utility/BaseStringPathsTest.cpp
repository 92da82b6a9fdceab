/*
 * Runs the path functions over tables of paths, one column for each result, and then checks
 * joining and extension replacement. Roots, hidden files, trailing slashes and dots in directory
 * names are the cases that set the rules apart.
 */
#include "Core/Utility/BaseString.h"

#include <gtest/gtest.h>

TEST(BaseStringPaths, takesPathsApart) {
    BaseAutoreleasePool pool;
    // In "a/b." the extension is empty, yet deleting it removes the dot. "C:/" keeps its slash as
    // a root, but its parent is "C:" without one.
    const struct {
        const char *path, *lastComponent, *withoutLastComponent, *extension, *withoutExtension, *withoutSlash;
    } rows[] = {
        {"a/b/c", "c", "a/b", "", "a/b/c", "a/b/c"},
        {"a/b/", "", "a", "", "a/b/", "a/b"},
        {"/a", "a", "", "", "/a", "/a"},
        {"/", "", "", "", "/", "/"},
        {"C:/", "", "C:", "", "C:/", "C:/"},
        {"C:/x", "x", "C:", "", "C:/x", "C:/x"},
        {"a/", "", "", "", "a/", "a"},
        {"a.tar.gz", "a.tar.gz", "", "gz", "a.tar", "a.tar.gz"},
        {".profile", ".profile", "", "", ".profile", ".profile"},
        {"dir/.profile", ".profile", "dir", "", "dir/.profile", "dir/.profile"},
        {"a.b/c", "c", "a.b", "", "a.b/c", "a.b/c"},
        {"a/b.", "b.", "a", "", "a/b", "a/b."},
        {"", "", "", "", "", ""},
    };
    for (const auto& row : rows) {
        const NN<BaseString> path = BaseString::stringWithBytes(row.path);
        EXPECT_EQ(path->lastPathComponent()->text(), row.lastComponent) << row.path;
        EXPECT_EQ(path->stringByDeletingLastPathComponent()->text(), row.withoutLastComponent) << row.path;
        EXPECT_EQ(path->pathExtension()->text(), row.extension) << row.path;
        EXPECT_EQ(path->stringByDeletingPathExtension()->text(), row.withoutExtension) << row.path;
        EXPECT_EQ(path->stringByRemovingTrailingSlash()->text(), row.withoutSlash) << row.path;
    }
    // The directory goes first, then the last extension alone: "c.d.e" becomes "c.d".
    EXPECT_EQ("a.b/c.d.e"_S->lastPathComponent(BaseString::Extension::Drop)->text(), "c.d");
    EXPECT_FALSE(BaseString::lastPathComponentOf(nullptr));
    EXPECT_FALSE(BaseString::deletingLastPathComponentOf(nullptr));
}

TEST(BaseStringPaths, putsPathsTogether) {
    BaseAutoreleasePool pool;
    // Two slashes that meet become one, but an empty path leaves the slash of "/b" alone, so an
    // absolute path stays absolute.
    const struct {
        const char *path, *component, *joined;
    } rows[] = {{"a", "b", "a/b"}, {"a/", "/b", "a/b"}, {"", "b", "b"},
                {"", "/b", "/b"},  {"a", "", "a/"},     {"a", nullptr, "a"}};
    for (const auto& row : rows)
        EXPECT_EQ(
            BaseString::stringWithBytes(row.path)->stringByAppendingPathComponent(row.component)->text(),
            row.joined);
    // With or without a dot in the argument, one dot ends up in the result.
    EXPECT_EQ("a/b.txt"_S->stringByReplacingPathExtension("json")->text(), "a/b.json");
    EXPECT_EQ("a/b"_S->stringByReplacingPathExtension(".json")->text(), "a/b.json");
}
