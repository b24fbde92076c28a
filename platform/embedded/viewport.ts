import { SerialQueue } from '../../main/support/serial-queue.ts';
import { deadlineSignal } from '../../main/support/deadline.ts';
import { raceSignal } from '../../main/support/wait.ts';
import type { ProtocolSession } from '../chromium/protocol.ts';
import type { CaptureOptions, Size } from '../ports.ts';

const MAX_PAGE_PIXELS = 65_536;
/** A page that hangs never answers, and must not block the steps behind it for good. */
const STEP_TIMEOUT_MS = 10_000;

/** The size, zoom and density at which a page is drawn. */
export class Viewport {
  readonly #session: () => Promise<ProtocolSession>;
  /** A screenshot restores the metrics that it found, so the two must not overlap. */
  readonly #queue = new SerialQueue();
  #applied = '';
  size: Size = { width: 1100, height: 760 };
  zoom = 1;
  /** Device pixels for each of the view's, on the screen that shows it. */
  scale = 1;

  constructor(session: () => Promise<ProtocolSession>) {
    this.#session = session;
  }

  /** The browser has no zoom command: the page gets the view's size divided by the zoom, at that much more density. */
  get metrics() {
    const pixels = (length: number) => Math.max(1, Math.min(MAX_PAGE_PIXELS, Math.round(length / this.zoom)));
    return {
      width: pixels(this.size.width),
      height: pixels(this.size.height),
      deviceScaleFactor: this.zoom * this.scale,
      mobile: false,
    };
  }

  apply(): Promise<void> {
    return this.#step(async (session) => {
      const { metrics } = this;
      const key = JSON.stringify(metrics);
      if (key === this.#applied) return;
      this.#applied = key;
      await session.send('Emulation.setDeviceMetricsOverride', metrics);
    });
  }

  /** Every device pixel, in base64. */
  captureStill(): Promise<string> {
    return this.#step(async (session) => {
      return (await session.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })).data;
    });
  }

  /** One pixel for each of the view's, or fewer; in base64. */
  capture({ format, quality, region = this.size, maxWidth = Infinity }: CaptureOptions): Promise<string> {
    return this.#step(async (session) => {
      const width = Math.min(region.width, this.size.width);
      const height = Math.min(region.height, this.size.height);
      const scale = Math.min(1, maxWidth / width) / this.scale;
      const encoding = { format, ...(quality !== undefined && { quality }) };
      if (scale === 1 && width === this.size.width && height === this.size.height) {
        return (await session.send('Page.captureScreenshot', encoding)).data;
      }
      const { pageX: x, pageY: y } = (await session.send('Page.getLayoutMetrics')).cssVisualViewport;
      const clip = { x, y, width: width / this.zoom, height: height / this.zoom, scale };
      return (await session.send('Page.captureScreenshot', { ...encoding, clip })).data;
    });
  }

  #step<Value>(step: (session: ProtocolSession) => Promise<Value>): Promise<Value> {
    return this.#queue.run(async () =>
      raceSignal(step(await this.#session()), deadlineSignal(STEP_TIMEOUT_MS)),
    );
  }
}
