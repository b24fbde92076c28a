import { sleep } from '../../main/support/wait.ts';
import type { ProtocolSession } from '../chromium/protocol.ts';
import type { Size } from '../ports.ts';

interface StreamOptions {
  readonly session: ProtocolSession;
  /** A lossless picture at the screen's density, in base64. */
  readonly captureStill: () => Promise<string>;
  /** By zoom or by a dense screen. A screenshot resizes such a page for a moment, and the stream shows that. */
  readonly isScaled: () => boolean;
  readonly send: (base64: string) => void;
}

const JPEG_QUALITY = 80;
const MAX_PICTURES_UNDER_WAY = 2;
const MAX_KNOWN_FRAMES = 8;
const REST_MS = 150;
/** Frames wait during a scaled page's screenshot, so none may start between two keys or two slow frames. */
const SCALED_REST_MS = 400;
const RETRY_MS = 200;
const STILL_RETRY_MS = 1_000;

/** Quick JPEG pictures while the page moves, one sharp PNG when it rests, and nothing while it stands still. */
export class PictureStream {
  readonly #options: StreamOptions;
  readonly #stopListening: () => void;
  #underWay = 0;
  #waiting: string | null = null;
  #lastFrame = '';
  /** The newest frame of those that came during a screenshot of a scaled page. */
  #held: { frame?: string } | null = null;
  /** The last such screenshot, and the frames that are known to show the same. */
  #sharp: { readonly frames: readonly string[]; readonly still: string } | null = null;
  #revision = 0;
  #rest: NodeJS.Timeout | undefined;
  #retry: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(options: StreamOptions) {
    this.#options = options;
    this.#stopListening = options.session.on('Page.screencastFrame', ({ data, sessionId }) => {
      options.session.post('Page.screencastFrameAck', { sessionId });
      if (this.#held) this.#held.frame = data;
      else this.#show(data);
    });
  }

  /** Also after a change of size or density. */
  start(size: Size): void {
    const { session } = this.#options;
    this.#sharp = null;
    clearTimeout(this.#retry);
    session.post('Page.stopScreencast');
    const limits = { maxWidth: size.width, maxHeight: size.height };
    session.send('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY, ...limits }).catch(() => {
      // The browser refuses in the middle of a navigation.
      clearTimeout(this.#retry);
      if (!this.#stopped) this.#retry = setTimeout(() => this.start(size), RETRY_MS).unref();
    });
    this.#sharpenAtRest();
  }

  drawn(): void {
    this.#underWay = Math.max(0, this.#underWay - 1);
    const next = this.#waiting;
    this.#waiting = null;
    if (next !== null) this.#offer(next);
  }

  stop(): void {
    this.#stopped = true;
    this.#revision += 1;
    clearTimeout(this.#rest);
    clearTimeout(this.#retry);
    this.#stopListening();
    this.#options.session.post('Page.stopScreencast');
  }

  #show(frame: string): void {
    // A screenshot makes the stream repeat its last frame, which would cover the sharp picture.
    if (frame === this.#lastFrame || this.#stopped) return;
    this.#lastFrame = frame;
    if (this.#sharp?.frames.includes(frame)) {
      // The page came back late from its screenshot; another one would start it all over.
      this.#revision += 1;
      clearTimeout(this.#rest);
      return this.#offer(this.#sharp.still);
    }
    this.#offer(frame);
    this.#sharpenAtRest();
  }

  #offer(picture: string): void {
    if (this.#underWay >= MAX_PICTURES_UNDER_WAY) {
      this.#waiting = picture;
      return;
    }
    this.#underWay += 1;
    this.#options.send(picture);
  }

  #sharpenAtRest(): void {
    const revision = ++this.#revision;
    const sharpen = async () => {
      const held: { frame?: string } | null = this.#options.isScaled() ? {} : null;
      this.#held = held;
      const still = await this.#options.captureStill().catch(() => null);
      if (still === null && revision === this.#revision) {
        // The last quick picture may show a page that was only half drawn.
        this.#rest = setTimeout(() => void sharpen(), STILL_RETRY_MS).unref();
      } else if (still !== null && revision === this.#revision) {
        const known = still === this.#sharp?.still ? this.#sharp.frames : [];
        if (held) this.#sharp = { frames: [this.#lastFrame, ...known].slice(0, MAX_KNOWN_FRAMES), still };
        this.#offer(still);
      }
      if (!held) return;
      await sleep(REST_MS);
      if (this.#held !== held) return;
      this.#held = null;
      if (held.frame !== undefined) this.#show(held.frame);
    };
    clearTimeout(this.#rest);
    const restMs = this.#options.isScaled() ? SCALED_REST_MS : REST_MS;
    this.#rest = setTimeout(() => void sharpen(), restMs).unref();
  }
}
