class ExcelMCPError(Exception):
    """Its message reaches the agent."""
