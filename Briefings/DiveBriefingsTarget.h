#pragma once

#include "Briefings/BriefingLibrary.h"
#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

// "DiveBriefings": the user's dive sites and briefings, and the drawing and shaping of their sketches. A
// change of what is stored is told by the notification "DIVE_BRIEFINGS_DID_CHANGE".
class DiveBriefingsTarget final : public HeadlessInterfaceTarget {
public:
    // Null stands for the user's own library.
    explicit DiveBriefingsTarget(const PN<BaseString>& rootPath = nullptr)
        : HeadlessInterfaceTarget("DiveBriefings"_S),
          library_(makeObject<BriefingLibrary>(rootPath ? rootPath.nonNull()
                                                        : BriefingLibrary::defaultRootPath())) {}

    static void notifyDidChange(); // of what is stored

    // HeadlessInterfaceTarget
    void registerAPIs() override;

private:
    void addSiteVerbs(); // all of these but the last in BriefingVerbs.cpp
    void addPictureVerbs();
    void addBriefingVerbs();
    void addCentreVerbs();
    void addDocumentVerbs(); // DocumentVerbs.cpp
    void addSketchVerbs();   // SketchVerbs.cpp

    const Owned<BriefingLibrary> library_;
};
