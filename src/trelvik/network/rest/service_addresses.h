#pragma once

// Where the service lives. The names under ".example" can belong to nobody: a build for a real
// service puts that service's names here.
namespace Sorn {

// The host of the REST API, unless the user names another.
inline constexpr char kDefaultHost[] = "cloud.tarvion.example";

// The header "Origin" of every request to the REST API.
inline constexpr char kBackupAgentOriginHeader[] = "https://agents.tarvion.example";

// The article that explains the tool and its errors.
inline constexpr char kKnowledgeBaseArticle[] = "https://kb.tarvion.example/trelvik";

}  // namespace Sorn
