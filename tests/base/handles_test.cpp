/*
 * Checks how a table of shared objects hands out ids and addresses, and what it returns when it is
 * full or doesn't know the id or address. The tables are small, so that a few additions fill them
 * or bring the ids back to 0.
 */
#include "base/handles.h"

#include <gtest/gtest.h>

namespace {

using Table = base::Handles<int>;

std::shared_ptr<int> MakeObject(int value) {
  return std::make_shared<int>(value);
}

TEST(Handles, AddReturnsTheLowestFreeId) {
  Table table(3);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(table.AddWithLowestFreeId(MakeObject(i)), i);
  EXPECT_TRUE(table.IsFull());
  EXPECT_EQ(table.AddWithLowestFreeId(MakeObject(3)), -1);
  EXPECT_EQ(*table.Remove(1), 1);
  EXPECT_EQ(table.Get(1), nullptr);
  EXPECT_EQ(table.AddWithLowestFreeId(MakeObject(4)), 1);
  for (int unknown : {-1, 3}) EXPECT_EQ(table.Get(unknown), nullptr);
}

TEST(Handles, AddAvoidingReuseSkipsRecentlyUsedIds) {
  Table table(3);
  for (int expected : {0, 1, 2, 0, 1}) {
    const int id = table.AddWithoutReusingId(MakeObject(0));
    EXPECT_EQ(id, expected);
    table.Remove(id);
  }
  table.AddWithLowestFreeId(MakeObject(0));
  table.RemoveAll();
  // The loop's last id was 1, so the next one is 2. Neither the object added with the lowest free
  // id nor RemoveAll moves this position.
  EXPECT_EQ(table.AddWithoutReusingId(MakeObject(0)), 2);
}

TEST(Handles, RemoveKeepsANewObjectWithTheSameId) {
  Table table;
  const auto oldObject = MakeObject(1);
  const auto newObject = MakeObject(2);
  const int id = table.AddWithLowestFreeId(oldObject);
  EXPECT_TRUE(table.RemoveIfSame(id, oldObject));
  EXPECT_EQ(table.AddWithLowestFreeId(newObject), id);
  // The id now belongs to newObject, so a caller that still holds the old pair must not remove it.
  EXPECT_FALSE(table.RemoveIfSame(id, oldObject));
  EXPECT_EQ(table.Get(id), newObject);
}

TEST(Handles, ObjectsAreFoundByTheirAddress) {
  Table table(2);
  int* const first = table.AddAndGetAddress(MakeObject(1));
  int* const second = table.AddAndGetAddress(MakeObject(2));
  EXPECT_EQ(table.AddAndGetAddress(MakeObject(3)), nullptr);
  EXPECT_EQ(table.Find(second).get(), second);
  // Keeps the first object alive, so that its address below is a valid pointer that the table no
  // longer knows.
  const auto removed = table.Remove(first);
  EXPECT_EQ(removed.get(), first);
  for (const int* unknown : {static_cast<const int*>(first), static_cast<const int*>(nullptr)}) {
    EXPECT_EQ(table.Find(unknown), nullptr);
    EXPECT_EQ(table.Remove(unknown), nullptr);
  }
  const auto rest = table.RemoveAll();
  ASSERT_EQ(rest.size(), 1u);
  EXPECT_EQ(rest[0].get(), second);
  EXPECT_EQ(table.Find(second), nullptr);
}

}  // namespace
