#pragma once

#include "Core/Utility/SmartEnumBase.h"
#include "Sketch/ObjectFaces.h"
#include "Sketch/SeabedGrid.h"
#include "Sketch/SketchItems.h"
#include "Sketch/SolidPlaces.h"

#include <map>
#include <span>

enum class SketchViewKind : uint8_t { Plan, Profile, Iso }; // from above, in section, three-dimensional
constexpr SmartEnumBase namesOf(SketchViewKind) {
    return "plan, profile, iso,U8";
}

// How the sketch is to be drawn.
struct SketchOptions {
    SketchViewKind kind = SketchViewKind::Plan;
    SketchTheme theme = SketchTheme::Illustrated;
    double width = 1; // of the canvas, in pixels
    double height = 1;
    CanvasBox viewport{}; // the part of the canvas in view, where legend, scale bar and north arrow go
    CanvasBox mapRoom{};  // the part that the frame is fitted into
    double textSize = 9;
    bool hasDecorations = true;
    bool isOnPaper = false; // where nobody can move the map from under its legend
    bool isImperial = false;
    bool isCoarse = false; // while the user moves something
    std::string selection; // an item's id
    uint32_t seed = 0;     // of textures and automatic bottoms; from the sketch's id

    bool isPlan() const { return kind == SketchViewKind::Plan; }
    bool isIso() const { return kind == SketchViewKind::Iso; }
};

// A region of one depth and one kind of bottom.
struct DepthBand {
    double depth() const { return -level; }

    PlanRings rings{};
    double level = 0; // its elevation
    SketchColor color{};
    std::string id{};                 // of the area that it comes from; may be empty
    std::string kind{};               // of the bottom; may be empty
    bool isOpenWater = false;         // what no area covers
    std::optional<double> depthKey{}; // of its shape; with it the band lies in sublayer 0
    bool hasOutline = true;
};

// An object that a name would cover.
inline bool isSmallAsSymbol(const CanvasBox& box, const SketchOptions& options) {
    return std::max(box.width(), box.height()) < 2 * options.textSize;
}

// What the sketch holds. Metres; depths are positive downwards, elevations upwards.
struct SketchContent {
    bool hasSeabed() const { return !seabed.isEmpty(); }

    double width = 100; // of the frame
    double height = 100;
    bool isGeoreferenced = false;
    double bearing = 0; // degrees
    std::string backgroundFile;
    double backgroundOpacity = 1;

    double bottomDepth = 10;     // where nothing else is known
    double highestElevation = 0; // these two bound the drawing
    double lowestElevation = -11;

    SeabedGrid seabed;                   // the relief, coarse enough for the view; may be empty
    std::vector<SketchArea> depthAreas;  // all items are in the order of the sketch
    std::vector<SketchArea> natureAreas; // areas without a depth
    std::vector<SketchLine> lines;
    std::vector<SketchMark> marks;
    std::vector<SketchObject> objects;
    std::vector<std::vector<ObjectFace>> objectFaces; // of each object
    std::vector<ObjectTop> objectTops;
    std::map<std::string, PlanPoint, std::less<>> reliefPlaces; // of what shapes the ground, by its id

    // Both are set by buildDepthBands.
    std::vector<DepthBand> bands;    // later ones lie on top
    std::vector<double> depthLevels; // elevations of the bands, ascending, with the lowest one of the drawing
};

// From the scene to the canvas: a parallel projection. Angles are degrees.
struct SketchCamera {
    double azimuth = 0;
    double elevation = 90;
    double exaggeration = 1; // of heights
    double scale = 1;        // pixels per metre
    double originX = 0;      // where the frame's origin lies on the canvas
    double originY = 0;

    double azimuthSine = 0;
    double azimuthCosine = 1;
    double elevationSine = 1;
    double elevationCosine = 0;

