import openpyxl


def load_lazy(stream, parts, budget, data_only):
    """Loads the whole workbook, where the real package parses rows when they are used."""
    workbook = openpyxl.load_workbook(stream, data_only=data_only)
    budget.spend(sum(len(sheet._cells) for sheet in workbook.worksheets))
    return workbook
