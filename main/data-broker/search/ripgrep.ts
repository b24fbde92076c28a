/*
 * Runs ripgrep over a stream of texts or a folder and reports the places where a pattern matches.
 * While texts are fed to its input, its JSON output is read line by line and reduced to path and
 * line number. Reading, feeding and the error stream share one kill function, so a bound or
 * failure in one of them also ends the others. A bound gives a truncated result, while
 * cancellation, a failing text source or a bad exit code throws.
 */
import type { Readable, Writable } from 'node:stream';
import {
  AgentDataBrokerError,
  throwIfCancelled,
  type AgentDataBrokerLimits,
} from '../../contracts/agents/data-broker.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { SupervisedProcess } from '../../support/child-process.ts';
import type { SearchTerms } from '../sources/source.ts';

/**
 * The path that ripgrep reports for matches in its standard input.
 */
const STANDARD_INPUT_PATH = '<stdin>';
const EXIT_NO_MATCH = 1;
const EXIT_BAD_PATTERN = 2;

interface RipgrepSearch extends Omit<SearchTerms, 'objectType'> {
  readonly executablePath: string;
  readonly workingDirectory: string;
  /** Texts that are searched as one, or a folder of which only the named files count. */
  readonly target:
    | { readonly texts: AsyncIterable<string> }
    | { readonly folder: string; readonly files: { has(path: string): boolean } };
  readonly limits: AgentDataBrokerLimits;
  readonly signal: AbortSignal;
}

interface MatchLocation {
  readonly relativePath: string;
  readonly lineNumber: number;
}

/** Finds where a pattern matches. At any bound the search is killed, and what it found until then is returned. */
export async function searchWithRipgrep(
  search: RipgrepSearch,
): Promise<{ matches: MatchLocation[]; truncated: boolean }> {
  const { target, limits, signal } = search;
  throwIfCancelled(signal);
  const ripgrep = await SupervisedProcess.start(search.executablePath, buildRipgrepArguments(search), {
    env: {},
    cwd: search.workingDirectory,
    stdin: 'texts' in target ? 'pipe' : 'ignore',
  }).catch((cause: unknown) => {
    throw new AgentDataBrokerError('unavailable', { cause });
  });
  // Nothing is awaited between the start and these listeners, so early error output is counted
  // too.
  const { stdin, stdout, stderr } = ripgrep.child;
  const kill = () => void ripgrep.terminate(true).catch(() => undefined);
  signal.addEventListener('abort', kill);
  let errorBytes = 0;
  const isTooNoisy = () => errorBytes > limits.maximumRipgrepStderrBytes;
  stderr.on('data', (chunk: Buffer) => {
    errorBytes += chunk.byteLength;
    if (isTooNoisy()) kill();
  });
  const feeding = stdin && 'texts' in target ? feed(stdin, target.texts) : Promise.resolve();
  // Handles a failure as soon as it happens: the kill ends the output, so the reading below cannot
  // wait for a process that waits for more input. The error itself is thrown where feeding is
  // awaited.
  feeding.catch(kill);
  try {
    // A signal that was aborted while the process started no longer fires its event for the
    // listener above, so it has to be asked once more.
    throwIfCancelled(signal);
    const matches: MatchLocation[] = [];
    const isWhole = await readMatches(stdout, search, matches);
    if (!isWhole) kill();
    // After a kill the pending write ends with an error, which lets the feeding finish. Its
    // failure, such as a changed snapshot, goes before any judgement of the exit code.
    await feeding;
    // The exit code counts only if the search ran undisturbed. After a kill at a bound it would
    // say nothing about the pattern, so null stands for truncated.
    const exit = isWhole && !isTooNoisy() ? await ripgrep.exited : null;
    throwIfCancelled(signal);
    if (exit && exit.code !== 0 && exit.code !== EXIT_NO_MATCH) {
      throw new AgentDataBrokerError(exit.code === EXIT_BAD_PATTERN ? 'invalid_request' : 'unavailable');
    }
    return { matches, truncated: exit === null };
  } finally {
    signal.removeEventListener('abort', kill);
    if (ripgrep.child.exitCode === null) kill();
  }
}

