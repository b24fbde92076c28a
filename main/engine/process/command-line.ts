/*
 * Builds the engine's command line, and recognizes one by rebuilding it from the port it contains.
 */
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { LOOPBACK_HOST } from '../../support/loopback-server.ts';

const APPLICATION_ORIGIN = 'ostrel-app://renderer';
/**
 * Counted from zero in the list below, so it must move if a word is added before the port.
 */
const PORT_INDEX = 4;

export function engineArguments(port: number): string[] {
  return [
    'serve',
    '--hostname',
    LOOPBACK_HOST,
    '--port',
    String(port),
    '--log-level',
    'ERROR',
    '--cors',
    APPLICATION_ORIGIN,
  ];
}

/** True for exactly the words of `engineArguments`, with any valid port. */
export function areEngineArguments(words: readonly string[]): boolean {
  // A missing word becomes NaN and is refused. `08080` passes as 8080 but fails the word
  // comparison below.
  const port = Number(words[PORT_INDEX]);
  if (!isWholeNumberWithin(port, 1, 65_535)) return false;
  const expected = engineArguments(port);
  return words.length === expected.length && expected.every((word, index) => word === words[index]);
}
