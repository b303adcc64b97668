// The ways to lay a picture of all directions out in a view. Each has a file of its own here that
// holds all there is to know about it: mesh, shader and camera.
//
// A mesh is a grid over the half sphere that a lens sees: the azimuth runs 0 to 360 degrees around
// the lens axis, the polar angle from 180 (the rim of the lens circle) to 270 (its centre).
#pragma once

#include "render/gl/vector.h"

enum VertexType {
  VERTEX_TYPE_HEMISPHERE,
  VERTEX_TYPE_PANORAMA,
  VERTEX_TYPE_CYLINDER,
  VERTEX_TYPE_EXPAND,
  VERTEX_TYPE_NORMAL,
  VERTEX_TYPE_SPHERE,
  VERTEX_TYPE_CONE,
};
constexpr int kVertexTypes = 7;

enum class Camera {
  kPerspective,  // a scale narrows the field of view
  kFlat,         // parallel, before a flat shape: a scale enlarges its width and height
  kRound,        // parallel, around a solid shape: a scale enlarges all of it
};

struct Projection {
  // Where the mesh has a direction.
  Vector3<float> (*vertex)(float azimuth, float polar, float radius);
  // GLSL, the body of "vec3 place(vec3 p, float diameter)": what depends on the window. It knows
  // "aAspect", the view's, and "texwidth" and "texheight", the picture's size.
  const char* place;
  Camera camera;
  // Where the picture has a direction, 0 to 1.
  Vector2<float> (*coordinate)(float azimuth, float polar);
  // GLSL, the body of "vec2 picture(vec2 c, float turn)": the same for the picture coordinate.
  const char* picture;
};

// All projections of one kind of picture.
struct ProjectionSet {
  const Projection* projections[kVertexTypes];
  const char* pictureFunctions;  // GLSL that the rows' "picture" uses
  const char* fragmentShader;    // reads "vTextureCoord"
  int step;                      // degrees that a cell of the mesh covers
};

extern const ProjectionSet fisheyeProjections;  // one lens's circle in a camera picture
extern const ProjectionSet mapProjections;      // a map of 360 x 180 degrees
