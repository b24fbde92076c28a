import type { Worker } from 'tesseract.js';
import { packageFolder } from './package-path.ts';

/** Below this, what was "read" is the grain of a photograph. */
const MIN_CONFIDENCE = 35;

/** Starts on first use: most PDFs need no OCR. */
export class TextRecognizer {
  #worker: Promise<Worker> | undefined;

  async read(png: Buffer): Promise<string> {
    this.#worker ??= import('tesseract.js').then(({ default: tesseract }) =>
      tesseract.createWorker('eng', tesseract.OEM.LSTM_ONLY, {
        // Without a local path it would download the language data.
        langPath: packageFolder('@tesseract.js-data/eng', '4.0.0_best_int'),
        cacheMethod: 'none',
      }),
    );
    const { data } = await (await this.#worker).recognize(png);
    return data.confidence < MIN_CONFIDENCE ? '' : data.text.trim();
  }
}
