/*
 * Reads the two output streams of the engine process. From stdout it cuts lines and settles one
 * promise with the announced endpoint; from stderr it reports no more than a byte count and a
 * category. Both streams are drained beyond that point, and their text is not handed to the
 * callbacks.
 */
import type { Readable } from 'node:stream';
import { SidecarStartupError } from './errors.ts';
import { strictLoopbackOrigin } from './launch-options.ts';

const READINESS_PREFIX = 'opencode server listening on ';
/**
 * Counts the unfinished line and the new chunk together, before the chunk is split, so a single
 * chunk of 70,000 characters fails even if it contains line breaks.
 */
const MAX_PENDING_CHARACTERS = 65_536;

type Categories = readonly (readonly [RegExp, string])[];

/**
 * The first match wins, so the broad config pattern stands last: a path with xdg-config would
 * match it too.
 */
const COLLISIONS: Categories = [
  [/node_modules/i, 'dependency-directory-collision'],
  [/package-lock/i, 'dependency-lock-collision'],
  [/\.gitignore/i, 'gitignore-collision'],
  [/xdg-config/i, 'xdg-config-collision'],
  [/\.lock|flock/i, 'runtime-lock-collision'],
  [/config/i, 'governed-config-collision'],
];

const OTHER_FAILURES: Categories = [
  [/ENOENT|cannot find|module not found|failed to resolve/i, 'missing-runtime-entry'],
  [/package-lock|node_modules|npm|arborist/i, 'dependency-metadata'],
  [/config|json|syntax/i, 'configuration'],
];

/** The endpoint that a readiness line announces; null for any other line. */
function parseReadinessLine(line: string): string | null {
  if (!line.startsWith(READINESS_PREFIX)) return null;
  // trim also removes the \r of a line that ends in \r\n.
  const address = line.slice(READINESS_PREFIX.length).trim();
  if (!URL.canParse(address))
    throw new SidecarStartupError('OpenCode sidecar emitted an invalid readiness endpoint');
  const endpoint = strictLoopbackOrigin(address);
  if (endpoint === null)
    throw new SidecarStartupError('OpenCode sidecar readiness endpoint is not strict loopback');
  return endpoint;
}

/** Resolves with the announced endpoint. Reads on for the life of the process: a full pipe would block the engine. */
export function readReadiness(stdout: Readable, onFirstOtherLine: () => void): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  let pending = '';
  let sawOtherLine = false;
  const read = (text: string) => {
    try {
      if (pending.length + text.length > MAX_PENDING_CHARACTERS) {
        throw new SidecarStartupError('OpenCode readiness output exceeded its limit');
      }
      const lines = (pending + text).split('\n');
      pending = lines.pop() ?? '';
      for (const line of lines) {
        const endpoint = parseReadinessLine(line);
        if (endpoint !== null) resolve(endpoint);
        else if (!sawOtherLine) {
          sawOtherLine = true;
          onFirstOtherLine();
        }
      }
    } catch (error) {
      // The listener stays attached and starts afresh with the next chunk. Once the promise is
      // settled, reject has no effect, so a bad line after readiness changes nothing.
      pending = '';
      reject(error);
    }
  };
  stdout.setEncoding('utf8').on('data', read).on('error', reject);
  stdout.on('end', () => {
    // A last line without a line break is completed so that it is still parsed. An end without a
    // readiness line leaves the promise pending; the supervisor races it against the exit.
    if (pending !== '') read('\n');
  });
  return promise;
}

/** Error output may hold paths and secrets, so only the size and the kind of its first chunk are told. */
export function discardOutput(
  stderr: Readable,
  onFirst: (chunk: { bytes: number; category: string }) => void,
): void {
  stderr.once('data', (chunk: Buffer) => {
    onFirst({ bytes: chunk.byteLength, category: classifyDiscardedOutput(chunk.toString()) });
  });
  stderr.on('error', () => undefined).resume();
}

/**
 * Denied access is tested first, so EACCES on config.json counts as filesystem-access and not as
 * configuration.
 */
function classifyDiscardedOutput(text: string): string {
  const firstOf = (categories: Categories) => categories.find(([pattern]) => pattern.test(text))?.[1];
  if (/EACCES|EPERM|permission denied|access (?:is )?denied/i.test(text)) return 'filesystem-access';
  if (/EEXIST|ENOTEMPTY/i.test(text)) return firstOf(COLLISIONS) ?? 'filesystem-collision';
  return firstOf(OTHER_FAILURES) ?? 'unclassified';
}
