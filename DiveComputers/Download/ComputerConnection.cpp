/*
 * Holds what the protocols share: the choice of a connection by family, the reason for silence,
 * and the messages for the report and the log.
 */
#include "DiveComputers/Download/ComputerConnection.h"

#include "Core/Utility/DebugManager.h"
#include "DiveComputers/Download/ShearwaterConnection.h"

std::unique_ptr<ComputerConnection> ComputerConnection::connectionFor(ComputerFamily family, PacketLink& link,
                                                                      const DownloadedBefore& before,
                                                                      std::chrono::milliseconds answerTime) {
    if (family == ComputerFamily::Shearwater)
        return std::make_unique<ShearwaterConnection>(link, before, answerTime);
    return nullptr;
}

DownloadOutcome ComputerConnection::linkStatus() const {
    // Asked first, so that a cancelled download counts as Stopped even if the link is down as
    // well. A link that still stands means that the computer itself is silent.
    if (link_.isDisconnected())
        return DownloadOutcome::Stopped;
    return link_.isConnected() ? DownloadOutcome::NoAnswer : DownloadOutcome::Disconnected;
}

void ComputerConnection::addMessage(const NN<BaseString>& message) {
    constexpr uint32_t maxMessages = 200; // a computer could cause any number of them
    // Further messages are dropped without a trace in the report.
    if (BaseArray::count(report_.messages) < maxMessages)
        report_.messages->addObject(message);
}

void ComputerConnection::logWarning(const NN<BaseString>& message) const {
    DebugManager::log(LogLevel::Warning, "Dive computer (%S): %S", nameOf(family_), message);
}
