/*
 * Delivers log messages to the started outputs and builds their lines. A list under a lock holds
 * weak references to these outputs, and start() and the destructor update it together with the
 * highest level, which log() compares before anything is formatted. logV formats the message once,
 * retains the live outputs and checks the level and filter of each; writeMessage then expands that
 * output's line format and passes the result to its write(). createFromEnvironment picks an output
 * from environment variables, sets it up and starts it last.
 */
#include "Core/Utility/DebugManager.h"

#include "Core/Utility/ASCII.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/DebugManagerFile.h"
#include "Core/Utility/WeakRefObject.h"
#include "Platform/DeveloperOutput.h"
#include "Platform/Environment.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

// Begins at -1, one below LogLevel::Error, so takes() refuses every level until an output starts.
// The value is there before any dynamic initialiser runs, so code that logs that early reads a
// valid level.
constinit std::atomic<int> DebugManager::globalLogLevel_{-1};

// Started outputs

namespace {
// Holds the output weakly, so being started doesn't keep an output alive; whoever made it must
// hold on to it. The level is a copy made by start(), which lets highestLevel() work without
// touching outputs that may be going away.
struct StartedOutput {
    Owned<WeakRefObject> reference;
    LogLevel level;
};
constinit LightMutex startedOutputsLock;

// Guarded by the lock. Never destroyed, since threads may log while the process exits.
std::vector<StartedOutput>& startedOutputs() {
    static auto& outputs = *new std::vector<StartedOutput>;
    return outputs;
}

// The caller must hold the lock. Outputs at Warning (1) and Debug (3) give 3, an empty list gives
// -1.
int highestLevel() {
    int highest = -1;
    for (const StartedOutput& output : startedOutputs())
        highest = std::max(highest, static_cast<int>(output.level));
    return highest;
}

// The outputs, kept alive while a message is written to them. Without the lock, because an output may log
// itself, and because the last reference to one may be dropped here, whose destructor needs the lock.
std::vector<Owned<DebugManager>> retainedOutputs() {
    std::vector<Owned<DebugManager>> outputs;
    ReadGuard guard(startedOutputsLock);
    // An output stays listed until its destructor gets the lock, so an entry may have no live
    // object any more; such entries are skipped.
    for (const StartedOutput& output : startedOutputs())
        if (PN<DebugManager> live = WeakRefObject::getAs<DebugManager>(output.reference))
            outputs.push_back(std::move(live));
    return outputs;
}
} // namespace

void DebugManager::start() {
    const NN<WeakRefObject> reference = getWeakReference();
    WriteGuard guard(startedOutputsLock);
    startedOutputs().push_back({reference, level_});
    // Computed under the same lock as the change to the list, so two outputs that start or end
    // together can't leave a level that fits only one of them.
    globalLogLevel_ = highestLevel();
}

DebugManager::~DebugManager() {
    const NN<WeakRefObject> reference = getWeakReference();
    WriteGuard guard(startedOutputsLock);
    // Matches by the identity of the weak reference. An output that was never started has no
    // entry, and nothing is erased.
    std::erase_if(startedOutputs(),
                  [&](const StartedOutput& output) { return output.reference.get() == reference.get(); });
    globalLogLevel_ = highestLevel();
}

// Messages

uint32_t DebugManager::logV(LogLevel level, LiteralString format, const LogSourceLocation& location,
                            const FormatArguments& arguments) {
    BaseAutoreleasePool pool;
    FormatBuffer text;
    text.appendFormatV(format, arguments);
    const NN<BaseString> message = text.makeString();
    // Retained only for this call. If the owner lets go of an output meanwhile, it is destroyed on
    // this thread when the vector goes, outside the lock.
    const std::vector<Owned<DebugManager>> outputs = retainedOutputs();
    // The global level is only the highest of all, so each output still compares its own. With
    // outputs at Error and Debug, an Info message gets here but only the second one writes it. A
    // null filter accepts everything.
    for (const Owned<DebugManager>& output : outputs)
        if (level <= output->level_ &&
            (!output->filter_ || output->filter_({location, level, format, message})))
            output->writeMessage(location, level, message);
    // Counts the outputs that were alive, including those whose level or filter refused the
    // message.
    return static_cast<uint32_t>(outputs.size());
}

