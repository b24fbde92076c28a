const MAX_TEXT_CHARACTERS = 1_000_000;
const MAX_LIST_LEVEL = 8;

/** Lines under a budget. A line is never cut: the first that does not fit ends the text. */
export class TextOutput {
  readonly lines: string[] = [];
  truncated = false;
  #taken = 0;

  get remaining(): number {
    return MAX_TEXT_CHARACTERS - this.#taken;
  }

  push(line: string): void {
    this.truncated ||= line.length > this.remaining;
    if (this.truncated) return;
    this.lines.push(line);
    this.#taken += line.length + 1;
  }

  /** One empty line, but none at the start or after another. */
  blank(): void {
    if (this.lines.at(-1)) this.push('');
  }
}

/** A Markdown table and an empty line. The first row is the header; rows are asked for only while there is room. */
export function table(rows: Iterable<readonly string[]>, width: number, output: TextOutput): void {
  let isHeader = true;
  for (const row of rows) {
    output.push(`| ${Array.from({ length: width }, (_, column) => cell(row[column] ?? '')).join(' | ')} |`);
    if (isHeader) output.push(`|${' --- |'.repeat(width)}`);
    if (output.truncated) return;
    isHeader = false;
  }
  output.blank();
}

export function widestRow(rows: readonly (readonly unknown[])[]): number {
  return rows.reduce((widest, { length }) => Math.max(widest, length), 0);
}

/** False for a text that is never shown. To escape tens of millions of marks in one takes a minute, or ends the process. */
export function canBeShown(length: number): boolean {
  return length <= MAX_TEXT_CHARACTERS;
}

function cell(text: string): string {
  if (!canBeShown(text.length)) return text;
  return text
    .replaceAll('|', String.raw`\|`)
    .replace(/\s+/g, (space) => (space.includes('\n') ? '<br>' : space.replaceAll('\t', ' ')))
    .trim();
}

export function listLevel(written: string | undefined): number {
  const level = Number(written);
  return Number.isInteger(level) ? Math.min(Math.max(level, 0), MAX_LIST_LEVEL) : 0;
}

export function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}
