type Use = 'launching' | 'sending' | 'recovering' | 'resetting' | 'resuming';

/** These move a run on, and only one of them gets a key at a time. */
const RUNNING: readonly Use[] = ['launching', 'sending', 'recovering'];

/** By use, what it cannot begin beside. */
const EXCLUDED_BY: Readonly<Record<Exclude<Use, 'sending'>, readonly Use[]>> = {
  // Also the adoption of a chat. A launch beside a resumption ends when it comes to the record of the last run.
  launching: [...RUNNING, 'resetting'],
  // It judges a run by its journal, cloud and chat, so nobody else may be changing them.
  recovering: [...RUNNING, 'resetting', 'resuming'],
  // The member does not wait for the run: the cloud refuses its further steps.
  resetting: ['resetting'],
  // Recovery resumes runs too, while it has their key.
  resuming: ['resuming'],
};

/** Who uses which key of the launch journal, and which keys the next recovery pass takes first. */
export class JournalKeys {
  readonly #wake: () => void;
  readonly #uses = new Set<{ readonly key: string; readonly use: Use }>();
  readonly #recoveryWork = new Map<string, Promise<void>>();
  readonly #urgent = new Set<string>();
  /** Urgent keys that a pass found in use. */
  readonly #passedOver = new Set<string>();

  /** `wake` asks for a pass. */
  constructor(wake: () => void) {
    this.#wake = wake;
  }

  /** Returns what ends the use, or null when it cannot begin now. */
  begin(key: string, use: keyof typeof EXCLUDED_BY): (() => void) | null {
    return this.#has(key, EXCLUDED_BY[use]) ? null : this.#add(key, use);
  }

  /** A prompt can outlast the launch that sent it. Until its answer has come, nobody may judge by the chat. */
  beginSending(key: string): () => void {
    return this.#add(key, 'sending');
  }

  isInUse(key: string): boolean {
    return this.#has(key);
  }

  isRunning(key: string): boolean {
    return this.#has(key, RUNNING);
  }

  isResetting(key: string): boolean {
    return this.#has(key, ['resetting']);
  }

  isResuming(key: string): boolean {
    return this.#has(key, ['resuming']);
  }

  /** Leaves a key in use alone. If it is urgent, there is another pass as soon as it is free. */
  async recover(key: string, recovery: () => Promise<void>): Promise<void> {
    const end = this.begin(key, 'recovering');
    if (!end) {
      if (this.#urgent.has(key)) this.#passedOver.add(key);
      return;
    }
    this.#urgent.delete(key);
    try {
      const work = recovery();
      this.#recoveryWork.set(key, work);
      await work;
    } finally {
      this.#recoveryWork.delete(key);
      end();
    }
  }

  /** Settles once the key's recovery under way has ended, whatever came of it. */
  async recovered(key: string): Promise<void> {
    await this.#recoveryWork.get(key)?.catch(() => undefined);
  }

  get urgent(): readonly string[] {
    return [...this.#urgent];
  }

  /** For the next pass, whenever that comes. */
  markUrgent(key: string): void {
    this.#urgent.add(key);
  }

  recoverSoon(key: string): void {
    this.markUrgent(key);
    this.#wake();
  }

  /** Its record is gone. */
  dropUrgent(key: string): void {
    this.#urgent.delete(key);
  }

  /** The keys in use stay so until their work has ended. */
  forgetUrgent(): void {
    this.#urgent.clear();
    this.#passedOver.clear();
  }

  get counts() {
    const count = (uses: readonly Use[]) => [...this.#uses].filter(({ use }) => uses.includes(use)).length;
    return {
      running: count(RUNNING),
      resetting: count(['resetting']),
      resuming: count(['resuming']),
      recoveryReads: count(['recovering']),
    };
  }

  #has(key: string, uses?: readonly Use[]): boolean {
    return this.#uses.values().some((entry) => entry.key === key && (uses?.includes(entry.use) ?? true));
  }

  #add(key: string, use: Use): () => void {
    const entry = { key, use };
    this.#uses.add(entry);
    return () => {
      this.#uses.delete(entry);
      if (!this.isInUse(key) && this.#passedOver.delete(key)) this.#wake();
    };
  }
}
