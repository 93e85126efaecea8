// Looks at everything in a certificate, as the program and the storage client do.

#include <cstdint>
#include <cstdlib>

#include "libkiv_io/process.h"
#include "liborvel_client/identity/subject.h"
#include "trelvik/network/certificates/certificate_object_impl.h"
#include "trelvik/network/testing/failures.h"

namespace {

void Describe(const Network::CertificateObject& certificate) {
  certificate.Name();
  certificate.GetIssuer();
  certificate.GetSubject();
  certificate.GetSubjectDnsAltNames();
  certificate.IsSelfSigned();
  certificate.IsExpired();
  certificate.GetValidityPeriod();
  certificate.GetExtensions();
  certificate.GetCertificate(Network::FileType::Pem);
}

void ReadSubject(const X509& certificate) {
  std::string name;
  orvel_account account;
  orvel_quota quota;
  orvel_cert_account_name(&certificate, &name);
  orvel_cert_account(&certificate, "host", &account);
  orvel_cert_quota(&certificate, &quota);
  orvel_cert_serial(&certificate);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static kiv_process& process = *new kiv_process;
  static const int started = kiv_process_start(process, "fuzz");
  if (started != 0) std::abort();
  Network::X509Ptr certificate = Network::DecodeCertificate({data, size});
  if (!certificate) return 0;
  run_in(process, [&] { ReadSubject(*certificate); });

  const Network::CertificateObjectImpl object(std::move(certificate), nullptr);
  const Common::Error refusal = TestSupport::Thrown([&] { Describe(object); });
  if (!refusal) Describe(*object.Clone());
  return 0;
}
