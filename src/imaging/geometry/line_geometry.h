#pragma once

#include "platform/geometry2d.h"

// Cuts the segment to the rectangle, whose edges all belong to it. False when no part of
// it lies inside.
bool ClipLineToRect(int &x1, int &y1, int &x2, int &y2, const TRect &rect);

// Radians between the directions P1-P2 and P2-P3; 0 when one has no length.
double LineTurnAngle(TPoint p1, TPoint p2, TPoint p3);

// Degrees at P2 between P1 and P3; 0 when two of the points are one.
double VertexAngleDeg(double x1, double y1, double x2, double y2, double x3, double y3);