    // Of the frame's corners; see ScreenPoint. Set by renderPlanLayers for the three-dimensional view.
    double nearestViewDepth = 0;
    double farthestViewDepth = 0;
};

// A piece of an upright face between two depth levels.
struct LevelSlice {
    double lower; // elevations
    double upper;
    int32_t sublayer;
};

// An upright face between two points of the plan: a wall, or the side of a terrace.
struct UprightFace {
    PlanPoint from;
    PlanPoint to;
    WallExtent start; // its elevations at both points
    WallExtent end;
    SketchColor color;
    std::string_view item;
    bool canFaceGround = false; // which then hides it: a wall seen from above its top
};

struct LineStyle {
    SketchColor stroke;
    double width; // pixels
};

struct ScreenPoint {
    double x;
    double y;
    double viewDepth; // greater is farther from the viewer
};

// A text on the sketch, with a halo. Empty ones are not drawn.
struct SketchLabel {
    double x; // of what it names
    double y;
    double lift = 0;   // of its middle above that point
    CanvasBox thing{}; // a large one has room for its name all around, and may have symbols on it
    std::string text;
    double size;
    std::string item = {};
    double opacity = 1;
    bool isBold = false;
    bool isHazard = false;    // its name takes the place that it needs
    bool isDroppable = false; // where it collides it goes; others only move
};

// Who chooses a place first.
enum class LabelRank : uint8_t { Hazard, Name, Figure, Fixed };
struct PlacedLabel {
    size_t shape;    // its place in the list
    PlanPoint point; // of the canvas, where the thing is
    double lift;
    CanvasBox thing;
    LabelRank rank;
};

// One drawing of a sketch: its options, what the sketch holds, the camera, and the list of shapes that the
// passes add to. It lives for one call, on one thread.
class SketchScene {
public:
    // View and options may be null. Nothing in them is an error: what is missing or unusable has a default.
    SketchScene(const NN<BaseDictionary>& sketch, const PN<BaseDictionary>& view, double width, double height,
                const PN<BaseDictionary>& options);

    const SketchOptions& options() const { return options_; }
    const SketchContent& content() const { return content_; }
    const SketchCamera& camera() const { return camera_; }
    const std::vector<SketchPrimitive>& primitives() const { return primitives_; }

    const NN<BaseDictionary>& sketch() const { return sketch_; }
    const PN<BaseDictionary>& view() const { return view_; }
    const PN<BaseDictionary>& renderOptions() const { return renderOptions_; }
    // The view when it has the key, else the options: sections are stored in views, and hosts also send them.
    const PN<BaseDictionary>& settingsWith(KeyRef key) const;

    // The sketch's picture lies under the plan, and shows through its ground.
    bool isOnPicture() const { return options_.isPlan() && !content_.backgroundFile.empty(); }

    // Depths and elevations
    const SketchArea* depthAreaAt(PlanPoint point) const; // the topmost area with a depth; null outside
    double groundDepth(PlanPoint point) const; // of the relief, else of the topmost area with a depth
    double groundElevation(PlanPoint point) const { return -groundDepth(point); }
    double surfaceElevation(PlanPoint point) const;     // the same with the tops of objects
    double markElevation(const SketchMark& mark) const; // its own, else where it stands or floats
    // Of what belongs to a place: pale when higher ground lies before it, or it would seem to be on that.
    double opacityAt(const ScenePoint& place) const;
    int32_t levelIndex(double elevation) const; // the depth band: the last level at or below the elevation
    // Of an area without a depth; SketchPlanLayers.cpp.
    int32_t natureSublayer(const SketchArea& area) const;
    SketchColor natureAreaColor(const SketchArea& area) const;
    static constexpr double natureAreaOpacity = 0.6;
    // The pieces into which the depth levels cut an upright face, the lowest first. Each lies in the sublayer
    // of its lower edge, or the terrace behind it would hide it.
    std::vector<LevelSlice> levelSlices(double lowest, double highest) const;
    int32_t sublayerAboveBands() const { return static_cast<int32_t>(content_.depthLevels.size()); }
    std::optional<ScenePoint> itemAnchor(std::string_view id) const; // where a label for the item points

