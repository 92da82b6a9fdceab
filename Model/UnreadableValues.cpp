/*
 * Points each thread at its innermost living collector, to which the static methods report;
 * without one they note nothing. A collector puts the outer one back when it ends, so collectors
 * must end in reverse order on their own thread.
 */
#include "Model/UnreadableValues.h"

namespace {
constinit thread_local UnreadableValues* collecting = nullptr;
} // namespace

UnreadableValues::UnreadableValues() : outer_(collecting) {
    collecting = this;
}

UnreadableValues::~UnreadableValues() {
    collecting = outer_;
}

void UnreadableValues::add(const NN<BaseDictionary>& dictionary, KeyRef key, double readValue) {
    if (!collecting)
        return;
    const PN<BaseObject> sent = BaseDictionary::knownObjectForKey(dictionary, key);
    // NAN differs from every number, so without a readValue whatever is known here gets noted. A
    // sent 0 that was read as the default 0 passes.
    if (sent && BaseObject::doubleValue(sent) != readValue)
        collecting->note("Invalid object"_S, key);
}

void UnreadableValues::addItemWithout(const NN<BaseDictionary>& item, KeyRef key) {
    if (collecting && collecting->list_ && !BaseDictionary::knownObjectForKey(item, key))
        collecting->note("Missing parameter"_S, key);
}

void UnreadableValues::addWithoutValue(const NN<BaseDictionary>& dictionary, KeyRef key) {
    const PN<BaseDictionary> quantity = BaseDictionary::dictionaryForKey(dictionary, key);
    if (collecting && quantity && !BaseDictionary::knownObjectForKey(quantity, "value"))
        collecting->note("Invalid object"_S, key);
}

void UnreadableValues::note(const NN<BaseString>& error, KeyRef key) {
    errors_->setObjectForKey(error, key);
    if (list_)
        errors_->setObjectForKey("Invalid object"_S, list_->key_);
}

UnreadableValues::List::List(KeyRef key) : key_(key) {
    // A list inside another one changes nothing, neither here nor at its end.
    if (collecting && !collecting->list_)
        collecting->list_ = this;
}

UnreadableValues::List::~List() {
    if (collecting && collecting->list_ == this)
        collecting->list_ = nullptr;
}
