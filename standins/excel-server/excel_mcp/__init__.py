"""A stand-in for the Excel MCP server: five real tools over openpyxl, and the hooks that our launcher needs."""