/** Stops early when ripgrep has seen enough. */
async function feed(stdin: Writable, texts: AsyncIterable<string>): Promise<void> {
  for await (const text of texts) {
    // Waiting for the callback keeps at most one text in flight, so the source makes no more than
    // ripgrep takes. The callback's error is used as a value: a closed pipe ends the feeding
    // quietly.
    if (await new Promise((resolve) => stdin.write(text, resolve))) return;
  }
  stdin.end();
}

/**
 * The double dash before the pattern keeps one that begins with a dash from being read as an
 * option. The count limit holds for each file, so the totals over a folder are enforced while the
 * output is read.
 */
function buildRipgrepArguments({
  pattern,
  ignoreCase,
  fixedStrings,
  target,
  limits,
}: RipgrepSearch): string[] {
  return [
    '--json',
    '--no-config',
    '--no-messages',
    '--no-ignore',
    '--color=never',
    '--line-number',
    '--with-filename',
    '--glob=*.txt',
    // One more than is returned, which tells that there are more.
    `--max-count=${limits.maximumSearchMatches + 1}`,
    `--max-columns=${limits.maximumSearchLineBytes}`,
    '--max-columns-preview',
    `--max-filesize=${limits.maximumReadBytes}`,
    ...(ignoreCase ? ['--ignore-case'] : []),
    ...(fixedStrings ? ['--fixed-strings'] : []),
    '--',
    pattern,
    'texts' in target ? '-' : target.folder,
  ];
}

/** Fills `matches`. False when a bound ended the reading. */
async function readMatches(
  stdout: Readable,
  { target, limits }: RipgrepSearch,
  matches: MatchLocation[],
): Promise<boolean> {
  // JSON escaping can turn one control character into six, so an unfinished line may be much
  // longer than the text it carries. For a line limit of 1000 bytes this allows 73,536 characters.
  const maxPendingLength = 8 * limits.maximumSearchLineBytes + 65_536;
  const files = new Set<string>();
  const accept = (line: string): boolean => {
    const location = line === '' ? null : parseMatchLocation(line);
    if (location === null) return true;
    const { relativePath } = location;
    if (!('texts' in target ? relativePath === STANDARD_INPUT_PATH : target.files.has(relativePath)))
      return true;
    // Tested before the push: with a limit of 100 the hundredth match is kept, and the next one
    // ends the reading and so proves that there are more. A further match in a file already
    // counted does not enlarge the set.
    if (
      matches.length === limits.maximumSearchMatches ||
      files.add(relativePath).size > limits.maximumSearchRecords
    )
      return false;
    matches.push(location);
    return true;
  };
  let room = limits.maximumRipgrepStdoutBytes;
  let pending = '';
  // Decoding in the stream keeps a character whole when its bytes are split between two chunks.
  for await (const chunk of stdout.setEncoding('utf8') as AsyncIterable<string>) {
    room -= Buffer.byteLength(chunk);
    if (room < 0) return false;
    const lines = (pending + chunk).split('\n');
    // The last piece may be half a line, so it waits for the next chunk. After a complete line it
    // is empty.
    pending = lines.pop() ?? '';
    if (!lines.every(accept) || pending.length > maxPendingLength) return false;
  }
  // A last line without its end is what a kill leaves; the exit tells why.
  return true;
}

function parseMatchLocation(line: string): MatchLocation | null {
  const message = parseJson(line);
  // Ripgrep also writes messages for the begin and end of a file and a summary, which are skipped.
  // Output that is no object falls through and fails below.
  if (isPlainRecord(message) && message['type'] !== 'match') return null;
  const { path, line_number: lineNumber } =
    (isPlainRecord(message) && isPlainRecord(message['data']) && message['data']) || {};
  const text = isPlainRecord(path) ? path['text'] : undefined;
  if (typeof text !== 'string' || !isWholeNumberWithin(lineNumber, 1, Infinity))
    throw new AgentDataBrokerError('integrity_failed');
  // Gives the form in which the wanted files are named: .\a\b.txt becomes ./a/b.txt and then
  // a/b.txt.
  return { relativePath: text.replaceAll('\\', '/').replace(/^\.\//, ''), lineNumber };
}
