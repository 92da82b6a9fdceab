#pragma once

#include "Core/Utility/BaseDictionary.h"

// Collects, while it lives, what its thread could not read into objects of the model. Such values read as
// their defaults, and a plan would be that of another dive. So whoever reads a host's request holds one, and
// refuses the request when it has errors; readers of stored plans hold none. What is null is fine, and so is
// what is absent, but for the depth of a level and the levels of an earlier dive.
class UnreadableValues {
public:
    UnreadableValues();
    ~UnreadableValues();
    UnreadableValues(const UnreadableValues&) = delete;
    UnreadableValues& operator=(const UnreadableValues&) = delete;

    // "Invalid object" under the key of each value, and of the outermost list that holds it. What is absent
    // is a "Missing parameter".
    const NN<BaseDictionary>& errors() const { return errors_; }

    // For readers that fall back to a default, which a plain number may equal.
    static void add(const NN<BaseDictionary>& dictionary, KeyRef key, double readValue = NAN);
    // For readers of a list's item that says nothing without this key. Here absent counts as unreadable.
    static void addItemWithout(const NN<BaseDictionary>& item, KeyRef key);
    // For readers of a quantity that changes the stops. Here {"type": "distance"} alone counts as unreadable.
    static void addWithoutValue(const NN<BaseDictionary>& dictionary, KeyRef key);

    // While it lives, the items of the list under this key are being read.
    class List {
    public:
        explicit List(KeyRef key);
        ~List();
        List(const List&) = delete;
        List& operator=(const List&) = delete;

    private:
        friend class UnreadableValues;
        const KeyRef key_;
    };

private:
    void note(const NN<BaseString>& error, KeyRef key);

    const Owned<BaseDictionary> errors_ = makeObject<BaseDictionary>();
    UnreadableValues* const outer_; // which collects again afterwards
    const List* list_ = nullptr;    // the outermost one
};
