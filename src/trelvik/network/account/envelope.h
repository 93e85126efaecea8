#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/config/credentials/credentials.h"

// The signed document that every request to the account server is.
namespace Backup::Online {

class XmlTagValuePair;

// The data of a request, in the order in which it is written and signed.
using RequestDataSet = std::set<XmlTagValuePair>;

// One element of a request: a text in UTF-8, or other elements.
class XmlTagValuePair {
 public:
  XmlTagValuePair(std::string tag, std::string value);
  XmlTagValuePair(std::string tag, const RequestDataSet& children);

  // By the tags alone, whatever their letter case.
  bool operator<(const XmlTagValuePair& other) const;

  // The element as XML, with a line feed behind it.
  std::string GetDeserializedString() const;
  // What it adds to the signed text: each value, unescaped, after a '#'.
  std::string GetSignatureString() const;

 private:
  std::string tag_;
  std::string value_;
  std::vector<XmlTagValuePair> children_;
  bool is_set_ = false;
};

// The whole document. The signing key is the environment variable TARVION_ACCOUNT_KEY or, without
// it, the one that the service uses by default.
std::string PrepareRpcRequest(const std::string& action, const RequestDataSet& data);

// Brand, client and login. The password goes as its MD5 digest, unless its first two units are both
// 3 or both 0: what follows them is a digest already.
RequestDataSet GetCommonRequestData(const Common::Credentials& credentials);

}  // namespace Backup::Online
