#pragma once

#include "Documents/BaseDocumentFrame.h"

// A sketch on a page: the layout item "dive.sketch". Its content is {"sketch", "view", "options",
// "images_directory"}, of which only the sketch is needed; without the folder no pictures are drawn.
class WidgetDiveSketch final : public BaseDocumentFrame {
public:
    // Before a layout with such items is loaded.
    static void registerItemType();

    WidgetDiveSketch() { setIsWidget(); }

    // BaseDocumentItem
    NN<BaseString> typeName() const override { return "dive.sketch"_S; }

private:
    void drawContents(BaseDocumentPage& page) override;
};
