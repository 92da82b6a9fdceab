/*
 * Turns typed text into tokens and offers suggestions for the text that is left. setQuery takes
 * finished words off the front of the query and searches for the rest; the search runs on a
 * thread, and its result comes back through the event loop to showSuggestions. submit completes
 * the last word, tries to turn the remaining text into tokens and empties the field. searchQuery_
 * ties this together: it holds the normalized query that the suggestions belong to, and while it
 * is null a late result is dropped.
 */
#include "Core/IO/HeadlessInterface/TokenFieldModel.h"

#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/WeakRefObject.h"

namespace {
NN<BaseString> normalize(std::string_view text) {
    return BaseString::stringWithText(text)
        ->replaceCommonScriptLettersToLatin()
        ->stringByRemovingDiacritics()
        ->stringByTrimmingWhitespace()
        ->uppercaseString();
}

// Two nulls are equal, while null and an empty text are not.
bool isEqualText(const PN<BaseString>& a, const PN<BaseString>& b) {
    return a && b ? a->text() == b->text() : !a && !b;
}

// Only what the host shows; a token may hold more.
NN<BaseArray> render(const NN<BaseArray>& tokens) {
    auto rendered = makeObject<BaseArray>();
    for (const auto& item : BaseArray::items(tokens)) {
        const PN<BaseDictionary> token = asBaseDictionary(item);
        auto entry = makeObject<BaseDictionary>();
        for (const char* key : {"label", "detail", "kind"}) {
            const NN<BaseString> keyString = BaseString::stringWithBytes(key);
            entry->setObjectForKey(BaseDictionary::objectForKey(token, keyString), keyString);
        }
        rendered->addObject(entry);
    }
    return rendered;
}
} // namespace

NN<BaseDictionary> TokenFieldModel::state() const {
    return BaseDictionary::dictionaryWithKeysAndValues({{"query", query_},
                                                        {"tokens", render(tokens_)},
                                                        {"suggestions", render(suggestions_)},
                                                        {"searching", isSearching_},
                                                        {"placeholder", placeholder_}});
}

// Words

void TokenFieldModel::setQuery(const NN<BaseString>& text) {
    query_ = text;
    commitCompletedWords();
    startSearch();
}

void TokenFieldModel::commitCompletedWords() {
    std::string text(query_->text());
    for (char& character : text)
        if (character == '\n' || character == '\t' || character == ',')
            character = ' ';

    std::string_view rest = text;
    bool addedTokens = false;
    for (;;) {
        BaseAutoreleasePool pool;
        // With blanks alone find_first_not_of gives npos; min turns it into the whole length, and
        // rest becomes empty.
        rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
        const size_t wordEnd = rest.find(' ');
        // A word counts as finished when a space follows: of "AB CD" just AB is taken, and CD
        // stays in the query.
        if (wordEnd == std::string_view::npos)
            break;
        const NN<BaseString> word = normalize(rest.substr(0, wordEnd));
        const std::string_view followingText = rest.substr(wordEnd + 1);
        if (!isIgnoredWord(word)) {
            const PN<BaseDictionary> token = tokenForWords(word, followingText);
            // Stops at the first word without a token and leaves it and the text behind it in the
            // query: "AB XX CD " with no token for XX leaves "XX CD ".
            if (!token)
                break;
            tokens_->addObject(token);
            addedTokens = true;
        }
        rest = followingText;
    }
    query_ = BaseString::stringWithText(rest);
    if (addedTokens)
        didChangeTokens();
}

PN<BaseDictionary> TokenFieldModel::tokenForWords(const NN<BaseString>& word,
                                                  std::string_view followingText) {
    const auto words = makeObject<BaseStringArray>();
    // Collects the finished words that follow, so that they are at hand in lookaheadWords_ while
    // tokenForWord runs: from "CD EF G" these are CD and EF.
    for (size_t end; (end = followingText.find(' ')) != std::string_view::npos;) {
        const NN<BaseString> next = normalize(followingText.substr(0, end));
        if (next->length() > 0 && !isIgnoredWord(next))
            words->addObject(next);
        followingText.remove_prefix(end + 1);
    }
    // What stands behind the last space is still being typed.
    lookaheadWords_ = words;
    const PN<BaseDictionary> token = tokenForWord(word);
    lookaheadWords_ = nullptr;
    return token;
}

// Suggestions

void TokenFieldModel::stopSearch() {
    ++searchNumber_; // the thread may hold a search that has not begun, and would run it after its next start
    stop();
    isSearching_ = false;
}

void TokenFieldModel::startSearch() {
    const NN<BaseString> query = normalize(query_->text());
    // A change of case or a space at the end leaves a running search and its suggestions alone.
    if (isEqualText(query, searchQuery_))
        return;
    stopSearch();
    suggestions_->removeAllObjects();
    // Stays null if the query is too short or there is no context, so that a later call with a
    // usable query starts anew and a result under way finds no match.
    searchQuery_ = nullptr;
    if (query->length() < minimumQueryLength())
        return;
    const PN<BaseObject> context = searchContext();
    if (!context)
        return;
    searchQuery_ = query;
    isSearching_ = true;
    // The lambda owns its query and context, as the model's fields may change while it runs. The
    // number tells it that the search was stopped before it began.
    performOnThread(this, [this, number = searchNumber_.load(), query = Owned<BaseString>(query),
                           context = Owned<BaseObject>(context)] {
        if (number != searchNumber_)
            return;
        BaseAutoreleasePool pool;
        const NN<BaseArray> suggestions =
            search(NN<BaseString>(*query), suggestionLimit_, NN<BaseObject>(*context));
        // The weak reference lets the model go away before the event loop gets to the result,
        // which is then dropped.
        BaseEventLoop::post([model = Owned<WeakRefObject>(getWeakReference()), query,
                             suggestions = Owned<BaseArray>(suggestions)] {
            if (const PN<TokenFieldModel> alive = WeakRefObject::getAs<TokenFieldModel>(model))
                alive->showSuggestions(NN<BaseString>(*query), NN<BaseArray>(*suggestions));
        });
    });
}

