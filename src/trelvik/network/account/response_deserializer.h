#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "trelvik/config/xml/document.h"
#include "trelvik/core/error.h"
#include "trelvik/network/account/records.h"
#include "trelvik/network/account/response_status.h"

// The readers of the account server's answers. Each serves one answer: Parse, then GetStatus, and
// for a good status GetResult.
namespace Backup::Online {

class ResponseDeserializer {
 public:
  virtual ~ResponseDeserializer() = default;

  // Throws kCannotParseResponse, with the detail as its cause. A bad status is no failure here.
  void Parse(std::string_view text);

  // Success, or the error that the answer's status stands for.
  Common::Error GetStatus(const Common::LineTag& tag) const {
    return status_.MakeErrorForStatus(tag);
  }

 private:
  // Whether an answer of that status has a "Data" element to read.
  virtual bool HasResult(const ResponseStatus& status) const { return status.IsOk(); }
  virtual void ParseData(const xml_parser::tag& data) = 0;

  ResponseStatus status_;
};

// Reads the status alone.
class EmptyDeserializer final : public ResponseDeserializer {
 private:
  bool HasResult(const ResponseStatus&) const override { return false; }
  void ParseData(const xml_parser::tag&) override {}
};

class SubaccountDeserializer final : public ResponseDeserializer {
 public:
  const std::vector<Subaccount>& GetResult() const { return subaccounts_; }

 private:
  void ParseData(const xml_parser::tag& data) override;

  std::vector<Subaccount> subaccounts_;
};

// How the update of one subaccount went.
struct SubaccountStatus {
  uint64_t Id = 0;
  ResponseStatus Status;
};

class UpdateSubaccountDeserializer final : public ResponseDeserializer {
 public:
  const std::vector<SubaccountStatus>& GetResult() const { return statuses_; }

 private:
  void ParseData(const xml_parser::tag& data) override;

  std::vector<SubaccountStatus> statuses_;
};

// Reads the text of one element, which may be empty.
class SimpleStringDeserializer final : public ResponseDeserializer {
 public:
  explicit SimpleStringDeserializer(std::string result_tag) : result_tag_(std::move(result_tag)) {}

  const std::string& GetResult() const { return text_; }

 private:
  void ParseData(const xml_parser::tag& data) override;

  std::string result_tag_;
  std::string text_;
};

class GetRedirectVer2Deserializer final : public ResponseDeserializer {
 public:
  const UserToken& GetResult() const { return token_; }

 private:
  void ParseData(const xml_parser::tag& data) override;

  UserToken token_;
};

// Reads the reason of the status "BadRequest"; for any other it stays empty.
class BadRequestDeserializer final : public ResponseDeserializer {
 public:
  const std::string& GetResult() const { return reason_; }

 private:
  bool HasResult(const ResponseStatus& status) const override { return status.IsBadRequest(); }
  void ParseData(const xml_parser::tag& data) override;

  std::string reason_;
};

// Reads the identifiers of the instances that are over their quota.
class QuotaStringListDeserializer final : public ResponseDeserializer {
 public:
  const std::vector<std::string>& GetResult() const { return instances_; }

 private:
  void ParseData(const xml_parser::tag& data) override;

  std::vector<std::string> instances_;
};

// An empty text is 0; the rest is read by TextToNumber. Throws kInternalError.
uint64_t ConvertToNumber(Common::StringView text);

// Whether the text begins with anything but '0'.
bool IsTrue(Common::StringView text);

}  // namespace Backup::Online
