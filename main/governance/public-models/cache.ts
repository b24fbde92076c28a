import { lstat, mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { systemClock, type Clock } from '../../support/clock.ts';
import { deadlineSignal, systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { sha256 } from '../../support/digest.ts';
import { isMissing } from '../../support/missing-file.ts';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../../support/private-file.ts';
import { discardBody, readBodyWithin, type HttpFetch } from '../../support/response-body.ts';
import { readSteadyFile } from '../../support/steady-file.ts';
import { backoffDelay } from '../../support/wait.ts';
import { mergeModelCatalog, MODEL_CATALOG_MAX_BYTES, normalizeModelCatalog } from './format.ts';

const REFRESH_INTERVAL_MS = 86_400_000;
const FIRST_RETRY_MS = 60_000;
const FETCH_DEADLINE_MS = 10_000;

interface ModelCatalogueSnapshot {
  /** Canonical. */
  readonly path: string;
  /** The SHA-256 of the file's text. */
  readonly revision: string;
}

export interface ModelCatalogueEvent {
  readonly code: 'refresh-completed' | 'refresh-failed' | 'cache-read-failed';
  readonly failureCode?: 'network' | 'validation' | 'persistence' | 'invalid-or-unavailable-cache';
  readonly httpStatus?: number;
}

interface ModelCatalogueCacheOptions {
  readonly path: string;
  readonly url: string;
  /** Ends all downloading. */
  readonly signal: AbortSignal;
  readonly onDiagnostic?: (event: ModelCatalogueEvent) => void;
  readonly fetch?: HttpFetch;
  readonly now?: Clock;
  readonly scheduler?: Scheduler;
}

/** This device's copy of the public list of models, their limits and prices. Downloaded once a day. */
export class DesktopModelCatalogCache {
  readonly #options: ModelCatalogueCacheOptions;
  readonly #loaded: Promise<void>;
  #saved: { readonly snapshot: ModelCatalogueSnapshot; readonly text: string } | null = null;
  #download: Promise<void> | null = null;
  #attempts = 0;
  #cancelTimer: (() => void) | undefined;

  constructor(options: ModelCatalogueCacheOptions) {
    this.#options = options;
    options.signal.addEventListener('abort', () => this.#cancelTimer?.(), { once: true });
    this.#loaded = this.#load().then((remainingMs) => {
      if (remainingMs > 0) this.#schedule(remainingMs);
      else this.#startDownload();
    });
  }

  /** Waits for a download only while there is no copy at all. */
  async snapshot(): Promise<ModelCatalogueSnapshot | null> {
    await this.#loaded;
    if (!this.#saved) await this.#download;
    return this.#saved?.snapshot ?? null;
  }

  /** Never rejects: a failure is recorded, and the saved copy stays in use. */
  async refresh(): Promise<void> {
    await this.#loaded;
    this.#startDownload();
    await this.#download;
  }

  /** Returns how long the saved copy is still fresh. */
  async #load(): Promise<number> {
    const { path: file, now = systemClock } = this.#options;
    try {
      const { mtimeMs } = await lstat(file);
      const text = (await readSteadyFile(file, MODEL_CATALOG_MAX_BYTES))?.toString('utf8') ?? '';
      if (normalizeModelCatalog(JSON.parse(text)) !== text)
        throw new Error('The file is not in canonical form.');
      this.#saved = { snapshot: { path: await this.#canonicalFile(), revision: sha256(text) }, text };
      // A file time in the future must not put the next download off.
      return REFRESH_INTERVAL_MS - Math.max(0, now() - mtimeMs);
    } catch (error) {
      if (!isMissing(error))
        this.#report({ code: 'cache-read-failed', failureCode: 'invalid-or-unavailable-cache' });
      return 0;
    }
  }

  #startDownload(): void {
    if (this.#download || this.#options.signal.aborted) return;
    this.#cancelTimer?.();
    this.#attempts += 1;
    this.#download = this.#fetchAndSave().finally(() => {
      this.#download = null;
      // Without any copy the engine knows no prices, so a day is too long to wait.
      this.#schedule(
        this.#saved ? REFRESH_INTERVAL_MS : backoffDelay(this.#attempts, FIRST_RETRY_MS, REFRESH_INTERVAL_MS),
      );
    });
  }

  #schedule(delayMs: number): void {
    const { signal, scheduler = systemScheduler } = this.#options;
    if (!signal.aborted) this.#cancelTimer = scheduler.schedule(delayMs, () => this.#startDownload());
  }

  async #fetchAndSave(): Promise<void> {
    const { url, path: file, signal: owner, fetch: send = fetch } = this.#options;
    const signal = deadlineSignal(FETCH_DEADLINE_MS, [owner]);
    let reached: Omit<ModelCatalogueEvent, 'code'> = { failureCode: 'network' };
    try {
      const headers = { accept: 'application/json' };
      const response = await send(url, { redirect: 'error', credentials: 'omit', headers, signal });
      reached = { ...reached, httpStatus: response.status };
      if (!response.ok || !response.body) {
        discardBody(response);
        throw new Error('The catalogue service refused.');
      }
      reached = { ...reached, failureCode: 'validation' };
      const body = await readBodyWithin(response, MODEL_CATALOG_MAX_BYTES);
      if (!body) throw new Error('The catalogue is too large.');
      const text = mergeModelCatalog(this.#saved?.text ?? null, JSON.parse(new TextDecoder().decode(body)));

      reached = { ...reached, failureCode: 'persistence' };
      await mkdir(path.dirname(file), { recursive: true, mode: PRIVATE_FOLDER_MODE });
      const canonical = await this.#canonicalFile();
      await replacePrivateFile(canonical, text, { signal });
      this.#saved = { snapshot: { path: canonical, revision: sha256(text) }, text };
      this.#report({ code: 'refresh-completed' });
    } catch {
      if (!owner.aborted) this.#report({ code: 'refresh-failed', ...reached });
    }
  }

  /** The engine is let into this folder, so it must not be a link to another one. */
  async #canonicalFile(): Promise<string> {
    const { dir, base } = path.parse(this.#options.path);
    if (!(await lstat(dir)).isDirectory()) throw new Error('The catalogue folder is a link.');
    return path.join(await realpath(dir), base);
  }

  #report(event: ModelCatalogueEvent): void {
    try {
      this.#options.onDiagnostic?.(event);
    } catch {
      // The catalogue does not depend on its log.
    }
  }
}
