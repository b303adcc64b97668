/*
 * The constructor generates a key and a certificate that signs itself, takes a free loopback port,
 * writes the certificate to a temporary file and starts a thread as its last step. That thread
 * accepts connections one after another; for each it performs the handshake, collects a request,
 * passes it to the handler and sends back the answer. The thread and its owner share stop_, which
 * is atomic; what else the thread uses is set before it starts, so there is no lock. The
 * destructor has to join the thread before the members that it uses are destroyed.
 */
#include "tls_server.h"

#include <arpa/inet.h>
#include <mbedtls/ctr_drbg.h>
#include <mbedtls/entropy.h>
#include <mbedtls/net_sockets.h>
#include <mbedtls/oid.h>
#include <mbedtls/ssl.h>
#include <mbedtls/x509_crt.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <stdexcept>

namespace test_devices {
namespace {

// mbed TLS reports errors as negative numbers, so zero and positive results pass.
void Check(int result) {
  if (result < 0) throw std::runtime_error("mbed TLS error " + std::to_string(result));
}

// Encodes the host names in the format of certificates. Every name must be shorter than 128 bytes,
// and so must the complete list.
std::string EncodeHostNames(const std::vector<std::string>& names) {
  // Writes a DER element: tag, length, content. A length below 128 fits in a single byte, which is
  // where the limit on the names comes from. "localhost" becomes 0x82, 9 and its nine characters.
  const auto encodeElement = [](char tag, const std::string& text) {
    return std::string{tag, static_cast<char>(text.size())} + text;
  };
  constexpr char kDnsName = '\x82';
  constexpr char kSequence = '\x30';
  // With the name "a", the list has 11 bytes for "localhost" and 13 for "a.localhost", so the
  // sequence around it has the length 24.
  std::string list = encodeElement(kDnsName, "localhost");
  for (const std::string& name : names) list += encodeElement(kDnsName, name + ".localhost");
  return encodeElement(kSequence, list);
}

}  // namespace

// The configuration keeps pointers to the certificate, the key and the random generator in this
// object, so they must stay in place as long as it is in use.
struct TlsServer::Identity {
  explicit Identity(const std::vector<std::string>& names) {
    mbedtls_entropy_init(&entropy);
    mbedtls_ctr_drbg_init(&random);
    mbedtls_pk_init(&key);
    mbedtls_x509_crt_init(&certificate);
    mbedtls_ssl_config_init(&config);
    // Key generation and signing draw from this generator, so it must be seeded first.
    Check(mbedtls_ctr_drbg_seed(&random, mbedtls_entropy_func, &entropy, nullptr, 0));
    Check(mbedtls_pk_setup(&key, mbedtls_pk_info_from_type(MBEDTLS_PK_ECKEY)));
    Check(mbedtls_ecp_gen_key(MBEDTLS_ECP_DP_SECP256R1, mbedtls_pk_ec(key), mbedtls_ctr_drbg_random,
                              &random));
    pem = MakeCertificate(names);
    // For PEM text, the parser expects the length to include the terminating null character, hence
    // + 1.
    Check(mbedtls_x509_crt_parse(&certificate, reinterpret_cast<const uint8_t*>(pem.c_str()),
                                 pem.size() + 1));
    Check(mbedtls_ssl_config_defaults(&config, MBEDTLS_SSL_IS_SERVER, MBEDTLS_SSL_TRANSPORT_STREAM,
                                      MBEDTLS_SSL_PRESET_DEFAULT));
    mbedtls_ssl_conf_rng(&config, mbedtls_ctr_drbg_random, &random);
    Check(mbedtls_ssl_conf_own_cert(&config, &certificate, &key));
  }

  ~Identity() {
    mbedtls_ssl_config_free(&config);
    mbedtls_x509_crt_free(&certificate);
    mbedtls_pk_free(&key);
    mbedtls_ctr_drbg_free(&random);
    mbedtls_entropy_free(&entropy);
  }

  // Needs the finished key and the seeded generator. Subject and issuer have the same name and
  // key, so a client that trusts this certificate needs no other authority.
  std::string MakeCertificate(const std::vector<std::string>& names) {
    mbedtls_x509write_cert writer;
    mbedtls_x509write_crt_init(&writer);
    mbedtls_mpi serial;
    mbedtls_mpi_init(&serial);
    Check(mbedtls_mpi_lset(&serial, 1));
    Check(mbedtls_x509write_crt_set_serial(&writer, &serial));
    mbedtls_x509write_crt_set_version(&writer, MBEDTLS_X509_CRT_VERSION_3);
    mbedtls_x509write_crt_set_md_alg(&writer, MBEDTLS_MD_SHA256);
    mbedtls_x509write_crt_set_subject_key(&writer, &key);
    mbedtls_x509write_crt_set_issuer_key(&writer, &key);
    Check(mbedtls_x509write_crt_set_subject_name(&writer, "CN=localhost"));
    Check(mbedtls_x509write_crt_set_issuer_name(&writer, "CN=localhost"));
    Check(mbedtls_x509write_crt_set_validity(&writer, "20200101000000", "20991231235959"));
    Check(mbedtls_x509write_crt_set_basic_constraints(&writer, 1, -1));
    const std::string list = EncodeHostNames(names);
    Check(mbedtls_x509write_crt_set_extension(
        &writer, MBEDTLS_OID_SUBJECT_ALT_NAME, MBEDTLS_OID_SIZE(MBEDTLS_OID_SUBJECT_ALT_NAME), 0,
        reinterpret_cast<const uint8_t*>(list.data()), list.size()));
    // The PEM text and its null character must fit in here, otherwise the writer reports an error
    // and Check throws.
    std::string text(4096, '\0');
    Check(mbedtls_x509write_crt_pem(&writer, reinterpret_cast<uint8_t*>(text.data()), text.size(),
                                    mbedtls_ctr_drbg_random, &random));
    mbedtls_mpi_free(&serial);
    mbedtls_x509write_crt_free(&writer);
    // Going through c_str() cuts the text at its first null character, which drops the unused rest
    // of the buffer.
    return text.c_str();
  }

