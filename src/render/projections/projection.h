// The seven projections: the ways to show a wide-angle picture in a flat view. Each has its own
// file, which defines it for fisheye pictures and for equirectangular pictures (maps of all
// directions).
//
// Two angles in degrees describe a direction. The azimuth goes around the lens axis, from 0 to 360.
// The polar angle goes from 180 at the edge of the lens circle to 270 at its centre.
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
constexpr int kVertexTypeCount = 7;

enum class Camera {
  kPerspective,  // perspective view; SetScale narrows the field of view
  kFlat,         // flat shape without perspective; SetScale enlarges its width and height
  kRound,        // cylinder or cone without perspective; SetScale enlarges it in all directions
};

struct Projection {
  // Returns the position of the mesh's vertex for a direction.
  Vector3<float> (*vertexAt)(float azimuth, float polar, float radius);
  // The body of the GLSL function "vec3 place(vec3 p, float diameter)", which adapts the vertex
  // position p to the view. It can use the view's aspect ratio "aAspect" and the picture's size,
  // "texwidth" and "texheight".
  const char* placeFunction;
  Camera camera;
  // Returns the position in the picture that shows this direction. Its coordinates go from 0 to 1.
  Vector2<float> (*coordinateAt)(float azimuth, float polar);
  // The body of the GLSL function "vec2 picture(vec2 c, float turn)", which converts c, the result
  // of coordinateAt, to a position in the texture. `turn` rotates the picture.
  const char* pictureFunction;
};

// All projections for one kind of picture: either fisheye or equirectangular pictures.
struct ProjectionSet {
  const Projection* projections[kVertexTypeCount];  // the index is a VertexType
  const char* sharedFunctions;  // GLSL functions that the projections' shader code can call
  // A fragment shader that shows the picture's colour at "vTextureCoord". It calls the function
  // "colourAt", which gl::AddPictureSampling must add to it.
  const char* fragmentShader;
  int cellDegrees;  // width and height of a mesh cell in degrees
};

extern const ProjectionSet fisheyeProjections;
extern const ProjectionSet mapProjections;
