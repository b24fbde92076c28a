/*
 * Has a separate helper process unpack a macOS update, and exchanges files with it in one folder.
 * Starting writes a request there and then runs the helper, which is given just a command and that
 * folder. Its result comes back as an exit code and as small JSON records, and a record that is
 * missing, too long or malformed reads as null. A second helper command discards a copy that can
 * no longer be used.
 */
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import { HELPER_COMMANDS, PREPARE_EXIT, PREPARED_FILES, type PrepareRequest } from '../helper-protocol.ts';
import { isNewerVersion } from '../../contracts/desktop/versions.ts';
import { type Download, exitCodeOf, type Preparer, type PreparingProcess, type Spawn } from './process.ts';

/**
 * Checked before parsing. A longer record is treated as absent.
 */
const MAX_RECORD_CHARACTERS = 16_384;
const MAX_REASON_CHARACTERS = 64;

interface MacPreparerOptions {
  readonly folder: string;
  readonly helper: string;
  readonly executable: string;
  readonly spawn: Spawn;
}

/** The helper unpacks the archive into a folder, from which the install later takes it. */
export class MacPreparer implements Preparer {
  readonly #options: MacPreparerOptions;

  constructor(options: MacPreparerOptions) {
    this.#options = options;
  }

  get folder(): string {
    return this.#options.folder;
  }

  async isPrepared({ version, tag }: Download): Promise<boolean> {
    const prepared = await this.#read(PREPARED_FILES.prepared);
    // Without a record the version is undefined and matches nothing, so the download is prepared.
    return prepared?.['version'] === version && prepared['tag'] === tag;
  }

  async start({ file, version, tag }: Download): Promise<PreparingProcess | null> {
    // Null tells the caller that nothing was started.
    if (!file.endsWith('.zip')) return null;
    const request: PrepareRequest = { archive: file, executable: this.#options.executable, version, tag };
    // Must be complete before the helper starts, since the archive's path reaches it through this
    // file alone.
    await replacePrivateFile(path.join(this.folder, PREPARED_FILES.request), JSON.stringify(request), {
      temporaryName: `request-${randomBytes(8).toString('hex')}.json`,
    });
    const helper = this.#run(HELPER_COMMANDS.prepare);
    return {
      exitCode: exitCodeOf(helper),
      // Resolves when the signal has been sent. The end of the process shows in `exitCode`.
      cancel: async () => helper.kill(),
      // Read on demand after a failed exit, when the helper has had its chance to write the
      // record.
      failureReason: async () => reasonCode((await this.#read(PREPARED_FILES.failure))?.['reason']),
    };
  }

  /** Discards a copy that was left half done or is no longer newer. Null when nothing was discarded. */
  async discardUnusable(currentVersion: string): Promise<{ reason: string; targetVersion?: string } | null> {
    const prepared = await this.#read(PREPARED_FILES.prepared);
    const targetVersion = typeof prepared?.['version'] === 'string' ? prepared['version'] : undefined;
    // A claim still present while no preparation runs means that one was cut off. The caller makes
    // sure that none is running.
    const isInterrupted = existsSync(path.join(this.folder, PREPARED_FILES.claim));
    // A prepared 1.1.0 is stale once 1.1.0 itself is installed.
    const isStale = prepared !== null && !isNewerVersion(targetVersion ?? '', currentVersion);
    if (!isInterrupted && !isStale) return null;
    // The discard command reports success with the same code as a preparation. Any other code
    // counts as nothing discarded.
    if ((await exitCodeOf(this.#run(HELPER_COMMANDS.discard))) !== PREPARE_EXIT.PREPARED) return null;
    return {
      ...(targetVersion !== undefined && { targetVersion }),
      reason: isInterrupted ? 'interrupted' : 'stale',
    };
  }

  #run(command: string) {
    return this.#options.spawn(this.#options.helper, [command, this.folder], { stdio: 'ignore' });
  }

  async #read(name: string): Promise<PlainRecord | null> {
    try {
      const text = await readFile(path.join(this.folder, name), 'utf8');
      const value: unknown = text.length <= MAX_RECORD_CHARACTERS ? JSON.parse(text) : null;
      return isPlainRecord(value) ? value : null;
    } catch {
      return null;
    }
  }
}

/**
 * Turns the helper's text into a short code: `Disk full (28)` becomes `disk-full-28-` and, without
 * the outer dash, `disk-full-28`. A reason that is not text gives undefined and is left out of the
 * diagnostic.
 */
function reasonCode(reason: unknown): string | undefined {
  if (typeof reason !== 'string') return undefined;
  const code = reason.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  return code.replace(/^-|-$/g, '').slice(0, MAX_REASON_CHARACTERS);
}
