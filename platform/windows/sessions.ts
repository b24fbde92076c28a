import path from 'node:path';
import { once } from '../../main/support/once.ts';
import { BrowserHome } from '../chromium/browser-home.ts';
import { BrowserProcess, type EmbeddedProfile } from '../chromium/browser-process.ts';
import { WorkFolder } from '../chromium/work-folder.ts';
import { loadPageScripts, type PageScripts } from '../page-scripts.ts';
import type { SchemeTraits, SessionsPort } from '../ports.ts';
import { IDLE_MS, ViewSession } from './session.ts';

interface SessionsOptions {
  /** The browser's program; null when none was found. */
  readonly program: string | null;
  readonly headless: boolean;
  readonly environment: NodeJS.ProcessEnv;
  /** Where browsers may keep their files while they run. */
  readonly temporary: string;
  readonly report: (fault: unknown) => void;
  readonly browserCrashed: (errorOutput: string) => void;
}

/** Made with the first browser. */
interface Work {
  readonly folder: WorkFolder;
  readonly home: BrowserHome;
  /** Web sites are opened from here; the application's own windows need no certificates. */
  readonly siteHome: BrowserHome;
}

export const NO_BROWSER =
  'No browser was found. Install Chromium, or name its program in the setting OSTREL_CHROMIUM.';

export class Sessions implements SessionsPort {
  readonly #options: SessionsOptions;
  readonly #sessions = new Map<string, ViewSession>();
  #work: Work | null = null;
  #scripts: Promise<PageScripts> | null = null;
  #spare: BrowserProcess | null = null;
  #profiles = 0;
  #version = '';
  /** For the embedded browsers. Never fails: most sites can be opened without it. */
  readonly trustCertificates = once(() =>
    this.#prepare().siteHome.trustCertificates().catch(this.#options.report),
  );

  constructor(options: SessionsOptions) {
    this.#options = options;
  }

  /** The browser's version, known once one has answered. */
  get version(): string {
    return this.#version;
  }

  /** Where the browsers leave the dumps of crashed pages, once one was started. */
  get dumps(): string | null {
    return this.#work?.folder.dumps ?? null;
  }

  /** Starts a browser for the first session that will need one, so that it gets ready while the runtime still loads. */
  startEarly(): void {
    this.#spare ??= this.#start(null);
    setTimeout(() => void this.#takeSpare()?.close(), IDLE_MS).unref();
    void this.#loadScripts().catch(this.#options.report);
  }

  // The addresses module gives every scheme of the application the same traits: standard, secure, a storage of its own.
  declareSchemes(_list: readonly SchemeTraits[]): void {}

  named(name: string, { kept }: { readonly kept: boolean; readonly httpCache?: boolean }): ViewSession {
    if (kept) throw new Error('Only a partition can be kept on disk.');
    let session = this.#sessions.get(name);
    if (session === undefined) {
      session = new ViewSession({
        name,
        scripts: () => this.#loadScripts(),
        browserCrashed: this.#options.browserCrashed,
        startBrowser: (profile) => {
          const spare = profile === null ? this.#takeSpare() : null;
          return spare ?? this.#start(profile);
        },
      });
      this.#sessions.set(name, session);
    }
    return session;
  }

  startEmbedded({ folder, proxy }: EmbeddedProfile): BrowserProcess {
    return this.#start(folder ?? null, { headless: true, proxy });
  }

  async close(): Promise<void> {
    await Promise.all([
      this.#takeSpare()?.close(),
      ...[...this.#sessions.values()].map((session) => session.close()),
    ]);
  }

  #takeSpare(): BrowserProcess | null {
    const spare = this.#spare;
    this.#spare = null;
    return spare;
  }

  #loadScripts(): Promise<PageScripts> {
    this.#scripts ??= loadPageScripts();
    return this.#scripts;
  }

  #start(profile: string | null, embedded?: { headless: true; proxy: string | undefined }): BrowserProcess {
    const { program, headless, report } = this.#options;
    if (program === null) throw new Error(NO_BROWSER);
    const { folder, home, siteHome } = this.#prepare();
    const process = new BrowserProcess({
      program,
      headless,
      report,
      home: embedded ? siteHome : home,
      profile: profile ?? path.join(folder.path, `profile-${++this.#profiles}`),
      ...embedded,
    });
    process.protocol.send('Browser.getVersion').then(
      ({ product }) => (this.#version = product.replace(/^.*\//, '')),
      () => {},
    );
    return process;
  }

  #prepare(): Work {
    if (this.#work !== null) return this.#work;
    const { environment, temporary, report } = this.#options;
    const folder = new WorkFolder(temporary);
    void folder.sweep().catch(report);
    const home = (name: string) => new BrowserHome(folder, name, environment);
    this.#work = { folder, home: home('home'), siteHome: home('site-home') };
    return this.#work;
  }
}
