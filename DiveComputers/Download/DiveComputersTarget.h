#pragma once

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"
#include "DiveComputers/Download/DownloadSession.h"

// "DiveComputers": downloads dives by way of the host's Bluetooth radio. Examples/download.requests shows a
// whole download.
//
// The host looks for devices with the filter of "get_ble_scan_filter", and calls "start_download" with a name
// of its own for the device and with what it knows already: "known_fingerprints", or the "fingerprint" that
// the last download ended with. Then these notifications tell it what to do, each with the "device_id":
//     kDiveComputerRequestBLEConnect     connect, subscribe to the "service", then call "ble_did_connect"
//     kDiveComputerRequestBLEWrite       write "data" as one packet; give what comes in to "ble_did_receive"
//     kDiveComputerRequestBLEDisconnect  disconnect
// and these what there is to see: kDiveComputerDidIdentify, kDiveComputerDownloadProgress,
// kDiveComputerDidDownloadDive with a "dive" for the log, and last, always, kDiveComputerDownloadDidEnd.
class DiveComputersTarget final : public HeadlessInterfaceTarget {
public:
    explicit DiveComputersTarget(const DownloadTimes& times = {})
        : HeadlessInterfaceTarget("DiveComputers"_S, Calls::OneByOne), times_(times) {}

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void startDownload(ApiHandlerContext& context);
    // An operation on the download that runs for the "device_id"; without one it is only logged.
    void addDownloadAPI(const NN<BaseString>& name, void (*handle)(PacketLink&, const PN<BaseDictionary>&));
    PN<DownloadSession> runningSession(const PN<BaseString>& deviceId) const;

    const DownloadTimes times_;
    const Owned<BaseTypedDictionary<DownloadSession>> sessions_ =
        makeObject<BaseTypedDictionary<DownloadSession>>(); // the last one of each device
};
