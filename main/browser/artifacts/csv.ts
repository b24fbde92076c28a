/**
 * Turns CSV text into rows of cells under fixed limits. The delimiter is guessed first, from a
 * sample of the text; then one pass over the characters fills a cell, a record and the list of
 * rows. The sampler and the parser each follow quotes with their own state, so a change to the
 * quoting rules belongs in both.
 */
const MAX_DELIMITER_SAMPLE_CHARS = 65_536;
const MAX_DELIMITER_SAMPLE_ROWS = 32;

export interface CsvLimits {
  readonly rows: number;
  readonly columns: number;
  readonly cellChars: number;
  readonly totalChars: number;
}

/** Never fails: what is malformed or beyond the limits is cut, and `truncated` says so. */
export function parseCsv(text: string, limits: CsvLimits): { rows: string[][]; truncated: boolean } {
  const delimiter = detectCsvDelimiter(text);
  const rows: string[][] = [];
  let record: string[] = [];
  let cell = '';
  // Characters left for the whole table; the main loop stops once none are.
  let room = limits.totalChars;
  let isQuoted = false;
  let truncated = false;

  // Surplus characters are dropped one by one, so the next cell still starts at the right place.
  const add = (character: string) => {
    if (cell.length < limits.cellChars) cell += character;
    else truncated = true;
  };
  const finishCell = () => {
    if (record.length < limits.columns) {
      // With `room` 3 the cell `abcde` is kept as `abc`, which leaves no room and counts as
      // truncated.
      const value = cell.slice(0, room);
      truncated ||= value.length < cell.length;
      room -= value.length;
      record.push(value);
    } else truncated = true;
    cell = '';
  };
  const finishRecord = () => {
    finishCell();
    rows.push(record);
    record = [];
  };

  let at = 0;
  for (; at < text.length && rows.length < limits.rows && room > 0; at += 1) {
    const character = text.charAt(at);
    if (isQuoted) {
      // A doubled quote stands for one: `"a""b"` gives `a"b`.
      if (character !== '"') add(character);
      else if (text[at + 1] === '"') add(text.charAt(++at));
      else isQuoted = false;
    } else if (character === '"' && cell === '') isQuoted = true;
    else if (character === delimiter) finishCell();
    else if (character === '\n') finishRecord();
    else if (character !== '\r') add(character);
  }
  // A last line without a line break becomes a row too.
  if (cell !== '' || record.length > 0) finishRecord();
  return { rows, truncated: truncated || isQuoted || at < text.length };
}

/** The one that splits most lines into the same number of cells; in a tie, one that does so to the first line. */
function detectCsvDelimiter(text: string): string {
  let best = { delimiter: ',', consistency: 0, fitsFirstLine: false };
  for (const delimiter of ['\t', ';', ',']) {
    const widths = sampleCsvWidths(text, delimiter);
    // Lines of one cell speak against a delimiter: widths 3, 3, 1 give shares 2, 2, 0 and a
    // consistency of 2/3.
    const shares = widths.map((width) => (width < 2 ? 0 : widths.filter((other) => other === width).length));
    const most = Math.max(0, ...shares);
    if (most === 0) continue;
    const [consistency, fitsFirstLine] = [most / widths.length, shares[0] === most];
    const winsTie = consistency === best.consistency && fitsFirstLine && !best.fitsFirstLine;
    if (consistency > best.consistency || winsTie) best = { delimiter, consistency, fitsFirstLine };
  }
  return best.delimiter;
}

/** The number of cells in each of the first lines that hold something. */
function sampleCsvWidths(text: string, delimiter: string): number[] {
  const widths: number[] = [];
  const end = Math.min(text.length, MAX_DELIMITER_SAMPLE_CHARS);
  let [width, isQuoted, isCellStart, hasContent] = [1, false, true, false];
  let at = 0;
  for (; at < end && widths.length < MAX_DELIMITER_SAMPLE_ROWS; at += 1) {
    const character = text.charAt(at);
    if (isQuoted) {
      if (character === '"' && text[at + 1] === '"') at += 1;
      else if (character === '"') isQuoted = false;
    } else if (character === '\n') {
      if (hasContent) widths.push(width);
      [width, isCellStart, hasContent] = [1, true, false];
    } else if (character !== '\r') {
      isQuoted = character === '"' && isCellStart;
      isCellStart = character === delimiter;
      if (isCellStart) width += 1;
      hasContent ||= isCellStart || character.trim() !== '';
    }
  }
  // A line that the sample cuts off would count too few cells, so it is left out unless it is the
  // only one.
  const isLastLineWhole = at >= text.length && !isQuoted;
  if (hasContent && (isLastLineWhole || widths.length === 0)) widths.push(width);
  return widths;
}
