// Asking the program for a new credential or host, through the callbacks of auth.h.
#pragma once

struct orvel_client;

// Waits while a renewal runs, since a connection made meanwhile would show the old credential.
int orvel_client_wait_renewed(orvel_client& client);

// Runs the renew callback for `reason` (a positive runtime error number) and returns its result, or
// -reason if there is none. `generation` is the client's from before the failure: if a renewal has
// ended since, the failure is already dealt with and the result is that renewal's.
int orvel_client_renew_auth(orvel_client& client, int reason, unsigned generation);

// Notes what a renewal has come to, for all who have met the same failure.
void orvel_client_end_renewal(orvel_client& client, int result);

// Runs the destroy callback, if there is one.
void orvel_client_renew_destroy(orvel_client& client);
