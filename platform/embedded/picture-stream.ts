import type { ProtocolSession } from '../chromium/protocol.ts';
import type { Size } from './ports.ts';

interface StreamOptions {
  readonly session: ProtocolSession;
  /** A lossless picture at the screen's density, in base64. */
  readonly captureStill: () => Promise<string>;
  readonly send: (base64: string) => void;
}

const JPEG_QUALITY = 80;
const MAX_PICTURES_UNDER_WAY = 2;
const REST_MS = 150;
const RETRY_MS = 200;

/** Quick JPEG pictures while the page moves, one sharp PNG when it rests, and nothing while it stands still. */
export class PictureStream {
  readonly #options: StreamOptions;
  readonly #stopListening: () => void;
  #underWay = 0;
  #waiting: string | null = null;
  #lastFrame = '';
  #revision = 0;
  #rest: NodeJS.Timeout | undefined;
  #retry: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(options: StreamOptions) {
    this.#options = options;
    this.#stopListening = options.session.on('Page.screencastFrame', ({ data, sessionId }) => {
      options.session.post('Page.screencastFrameAck', { sessionId });
      // A screenshot makes the stream repeat its last frame, which would cover the sharp picture.
      if (data === this.#lastFrame) return;
      this.#lastFrame = data;
      this.#offer(data);
      this.#sharpenAtRest();
    });
  }

  /** Also after a change of size or density. */
  start(size: Size): void {
    const { session } = this.#options;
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
      // Without it the last quick picture stays.
      const still = await this.#options.captureStill().catch(() => null);
      if (still !== null && revision === this.#revision) this.#offer(still);
    };
    clearTimeout(this.#rest);
    this.#rest = setTimeout(() => void sharpen(), REST_MS).unref();
  }
}
