class UncalculableError(Exception):
    """Its text is the reason, and may be empty."""


class ExcelError(Exception):
    """An error value such as #DIV/0!. It is raised inside a formula, and is that formula's result."""

    def __init__(self, code):
        super().__init__(code)
        self.code = code
