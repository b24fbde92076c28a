// What the tools that change files do to a text. A file keeps its line endings.

const BYTE_ORDER_MARK = '\u{feff}';

/**
 * Text and ending joined give the piece of the file back. The ending is empty only for a last line
 * without a break.
 */
interface Line {
  readonly text: string;
  readonly ending: string;
}

interface Hunk {
  /** A line above the place, to tell equal places apart. */
  readonly anchor: string;
  /**
   * Kept (' ') and removed ('-') lines together form the block that is searched for; added ones
   * ('+') play no part in finding it.
   */
  readonly lines: { readonly mark: ' ' | '-' | '+'; readonly text: string }[];
  /**
   * Writable, because the end marker follows the lines of its hunk.
   */
  atEnd: boolean;
}

export type FileChange =
  | { readonly kind: 'add'; readonly path: string; readonly lines: string[] }
  | { readonly kind: 'delete'; readonly path: string }
  | { readonly kind: 'update'; readonly path: string; moveTo?: string; readonly hunks: Hunk[] };

export function replaceText(
  content: string,
  oldString: string,
  newString: string,
  replaceAll: boolean,
): string {
  if (oldString === newString) throw new Error('oldString and newString are the same. Nothing was changed.');
  // The model is shown the lines without their endings.
  const spellings = [(text: string) => text.replace(/\r?\n/g, '\r\n'), (text: string) => text];
  // "\r\n" goes first where the file has it. A text without a break is equal in both spellings, so
  // this order also gives the new breaks the file's form. The second spelling serves files with
  // mixed endings.
  for (const spell of content.includes('\r\n') ? spellings : spellings.slice(1)) {
    // One piece more than there are matches: "x x" split at "x" gives three, hence two
    // occurrences.
    const pieces = content.split(spell(oldString));
    if (pieces.length === 1) continue;
    if (pieces.length === 2 || replaceAll) return pieces.join(spell(newString));
    throw new Error(
      `oldString occurs ${pieces.length - 1} times. Add the lines around it, or set replaceAll.`,
    );
  }
  throw new Error('oldString was not found. Read the file and copy the text exactly, without line numbers.');
}

/** Reading shows the model neither "\r\n" nor the mark at the beginning, without which Excel garbles letters. */
export function inFormOf(replaced: string, text: string): string {
  // True only if no "\n" stands without "\r" before it. For a file with mixed endings the text
  // keeps the breaks it came with.
  const isWindowsText = replaced.includes('\r\n') && !/(?<!\r)\n/.test(replaced);
  const lacksMark = replaced.startsWith(BYTE_ORDER_MARK) && !text.startsWith(BYTE_ORDER_MARK);
  return (lacksMark ? BYTE_ORDER_MARK : '') + (isWindowsText ? text.replace(/\r?\n/g, '\r\n') : text);
}

export function parsePatch(patch: string): FileChange[] {
  const [opening, ...lines] = patch
    .trimEnd()
    .replace(/^(?:\r?\n)+/, '')
    .split(/\r?\n/);
  // `pop` also takes the closing line away, so the loop below does not meet it.
  if (opening !== '*** Begin Patch' || lines.pop() !== '*** End Patch') {
    throw new Error('A patch begins with "*** Begin Patch" and ends with "*** End Patch".');
  }
  const changes: FileChange[] = [];
  for (const line of lines) {
    // A path with white space at an end is no heading: the tool policy might judge another file than is written.
    const [, heading, path = ''] =
      /^\*\*\* (Add File|Update File|Delete File|Move to): (\S(?:.*\S)?)$/.exec(line) ?? [];
    // The latest change owns the lines that follow until the next file heading, so a move is
    // accepted only after an update.
    const current = changes.at(-1);
    if (heading === 'Add File') changes.push({ kind: 'add', path, lines: [] });
    else if (heading === 'Delete File') changes.push({ kind: 'delete', path });
    else if (heading === 'Update File') changes.push({ kind: 'update', path, hunks: [] });
    else if (heading && current?.kind === 'update') current.moveTo = path;
    else if (current?.kind === 'add' && line.startsWith('+')) current.lines.push(line.slice(1));
    else if (current?.kind !== 'update' || !addToHunks(current.hunks, line)) {
      // Also reached by text before the first heading, by lines after a deletion and by an empty
      // line in an added file, which needs its "+".
      throw new Error(`The patch has a line that does not belong there: ${JSON.stringify(line)}`);
    }
  }
  if (changes.length === 0) throw new Error('The patch changes nothing.');
  return changes;
}

