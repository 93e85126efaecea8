"""The stand-in checked with clients that share no code with it: curl, openssl, plain sockets."""
