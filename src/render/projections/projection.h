// The ways to lay a picture of all directions out in a view. Each has a file of its own here that
// holds all there is to know about it: mesh, shader and camera. It stands there twice, for the
// circle that a fisheye lens draws and for a map of all directions.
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
  // GLSL, the body of "vec3 place(vec3 p, float diameter)": what depends on the view. It knows the
  // view's "aAspect" and the picture's size, "texwidth" and "texheight".
  const char* place;
  Camera camera;
  // Where the picture has a direction, 0 to 1.
  Vector2<float> (*coordinate)(float azimuth, float polar);
  // GLSL, the body of "vec2 picture(vec2 c, float turn)": what depends on the window there.
  const char* picture;
};

// All projections of one kind of picture, by VertexType.
struct ProjectionSet {
  const Projection* projections[kVertexTypes];
  const char* functions;       // GLSL that "place" and "picture" call
  const char* fragmentShader;  // for gl::PictureShader; shows the picture at "vTextureCoord"
  int step;                    // degrees that a cell of the mesh covers
};

extern const ProjectionSet fisheyeProjections;
extern const ProjectionSet mapProjections;
