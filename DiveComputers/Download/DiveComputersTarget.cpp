/*
 * Gives the host its operations for finding dive computers and downloading from them. A start
 * request is checked, turned into a DownloadSession and kept in sessions_ under the device's id.
 * The operations added by addDownloadAPI look that session up again and act on its link, which is
 * how connection events, incoming packets and a cancel reach the download's thread. A finished
 * session stays in the map until the next start for the same device replaces it.
 */
#include "DiveComputers/Download/DiveComputersTarget.h"

#include "Core/Utility/DebugManager.h"

namespace {
PN<BaseString> text(const PN<BaseDictionary>& parameters, KeyRef key) {
    return BaseDictionary::stringForKey(parameters, key);
}

DownloadedBefore readDownloadedBefore(const PN<BaseDictionary>& parameters) {
    DownloadedBefore before;
    if (const PN<BaseString> newest = text(parameters, "fingerprint"))
        before.newest = base64Decode(newest);
    // Without the parameter, before.fingerprints is left as it was constructed, and no empty array
    // is made.
    if (const PN<BaseArray> known = BaseDictionary::arrayForKey(parameters, "known_fingerprints")) {
        before.fingerprints = makeObject<BaseArray>();
        // Entries that are not strings are skipped: ["AAAA",5,"b2xk"] gives two fingerprints.
        for (const Owned<BaseString>& fingerprint : BaseArray::strings(known))
            before.fingerprints->addObject(base64Decode(fingerprint));
    }
    return before;
}
} // namespace

void DiveComputersTarget::registerAPIs() {
    addAPI("get_supported_models"_S, [](ApiHandlerContext& context) {
        const auto models = makeObject<BaseArray>();
        for (const ComputerModel& model : ComputerModel::supportedModels())
            models->addObject(model.toDictionary());
        context.answer->setObjectForKey(models, "models");
    });
    addAPI("get_ble_scan_filter"_S, [](ApiHandlerContext& context) {
        const auto services = makeObject<BaseArray>(), prefixes = makeObject<BaseArray>();
        for (const ComputerModel& model : ComputerModel::supportedModels()) {
            // Models share services and prefixes, so duplicates are dropped: the six models of the
            // table give one service and five prefixes.
            services->addObjectIfAbsent(model.service);
            prefixes->addObjectIfAbsent(model.namePrefix);
        }
        context.answer->setObjectsForKeys({{"services", services}, {"name_prefixes", prefixes}});
    });
    addAPI("identify_ble_device"_S, [](ApiHandlerContext& context) {
        const PN<BaseString> name = text(context.parameters, "name");
        // A missing or unknown name is no error here; the result is just not set.
        if (const ComputerModel* const model = name ? ComputerModel::modelForName(name.nonNull()) : nullptr)
            context.result = model->toDictionary();
    });
    addAPI("start_download"_S, [this](ApiHandlerContext& context) { startDownload(context); });

    // Cancelling only marks the link. The session's thread notices this by itself and still sends
    // its usual last notification.
    addDownloadAPI("cancel_download"_S, [](PacketLink& link, auto&) { link.markDisconnected(); });
    addDownloadAPI("ble_did_connect"_S, [](PacketLink& link, auto&) { link.setConnected(true); });
    addDownloadAPI("ble_did_disconnect"_S, [](PacketLink& link, const PN<BaseDictionary>& parameters) {
        if (const PN<BaseString> error = text(parameters, "error"))
            DebugManager::log(LogLevel::Warning, "Dive computer disconnected: %S", error);
        link.setConnected(false);
    });
    addDownloadAPI("ble_did_receive"_S, [](PacketLink& link, const PN<BaseDictionary>& parameters) {
        if (const PN<BaseString> data = text(parameters, "data")) {
            const NN<BaseBuffer> packet = base64Decode(data);
            link.pushPacket({packet->bytes(), static_cast<size_t>(packet->length())});
        }
    });
}

void DiveComputersTarget::startDownload(ApiHandlerContext& context) {
    const auto refuse = [&](const NN<BaseString>& reason) {
        context.answer->setObjectsForKeys({{"started", false}, {"error", reason}});
    };
    const PN<BaseString> deviceId = text(context.parameters, "device_id");
    const PN<BaseString> name = text(context.parameters, "name");
    if (!deviceId || !name)
        return refuse("device_id and name are required"_S);
    const ComputerModel* const model = ComputerModel::modelForName(name.nonNull());
    if (!model)
        return refuse(BaseString::stringWithFormat("%S is not a supported dive computer", name));
    // This check and the registration of the new session below must not interleave with another
    // start for the same device. That rests on Calls::OneByOne, with which the target is
    // constructed.
    if (runningSession(deviceId))
        return refuse("A download is already in progress with this dive computer"_S);

    if (const PN<DownloadSession> finished = sessions_->objectForKey(sessions_, deviceId))
        finished->stop(); // it has said its last word
    // The request holds the model by reference, which is sound because it points into the constant
    // table.
    const auto session = makeObject<DownloadSession>(
        DownloadRequest{deviceId, name, *model, readDownloadedBefore(context.parameters)}, times_);
    session->start(); // first, since one that can't start would count as running for ever
    sessions_->setObjectForKey(session, deviceId);
    context.answer->setObjectForKey(true, "started");
}

// Tells a download in progress from one that is merely remembered: a session that has finished is
// treated like none.
PN<DownloadSession> DiveComputersTarget::runningSession(const PN<BaseString>& deviceId) const {
    const PN<DownloadSession> session = sessions_->objectForKey(sessions_, deviceId);
    return session && !session->isFinished() ? session : PN<DownloadSession>();
}

// The handler is a plain function pointer, so the lambdas passed in can't capture anything. They
// get the link and the parameters, and the session is looked up anew at each call.
void DiveComputersTarget::addDownloadAPI(const NN<BaseString>& name,
                                         void (*handle)(PacketLink&, const PN<BaseDictionary>&)) {
    addAPI(name, [this, handle](ApiHandlerContext& context) {
        const PN<BaseString> deviceId = text(context.parameters, "device_id");
        if (const PN<DownloadSession> session = runningSession(deviceId))
            handle(session->link(), context.parameters);
        else
            DebugManager::log(LogLevel::Warning, "Dive computers: no download in progress with the device %S",
                              deviceId);
    });
}
