// How much of each pixel a shape covers, for smooth edges: its exact area, whatever part of the shape is asked for.
// Coordinates are the edges between a program's pixels.
#pragma once

#include "platform/inner/outline.h"

#include <QPointF>

#include <functional>

namespace platform {

class Coverage {
public:
    // A finer picture has so many pixels for each, along a side.
    explicit Coverage(int scale) : scale_(scale) {}

    void addPolygon(const std::vector<QPointF>& corners, bool isHole = false);
    // Its corners are quarters of an ellipse; without a radius they are square.
    void addRounded(const QRectF& box, double across, double down, bool isHole = false);
    // What a round pen passes on its way.
    void addStroke(std::vector<QPointF> way, double width, bool isClosed);
    // Points on an ellipse, from a direction on, so near that lines between them look round. Angles go clockwise.
    void addArc(std::vector<QPointF>& way, const QPointF& middle, QSizeF radii, QPointF direction, double angle) const;

    FillRule rule = FillRule::Winding;

    bool isEmpty() const { return sides_.empty(); }
    // Pixels of a row that are covered as much, from the left.
    struct Piece {
        int left, right;
        int parts;  // of so many
    };
    static constexpr int whole = 256;
    // The rows of an area of the finer picture where something is covered, from the top down. Without blending pixels are
    // covered or not.
    void visit(const QRect& area, bool blends,
               const std::function<void(int y, const std::vector<Piece>&)>& visit) const;

private:
    // In parts of the finer picture's pixels, counted from a place beyond all drawings.
    struct Side {
        int64_t top, bottom;
        double x;                 // of its upper end
        double slope, steepness;  // its way across for its way down, and the other way round
        int turn;                 // 1 downwards, -1 upwards

        int64_t at(int64_t y) const { return int64_t(x + double(y - top) * slope); }
    };
    class Cells;

    void addSide(QPointF from, QPointF to);
    void addPenSide(const std::vector<QPointF>& closedWay, double half);
    int partsOf(int cover) const;

    std::vector<Side> sides_;
    int scale_;
};

}
