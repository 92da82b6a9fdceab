/*
 * Registers the calls by which the host works with sites, pictures, briefings and the dive centre.
 * Each handler reads context.parameters, asks the shared BriefingLibrary or a function that builds
 * data, and then either fills the answer or rejects the parameters that were of no use. Records
 * refused on saving are answered with "errors" instead, so that the host can show them. Handlers
 * that change sites, briefings or the centre call notifyDidChange, and only after the change has
 * succeeded. The library has to exist before the verbs are added and to outlive the handlers,
 * which keep a reference to it.
 */
#include "Briefings/BriefingSections.h"
#include "Briefings/BriefingVocabulary.h"
#include "Briefings/DiveBriefingsTarget.h"
#include "Briefings/DiveCentre.h"
#include "Briefings/ExampleSites.h"

namespace {
PN<BaseString> textFor(const ApiHandlerContext& context, KeyRef key) {
    return BaseDictionary::stringForKey(context.parameters, key);
}

// Answers the record under the key; without one the parameter was of no use.
void answerRecord(ApiHandlerContext& context, KeyRef key, const PN<BaseObject>& record,
                  KeyRef parameter = "id") {
    // A null record is how callers report failure, so they can pass on a result without checking
    // it first. The rejected parameter is named apart from the key, since the two can differ:
    // export_sites answers "path" but rejects "ids".
    if (record)
        context.answer->setObjectForKey(record, key);
    else
        context.rejectParameters({parameter});
}

// A null id means that nothing was changed: "id" is rejected and nobody is notified.
void reportDidChange(ApiHandlerContext& context, const PN<BaseString>& id) {
    answerRecord(context, "id", id);
    if (id)
        DiveBriefingsTarget::notifyDidChange();
}

// Saves the record under the key. One that is refused is no failure of the call: the host shows what is
// wrong.
template <class Save>
void saveRecord(ApiHandlerContext& context, KeyRef key, Save save) {
    // Without a dictionary under the key there is nothing to check, so here the call itself is
    // rejected, unlike for a record with errors.
    const PN<BaseDictionary> record = BaseDictionary::dictionaryForKey(context.parameters, key);
    if (!record)
        return context.rejectParameters({key});
    const auto errors = makeObject<BaseDictionary>();
    const PN<BaseString> id = save(record.nonNull(), errors);
    // The errors decide before the id does. If there are none and the id is still null,
    // reportDidChange rejects "id", so a failed save isn't taken for a success.
    if (BaseDictionary::count(errors) > 0)
        context.answer->setObjectForKey(errors, "errors");
    else
        reportDidChange(context, id);
}

// The folder that a request for pictures names; null for none.
PN<BaseString> imagesDirectoryFor(const ApiHandlerContext& context, const BriefingLibrary& library) {
    // The first parameter that fits wins: with both "site_id" and "centre" given, the folder is
    // that of the site.
    if (const PN<BaseString> site = asBaseString(BaseDictionary::objectForKey(context.parameters, "site_id")))
        return library.siteImagesDirectory(site);
    if (const PN<BaseString> briefing =
            asBaseString(BaseDictionary::objectForKey(context.parameters, "briefing_id")))
        return library.readBriefing(briefing) ? library.briefingImagesDirectory(briefing) : nullptr;
    return BaseDictionary::boolForKey(context.parameters, "centre") ? library.centreImagesDirectory()
                                                                    : nullptr;
}

NN<BaseArray> listOf(std::initializer_list<const char*> names) {
    const auto list = makeObject<BaseArray>();
    for (const char* name : names)
        list->addObject(BaseString::stringWithBytes(name));
    return list;
}
} // namespace

