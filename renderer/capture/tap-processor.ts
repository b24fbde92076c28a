// Runs on the audio thread, which neither a busy page nor a hidden window holds up.

declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

/** A quarter of a second, in whole render blocks of 128 samples. */
const BLOCK_SAMPLES = 4096;

/** Posts its input in blocks. Any message makes it post the rest, then null, and end. */
class TapProcessor extends AudioWorkletProcessor {
  readonly #block = new Float32Array(BLOCK_SAMPLES);
  #length = 0;
  #isClosed = false;

  constructor() {
    super();
    this.port.addEventListener('message', () => {
      this.#isClosed = true;
      this.#flush();
      this.port.postMessage(null, []);
    });
    this.port.start();
  }

  process(inputs: readonly (readonly Float32Array[])[]): boolean {
    if (this.#isClosed) return false;
    for (const sample of inputs[0]?.[0] ?? []) {
      this.#block[this.#length++] = sample;
      if (this.#length === BLOCK_SAMPLES) this.#flush();
    }
    return true;
  }

  #flush(): void {
    if (this.#length === 0) return;
    const samples = this.#block.slice(0, this.#length);
    this.#length = 0;
    this.port.postMessage(samples, [samples.buffer]);
  }
}

registerProcessor('tap', TapProcessor);
