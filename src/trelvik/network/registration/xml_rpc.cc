#include "trelvik/network/registration/xml_rpc.h"

#include "trelvik/core/error.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/network/xml_text.h"

namespace XmlRpc {
namespace {

using Element = xml_parser::tag;

const Element& Child(const Element& parent, std::string_view name) {
  if (const Element* child = parent.findTag(name)) return *child;
  throw Common::Error(
      LINE_TAG, kNotConforming,
      Core::FormatString("The XML-RPC response has no <{0}> in <{1}>.", name, parent.Name));
}

Value::Type TypeNamed(std::string_view name) {
  if (name == "string") return Value::Type::String;
  if (name == "int" || name == "i4") return Value::Type::Integer;
  if (name == "base64") return Value::Type::Base64;
  if (name == "array") return Value::Type::Array;
  if (name == "struct") return Value::Type::Struct;
  return Value::Type::Other;
}

// The XML reader limits the nesting, and with it this recursion.
Value ReadValue(const Element& element) {
  if (element.Children.empty()) return {Value::Type::String, Network::TextOf(element)};

  const Element& content = *element.Children.front();
  Value value{TypeNamed(content.Name), Network::TextOf(content)};
  if (value.Kind == Value::Type::Array) {
    for (const auto& item : Child(content, "data").Children) {
      value.Items.push_back(ReadValue(*item));
    }
  } else if (value.Kind == Value::Type::Struct) {
    for (const auto& member : content.Children) {
      value.Items.push_back(ReadValue(Child(*member, "value")));
      value.Items.back().Name = Network::TextOf(Child(*member, "name"));
    }
  }
  return value;
}

MethodResponse ReadResponse(std::string_view document) {
  const std::unique_ptr<Element> root = Network::ParseXml(document, kNotWellFormed);
  if (root->Name != "methodResponse") {
    throw Common::Error(LINE_TAG, kNotConforming, "The answer is not an XML-RPC response.");
  }
  if (const Element* fault = root->findTag("fault")) {
    return {.IsFault = true, .Result = ReadValue(Child(*fault, "value"))};
  }
  return {.Result = ReadValue(Child(Child(Child(*root, "params"), "param"), "value"))};
}

void RestoreBytes(Value& value) {
  value.Text = Common::Narrow(Common::ConvertFromUtf8(value.Text));
  for (Value& item : value.Items) RestoreBytes(item);
}

}  // namespace

const Value* Value::FindMember(std::string_view name, Type type) const {
  if (Kind != Type::Struct) return nullptr;
  for (const Value& member : Items) {
    if (member.Name == name && member.Kind == type) return &member;
  }
  return nullptr;
}

std::string FormatCall(const MethodCall& call) {
  std::string document = R"(<?xml version="1.0" encoding="UTF-8"?><methodCall><methodName>)" +
                         Network::XmlEscape(call.Method) + "</methodName><params>";
  for (const std::string& parameter : call.EncodedParameters) {
    document += "<param><value><base64>" + Network::XmlEscape(parameter);
    document += "</base64></value></param>";
  }
  return document + "</params></methodCall>";
}

MethodResponse ParseResponse(std::string_view document) {
  if (Common::String decoded; Common::ConvertFromUtf8(decoded, document)) {
    return ReadResponse(document);
  }
  // The XML reader would refuse the whole answer, a fault's code included, for one text that is not
  // UTF-8. So each byte passes it as a character of its own.
  MethodResponse response = ReadResponse(Common::ConvertToUtf8(Common::Widen(document)));
  RestoreBytes(response.Result);
  return response;
}

}  // namespace XmlRpc
