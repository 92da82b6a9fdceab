#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseThread.h"

// A text field whose words become tokens, such as the tags of a dive: while the user types, suggestions are
// searched on the model's own thread. Tokens and suggestions are dictionaries of which the host sees "label",
// "detail" and "kind". The operations run on the host's main thread. Words and queries that a subclass gets
// are normalised: Latin letters without diacritics, in upper case, without white space around them.
class TokenFieldModel : public BaseObject, public BaseThread {
public:
    // Without an identifier the host isn't told of new suggestions.
    TokenFieldModel(const PN<BaseString>& fieldIdentifier, int32_t suggestionLimit)
        : BaseThread(*this, ThreadFlags::OnDemand), fieldIdentifier_(fieldIdentifier),
          suggestionLimit_(suggestionLimit) {}

    NN<BaseDictionary> state() const;

    // Words with a separator behind them become tokens, as far as there are tokens for them.
    void setQuery(const NN<BaseString>& text);
    bool acceptSuggestion(int32_t index);
    void removeToken(int32_t index);
    void moveToken(int32_t from, int32_t to);
    void clear();
    bool submit(); // false when nothing in the field is a token

protected:
    // What a search works on, taken when it begins; null for no search.
    virtual PN<BaseObject> searchContext() = 0;
    virtual NN<BaseArray> search(const NN<BaseString>& query, int32_t limit,
                                 const NN<BaseObject>& context) = 0;
    virtual PN<BaseDictionary> tokenForWord(const NN<BaseString>& word) = 0;
    virtual NN<BaseDictionary> tokenForSuggestion(const NN<BaseDictionary>& suggestion) = 0;
    virtual bool submitTokens(const NN<BaseArray>& tokens, const NN<BaseArray>& unmatchedWords) = 0;
    virtual bool isIgnoredWord(const NN<BaseString>& word) = 0;
    virtual uint32_t minimumQueryLength() = 0;
    virtual void didChangeTokens() {}

    // The words after the one that tokenForWord looks up, for tokens of several words.
    const Owned<BaseStringArray>& lookaheadWords() const { return lookaheadWords_; }

    Owned<BaseString> placeholder_;

private:
    void commitCompletedWords();
    PN<BaseDictionary> tokenForWords(const NN<BaseString>& word, std::string_view followingText);
    void startSearch();
    void stopSearch();
    void showSuggestions(const NN<BaseString>& query, const NN<BaseArray>& suggestions);
    PN<BaseDictionary> firstSuggestionFor(const NN<BaseString>& query);
    NN<BaseArray> commitWords(const NN<BaseString>& query); // answers those without a token
    void addToken(const NN<BaseDictionary>& token);

    const Owned<BaseString> fieldIdentifier_;
    const int32_t suggestionLimit_;
    const Owned<BaseArray> tokens_ = makeObject<BaseArray>();
    const Owned<BaseArray> suggestions_ = makeObject<BaseArray>();
    Owned<BaseString> query_ = BaseString::emptyString(); // the text behind the last token
    Owned<BaseString> searchQuery_;                       // of the search that runs or is done
    Owned<BaseStringArray> lookaheadWords_;
    std::atomic<uint32_t> searchNumber_{0}; // a search of an earlier number is given up
    bool isSearching_ = false;
};
