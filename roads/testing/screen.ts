/*
 * Finds text on an X display by optical recognition and clicks on it. Each look takes a fresh
 * picture with ffmpeg, enlarges it, has the worker read it and turns the box of a matching line
 * back into screen coordinates. The worker lives from open() until close(), which must be called
 * to end it.
 */
import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { createWorker, PSM, type Worker } from 'tesseract.js';
import { Desk } from '../../platform/testing/desk.ts';

const PATIENCE_MS = 120_000;
/** The window's type is too small to be recognised at its own size. */
const SCALE = 2;

/** Uses a window that has no control port, as a member does: by reading the screen, with mouse and keys. */
export class Screen {
  readonly desk: Desk;
  readonly #display: string;
  readonly #reader: Worker;

  /**
   * Private because the worker can only be had asynchronously, so open() prepares it first.
   */
  private constructor(display: string, reader: Worker) {
    this.desk = new Desk(display);
    this.#display = display;
    this.#reader = reader;
  }

  static async open(display: string): Promise<Screen> {
    const { langPath } = createRequire(import.meta.url)('@tesseract.js-data/eng') as { langPath: string };
    const reader = await createWorker('eng', undefined, { langPath, cacheMethod: 'none' });
    await reader.setParameters({
      tessedit_pageseg_mode: PSM.SPARSE_TEXT,
      user_defined_dpi: String(96 * SCALE),
    });
    return new Screen(display, reader);
  }

  /** Waits for a line of text and returns its middle. */
  async find(text: RegExp): Promise<[number, number]> {
    // Checked after a reading, so the screen is read at least once and the wait may overrun by the
    // length of one reading.
    const deadline = performance.now() + PATIENCE_MS;
    for (;;) {
      const lines = await this.#lines();
      // The first matching line wins. The pattern must not have the g flag, with which test()
      // would start from where its last match ended.
      const box = lines.find((line) => text.test(line.text.trim()))?.bbox;
      // Boxes are measured in the enlarged picture: x from 200 to 300 has its middle at 250, which
      // is 125 on the screen.
      if (box) return [(box.x0 + box.x1) / 2 / SCALE, (box.y0 + box.y1) / 2 / SCALE];
      if (performance.now() > deadline)
        throw new Error(
          `The screen never showed ${text}. It shows:\n${lines.map((line) => line.text).join('')}`,
        );
      await wait(500);
    }
  }

  async click(text: RegExp): Promise<void> {
    await this.desk.click(await this.find(text));
  }

  async close(): Promise<void> {
    await this.#reader.terminate();
  }

  async #lines() {
    // The pointer is left out of the picture, as it could cover the text that is sought.
    const grab = ['-f', 'x11grab', '-draw_mouse', '0', '-i', this.#display, '-frames:v', '1'];
    const picture = ['-vf', `scale=iw*${SCALE}:-1,format=gray`, '-c:v', 'png', '-f', 'image2pipe', '-'];
    // The PNG comes through stdout, so it must stay bytes, and the default limit on output could
    // end ffmpeg early.
    const { stdout } = await promisify(execFile)('ffmpeg', ['-v', 'error', ...grab, ...picture], {
      encoding: 'buffer',
      maxBuffer: Infinity,
    });
    const { data } = await this.#reader.recognize(stdout, {}, { blocks: true });
    return (data.blocks ?? []).flatMap(({ paragraphs }) => paragraphs.flatMap(({ lines }) => lines));
  }
}
