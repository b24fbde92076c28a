/*
 * Keeps the chosen language in memory and in a small JSON file. `save` changes the value in memory
 * first and queues the write, so readers need not wait for the disk. `load` lets queued writes
 * finish, then replaces the value in memory with what the file holds. Failures of the file surface
 * as one error type with a stable code.
 */
import path from 'node:path';
import type { DesktopLocale } from '../../contracts/desktop/locales.ts';
import { hasExactKeys, isPlainRecord } from '../../contracts/values/records.ts';
import { parseDesktopLocalePreference } from '../../contracts/ipc/desktop-requests.ts';
import { PrivateRecordFile, type PrivateRecordProblem } from '../../support/private-record.ts';
import { SerialQueue } from '../../support/serial-queue.ts';

const DESKTOP_LOCALE_PREFERENCE_SCHEMA_VERSION = 1;
const MAX_PREFERENCE_BYTES = 256;

const PROBLEMS = {
  invalid: 'invalid-preference-file',
  'read-failed': 'preference-read-failed',
  'write-failed': 'preference-write-failed',
  'unsafe-directory': 'unsafe-preference-directory',
  'unsafe-file': 'unsafe-preference-file',
} as const satisfies Record<PrivateRecordProblem, string>;

/**
 * The code doubles as the message, so both stay the same for a given problem.
 */
class DesktopLocalePreferenceStoreError extends Error {
  override readonly name = 'DesktopLocalePreferenceStoreError';
  readonly code: (typeof PROBLEMS)[PrivateRecordProblem];

  constructor(problem: PrivateRecordProblem, cause?: unknown) {
    super(PROBLEMS[problem], { cause });
    this.code = PROBLEMS[problem];
  }
}

/** The language that the member chose on this computer, whoever is signed in. */
export class FileDesktopLocalePreferenceStore {
  readonly #file: PrivateRecordFile;
  readonly #writes = new SerialQueue();
  #current: DesktopLocale | null = null;

  constructor(file: string) {
    // `path.resolve` changes relative paths, `..` segments and trailing separators, so only a path
    // that is already in its final form equals its result.
    if (file === '' || path.resolve(file) !== file) {
      throw new TypeError('Desktop locale-preference path must be absolute and normalized.');
    }
    this.#file = new PrivateRecordFile(file, {
      maxBytes: MAX_PREFERENCE_BYTES,
      fail: (problem, cause) => new DesktopLocalePreferenceStoreError(problem, cause),
    });
  }

  get current(): DesktopLocale | null {
    return this.#current;
  }

  async load(): Promise<DesktopLocale | null> {
    // Without this wait, a load right after a save could read the older file and put the former
    // language back.
    await this.#writes.idle();
    // When reading or parsing throws, the assignment never happens and the former choice stays
    // current.
    this.#current = await this.#file.readJson(parsePreferenceFile);
    return this.#current;
  }

  /** Counts at once for every reader; the file follows. */
  save(value: DesktopLocale): Promise<void> {
    // Checked before anything changes. As the method is not async, a bad value throws at the call
    // instead of rejecting the promise.
    const locale = parseDesktopLocalePreference(value);
    if (locale === null) throw new TypeError('Desktop locale preference cannot be null.');
    this.#current = locale;
    const schemaVersion = DESKTOP_LOCALE_PREFERENCE_SCHEMA_VERSION;
    return this.#writes.run(() => this.#file.write(JSON.stringify({ schemaVersion, locale })));
  }

  flush(): Promise<void> {
    return this.#writes.idle();
  }
}

function parsePreferenceFile(value: unknown): DesktopLocale {
  if (!isPlainRecord(value) || !hasExactKeys(value, ['locale', 'schemaVersion'])) {
    throw new TypeError('Desktop locale preference contains unexpected fields.');
  }
  if (value['schemaVersion'] !== DESKTOP_LOCALE_PREFERENCE_SCHEMA_VERSION) {
    throw new TypeError('Desktop locale preference schema is invalid.');
  }
  // The parser also lets null through as a preference, but a stored file must name a language.
  const locale = parseDesktopLocalePreference(value['locale']);
  if (locale === null) throw new TypeError('Desktop locale preference is invalid.');
  return locale;
}
