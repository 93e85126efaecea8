#pragma once

#include <array>
#include <span>
#include <string_view>

// How the serialization layer describes the records of the configuration model. All of it is
// constant data: nothing is built at start-up or destroyed at exit.

namespace Serialization {

// One named attribute of a record type or of one of its fields.
struct MetaInfoTrait {
  std::string_view Name;       // "Is" or "Obscured"
  std::string_view ValueKind;  // "StringValue", or "NilValue" for a trait without a value
  std::string_view Value;
};

// The traits of one record type: "Is" with its qualified name.
struct TypeTraitsStorage {
  std::array<MetaInfoTrait, 1> Traits;
};

struct FieldTraits {
  std::string_view Field;
  std::span<const MetaInfoTrait> Traits;
};

// Every record of the configuration model.
std::span<const TypeTraitsStorage> RecordTypeTraits();

// The fields of Connectivity::Logon that have traits, ordered by name.
std::span<const FieldTraits> ConnectivityLogonFieldTraits();

// A name that serialized records reserve for themselves.
struct MetaInfo {
  std::string_view Name;
};

inline constexpr MetaInfo ClassIDInfo{"ClassID"};
inline constexpr MetaInfo ObjectInfo{"Object"};
inline constexpr MetaInfo PolyTypeTagName{"polyType"};
inline constexpr std::span<const MetaInfoTrait> EmptyTraits;

}  // namespace Serialization

namespace Por {

// A named text constant, in UTF-8.
struct Title {
  std::string_view Text;
};

}  // namespace Por

namespace Dml {

inline constexpr std::string_view IsTrait = "Is";

inline constexpr Por::Title TimeNowOffset{"TimeNowOffset"};
inline constexpr Por::Title CacheReadDisabled{"CacheReadDisabled"};

namespace Protocol {

inline constexpr Por::Title ChannelID{"ChannelID"};
inline constexpr Por::Title ChannelCreation{"ChannelCreation"};
inline constexpr Por::Title ChannelRemoval{"ChannelRemoval"};
inline constexpr Por::Title ChannelError{"ChannelError"};

}  // namespace Protocol
}  // namespace Dml

namespace ConfigurationManagement {

inline constexpr std::u16string_view ForensicDataFolder = u"Tarvion\\Kovrin\\Forensic data";

}  // namespace ConfigurationManagement
