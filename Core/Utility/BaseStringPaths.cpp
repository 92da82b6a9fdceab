/*
 * Takes file paths apart and puts them together as plain text, without asking the file system. The
 * slash is the one separator it looks for. Both extension readers and the replacing function rely
 * on extensionDot for what counts as an extension, and the directory functions on
 * withoutTrailingSlash, so a change to either helper reaches all of them.
 */
#include "Core/Utility/BaseString.h"

namespace {
// Where the '.' of a file name's extension stands; npos for names such as ".profile" and "a.b/c".
size_t extensionDot(TextView path) {
    path = path.upToZeroByte();
    const size_t dot = path.rfind('.');
    // The test for 0 must precede the look at the byte before the dot.
    if (dot == std::string_view::npos || dot == 0 || path[dot - 1] == '/' ||
        path.find('/', dot) != std::string_view::npos)
        return std::string_view::npos;
    return dot;
}

// "/" and a drive root such as "C:/" keep their slash.
std::string_view withoutTrailingSlash(std::string_view path) {
    const bool isRoot = path == "/" || (path.size() == 3 && path[1] == ':');
    // Takes off one slash only: "a//" becomes "a/".
    if (path.ends_with('/') && !isRoot)
        path.remove_suffix(1);
    return path;
}
} // namespace

NN<BaseString> BaseString::lastPathComponent(Extension extension) const {
    // A path that ends in a slash has an empty last component.
    const size_t slash = text().rfind('/');
    const NN<BaseString> name =
        slash == std::string_view::npos ? NN<BaseString>(*this) : stringWithText(text().substr(slash + 1));
    return extension == Extension::Keep ? name : name->stringByDeletingPathExtension();
}

PN<BaseString> BaseString::lastPathComponentOf(const PN<BaseString>& string, Extension extension) {
    return string ? PN<BaseString>(string->lastPathComponent(extension)) : nullptr;
}

NN<BaseString> BaseString::pathExtension() const {
    const size_t dot = extensionDot(this);
    return dot == std::string_view::npos ? emptyString()
                                         : stringWithText(TextView(this).upToZeroByte().substr(dot + 1));
}

NN<BaseString> BaseString::stringByDeletingPathExtension() const {
    const size_t dot = extensionDot(this);
    return dot == std::string_view::npos ? NN<BaseString>(*this) : stringWithText(text().substr(0, dot));
}

NN<BaseString> BaseString::stringByReplacingPathExtension(const char* extension) const {
    FormatBuffer result;
    // Without an extension the offset is npos, and substr then takes the whole text.
    result.appendString(text().substr(0, extensionDot(this)));
    // The extension must not be null, as its first byte is read. It may come with or without its
    // dot.
    if (extension[0] != '.')
        result.appendByte('.');
    result.appendString(extension);
    return result.makeString();
}

NN<BaseString> BaseString::stringByAppendingPathComponent(TextView component) const {
    FormatBuffer result;
    result.appendString(this);
    // Null leaves the path as it is, while an empty component adds a slash: "a" becomes "a/".
    if (!component.isNull())
        result.appendPathComponent(component);
    return result.makeString();
}

NN<BaseString> BaseString::stringByDeletingLastPathComponent() const {
    // Without this "a/b/" would lose just its slash and not the "b".
    const std::string_view path = withoutTrailingSlash(text());
    const size_t slash = path.rfind('/');
    return slash == std::string_view::npos ? emptyString() : stringWithText(path.substr(0, slash));
}

PN<BaseString> BaseString::deletingLastPathComponentOf(const PN<BaseString>& string) {
    return string ? PN<BaseString>(string->stringByDeletingLastPathComponent()) : nullptr;
}

NN<BaseString> BaseString::stringByRemovingTrailingSlash() const {
    return substring(0, static_cast<int64_t>(withoutTrailingSlash(text()).size()));
}
