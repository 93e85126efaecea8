"""Version 2 of the storage protocol: numbered requests in a session that outlives its links."""