void TokenFieldModel::showSuggestions(const NN<BaseString>& query, const NN<BaseArray>& suggestions) {
    // Needed besides stopSearch, which can't take back a result already posted.
    if (!isEqualText(query, searchQuery_)) // the user has typed on
        return;
    suggestions_->setArray(suggestions);
    isSearching_ = false;
    if (fieldIdentifier_)
        NotificationCenter::sharedInstance()->notify(
            "token_field_did_update"_S,
            BaseDictionary::dictionaryWithKeysAndValues({{"field", fieldIdentifier_}}), borrow(this));
}

bool TokenFieldModel::acceptSuggestion(int32_t index) {
    // The sign is tested before the cast, which would turn -1 into 4294967295.
    const PN<BaseDictionary> suggestion =
        index < 0 ? nullptr
                  : asBaseDictionary(BaseArray::objectAtIndex(suggestions_, static_cast<uint32_t>(index)));
    if (!suggestion)
        return false;
    addToken(tokenForSuggestion(suggestion.nonNull()));
    query_ = BaseString::emptyString();
    suggestions_->removeAllObjects();
    // Null rather than the accepted query, so that typing the same text again searches again.
    searchQuery_ = nullptr;
    return true;
}

// Tokens

void TokenFieldModel::addToken(const NN<BaseDictionary>& token) {
    tokens_->addObject(token);
    didChangeTokens();
}

void TokenFieldModel::removeToken(int32_t index) {
    if (index >= 0 && tokens_->removeObjectAtIndex(static_cast<uint32_t>(index)))
        didChangeTokens();
}

void TokenFieldModel::moveToken(int32_t from, int32_t to) {
    const auto count = static_cast<int32_t>(BaseArray::count(tokens_));
    if (from < 0 || from >= count || to < 0 || to >= count || from == to)
        return;
    // `to` is the place in the finished list: with A, B, C, moving 0 to 2 first leaves B, C, then
    // gives B, C, A.
    const PN<BaseObject> token = tokens_->removeObjectAtIndex(static_cast<uint32_t>(from));
    tokens_->insertObjectAtIndex(token, static_cast<uint32_t>(to));
    didChangeTokens();
}

void TokenFieldModel::clear() {
    const uint32_t tokenCount = BaseArray::count(tokens_);
    tokens_->removeAllObjects();
    suggestions_->removeAllObjects();
    query_ = BaseString::emptyString();
    searchQuery_ = nullptr;
    isSearching_ = false; // nobody waits for what a search may still find
    if (tokenCount > 0)
        didChangeTokens();
}

bool TokenFieldModel::submit() {
    query_ = query_->stringByAppendingString(" "); // its last word is complete now
    commitCompletedWords();

    NN<BaseArray> unmatchedWords = makeObject<BaseArray>();
    // Left over are the words from the first one without a token on. Together they may match a
    // suggestion; if not, commitWords takes them one by one.
    const NN<BaseString> query = normalize(query_->text());
    if (query->length() > 0) {
        if (const PN<BaseDictionary> suggestion = firstSuggestionFor(query))
            addToken(tokenForSuggestion(suggestion.nonNull()));
        else
            unmatchedWords->addObjectsFromArray(commitWords(query));
    }
    const bool hasTokens = BaseArray::count(tokens_) > 0;
    // submitTokens gets an array of its own, because clear empties tokens_ right after. It isn't
    // called when there is nothing to hand over, but it is for unmatched words alone, though
    // submit then returns false.
    const bool isAccepted = (hasTokens || BaseArray::count(unmatchedWords) > 0) &&
                            submitTokens(makeObject<BaseArray>(CopyMode::Shared, *tokens_), unmatchedWords);
    clear();
    return isAccepted && hasTokens;
}

PN<BaseDictionary> TokenFieldModel::firstSuggestionFor(const NN<BaseString>& query) {
    if (query->length() < minimumQueryLength())
        return nullptr;
    // A finished search for the same query has the answer. Otherwise the search runs right here
    // with a limit of 1, since submit needs the result before it goes on.
    if (!isSearching_ && isEqualText(query, searchQuery_))
        return asBaseDictionary(BaseArray::objectAtIndex(suggestions_, 0));
    stopSearch();
    const PN<BaseObject> context = searchContext();
    return context ? asBaseDictionary(BaseArray::objectAtIndex(search(query, 1, context.nonNull()), 0))
                   : nullptr;
}

NN<BaseArray> TokenFieldModel::commitWords(const NN<BaseString>& query) {
    auto unmatchedWords = makeObject<BaseArray>();
    // The added space ends the last word too, which the loop would otherwise leave out. `rest`
    // points into `words`, which has to outlive it.
    const std::string words = std::string(query->text()) + ' ';
    std::string_view rest = words;
    for (size_t end; (end = rest.find(' ')) != std::string_view::npos;) {
        const NN<BaseString> word = normalize(rest.substr(0, end));
        rest.remove_prefix(end + 1);
        if (word->length() == 0 || isIgnoredWord(word))
            continue;
        // Unlike commitCompletedWords, goes on after a word without a token and collects it: of
        // "XX CD", XX may be returned while CD becomes a token.
        if (const PN<BaseDictionary> token = tokenForWords(word, rest))
            addToken(token.nonNull());
        else
            unmatchedWords->addObject(word);
    }
    return unmatchedWords;
}
