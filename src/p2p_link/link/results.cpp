#include "p2p_link/link/results.h"

#include <algorithm>
#include <iterator>

namespace p2p_link {
namespace {

struct Text {
  int code;
  const char* text;
};

// Don't correct the mistakes in these strings, because applications may depend on them.
constexpr Text kTexts[] = {
    {0, "Ok"},
    {100, "IpUdp"},
    {101, "IpTcp"},
    {102, "Hole"},
    {103, "TurnUdp"},
    {104, "TurnTcp"},
    {105, "P2PTurnUdp"},
    {106, "P2PTurnUdp"},
    {200, "DevOnline"},
    {-1, "Failed"},
    {-4, "InvalidData"},
    {-100, "Close"},
    {-101, "CloseByPeer"},
    {-102, "BadNetwork"},
    {-200, "DevOffline"},
    {-210, "Dev Resolve"},
    {-211, "SN Not Exist"},
    {-212, "Invalid SN"},
    {-213, "Resolve DNS"},
    {-214, "Resolve a invalid JSON"},
    {-215, "Resolve 500"},
    {-230, "Device Connect P2P"},
    {-231, "Device Conect TurnSvr"},
    {-232, "Device Conect NGW"},
    {-241, "Dev Req Nonce"},
    {-242, "Dev Req Nonce"},
    {-243, "Dev Req Session"},
    {-244, "Dev Req Session"},
    {-245, "Dev Login P2P"},
    {-270, "Device open link Failed"},
    {-310, "Client Resolve"},
    {-311, "Device Did Not Login NGW"},
    {-312, "Client Resolve DNS"},
    {-320, "Client Search Device Timeout"},
    {-321, "Client Searched A DeD2U Device"},
    {-330, "Client Connect P2P"},
    {-331, "Client Connect TurnSvr"},
    {-332, "Client Connect Dev"},
    {-333, "Client Connect NGW"},
    {-350, "Client Hole Request Timeout"},
    {-351, "Client Hole Punching"},
    {-360, "Turn Request Timeout"},
    {-361, "Client Login TurnSvr"},
    {-370, "Client Open Link"},
    {-380, "Invalid uid"},
    {-381, "Dev Offline"},
};

}  // namespace

int LinkTypeCode(LinkType type) {
  switch (static_cast<int>(type)) {
    case 1:
      return 100;
    case 2:
      return 101;
    case 3:
    case 4:
      return 102;
    case 8:
      return 103;
    case 5:
    case 16:
      return 104;
    case 32:
      return 105;
    case 64:
      return 106;
  }
  return kFailed;
}

const char* LinkTypeName(LinkType type) {
  return ResultText(LinkTypeCode(type));
}

const char* ResultText(int code) {
  const Text* found = std::ranges::find(kTexts, code, &Text::code);
  return found == std::end(kTexts) ? "not_implementted" : found->text;
}

}  // namespace p2p_link
