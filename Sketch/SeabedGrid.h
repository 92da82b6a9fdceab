#pragma once

#include "Core/Utility/SmartEnumBase.h"
#include "Sketch/SeabedCells.h"

#include <optional>

class BaseDictionary;
struct SeabedStroke;

// How the relief is shown and read: in terraces of whole steps, or as a slope between the cells' centres.
enum class SeabedLook : uint8_t { Blocks, Smooth };
constexpr SmartEnumBase namesOf(SeabedLook) {
    return "blocks, smooth,U8";
}

// What the bottom of a cell is made of.
enum class SeabedNature : uint8_t { None, Sand, Rock, Coral, Seagrass, Rubble, Mud, Kelp, Land };
constexpr unsigned seabedNatureCount = 9;
// As requests, areas and legends name it: "sand", and the empty text for None.
std::string_view seabedNatureName(SeabedNature nature);
std::optional<SeabedNature> seabedNatureFromName(const PN<BaseString>& name);

struct DepthRange {
    double minimum = 0;
    double maximum = 0;
};

// A line of equal depth; the last point of a closed one leads back to the first.
struct SeabedContour {
    double level;
    PlanPoints points;
    bool isClosed;
};
// The depths for which a relief in this range shows lines, the shallowest first.
std::vector<double> seabedContourLevels(double shallowest, double deepest);

// The smallest standard cell with which a relief of this size, in metres, has at most 300 cells a side.
double seabedCellForExtent(double width, double height);

// The shape of a site's bottom: a depth and a nature for each square cell of the sketch's frame. Depths are
// metres, positive downwards and negative on land, from -200 to 400 and in steps of 0.1 m. A grid without
// cells stands for no relief: it is 0 m deep everywhere and nothing changes it.
struct SeabedGrid : SeabedLattice {
    static constexpr uint32_t maximumCellsPerSide = 300; // that a sketch stores, and that brushes can shape
    static constexpr uint32_t maximumReadCellsPerSide = 1200;
    static constexpr double shallowestDepth = -200;
    static constexpr double greatestDepth = 400;

    SeabedLook look = SeabedLook::Blocks;
    double step = 1;                  // height of a terrace
    bool isStored = false;            // with its sketch; else it is made from the areas
    std::vector<float> depths;        // one for each cell, row by row
    std::vector<SeabedNature> nature; // the same, or empty where nothing is known

    // The relief that a sketch holds under "seabed"; none when it is missing or any part of it is unusable.
    static std::optional<SeabedGrid> decode(const PN<BaseDictionary>& sketch);
    // For the sketch's key "seabed".
    NN<BaseDictionary> encode() const;

    // Where the sketch's frame has grown, the relief grows with it up to the greatest number of cells, and
    // goes on with the depths of its border. What lies beyond a frame that has shrunk stays: it may grow
    // again.
    void coverFrame();
    bool reachesFrame() const; // the greatest number of cells may end before it
    // For those who only read: without the cells beyond the frame, and with more of them where it has grown.
    void fitFrame();

    // Under a point, which may lie beside the grid: there the nearest cell counts.
    double depthAt(double x, double y) const;
    SeabedNature natureAt(double x, double y) const;
    DepthRange depthRange() const;
    bool hasNatures() const { return !isEmpty() && nature.size() == cellCount(); }
    bool isDryLand(size_t index) const {
        return hasNatures() && nature[index] == SeabedNature::Land && depths[index] < 0;
    }

    // The factor that leaves at most `cellLimit` cells a side, and the grid with cells that much larger.
    uint32_t strideFor(uint32_t cellLimit) const;
    SeabedGrid coarsened(uint32_t factor) const;

    // Level by level in the given order, the lines that end at the border before the rings.
    std::vector<SeabedContour> contourLines(const std::vector<double>& levels) const;

    // A relief with the depths and natures of the sketch's areas and the steps of its walls. The cell size is
    // chosen for a `cell` that is not above 0.
    static SeabedGrid makeFromSketch(const PN<BaseDictionary>& sketch, double requestedCell = 0);
    // Shapes the relief by the sketch's areas, walls and relief items (plateau, hole, hump, slope, ridge,
    // channel), one after the other. Land without a depth covers what comes from areas before it, and leaves
    // a stored relief as it is. A stored one also takes the areas' kinds, which another knows already.
    void applySketchItems(const PN<BaseDictionary>& sketch);
    // Replaces all depths by an even surface through the sketch's contour lines and spot depths, but lets no
    // land sink that they don't touch. False, with nothing changed, when none of them lies in the grid.
    bool fromDepthItems(const PN<BaseDictionary>& sketch);
    // Draws with a brush (SeabedBrush.h). Answers how many cells changed.
    uint32_t applyBrush(const SeabedStroke& stroke);
    // Writes the profile of a typical dive site (SeabedTemplates.h), inside the outline when it has at least
    // three points. `parameters` may be null. Answers how many depths changed; none for an unknown name.
    std::optional<uint32_t> applyTemplate(const PN<BaseString>& name, const PN<BaseDictionary>& parameters,
                                          const PlanPoints& outline = {});
    // Gives each cell under water that has no nature yet one that fits its depth and slope. The same seed
    // gives the same bottom.
    void fillNature(uint32_t seed, bool isTemperate);

    // As many as a side of that length needs, up to the limit.
    uint32_t cellsFor(double length, uint32_t limit = maximumCellsPerSide) const;
    // New cells are like the nearest old one.
    void resize(uint32_t newColumns, uint32_t newRows);

    // Within the storable range and in steps of 0.1 m.
    static float storableDepth(double depth);
    // Stores the depth as above unless it is not finite. Answers whether the stored depth changed.
    bool setDepth(size_t index, double depth);
    // The same for brushes and templates: land that they sink under the water becomes plain bottom.
    bool reshape(size_t index, double depth);
};