  mbedtls_entropy_context entropy;
  mbedtls_ctr_drbg_context random;
  mbedtls_pk_context key;
  mbedtls_x509_crt certificate;
  mbedtls_ssl_config config;
  std::string pem;
};

namespace {

// Returns the complete request, or "" if the peer disconnects before it has sent everything.
std::string ReadRequest(mbedtls_ssl_context& tls) {
  std::string request;
  char chunk[4096];
  while (true) {
    const size_t headEnd = request.find("\r\n\r\n");
    if (headEnd != request.npos) {
      const size_t lengthField = request.find("Content-Length: ");
      // Without the field, find returns npos, which is greater than headEnd, and the body counts
      // as empty. The same comparison ignores a match inside the body. The field's name with colon
      // and space has 16 characters.
      const size_t bodySize =
          lengthField < headEnd ? std::stoul(request.substr(lengthField + 16)) : 0;
      // The 4 is the blank line's "\r\n\r\n". If the head ends at 34 and the length is 5, the
      // request is complete with 43 bytes.
      if (request.size() >= headEnd + 4 + bodySize) return request;
    }
    const int size = mbedtls_ssl_read(&tls, reinterpret_cast<uint8_t*>(chunk), sizeof chunk);
    if (size <= 0) return "";
    request.append(chunk, size);
  }
}

// Sends data. If the peer has disconnected, this fails without the signal SIGPIPE.
int SendWithoutSignal(void* net, const uint8_t* data, size_t size) {
  const ssize_t sent = send(static_cast<mbedtls_net_context*>(net)->fd, data, size, MSG_NOSIGNAL);
  return sent < 0 ? MBEDTLS_ERR_NET_SEND_FAILED : static_cast<int>(sent);
}

void HandleConnection(int socket, const mbedtls_ssl_config& config,
                      const TlsServer::RequestHandler& handler) {
  mbedtls_ssl_context tls;
  mbedtls_ssl_init(&tls);
  // Only borrows the descriptor: nothing in this function closes it, so it stays with the caller.
  mbedtls_net_context net{socket};
  if (mbedtls_ssl_setup(&tls, &config) == 0) {
    mbedtls_ssl_set_bio(&tls, &net, SendWithoutSignal, mbedtls_net_recv, nullptr);
    // A failed handshake looks like an incomplete request: the handler isn't called and the
    // connection ends without an answer.
    const std::string request = mbedtls_ssl_handshake(&tls) == 0 ? ReadRequest(tls) : "";
    if (!request.empty()) {
      const std::string response = handler(request);
      mbedtls_ssl_write(&tls, reinterpret_cast<const uint8_t*>(response.data()), response.size());
      mbedtls_ssl_close_notify(&tls);
    }
  }
  mbedtls_ssl_free(&tls);
}

}  // namespace

TlsServer::TlsServer(RequestHandler handler, const std::vector<std::string>& names)
    : identity_(std::make_unique<Identity>(names)),
      handler_(std::move(handler)),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  // The port stays 0, so the system picks a free one. getsockname then tells which.
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  if (bind(listener_.fd(), reinterpret_cast<sockaddr*>(&address), size) != 0 ||
      listen(listener_.fd(), SOMAXCONN) != 0) {
    throw std::runtime_error("no port for the server");
  }
  getsockname(listener_.fd(), reinterpret_cast<sockaddr*>(&address), &size);
  port_ = ntohs(address.sin_port);
  // Process id and port keep the files of servers that run at the same time apart.
  certificateFile_ = std::filesystem::temp_directory_path() /
                     ("tls_server_" + std::to_string(getpid()) + "_" + std::to_string(port_));
  std::ofstream(certificateFile_) << identity_->pem;
  thread_ = std::thread([this] { RunServer(); });
}

TlsServer::~TlsServer() {
  // The thread sees this after its current wait of 20 ms, or after the connection that it is
  // handling.
  stop_ = true;
  thread_.join();
  std::filesystem::remove(certificateFile_);
}

void TlsServer::RunServer() {
  while (!stop_) {
    if (!base::WaitUntilReadable(listener_.fd(), std::chrono::milliseconds(20))) continue;
    const base::Socket peer(accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC));
    // Limits each wait for data, so that a silent client can't block the thread, and with it the
    // destructor, forever.
    const timeval timeout{.tv_sec = 20};
    setsockopt(peer.fd(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    if (peer) test_devices::HandleConnection(peer.fd(), identity_->config, handler_);
  }
}

}  // namespace test_devices