void DiveBriefingsTarget::addSiteVerbs() {
    // The handlers capture the library object itself through this reference, not the local name,
    // so they stay valid after this method returns for as long as the library lives.
    BriefingLibrary& library = *library_;
    addAPI("list_sites"_S, [&library](ApiHandlerContext& context) {
        // The folders are taken from the same list that is answered, so the two agree and the
        // sites are listed only once.
        const NN<BaseArray> sites = library.listSites();
        context.answer->setObjectsForKeys(
            {{"sites", sites}, {"folders", BriefingLibrary::listFolders(sites)}});
    });
    addAPI("get_site"_S, [&library](ApiHandlerContext& context) {
        const PN<SiteBriefing> site = library.readSite(textFor(context, "id"));
        answerRecord(context, "site", site ? PN<BaseObject>(site->record()) : nullptr);
    });
    addAPI("new_site"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> name = textFor(context, "name");
        if (!name || name->text().empty())
            return context.rejectParameters({"name"});
        // The new record is only answered, with the centre's defaults filled in. This handler
        // neither calls saveSite nor notifies; the host stores the record with save_site.
        const auto site = makeObject<SiteBriefing>(name.nonNull());
        applyCentreDefaults(library.readCentre(), site->record());
        answerRecord(context, "site", site->record());
    });
    addAPI("save_site"_S, [&library](ApiHandlerContext& context) {
        saveRecord(context, "site", [&](const NN<BaseDictionary>& record, const NN<BaseDictionary>& errors) {
            return library.saveSite(record, errors);
        });
    });
    addAPI("duplicate_site"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> id = textFor(context, "id");
        reportDidChange(context,
                        id ? library.duplicateSite(id.nonNull(), textFor(context, "name")) : nullptr);
    });
    addAPI("delete_site"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> id = textFor(context, "id");
        // The id given is answered back only if the deletion succeeded; a missing id and a failed
        // deletion both end as a rejected "id".
        reportDidChange(context, id && library.deleteSite(id.nonNull()) ? id : nullptr);
    });
    addAPI("example_sites"_S,
           [](ApiHandlerContext& context) { context.answer->setObjectForKey(listExampleSites(), "sites"); });
    addAPI("copy_example"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseDictionary> example = makeExampleSite(textFor(context, "id"));
        if (!example)
            return context.rejectParameters({"id"});
        // The defaults have to go in before saving, or the stored copy would lack them.
        applyCentreDefaults(library.readCentre(), example.nonNull());
        const auto errors = makeObject<BaseDictionary>();
        // The site is read back after saving, so the host gets the record as stored. A failed save
        // and a failed read both leave the site null and answer the errors.
        const PN<SiteBriefing> site = library.readSite(library.saveSite(example.nonNull(), errors));
        if (!site) {
            context.answer->setObjectForKey(errors, "errors");
            return;
        }
        context.answer->setObjectForKey(site->record(), "site");
        notifyDidChange();
    });
    addAPI("export_sites"_S, [&library](ApiHandlerContext& context) {
        const auto ids = makeObject<BaseStringArray>();
        for (const auto& id : BaseDictionary::stringsForKey(context.parameters, "ids"))
            ids->addObject(id);
        // The ids are what the host chose, so they are rejected when no export comes about, not
        // the "path" of the answer.
        answerRecord(context, "path", library.exportSites(ids, textFor(context, "name")), "ids");
    });
    addAPI("import_sites"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> path = textFor(context, "path");
        const PN<BaseDictionary> report = path ? library.importSites(path.nonNull()) : nullptr;
        if (!report)
            return context.rejectParameters({"path"});
        // The report becomes the whole result rather than a value under a key. Each import that
        // gives a report is notified, whatever the report says.
        context.result = report;
        notifyDidChange();
    });
}

void DiveBriefingsTarget::addPictureVerbs() {
    BriefingLibrary& library = *library_;
    addAPI("images_directory"_S, [&library](ApiHandlerContext& context) {
        answerRecord(context, "path", imagesDirectoryFor(context, library), "site_id");
    });
    addAPI("add_image"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> path = textFor(context, "path");
        // Null runs through these steps: a missing path, no folder or a picture that can't be
        // added leaves the name null, and all three are answered by rejecting "path".
        const PN<BaseString> folder = path ? imagesDirectoryFor(context, library) : nullptr;
        const PN<BaseString> name =
            folder ? BriefingLibrary::addImage(folder.nonNull(), path.nonNull()) : nullptr;
        if (!name)
            return context.rejectParameters({"path"});
        context.answer->setObjectForKey(name, "file");
        // A name exists only if the folder did, so the folder needs no check of its own here.
        const BaseImage::Size size =
            BriefingLibrary::imageSize(folder->stringByAppendingPathComponent(name.nonNull()));
        // The picture has been added by now, so an unknown size is no failure: "file" is answered
        // without width and height.
        if (!size.isEmpty())
            context.answer->setObjectsForKeys({{"width", size.width}, {"height", size.height}});
    });
}

