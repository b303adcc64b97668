// The seven projections: the ways to show a wide-angle picture in a flat view.
//
// Each projection has its own file in this folder, which defines the projection's mesh, shader code
// and camera. There is one definition for the circular picture of a fisheye lens, and one for a map
// of all directions (an equirectangular picture).
//
// All meshes are grids over the half sphere that a fisheye lens sees. Two angles in degrees
// describe a direction: the azimuth goes around the lens axis, from 0 to 360. The polar angle goes
// from 180 at the edge of the lens circle to 270 at its centre.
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
  kRound,        // solid shape without perspective; SetScale enlarges it in all three dimensions
};

struct Projection {
  // Returns the position of the mesh's vertex for a direction.
  Vector3<float> (*vertexAt)(float azimuth, float polar, float radius);
  // GLSL code: the body of the function "vec3 place(vec3 p, float diameter)". It adapts the
  // position p of a vertex to the view, and can use the view's aspect ratio "aAspect" and the
  // picture's size, "texwidth" and "texheight".
  const char* placeFunction;
  Camera camera;
  // Returns the position in the picture that shows this direction. Its coordinates go from 0 to 1.
  Vector2<float> (*coordinateAt)(float azimuth, float polar);
  // GLSL code: the body of the function "vec2 picture(vec2 c, float turn)". It converts c, the
  // result of coordinateAt, to the position in the texture. For a fisheye picture, for example, c
  // is a position in the lens circle, which fills only a part of the texture. `turn` rotates the
  // picture.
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
