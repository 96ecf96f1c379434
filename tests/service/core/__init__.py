"""What every area of the service stands on: accounts, sessions, records, scripts and HTTP. Start with area.py."""
