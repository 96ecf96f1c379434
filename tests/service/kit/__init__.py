"""What the stand-ins share: the control channel, keys, sockets and the service's wire formats."""
