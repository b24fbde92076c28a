import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import {
  EMPTY_UI_VALUE,
  type HarnessSessionUiState,
  type HarnessSessionUiValue,
} from '../../../../main/contracts/harness/ui-state.ts';
import { Cell, type Observable } from '../../../data/cell.ts';
import { resultOf, type Relay } from './relay.ts';

interface RecordFormat<Value> {
  readonly read: (stored: HarnessSessionUiValue) => Value;
  readonly write: (value: Value) => HarnessSessionUiValue;
}

type Change<Value> = (value: Value) => Value;

/**
 * One record of what this computer remembers of the chat screens: the navigation, or one chat. Changes show at once and
 * are saved one after another.
 */
export class SavedRecord<Value> implements Observable<Value> {
  readonly #relay: Relay;
  readonly #sessionId: HarnessSessionId | null;
  readonly #format: RecordFormat<Value>;
  readonly #cell: Cell<Value>;
  #revision: HarnessSessionUiState['revision'] = null;
  /** Made before the stored value arrived, and applied again on top of it. Null once it is there. */
  #earlyChanges: Change<Value>[] | null = [];
  #loading: Promise<HarnessSessionUiState | null> | null = null;
  #saving: Promise<void> | null = null;
  #dirty = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(relay: Relay, sessionId: HarnessSessionId | null, format: RecordFormat<Value>) {
    this.#relay = relay;
    this.#sessionId = sessionId;
    this.#format = format;
    this.#cell = new Cell(format.read(EMPTY_UI_VALUE));
  }

  readonly get = (): Value => this.#cell.get();
  readonly subscribe = (listener: () => void): (() => void) => this.#cell.subscribe(listener);

  /** Reads the record once; after a failure the next call tries again. */
  load(): Promise<HarnessSessionUiState | null> {
    this.#loading ??= this.#read().then((state) => {
      if (!state) {
        this.#loading = null;
        return null;
      }
      const changes = this.#earlyChanges ?? [];
      this.#earlyChanges = null;
      this.#revision = state.revision;
      this.#cell.set(changes.reduce((value, change) => change(value), this.#format.read(state.value)));
      return state;
    });
    return this.#loading;
  }

  /** With a delay, a run of changes is saved once. */
  change(change: Change<Value>, delayMs = 0): void {
    this.#earlyChanges?.push(change);
    this.#cell.set(change(this.get()));
    this.#dirty = true;
    clearTimeout(this.#timer);
    if (delayMs === 0) void this.flush();
    else this.#timer = setTimeout(() => void this.flush(), delayMs);
  }

  /** False when all changes are stored or on their way to the runtime, ahead of whatever the page asks next. */
  get hasUnsentChanges(): boolean {
    return this.#dirty;
  }

  /** Resolves when everything changed so far is stored, or has failed and waits for the next change. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    // Sent at once where no save is under way.
    const saving = this.#saving?.then(() => this.#save()) ?? this.#save();
    this.#saving = saving;
    await saving;
    if (this.#saving === saving) this.#saving = null;
  }

  async #save(): Promise<void> {
    if (!this.#dirty || (this.#earlyChanges && !(await this.load()))) return;
    if (await this.#write()) return;
    // A save whose answer was lost has moved the revision on. This window is the only writer, so its value holds.
    const stored = await this.#read();
    if (!stored || stored.revision === this.#revision) return;
    this.#revision = stored.revision;
    await this.#write();
  }

  async #write(): Promise<boolean> {
    this.#dirty = false;
    const saved = await resultOf(
      this.#relay.desktop.localChats.saveUiState({
        ...this.#address(),
        expectedRevision: this.#revision,
        value: this.#format.write(this.get()),
      }),
    );
    if (saved.ok) this.#revision = saved.value.revision;
    else this.#dirty = true;
    return saved.ok;
  }

  async #read(): Promise<HarnessSessionUiState | null> {
    const loaded = await resultOf(this.#relay.desktop.localChats.loadUiState(this.#address()));
    return loaded.ok ? loaded.value : null;
  }

  #address() {
    return {
      schemaVersion: 1,
      organizationId: this.#relay.organizationId,
      sessionId: this.#sessionId,
    } as const;
  }
}
