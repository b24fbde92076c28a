from .errors import ExcelMCPError


class CellBudget:
    def __init__(self, limit):
        self._left = limit

    def spend(self, cells):
        self._left -= cells
        if self._left < 0:
            raise ExcelMCPError("The workbook has too many cells. Read it with a Python script instead.")
