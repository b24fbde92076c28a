import inspect

import openpyxl
from openpyxl.utils import get_column_letter, range_boundaries

from ..calc.engine import Engine
from ..calc.values import ExcelError, UncalculableError
from ..errors import ExcelMCPError

FIELDS = {
    "path": {"type": "string", "description": "The workbook's path"},
    "sheet": {"type": "string", "description": "The sheet's name"},
    "sheets": {"type": "array", "items": {"type": "string"}, "description": "The names of the sheets"},
    "range": {"type": "string", "description": "Such as A1:D20; the used range by default"},
    "mode": {"type": "string", "enum": ["values", "formulas"]},
    "start_cell": {"type": "string", "description": "The block's upper left cell; A1 by default"},
    "rows": {
        "type": "array",
        "items": {"type": "array", "items": {"type": ["string", "number", "boolean", "null"]}},
        "description": "Text that begins with = is a formula",
    },
}
TOOLS = {}


def tool(function):
    parameters = list(inspect.signature(function).parameters.values())[1:]
    schema = {
        "type": "object",
        "properties": {one.name: FIELDS[one.name] for one in parameters},
        "required": [one.name for one in parameters if one.default is one.empty],
    }
    function.listing = {"name": function.__name__, "description": function.__doc__, "inputSchema": schema}
    TOOLS[function.__name__] = function
    return function


def sheet_of(workbook, name):
    if name not in workbook.sheetnames:
        raise ExcelMCPError(f"There is no sheet {name}. The sheets are: {', '.join(workbook.sheetnames)}.")
    return workbook[name]


def area(left, top, right, bottom):
    return f"{get_column_letter(left)}{top}:{get_column_letter(right)}{bottom}"


@tool
def describe_workbook(workspace, path):
    """List a workbook's sheets with their used ranges."""
    sheets = workspace.load(path).worksheets
    return {"sheets": [{"name": one.title, "used_range": one.dimensions, "state": one.sheet_state} for one in sheets]}


@tool
def describe_sheet(workspace, path, sheet):
    """Describe a sheet: used range, first rows, formulas, merged cells and tables."""
    found = sheet_of(workspace.load(path), sheet)
    return {
        "used_range": found.dimensions,
        "formulas": sum(cell.data_type == "f" for cell in found._cells.values()),
        "merged": list(map(str, found.merged_cells.ranges))[:50],
        "tables": dict(found.tables.items()),
        "first_rows": list(found.iter_rows(1, min(found.max_row, 5), 1, min(found.max_column, 40), True)),
    }


@tool
def read_range(workspace, path, sheet, range=None, mode="values"):
    """Read raw values or formulas, 2,000 cells a call. next_range tells where to go on."""
    formulas, values = workspace.load(path), workspace.load(path, data_only=True)
    found, engine, uncalculated = sheet_of(formulas, sheet), Engine(values, formulas), []
    left, top, right, bottom = range_boundaries(range or found.dimensions)
    left, top, right, bottom = left or 1, top or 1, right or found.max_column, bottom or found.max_row
    last = min(bottom, top + max(1, workspace.limits.max_read_cells // (right - left + 1)) - 1)

    def shown(cell):
        if cell.data_type != "f" or mode == "formulas":
            return cell.value
        stored = values[sheet][cell.coordinate].value
        try:
            result = engine.calculate(found, cell.row, cell.column) if stored is None else stored
        except UncalculableError:
            uncalculated.append(cell.coordinate)
            return None
        return result.code if isinstance(result, ExcelError) else result

    rows = [list(map(shown, row)) for row in found.iter_rows(top, last, left, right)]
    return {
        "range": area(left, top, right, last),
        "rows": rows,
        **({"uncalculated": uncalculated} if uncalculated else {}),
        **({"next_range": area(left, last + 1, right, bottom)} if last < bottom else {}),
    }


@tool
def write_range(workspace, path, sheet, rows, start_cell="A1"):
    """Write a block of values and formulas, at most 100,000 cells a call."""
    left, top, _, _ = range_boundaries(start_cell)
    if not (left and top and rows and all(isinstance(row, list) and row for row in rows)):
        raise ExcelMCPError("Give one start cell, and rows that are lists of cells.")
    if sum(map(len, rows)) > workspace.limits.max_written_cells:
        raise ExcelMCPError("Too many cells for one call. Write the block in parts.")
    with workspace.changing(path) as workbook:
        found = sheet_of(workbook, sheet)
        for row, cells in enumerate(rows, top):
            for column, value in enumerate(cells, left):
                found.cell(row, column).value = value
    return {"written": area(left, top, left + max(map(len, rows)) - 1, top + len(rows) - 1)}


@tool
def create_workbook(workspace, path, sheets=None):
    """Create an empty .xlsx workbook. An existing file is never replaced."""
    if not path.lower().endswith(".xlsx"):
        raise ExcelMCPError("A new workbook's name ends in .xlsx.")
    workbook = openpyxl.Workbook()
    workbook.remove(workbook.active)
    for name in sheets or ["Sheet1"]:
        workbook.create_sheet(name)
    workspace.create(path, workbook)
    return {"created": path, "sheets": workbook.sheetnames}
