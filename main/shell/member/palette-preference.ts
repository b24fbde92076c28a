import { PALETTES, type Palette } from '../../contracts/desktop/palettes.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { PrivateRecordFile } from '../../support/private-record.ts';
import { SerialQueue } from '../../support/serial-queue.ts';

const MAX_BYTES = 256;

/** The palette that the window showed last, so that the next start begins in it. */
export class FilePalettePreferenceStore {
  readonly #file: PrivateRecordFile;
  readonly #writes = new SerialQueue();
  #current: Palette | null = null;
  /** What the file holds, which a full disk may keep from following. */
  #stored: Palette | null = null;

  constructor(file: string) {
    this.#file = new PrivateRecordFile(file, {
      maxBytes: MAX_BYTES,
      fail: (problem, cause) => new Error(`The palette's file has a problem: ${problem}.`, { cause }),
    });
  }

  get current(): Palette | null {
    return this.#current;
  }

  /** A file that cannot be read is replaced by the next choice. */
  async load(): Promise<void> {
    this.#stored = await this.#file.readJson(parsePalette).catch(() => null);
    this.#current = this.#stored;
  }

  save(palette: Palette): Promise<void> {
    this.#current = palette;
    return this.#writes.run(async () => {
      if (palette === this.#stored) return;
      await this.#file.write(JSON.stringify({ schemaVersion: 1, palette }));
      this.#stored = palette;
    });
  }
}

function parsePalette(value: unknown): Palette | null {
  return (isPlainRecord(value) && PALETTES.find((palette) => palette === value['palette'])) || null;
}
