/*
 * Registers the verbs group by group and gives notifyDidChange to the sync APIs, so that their
 * changes can be announced too.
 */
#include "Briefings/DiveBriefingsTarget.h"

#include "Core/Notifications/NotificationCenter.h"

void DiveBriefingsTarget::registerAPIs() {
    addSyncAPIs(*library_, notifyDidChange);
    addSiteVerbs();
    addPictureVerbs();
    addBriefingVerbs();
    addCentreVerbs();
    addSketchVerbs();
    addDocumentVerbs();
}

void DiveBriefingsTarget::notifyDidChange() {
    NotificationCenter::sharedInstance()->notify("DIVE_BRIEFINGS_DID_CHANGE"_S);
}
