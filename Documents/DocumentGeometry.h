#pragma once

#include "Graphics/BasePolygon.h"

// Geometry of documents, in points (1/72 inch). The origin is the page's lower left corner, y grows upwards.
using DocumentPoint = BasePointT<double>;
using DocumentPolygon = BasePolygonT<DocumentPoint>;
using DocumentPolygons = MultiPolygonsT<DocumentPoint>;

// By its lower left corner and its size.
struct DocumentRect {
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;

    bool operator==(const DocumentRect&) const = default;
    double right() const { return x + width; }
    double top() const { return y + height; }
    DocumentPoint origin() const { return {x, y}; }
    DocumentRect movedBy(DocumentPoint offset) const { return {x + offset.x, y + offset.y, width, height}; }
    DocumentRect insetBy(double inset) const {
        return {x + inset, y + inset, width - 2 * inset, height - 2 * inset};
    }
    bool isInside(const DocumentRect& other, double tolerance) const {
        return x >= other.x - tolerance && y >= other.y - tolerance && right() <= other.right() + tolerance &&
               top() <= other.top() + tolerance;
    }
};
