#pragma once

#include "Core/Utility/BaseArray.h"

#include <cmath>
#include <cstring>
#include <vector>

template <class Number>
struct BasePointT {
    Number x;
    Number y;
    bool operator==(const BasePointT&) const = default;
    BasePointT operator+(const BasePointT& other) const { return {x + other.x, y + other.y}; }
};

// A polygon or a polyline: points in order. One thread changes it at a time.
template <class Point>
class BasePolygonT final : public BaseObject {
public:
    BasePolygonT() = default;
    BasePolygonT(std::initializer_list<Point> points) : points_(points) {}

    const std::vector<Point>& points() const { return points_; }
    void appendPoint(Point point) { points_.push_back(point); }
    // Ends where it began.
    void closeRing() {
        if (points_.size() >= 2 && points_.front() != points_.back())
            points_.push_back(points_.front());
    }
    // A negative index counts from the end. Outside of the points there is only a point of NaN.
    Point getPoint(int64_t index) const {
        const size_t position = positionOf(index);
        return position < points_.size() ? points_[position] : Point{NAN, NAN};
    }
    void setPoint(int64_t index, Point point) {
        const size_t position = positionOf(index);
        if (position < points_.size())
            points_[position] = point;
    }

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override {
        const auto& points = static_cast<const BasePolygonT&>(other).points_;
        return points.size() == points_.size() &&
               (points.empty() || !std::memcmp(points.data(), points_.data(), points.size() * sizeof(Point)));
    }
    LiteralString getClass() const override { return "BasePolygonT"; }
    NN<BaseObject> representation() const override { // [[x, y], ...]
        auto list = makeObject<BaseArray>();
        for (const Point& point : points_)
            list->addObject(BaseArray::arrayWithObjects({point.x, point.y}));
        return list;
    }
    Owned<BaseObject> copy(CopyMode = CopyMode::Deep) const override {
        auto result = makeObject<BasePolygonT>();
        result->points_ = points_;
        return result;
    }

private:
    size_t positionOf(int64_t index) const {
        return static_cast<size_t>(index < 0 ? index + static_cast<int64_t>(points_.size()) : index);
    }

    std::vector<Point> points_;
};

// Polygons that belong together, such as the rings of one shape.
template <class Point>
using MultiPolygonsT = BaseTypedArray<BasePolygonT<Point>>;
