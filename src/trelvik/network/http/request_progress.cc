#include "trelvik/network/http/request_progress.h"

#include <algorithm>

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/http/curl_info.h"
#include "trelvik/network/http/request_limits.h"
#include "trelvik/network/sockets/route_text.h"

namespace Http::Curl {

void RequestProgress::Start() {
  start_ = stage_start_ = Clock::now();
  answered_ = {};
  awaits_tunnel_ = false;
  told_.reset();
}

bool RequestProgress::NoteHeader() {
  awaits_tunnel_ = false;
  if (GetStage() != Stage::Answering) return false;
  answered_ = Read();
  return true;
}

RequestProgress::Counts RequestProgress::Read() const {
  return {.Redirects = InfoOrZero<long>(easy_, CURLINFO_REDIRECT_COUNT),
          .Connections = InfoOrZero<long>(easy_, CURLINFO_NUM_CONNECTS),
          .Resolved = InfoOrZero<curl_off_t>(easy_, CURLINFO_NAMELOOKUP_TIME_T),
          .Ready = InfoOrZero<curl_off_t>(easy_, CURLINFO_PRETRANSFER_TIME_T)};
}

// The connect time would not tell: it stays 0 until TLS is up. A kept connection is not counted,
// but ready at once.
RequestProgress::Stage RequestProgress::GetStage() const {
  const Counts now = Read();
  if (now.Redirects == answered_.Redirects || now.Ready > answered_.Ready) return Stage::Answering;
  if (now.Connections > answered_.Connections) {
    return awaits_tunnel_ ? Stage::Tunnelling : Stage::Encrypting;
  }
  return now.Resolved > answered_.Resolved ? Stage::Connecting : Stage::Resolving;
}

Common::String RequestProgress::Explain() const {
  switch (GetStage()) {
    case Stage::Resolving:
      return Core::FormatString(TEXT_HTTP_WAITS_FOR_NAME);
    case Stage::Connecting:
      return Core::FormatString(TEXT_HTTP_WAITS_FOR_CONNECTION);
    case Stage::Tunnelling:
      return Core::FormatString(TEXT_HTTP_PROXY_IS_SILENT);
    case Stage::Encrypting:
      return Network::ExplainFailedHandshake({});
    case Stage::Answering:
      break;
  }
  return Core::FormatString(TEXT_HTTP_WAITS_FOR_ANSWER);
}

bool RequestProgress::IsNoticeDue() {
  constexpr std::chrono::seconds kTimeToBlame{2};
  const auto now = Clock::now();
  if (const Stage stage = GetStage(); stage != stage_) {
    stage_ = stage;
    stage_start_ = now;
  }
  return now - start_ >= request_limits.Patience && now - stage_start_ >= kTimeToBlame &&
         told_ != stage_;
}

Common::String RequestProgress::MakeNotice(Common::StringView route) {
  told_ = GetStage();
  const auto end = told_ == Stage::Answering
                       ? start_ + request_limits.Total
                       : std::max(start_, answered_.Time) + request_limits.Connecting;
  const auto left = std::chrono::ceil<std::chrono::seconds>(end - Clock::now()).count();
  return Core::FormatString(TEXT_HTTP_STILL_WAITING, route, Explain(), left);
}

}  // namespace Http::Curl