function addToHunks(hunks: Hunk[], line: string): boolean {
  const isHeader = line.startsWith('@@');
  // The first hunk may start without "@@"; its anchor is then empty.
  if (isHeader || hunks.length === 0)
    hunks.push({ anchor: isHeader ? line.slice(2).trim() : '', lines: [], atEnd: false });
  const hunk = hunks.at(-1) as Hunk;
  // An empty line stands for a kept empty line, its mark being left out.
  const mark = line[0] ?? ' ';
  if (line === '*** End of File') hunk.atEnd = true;
  else if (mark === ' ' || mark === '-' || mark === '+') hunk.lines.push({ mark, text: line.slice(1) });
  else return isHeader;
  return true;
}

export function applyHunks(content: string, hunks: readonly Hunk[]): string {
  // The first break found stands for the whole file where an added line has no ending to take
  // over.
  const [usualEnding = '\n'] = /\r?\n/.exec(content) ?? [];
  const lines = linesOf(content);
  // Empty content counts as ending with a break, so text added to it gets a final one.
  const endsWithBreak = content === '' || content.endsWith('\n');

  let from = 0;
  for (const { anchor, lines: changed, atEnd } of hunks) {
    // The search for the block starts at the anchor line itself, so a hunk may repeat it. In "A,
    // x, B, x" the anchor B sets `from` to 2, and x is found at 3.
    if (anchor) from = locate(lines, [anchor], from);
    // A header without lines still moves `from`, so several in a row narrow the place down step by
    // step.
    if (changed.length === 0) continue;
    const old = changed.filter(({ mark }) => mark !== '+').map(({ text }) => text);
    // Without lines to search for, additions go right below the anchor, or to the end of the file.
    const additionPlace = anchor && !atEnd ? from + 1 : lines.length;
    const start =
      old.length === 0
        ? additionPlace
        : locate(lines, old, atEnd ? Math.max(from, lines.length - old.length) : from);
    // Unchanged lines stay as the file has them, also where the match forgave their white space.
    const replaced = lines.slice(start, start + old.length);
    // Added lines take over the endings of the lines removed before them, in order. This keeps
    // "\r\n" between table rows even if the first break of the file is a "\n" inside a cell.
    const freeEndings: string[] = [];
    const fresh = changed.flatMap(({ mark, text }) => {
      if (mark === '+') return [{ text, ending: freeEndings.shift() ?? usualEnding }];
      const original = replaced.shift() ?? { text, ending: usualEnding };
      if (mark === ' ') return [original];
      freeEndings.push(original.ending);
      return [];
    });
    lines.splice(start, old.length, ...fresh);
    // The next hunk searches below the new lines, so it can neither match them nor go back.
    from = start + fresh.length;
  }
  return lines
    .map(({ text, ending }, index) =>
      index < lines.length - 1 || endsWithBreak ? text + (ending || usualEnding) : text,
    )
    .join('');
}

/** Each with its own ending: in a table from Excel, a line break inside a cell is another than that between rows. */
function linesOf(content: string): Line[] {
  return (content.match(/[^\n]*\n|[^\n]+$/g) ?? []).map((line) => {
    const [ending = ''] = /\r?\n$/.exec(line) ?? [];
    return { text: line.slice(0, line.length - ending.length), ending };
  });
}

/**
 * Looks for an exact match through all the remaining lines before white space at the ends is
 * forgiven, so an exact place further down wins over a nearer one that is merely similar.
 */
function locate(lines: readonly Line[], wanted: readonly string[], from: number): number {
  for (const plain of [(line: string) => line, (line: string) => line.trim()]) {
    for (let start = from; start + wanted.length <= lines.length; start += 1) {
      if (wanted.every((line, index) => plain(line) === plain(lines[start + index]?.text ?? '')))
        return start;
    }
  }
  throw new Error(`These lines were not found. Nothing was changed.\n${wanted.join('\n')}`);
}