    // The camera. setupCamera looks from above, or as the view says, and fits the frame into the canvas.
    void setupCamera();
    ScreenPoint projectPoint(const ScenePoint& point) const;
    CanvasPath projectPoints(const ScenePoints& points) const;
    CanvasPath projectPoints(const PlanPoints& points, double elevation = 0) const;
    double viewDepth(const ScenePoint& point) const;
    bool facesViewer(double normalX, double normalY) const;              // of an upright face
    double screenBearing(const ScenePoint& point, double bearing) const; // clockwise from up
    std::optional<ScenePoint> unprojectPoint(double x, double y) const;  // the ground that is seen there

    // Outlines of cells as soft lines.
    PlanRings softOutlines(const PlanRings& outlines, double cell) const;

    // Colours and texts
    SketchColor depthColor(double depth) const;
    SketchColor fillStyleColor(std::string_view kind, double depth,
                               const PN<BaseDictionary>& style = nullptr) const;
    std::string depthLabelText(double depth) const;         // "12 m" or "39 ft"
    std::string distanceLabelText(double metres) const;     // "0.5 m" or "66 ft"
    std::string itemKindLabel(std::string_view kind) const; // of a kind of bottom

    // A line as it is drawn; SketchLines.cpp. Over dark ground all but routes are pale.
    LineStyle lineStyle(const SketchLine& line, bool isPale = false) const;
    ScenePoints linePoints(const SketchLine& line) const; // a circle becomes a ring, a polygon is closed

    // The depth key for a line in space that has the given one: smaller when a wall or an object behind it
    // would cover it.
    double depthBeforeSolids(const ScenePoint& from, const ScenePoint& to,
                             const DrawKey& key) const; // SketchObjects.cpp

    // The list of shapes. References are valid until the next shape is added.
    SketchPrimitive& addPrimitive(SketchPrimitive primitive, const DrawKey& key);
    // A flat face in space with its outline.
    SketchPrimitive& addFace(const ScenePoints& corners, SketchColor fill, SketchColor stroke,
                             double strokeWidth, const DrawKey& key);
    void addUprightFace(const UprightFace& face); // SketchWalls.cpp
    // Outlines a face that is drawn in parts when its item is selected.
    void highlightFace(std::string_view item, const ScenePoints& corners); // SketchHighlights.cpp
    void addUprightPlace(SolidPlace place) { uprightFaces_.places.push_back(std::move(place)); }
    void addPrimitives(std::vector<SketchPrimitive> primitives, const DrawKey& key);
    void addLabel(SketchLabel label);
    // Labels keep clear of it, and so does the legend as far as it can.
    void reserveBox(const CanvasBox& box) { occupiedBoxes_.push_back(box); }
    // Names stand beside it as far as they can.
    void keepNamesOff(const CanvasPath& route) { routePaths_.push_back(route); }
    const std::vector<CanvasBox>& reservedBoxes() const { return occupiedBoxes_; }
    // What lies over the ground, its walls and the objects.
    std::span<const SketchPrimitive> linesAndMarks() const {
        return std::span(primitives_).subspan(firstLine_);
    }

    // The depth in metres for each pair x, y of plan coordinates.
    static NN<BaseArray> depthsAt(const NN<BaseDictionary>& sketch, const std::vector<double>& coordinates);

    // The regions of one depth and their levels. Only what is drawn from above or from the side needs them:
    // they are most of the work, and the host asks for depths while the user moves the pointer.
    void buildDepthBands(); // DepthBands.cpp

    // Draws everything and answers the drawing for the host.
    NN<BaseDictionary> render();