namespace {
// Indexed by the value of LogLevel, so the order must match the enum. The first letters must stay
// distinct, since %s writes only that letter.
constexpr const char* levelNames[] = {"Error", "Warning", "Info", "Debug", "Verbose"};

std::string_view fileName(std::string_view path) {
    // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, which keeps the whole
    // path.
    return path.substr(path.find_last_of("/\\") + 1);
}

// The bare name in a signature such as "void BaseString::foo(int)".
std::string_view functionName(std::string_view signature) {
    const size_t scope = signature.find("::");
    const std::string_view text = scope == signature.npos ? signature : signature.substr(scope + 2);
    // Spaces are let through so that a return type stays in front of the name and is cut off
    // below: "int main()" gives "int main", then "main".
    const auto end =
        std::find_if(text.begin(), text.end(), [](char c) { return !ASCII::isWordCharacter(c) && c != ' '; });
    // Text without a parenthesis or other such character is taken as a bare name already and
    // returned whole.
    if (end == text.end())
        return signature;
    const std::string_view name(text.begin(), end);
    return name.substr(name.rfind(' ') + 1);
}
} // namespace

std::string shortSourcePath(std::string_view path) {
    std::string result(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    const size_t slash = result.rfind('/');
    // Finds the slash before the last one: "a/b/c.src" has them at 1 and 3, which leaves
    // "b/c.src". A last slash at 0 is excluded, because slash - 1 would wrap and search the whole
    // string again; "/c" stays as it is.
    const size_t slashBefore = slash && slash != result.npos ? result.rfind('/', slash - 1) : result.npos;
    return slashBefore == result.npos ? result : result.substr(slashBefore + 1);
}

// Writes the line format with its codes replaced:
//   %S %s %v  the level as a name, a letter, a number    %l     the line number
//   %m        the message                                %P %p  the source file, its last folder and name
//   %M        now in seconds since 1970                  %n %e  its name without extension, the extension
//   %[…%]     now by a date format                       %F %f  the function's signature, its name
//   %t        the current thread                         %z %%  a zero byte, a '%'
// Any other code is left out.
void DebugManager::writeMessage(const LogSourceLocation& location, LogLevel level,
                                const NN<BaseString>& message) {
    const char* const levelName = levelNames[static_cast<size_t>(level)];
    const std::string_view file = fileName(location.file);
    // Searched in the name alone, so a dot in a folder's name doesn't count. Without a dot this is
    // npos, and both %n and %e write the whole name.
    const size_t extension = file.rfind('.');
    const std::string_view format = lineFormat_->text();
    FormatBuffer line;
    for (size_t i = 0; i < format.size(); ++i) {
        if (format[i] != '%') {
            line.appendByte(format[i]);
            continue;
        }
        // A '%' at the very end of the format has no code after it; it becomes '\0' here, matches
        // no case and is dropped.
        switch (++i < format.size() ? format[i] : '\0') {
        case '%':
            line.appendByte('%');
            break;
        case 'S':
            line.appendString(levelName);
            break;
        case 's':
            line.appendByte(*levelName);
            break;
        case 'v':
            line.appendFormat("%i", static_cast<int>(level));
            break;
        case 'm':
            line.appendString(message);
            break;
        case 'M':
            line.appendFormat("%.3f", BaseDate::getTimestamp());
            break;
        case '[': {
            // Without a closing "%]" the date format runs to the end of the line format. The index
            // then lands past the end, which ends the loop; otherwise it lands on the ']', and the
            // loop steps over it.
            const size_t end = std::min(format.find("%]", i), format.size());
            line.appendString(BaseDate::now()->format(format.substr(i + 1, end - i - 1)));
            i = end + 1;
            break;
        }
        case 't':
            line.appendFormat("%p", static_cast<const void*>(&BaseThread::getCurrentThread()));
            break;
        case 'l':
            line.appendFormat("%i", location.line);
            break;
        case 'P':
            line.appendString(location.file);
            break;
        case 'p':
            line.appendString(shortSourcePath(location.file));
            break;
        case 'n':
            line.appendString(file.substr(0, extension));
            break;
        case 'e':
            line.appendString(extension == file.npos ? file : file.substr(extension));
            break;
        case 'F':
            line.appendString(location.function);
            break;
        case 'f':
            line.appendString(functionName(location.function));
            break;
        case 'z':
            line.appendByte('\0');
            break;
        }
    }
    write(level, line.makeString());
}

// The output of the environment

namespace {
class DebugManagerStdout final : public DebugManager {
protected:
    void write(LogLevel level, const NN<BaseString>& line) override {
        // Written by length, because %z can put a zero byte into the line.
        std::fwrite(line->bytes(), 1, static_cast<size_t>(line->length()), stdout);
        if (isUrgent(level)) // through a pipe it would wait
            std::fflush(stdout);
    }
};

class DebugManagerDeveloperOutput final : public DebugManager {
protected:
    void write(LogLevel, const NN<BaseString>& line) override {
        Platform::writeDeveloperOutput(line->text());
    }
};

Owned<DebugManager> outputNamed(const NN<BaseString>& nameOrPath) {
    // Lower case serves only to recognise the names; a path is opened with the case it was given
    // in.
    const NN<BaseString> name = nameOrPath->lowercaseString();
    if (name->text() == "stdout")
        return makeObject<DebugManagerStdout>();
    if (name->text() == "native")
        return makeObject<DebugManagerDeveloperOutput>();
    if (name->text() == "none" || name->text() == "syslog" || name->text() == "cocoa")
        return nullptr;
    constexpr double secondsBetweenFlushes = 1;
    return DebugManagerFile::open(nameOrPath, DebugManagerFile::Existing::Append, secondsBetweenFlushes);
}

// Expects a name in lower case. An unknown one gives null, which lets every message through. The
// lambdas capture nothing, as they must to convert to the plain function pointer of Filter.
DebugManager::Filter filterNamed(std::string_view name) {
    if (name == "lua")
        return [](const DebugsFilterArg& argument) {
            return std::string_view(argument.location.file).find("LuaWrapper") != std::string_view::npos;
        };
    if (name == "ignoremissingresources")
        return [](const DebugsFilterArg& argument) {
            const std::string_view function = argument.location.function;
            return function != "filePathFromResource" && function != "textureFromGenericPath";
        };
    return nullptr;
}

// "%012" in the format of the environment stands for the byte with that octal code, a line feed.
NN<BaseString> withOctalBytes(const NN<BaseString>& format) {
    // Has to run before the format reaches writeMessage, which would drop "%0" as an unknown code
    // and write "12". The first digit stops at 3, so the largest value, octal 377, is 255 and fits
    // a byte.
    return format->stringByReplacingRegexWithCallback(
        "%([0-3][0-7][0-7])"_S, [](const NN<BaseStringArray>& match) -> PN<BaseString> {
            const auto byte =
                static_cast<char>(std::strtol(BaseStringArray::objectAtIndex(match, 1)->bytes(), nullptr, 8));
            // The length is given, so "%000" yields one zero byte and not an empty string.
            return BaseString::stringWithBytes(&byte, 1);
        });
}
} // namespace

PN<DebugManager> DebugManager::createFromEnvironment() {
    // stdout|debug,lua
    const auto wish =
        BaseString::stringWithText(Platform::environmentVariable("QOR_DEBUGS").value_or("none"));
    // "stdout|debug,lua" splits into "stdout" and "debug,lua", and the latter into the level
    // "debug" and the filter "lua".
    const auto parts = wish->componentsSeparatedByString("|", 2);
    const Owned<DebugManager> output = outputNamed(BaseArray::stringAtIndex(parts, 0).nonNull());
    if (!output)
        return nullptr;
    if (const PN<BaseString> options = BaseStringArray::objectAtIndex(parts, 1)) {
        const auto words = options->lowercaseString()->componentsSeparatedByString(",", 2, 2);
        const PN<BaseString> level = BaseStringArray::objectAtIndex(words, 0);
        // An empty level, as in "stdout|,lua", keeps the default of Info, while a word that names
        // no level gives Error.
        if (level->length())
            output->setLevel(valueNamed(level, LogLevel::Error));
        output->setFilter(filterNamed(BaseStringArray::objectAtIndex(words, 1)->text()));
    }
    const auto format =
        BaseString::stringWithText(Platform::environmentVariable("QOR_DEBUGS_FORMAT").value_or(""));
    if (format->length())
        output->setLineFormat(withOctalBytes(format));
    // Must come last: from here on other threads read the level, filter and line format without a
    // lock.
    output->start();
    return output;
}
