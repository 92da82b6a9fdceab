/*
 * Translates the texts of an alert and posts them as one notification; whoever listens for that
 * name does the showing, and the caller gets no result.
 */
#include "Core/Configuration/UserAlert.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/DebugManager.h"

void presentUserAlert(const NN<BaseString>& title, const NN<BaseString>& message,
                      const PN<BaseString>& button, const PN<BaseColor>& textColor) {
    BaseAutoreleasePool pool;
    // Logs the texts as they were passed, before translation, so the line doesn't depend on the
    // user's language.
    DebugManager::log(LogLevel::Info, "Present alert '%S' : '%S'", title, message);
    NotificationCenter::sharedInstance()->notify(
        "_show_user_alert_notification"_S,
        BaseDictionary::dictionaryWithKeysAndValues({
            {"_user_alert_title", BaseLocalizationManager::localize(title)},
            {"_user_alert_message", BaseLocalizationManager::localize(message)},
            {"_user_alert_button", BaseLocalizationManager::localize(button ? button : "ok"_S)},
            {"_user_alert_text_color", textColor ? PN<BaseString>(textColor->hexString()) : nullptr},
        }));
}