    // The passes, in the order in which render runs them. Each adds shapes and lies in the file named with
    // it; a new one joins with its line in `render`, or in the pass that calls it.
    void renderProfile();                        // SketchProfile.cpp; the only pass of a section
    void renderPaper();                          // SketchPlanLayers.cpp; called by the two around it
    void renderPlanLayers();                     // SketchPlanLayers.cpp; calls the seven below
    void renderBandSides(const DepthBand& band); // SketchSurfaces.cpp
    void renderShading();                        // SketchShading.cpp
    void renderSeabedSurface();                  // SketchSurfaces.cpp
    void renderSeabedBlocks();                   // SketchSurfaces.cpp
    void renderContours();                       // SketchContours.cpp
    void renderReliefMarks();                    // SketchReliefMarks.cpp
    void renderBottomTextures();                 // SketchTextures.cpp
    void renderWalls();                          // SketchWalls.cpp
    void renderObjects();                        // SketchObjects.cpp
    void renderLines();                          // SketchLines.cpp
    void renderPointItems();                     // SketchMarks.cpp; calls renderPhotoMarkers
    void renderPhotoMarkers();                   // SketchMarks.cpp
    void renderWaterSurface();                   // SketchScene.cpp
    void renderDecorations();                    // SketchLegend.cpp
    void makeRoomForLegend();                    // SketchLegend.cpp; before the camera is set up
    void addSelectionHighlights();               // SketchHighlights.cpp
    void resolveLabelOverlaps();                 // SketchLabels.cpp
    void addArrowheads();                        // SketchScene.cpp

private:
    SketchPrimitive& appendPrimitive(SketchPrimitive&& primitive); // with the keys that it has
    void addArrowhead(size_t index, size_t tip, size_t neighbor);
    NN<BaseDictionary> drawing();

    void readFrame();
    void loadSeabed();
    void loadSketch();      // SketchLoader.cpp
    void indexDepthAreas(); // SketchGround.cpp
    void buildAreaBands();  // DepthBands.cpp

    const Owned<BaseDictionary> sketch_;
    const Owned<BaseDictionary> view_; // these two may be null
    const Owned<BaseDictionary> renderOptions_;
    SketchOptions options_;
    SketchContent content_;
    std::vector<std::vector<uint32_t>> areasByTile_; // places in depthAreas, see SketchGround.cpp
    BoxIndex topIndex_;                              // of the objectTops, in the plan
    SketchCamera camera_;
    SolidPlaces uprightFaces_; // in parts; complete after renderWalls
    SolidPlaces objects_;      // set by renderObjects

    std::vector<SketchPrimitive> primitives_;
    size_t firstLine_ = 0; // of all lines but walls; set by renderLines
    std::vector<PlacedLabel> labels_;
    std::vector<CanvasBox> occupiedBoxes_;
    std::vector<CanvasPath> routePaths_;
};

// The drawing of a sketch as a list of shapes; null, with a line in the log, when it would have too many.
// View and options may be null.
PN<BaseDictionary> renderSketchScene(const NN<BaseDictionary>& sketch, const PN<BaseDictionary>& view,
                                     double width, double height, const PN<BaseDictionary>& options);

// For each pair x, y of canvas coordinates the point of the ground as [x, y, depth], or [] outside.
NN<BaseArray> locateScenePoints(const NN<BaseDictionary>& sketch, const PN<BaseDictionary>& view,
                                double width, double height, const std::vector<double>& coordinates,
                                const PN<BaseDictionary>& options);

// The text of the user's language, or the fallback when the engine has none for the key.
std::string localizedOrFallback(const NN<BaseString>& key, std::string_view fallback);
std::string symbolLabel(std::string_view kind);
// How wide a text is, in letters.
double letterCount(std::string_view text);
bool beginsWideCharacter(char byte); // Chinese, Japanese and Korean ones take the room of two letters
CanvasBox textBox(const SketchPrimitive& text); // around it, when its anchor is its middle
