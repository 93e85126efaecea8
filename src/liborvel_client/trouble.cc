#include "liborvel_client/trouble.h"

#include "liborvel_client/records/client_record.h"

orvel_trouble orvel_client_get_trouble(const orvel_client* client,
                                       std::chrono::steady_clock::time_point since) {
  return client->session.troubles.last(since);
}

uint64_t orvel_client_get_broken_links(const orvel_client* client) {
  return client->session.troubles.broken_links();
}
