/*
 * Joins many texts into one input for the packaged search program and hands the printed rows back
 * to the texts they came from. The line numbers of the joined input are the only link between a
 * row and its text. A run with empty input serves to check a pattern.
 */
import path from 'node:path';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import { runProcess } from '../../support/child-process.ts';

/** One more than is ever shown, for all texts of a run together. */
const RIPGREP_MAX_MATCHES = 101;
const MAX_OUTPUT_BYTES = 1_048_576;
const MAX_ACCEPTED_PATTERNS = 256;
/** The search's own deadline comes first. */
const TIMEOUT_MS = 130_000;

const OPTIONS = [
  '--no-config',
  '--color=never',
  '--no-heading',
  '--no-filename',
  '--line-number',
  `--max-count=${RIPGREP_MAX_MATCHES}`,
  '--max-columns=2000',
  '--max-columns-preview',
];

const FAILED = 'The packaged file-search process failed or exceeded its output limit. Try a narrower search.';

export interface MatchingRow {
  /** From 1. */
  readonly line: number;
  readonly text: string;
}

/** Matches texts that are piped to it. It never opens a file, so it cannot read past the tool policy. */
export class Ripgrep {
  readonly #executable: string | undefined;
  readonly #accepted = new BoundedSet<string>(MAX_ACCEPTED_PATTERNS);

  constructor(executable: string | undefined) {
    this.#executable = executable;
  }

  async assertPattern(pattern: string, signal: AbortSignal): Promise<void> {
    if (this.#accepted.has(pattern)) return;
    await this.#run(pattern, '', signal);
    // Reached only after a successful run, so a pattern whose check was aborted is checked again.
    this.#accepted.add(pattern);
  }

  /** The matching rows of each text, found in one run. */
  async matchContents(
    pattern: string,
    texts: readonly string[],
    signal: AbortSignal,
  ): Promise<MatchingRow[][]> {
    // Without a line break at its end, the last line of a text would run into the next text and
    // shift the counts below. A byte order mark would stand between `^` and the first word.
    const whole = texts
      .map((text) => text.replace(/^\uFEFF/, ''))
      .map((text) => (text === '' || text.endsWith('\n') ? text : `${text}\n`));
    const rows = whole.some((text) => text !== '') ? await this.#run(pattern, whole.join(''), signal) : [];
    let end = 0;
    return whole.map((content) => {
      const start = end;
      if (rows.length > 0) end += content.split('\n').length - 1;
      return rows
        .filter(({ line }) => line > start && line <= end)
        .map((row) => ({ ...row, line: row.line - start }));
    });
  }

  async #run(pattern: string, input: string, signal: AbortSignal): Promise<MatchingRow[]> {
    const executable = this.#executable;
    if (executable === undefined || !path.isAbsolute(executable)) {
      throw new Error('The packaged file-search tool is unavailable. Restart Ostrel and retry.');
    }
    const limits = { timeoutMs: TIMEOUT_MS, maxOutputBytes: MAX_OUTPUT_BYTES, stopGraceMs: 0 };
    // `--` keeps a pattern with a leading dash from being taken for an option, and the last `-`
    // stands for standard input.
    const { code, stopped, stdout, stderr } = await runProcess(executable, [...OPTIONS, '--', pattern, '-'], {
      env: {},
      input,
      signal,
      ...limits,
    }).catch((cause: unknown) => {
      signal.throwIfAborted();
      throw new Error(FAILED, { cause });
    });
    // Checked before the exit code, since an invalid pattern also exits with an error and would
    // get the general message.
    if (stderr.includes('regex parse error')) {
      throw new Error(
        'Invalid grep regular expression. Use ripgrep regex syntax; look-around and backreferences are unsupported.',
      );
    }
    // 1 means that nothing matched.
    if (stopped !== null || (code !== 0 && code !== 1)) throw new Error(FAILED);
    const lines = stdout.toString('utf8').split('\n');
    return lines.filter((row) => row !== '').map(parseRow);
  }
}

function parseRow(row: string): MatchingRow {
  const [, line, text = ''] = /^([1-9]\d*):(.*?)\r?$/s.exec(row) ?? [];
  if (line === undefined) throw new Error('The packaged file-search tool returned an invalid result.');
  return { line: Number(line), text };
}