void DiveBriefingsTarget::addBriefingVerbs() {
    BriefingLibrary& library = *library_;
    addAPI("list_briefings"_S, [&library](ApiHandlerContext& context) {
        context.answer->setObjectForKey(library.listBriefings(), "briefings");
    });
    addAPI("new_briefing"_S, [&library](ApiHandlerContext& context) {
        // These are the four keys read below; a parameter added to this handler belongs in the
        // list, too.
        context.logOthersThan({"site_id", "date", "utc_offset", "plan"}, context.parameters);
        const PN<BaseString> siteId = textFor(context, "site_id");
        // Defaults apply to missing values: the date becomes the current time and the offset 0.
        const auto number = [&](KeyRef key, double defaultValue) {
            return BaseDictionary::numberForKey(context.parameters, key, defaultValue,
                                                BaseObject::NumberTexts::Accept);
        };
        const PN<DiveBriefing> briefing =
            siteId ? library.newBriefing(siteId.nonNull(), number("date", SiteBriefing::currentTime()),
                                         number("utc_offset", 0),
                                         BaseDictionary::dictionaryForKey(context.parameters, "plan"))
                   : nullptr;
        if (briefing) {
            context.answer->setObjectForKey(briefing->record(), "briefing");
            return notifyDidChange();
        }
        // No briefing came about, so the cause is narrowed down. If the site can't be read,
        // "site_id" alone is rejected.
        if (!library.readSite(siteId))
            return context.rejectParameters({"site_id"});
        // The site is fine, so the call is rejected as such first, which holds even if no optional
        // parameter was given. Then those that were given are named: with "date" and "plan" sent
        // but no "utc_offset", the first two are rejected.
        context.rejectParameters();
        for (const KeyRef key : std::initializer_list<KeyRef>{"date", "utc_offset", "plan"})
            if (BaseDictionary::objectForKey(context.parameters, key))
                context.rejectParameters({key});
    });
    addAPI("get_briefing"_S, [&library](ApiHandlerContext& context) {
        const PN<DiveBriefing> briefing = library.readBriefing(textFor(context, "id"));
        answerRecord(context, "briefing", briefing ? PN<BaseObject>(briefing->record()) : nullptr);
    });
    addAPI("save_briefing"_S, [&library](ApiHandlerContext& context) {
        saveRecord(context, "briefing",
                   [&](const NN<BaseDictionary>& record, const NN<BaseDictionary>& errors) {
                       return library.saveBriefing(record, errors);
                   });
    });
    addAPI("delete_briefing"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseString> id = textFor(context, "id");
        reportDidChange(context, id && library.deleteBriefing(id.nonNull()) ? id : nullptr);
    });
    addAPI("vocabularies"_S, [](ApiHandlerContext& context) {
        context.answer->setObjectForKey(vocabulariesDictionary(), "vocabularies");
    });
    addAPI("presets"_S, [](ApiHandlerContext& context) {
        // The codes of the checks are kept right here, while presets and sections come from
        // functions of their own.
        context.answer->setObjectsForKeys(
            {{"presets", briefingPresets()},
             {"sections", builtinSectionIds()},
             {"pre_dive_checks", listOf({"BWRAF", "BAR", "START", "GUE", "none"})}});
    });
    addAPI("sections"_S, [](ApiHandlerContext& context) {
        // "sections" names both the dictionary taken in and the list answered. A missing
        // dictionary isn't rejected but passed on as null.
        context.answer->setObjectForKey(
            briefingSectionsForSite(BaseDictionary::dictionaryForKey(context.parameters, "sections")),
            "sections");
    });
}

void DiveBriefingsTarget::addCentreVerbs() {
    BriefingLibrary& library = *library_;
    addAPI("get_centre"_S, [&library](ApiHandlerContext& context) {
        if (const PN<BaseDictionary> centre = library.readCentre())
            context.answer->setObjectForKey(centre, "centre");
        else
            context.rejectParameters(); // the host's empty form would replace what can't be read
    });
    addAPI("save_centre"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseDictionary> centre = BaseDictionary::dictionaryForKey(context.parameters, "centre");
        if (!centre)
            return context.rejectParameters({"centre"});
        const auto errors = makeObject<BaseDictionary>();
        // The centre has no id to answer, so saveRecord doesn't fit. What saveCentre returns
        // decides, not the number of errors.
        if (library.saveCentre(centre.nonNull(), errors))
            notifyDidChange();
        else
            context.answer->setObjectForKey(errors, "errors");
    });
    addAPI("apply_centre"_S, [&library](ApiHandlerContext& context) {
        const PN<BaseDictionary> given = BaseDictionary::dictionaryForKey(context.parameters, "site");
        if (!given)
            return context.rejectParameters({"site"});
        // The defaults go into a new dictionary made from the given one, not into the parameters
        // of the call. Nothing is saved or notified; "changed" tells the host whether the defaults
        // altered the site.
        const NN<BaseDictionary> site = makeObject<BaseDictionary>(CopyMode::Shared, *given);
        const bool hasChanged = applyCentreDefaults(library.readCentre(), site);
        context.answer->setObjectsForKeys({{"site", site}, {"changed", hasChanged}});
    });
}
