import { spawn, type ChildProcess } from 'node:child_process';
import process from 'node:process';
import type { Readable, Writable } from 'node:stream';
import { languagesOf } from '../host/system.ts';
import type { BrowserHome } from './browser-home.ts';
import { ProtocolPipe, type ProtocolSession } from './protocol.ts';
import { writeTheme } from './window-colour.ts';

/** A windowless browser for untrusted pages. */
export interface EmbeddedProfile {
  /** Where the profile is kept between runs. */
  readonly folder?: string;
  /** Its way to the network. */
  readonly proxy?: string | undefined;
}

interface BrowserOptions {
  readonly program: string;
  readonly home: BrowserHome;
  /** A folder. Two browsers never share one. */
  readonly profile: string;
  readonly proxy?: string | undefined;
  /** Without a display the windows exist only for the protocol. */
  readonly headless: boolean;
  readonly report: (fault: unknown) => void;
}

/** For tests: names a WAV file that plays once each time a page opens the microphone. */
export const MICROPHONE_FILE_VARIABLE = 'OSTREL_DEVELOPMENT_MICROPHONE_FILE';

const END_MS = 3_000;
const LAUNCH_MS = 60_000;
const MAX_ERROR_OUTPUT_LENGTH = 2_000;

/**
 * No proxy answers there. Every request is intercepted and answered by this process; what slips past the interception,
 * such as connection hints, ends at this address.
 */
const NOWHERE = 'http://127.0.0.1:9';

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  // The browser would load its error page anew every few seconds, across whatever the application opens instead.
  '--disable-auto-reload',
  // A page that comes back from this cache would bring its old bridge with it.
  // The address bar's pop-ups, which no window of ours has, would keep a renderer of their own running.
  '--disable-features=BackForwardCache,Translate,WebUIOmniboxPopup,WebUIOmniboxAimPopup',
  // Fields for days and times follow their `lang`, not the language of the computer.
  // With `--enable-blink-features` the browser would warn of an unsupported flag in every window.
  '--enable-features=LangAttributeAwareFormControlUI',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--proxy-bypass-list=<-loopback>',
  '--password-store=basic',
  // Docks would file the windows under the browser, with its icon.
  '--class=Ostrel',
];

export function mustRunUnsandboxed(): boolean {
  return process.platform === 'linux' && process.getuid?.() === 0;
}

/** One running browser. It reads its commands from a pipe and ends when the pipe closes, whatever ended this process. */
export class BrowserProcess {
  readonly #options: BrowserOptions;
  readonly #child: ChildProcess;
  readonly #launchers = new Set<ChildProcess>();
  readonly #pipe: ProtocolPipe;
  readonly #kill = () => this.kill();
  /** Returns whether it ended by itself, without being told. */
  readonly ended: Promise<boolean>;
  #told = false;
  #errorOutput = '';
  #colour = '';

  constructor(options: BrowserOptions) {
    this.#options = options;
    this.#child = this.#spawn(['--no-startup-window']);
    const [, , , output, input] = this.#child.stdio;
    this.#pipe = new ProtocolPipe(input as Readable, output as Writable, options.report);
    this.ended = new Promise((resolve) => {
      const settle = () => {
        process.off('exit', this.#kill);
        resolve(!this.#told);
      };
      this.#child.once('exit', settle);
      this.#child.once('error', settle);
    });
    // Ahead of those that remove its files.
    process.prependListener('exit', this.#kill);
  }

  get headless(): boolean {
    return this.#options.headless;
  }

  /** The end of what the browser wrote to standard error: all that a crash leaves to explain it. */
  get errorOutput(): string {
    return this.#errorOutput;
  }

  get profile(): string {
    return this.#options.profile;
  }

  get protocol(): ProtocolSession {
    return this.#pipe.browser;
  }

  /** The conversation with a target that the browser has attached. */
  session(id: string): ProtocolSession {
    return this.#pipe.session(id);
  }

  forget(session: string): void {
    this.#pipe.forget(session);
  }

  /**
   * Opens a window without address bar and tabs. Only a second start of the program can ask for one: it hands the
   * address to this browser and ends. The window then shows up as a target with that address. It has this colour until
   * its page has drawn something.
   */
  async openWindow(address: string, colour: string): Promise<void> {
    if (this.headless) {
      await this.protocol.send('Target.createTarget', { url: address, newWindow: true });
      return;
    }
    // One that starts together with the browser would take the profile for itself.
    await this.protocol.send('Browser.getVersion');
    this.#colourWindows(colour);
    const launcher = this.#spawn([`--app=${address}`]);
    this.#launchers.add(launcher);
    const impatience = setTimeout(() => launcher.kill('SIGKILL'), LAUNCH_MS);
    try {
      const code = await new Promise<number | null>((resolve, reject) => {
        launcher.once('exit', resolve);
        launcher.once('error', reject);
      });
      if (code !== 0) throw new Error('The browser could not open a window.');
    } finally {
      clearTimeout(impatience);
      this.#launchers.delete(launcher);
    }
  }

  /** In force long before a second start of the program gets as far as its window. No window waits for it. */
  #colourWindows(colour: string): void {
    if (colour === this.#colour) return;
    this.#colour = colour;
    writeTheme(this.#options.home.folder, colour).then(
      (folder) => this.protocol.post('Extensions.loadUnpacked', { path: folder }),
      this.#options.report,
    );
  }

  async close(): Promise<void> {
    this.#told = true;
    this.protocol.post('Browser.close');
    const impatience = setTimeout(this.#kill, END_MS);
    await this.ended;
    clearTimeout(impatience);
  }

  kill(): void {
    this.#told = true;
    for (const child of [this.#child, ...this.#launchers]) child.kill('SIGKILL');
  }

  // A launcher that finds no browser becomes one itself, so it gets the same flags and the same leash.
  #spawn(more: readonly string[]): ChildProcess {
    const { program, profile, proxy = NOWHERE, headless } = this.#options;
    const { environment } = this.#options.home;
    const args = [`--user-data-dir=${profile}`, `--proxy-server=${proxy}`];
    args.push(...FLAGS, ...more);
    if (headless) args.push('--headless=new', '--screen-info={1920x1080}');
    // Lets this process, and nobody else, give the browser a theme.
    else args.push('--enable-unsafe-extension-debugging');
    // Where the browser brings few languages of its own it would tell pages that the member reads only those.
    if (process.platform === 'linux') args.push(`--accept-lang=${languagesOf(environment).join(',')}`);
    const speech = environment[MICROPHONE_FILE_VARIABLE];
    if (speech)
      args.push('--use-fake-device-for-media-stream', `--use-file-for-fake-audio-capture=${speech}%noloop`);
    if (mustRunUnsandboxed()) args.push('--no-sandbox', '--test-type');
    const child = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: environment,
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#errorOutput = (this.#errorOutput + text).slice(-MAX_ERROR_OUTPUT_LENGTH);
    });
    // A pipe that breaks is seen at the process's end.
    for (const pipe of child.stdio.slice(2)) pipe?.on('error', () => {});
    return child;
  }
}
