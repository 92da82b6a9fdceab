#include "Briefings/DiveBriefingsTarget.h"

void DiveBriefingsTarget::registerAPIs() {
    addSketchVerbs();
}
