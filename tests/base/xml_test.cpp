/*
 * Checks how XML is parsed, searched and escaped, and above all which input ParseXml must refuse.
 * Deep nesting and huge attribute lists have to be rejected quickly, even when quotes, comments or
 * CDATA sections disguise the nesting. Harmless text that merely resembles such input must still
 * be accepted.
 */
#include "base/xml.h"

#include <gtest/gtest.h>

#include "base/clock.h"

namespace base {
namespace {

TEST(Xml, FindsElementsInDocumentOrder) {
  const auto document = ParseXml("<s n='0'><a><s n='1'/></a><s n='2'/></s><s n='3'/>");
  ASSERT_TRUE(document);
  // The traversal includes its starting element and goes into children before siblings. It stays
  // below the root, so the second top-level element, number 3, isn't found.
  CXmlTraversal traversal(document->RootElement(), "s");
  std::string order;
  while (const TiXmlElement* element = traversal.FindNextElement())
    order += GetAttribute(element, "n");
  EXPECT_EQ(order, "012");
  EXPECT_EQ(CXmlTraversal(document->RootElement(), "S").FindNextElement(), nullptr);
}

TEST(Xml, EscapedTextIsParsedBackUnchanged) {
  // The password already contains "&amp;", so its ampersand must be escaped again or it would come
  // back as a bare "&".
  const std::string password = "p&q<\"'>&amp;";
  const auto document = ParseXml("<auth psw=\"" + EscapeXml(password) + "\"/>");
  ASSERT_TRUE(document);
  EXPECT_EQ(GetAttribute(document->RootElement(), "psw"), password);
}

TEST(Xml, AcceptsSeveralDeclarations) {
  const std::string declarations = "<?xml version=\"1.0\"?>\r\n<?xml version=\"1.0\"?>\r\n";
  const auto document = ParseXml(declarations + "<r n='1'/>");
  ASSERT_TRUE(document);
  EXPECT_EQ(GetAttribute(document->RootElement(), "n"), "1");
  // Declarations alone have no root element, and inside an element they aren't accepted.
  EXPECT_FALSE(ParseXml(declarations));
  EXPECT_FALSE(ParseXml("<r>" + declarations + "</r>"));
}

TEST(Xml, RejectsTextThatWouldExhaustTheParser) {
  std::string nested;
  for (int i = 0; i < 100000; ++i) nested += "<a>";
  EXPECT_FALSE(ParseXml(nested));
  // The parser doesn't take a ">" in quotes for the end of the declaration.
  for (const char* declaration : {"<?xml version=\"><!--\"?>", "<?xml x\" version=\"?><!--\" ?>"}) {
    EXPECT_FALSE(ParseXml(declaration + nested));
  }
  // These tags are nested, but a simple count of opened and closed tags wouldn't notice.
  for (const char* piece : {"<a b=\"/>\">", "<a><!--</a>-->", "<a><![CDATA[</a>]]>",
                            "<a><?xml version=\"</a>\"?>", "<a b='</a>'>", "<!"}) {
    // A piece of 10 characters, such as the first, is repeated 100,000 times and gives as many
    // levels.
    nested = "<r>";
    while (nested.size() < 1'000'000) nested += piece;
    const auto start = Clock::now();
    const bool isRejected = !ParseXml(nested);
    // For "<!" the result doesn't matter, only the time.
    EXPECT_TRUE(isRejected || std::string_view(piece) == "<!") << piece;
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(2)) << piece;
  }
  std::string attributes = "<r ";
  // Comparing each name with all earlier ones would take about 5 billion comparisons. The list is
  // tried both closed and cut off.
  for (int i = 0; i < 100'000; ++i) attributes += "a" + std::to_string(i) + "='' ";
  const auto start = Clock::now();
  for (const char* end : {"/>", ""}) EXPECT_FALSE(ParseXml(attributes + end));
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(2));
  // A million equals signs within one value are still one attribute.
  EXPECT_TRUE(ParseXml("<r a='" + std::string(1'000'000, '=') + "'/>"));
  std::string flat = "<r>";
  // Each repetition closes what it opens, so the depth stays constant despite the tags in quotes
  // and comments.
  for (int i = 0; i < 1000; ++i) flat += "<a b=\">\"><!-- <a> --><c d='<e>'/></a>";
  EXPECT_TRUE(ParseXml(flat + "</r>"));
  EXPECT_FALSE(ParseXml("no element"));
  EXPECT_FALSE(ParseXml("<"));
}

}  // namespace
}  // namespace base
