import operator
import re
from collections import deque

from openpyxl.formula import Tokenizer
from openpyxl.utils import range_boundaries

from .values import ExcelError, UncalculableError

REFERENCE = re.compile(r"(?:(.+)!)?(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?)")
# From the weakest binding to the strongest.
OPERATORS = [{"+": operator.add, "-": operator.sub}, {"*": operator.mul, "/": operator.truediv}]


class Engine:
    def __init__(self, values, formulas):
        self._formulas = formulas
        self._results = {}

    def calculate(self, sheet, row, column):
        try:
            return self._value(sheet, row, column)
        except ExcelError as error:
            return error

    def _value(self, sheet, row, column):
        cell = sheet._cells.get((row, column))
        if cell is None or cell.data_type not in "fed":
            return cell and cell.value
        if cell.data_type == "e":
            raise ExcelError(cell.value)
        if cell.data_type == "d":
            raise UncalculableError()
        key = (sheet.title, row, column)
        if key not in self._results:
            self._results[key] = UncalculableError("circular reference")
            try:
                self._results[key] = self._formula(sheet, cell.value)
            except (ExcelError, UncalculableError) as error:
                self._results[key] = error
            except (RecursionError, IndexError):
                self._results[key] = UncalculableError()
        if isinstance(self._results[key], Exception):
            raise self._results[key]
        return self._results[key]

    def _formula(self, sheet, text):
        tokens = deque(token for token in Tokenizer(text).items if token.type != "WHITE-SPACE")
        # Checked first: an unknown function may well catch an error that is met on the way to it.
        if any(one.type == "FUNC" and one.value.upper() not in ("SUM(", ")") for one in tokens):
            raise UncalculableError()
        result = self._expression(sheet, tokens)
        if tokens or isinstance(result, list) and len(result) != 1:
            raise UncalculableError()
        return result[0] if isinstance(result, list) else result

    def _expression(self, sheet, tokens, level=0):
        """Returns a number, or the list of a reference's values."""
        if level == len(OPERATORS):
            return self._operand(sheet, tokens)
        left = self._expression(sheet, tokens, level + 1)
        while tokens and tokens[0].type == "OPERATOR-INFIX" and tokens[0].value in OPERATORS[level]:
            operation = OPERATORS[level][tokens.popleft().value]
            try:
                left = operation(number(left), number(self._expression(sheet, tokens, level + 1)))
            except ZeroDivisionError:
                raise ExcelError("#DIV/0!") from None
        return left

    def _operand(self, sheet, tokens):
        token = tokens.popleft()
        if token.subtype == "NUMBER":
            return float(token.value)
        if token.subtype == "RANGE":
            return self._cells(sheet, token.value)
        if token.type == "OPERATOR-PREFIX":
            return number(self._operand(sheet, tokens)) * (-1 if token.value == "-" else 1)
        if token.subtype != "OPEN" or token.type == "ARRAY":
            raise UncalculableError()
        terms = [self._expression(sheet, tokens)]
        while (after := tokens.popleft()).type == "SEP":
            terms.append(self._expression(sheet, tokens))
        if after.subtype != "CLOSE":
            raise UncalculableError()
        if token.type == "PAREN":
            return terms[0]
        values = [value for term in terms for value in (term if isinstance(term, list) else [term])]
        return sum(value for value in values if type(value) in (int, float))

    def _cells(self, sheet, reference):
        match = REFERENCE.fullmatch(reference)
        title = match and (match[1] or "").strip("'").replace("''", "'")
        if not match or title and title not in self._formulas.sheetnames:
            raise UncalculableError()
        sheet = self._formulas[title] if title else sheet
        left, top, right, bottom = range_boundaries(match[2])
        rows = range(top, min(bottom, max(top + 1, sheet.max_row)) + 1)
        return [self._value(sheet, row, column) for row in rows for column in range(left, right + 1)]


def number(value):
    if isinstance(value, list):
        if len(value) != 1 or isinstance(value[0], str):
            raise UncalculableError()
        return value[0] or 0
    return value
