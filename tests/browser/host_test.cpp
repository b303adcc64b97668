#include "browser/host.h"

#include <gmock/gmock.h>

#include "colour_plugin.h"
TEST(Host, Shows) {
  browser::Host host;
  host.Command("colour", {{"red", 255}});
  const auto p = host.NextPicture();
  EXPECT_EQ(p.At(10, 10), (browser::Colour{255, 0, 0}));
  EXPECT_EQ(p.At(10, 700), (browser::Colour{0, 0, 0}));
}
