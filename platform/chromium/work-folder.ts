import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { browserFolders, ownBrowserFolders } from '../../main/support/browser-folders.ts';
import { isProcessAlive } from '../../main/support/process-alive.ts';

const PREFIX = 'ostrel-browser-';
const NAME = /^ostrel-browser-(\d+)-/;
/** The browser makes a socket in here, whose whole path has at most 107 characters; its own part takes 44 of them. */
const MAX_PATH = 62;
const SHORT_PARENT = '/tmp';

/** A folder of this process for browser profiles and the browsers' own temporary files. */
export class WorkFolder {
  readonly path: string;
  readonly #parent: string;

  constructor(temporary: string) {
    // The name tells whose it is, so that others leave it alone from the first moment.
    const name = `${PREFIX}${process.pid}-`;
    const tooLong = Buffer.byteLength(path.join(browserFolders(temporary), `${name}XXXXXX`)) > MAX_PATH;
    this.#parent = ownBrowserFolders(tooLong && process.platform === 'linux' ? SHORT_PARENT : temporary);
    this.path = mkdtempSync(path.join(this.#parent, name));
    mkdirSync(this.dumps);
    process.once('exit', () => this.#remove());
  }

  /** For the browsers' own temporary files. */
  get temporary(): string {
    return this.path;
  }

  /** Here a browser leaves the dumps of its crashed processes. */
  get dumps(): string {
    return path.join(this.path, 'dumps');
  }

  /** Removes what processes left that were killed before they could do it themselves. */
  async sweep(): Promise<void> {
    for (const name of readdirSync(this.#parent)) {
      const owner = NAME.exec(name)?.[1];
      if (owner === undefined || isProcessAlive(Number(owner))) continue;
      // Another user's folder stays, and so does one that another process is removing.
      await rm(path.join(this.#parent, name), { recursive: true, force: true }).catch(() => {});
    }
  }

  #remove(): void {
    try {
      rmSync(this.path, { recursive: true, force: true, maxRetries: 3, retryDelay: 20 });
    } catch {
      // A browser that is still ending may write into it; the next start sweeps the rest.
    }
  }
}
