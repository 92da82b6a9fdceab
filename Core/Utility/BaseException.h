#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <exception>
#include <source_location>

// Every failure that the engine raises: where, what kind, the call stack at the throw, and a payload that
// says what went wrong, a text or a dictionary such as {"error": reason}. A handler for it catches all kinds.
class BaseException : public std::exception {
public:
    explicit BaseException(const PN<BaseObject>& payload, LiteralString className = "BaseException",
                           const std::source_location& location = std::source_location::current());
    ~BaseException() override = default;
    BaseException(const BaseException&) = default;
    BaseException& operator=(const BaseException&) = default;

    // "file", "line", "column", "function", "class", "stack" and, unless it is null, "payload".
    const NN<BaseDictionary>& information() const { return information_; }
    PN<BaseObject> payload() const;

    NN<BaseString> description() const;
    NN<BaseString> shortDescription() const;    // the kind and the payload
    const char* what() const noexcept override; // the same
    NN<BaseString> getStackTrace() const;       // resolves symbols, which takes a while
    void log() const;                           // the description as an error, the stack trace for debugging

protected:
    // For kinds that carry their own entries in place of the usual ones.
    struct Information {
        Owned<BaseDictionary> entries;
    };
    explicit BaseException(Information information) : information_(std::move(information.entries)) {}

private:
    Owned<BaseDictionary> information_;
    mutable Owned<BaseString> what_; // made when it is asked for
};

class CastException final : public BaseException {
public:
    explicit CastException(const NN<BaseString>& message,
                           const std::source_location& location = std::source_location::current())
        : BaseException(message, "CastException", location) {}
};

class UnexpectedNullException final : public BaseException {
public:
    explicit UnexpectedNullException(const NN<BaseString>& message,
                                     const std::source_location& location = std::source_location::current())
        : BaseException(message, "BaseException", location) {}
};
