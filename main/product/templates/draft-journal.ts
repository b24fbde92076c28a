import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { WorkflowTemplateChanges } from '../../contracts/product-api/templates/editors.ts';
import {
  parseLocalTemplateChanges,
  type LocalTemplateChanges,
} from '../../contracts/product-api/templates/local-draft.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import {
  WORKFLOW_DRAFTS,
  type DeviceStateCodec,
  type SqliteDeviceStateRepository,
} from '../../local-data/device-state.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { parseSubmission, type DraftSubmission } from './draft-record.ts';

const codecOf = <Value>(decode: (value: unknown) => Value): DeviceStateCodec<Value> => ({
  schemaVersion: 1,
  encode: (value) => value as unknown as JsonValue,
  decode,
});
const TYPED = codecOf(parseLocalTemplateChanges);
const SENT = codecOf(parseSubmission);

/**
 * Small notes beside a draft, for the start after a crash or a quit: what was typed while the draft was still being
 * written, and what was sent to the cloud. What was typed counts until the draft has been written as often as the note
 * says.
 */
export class DraftJournal {
  readonly #state: SqliteDeviceStateRepository;
  readonly #scope: LocalDataScope;
  readonly #now: Clock;

  constructor(state: SqliteDeviceStateRepository, scope: LocalDataScope, now: Clock) {
    this.#state = state;
    this.#scope = scope;
    this.#now = now;
  }

  noteTyped(value: LocalTemplateChanges): void {
    const address = this.#address(value.changes.branchId);
    // The disk may be busy with the whole draft for seconds.
    this.#state.withoutSync(() =>
      this.#state.set({ ...address, codec: TYPED, value, updatedAt: timestamp(this.#now) }),
    );
  }

  has(branchId: string): boolean {
    return this.#read(branchId) !== null;
  }

  /** What the draft lacks that was written so many times. */
  unwritten(branchId: string, recoveryRevision: number): WorkflowTemplateChanges | null {
    const entry = this.#read(branchId);
    return entry && (entry.recoveryRevision ?? 0) >= recoveryRevision ? entry.changes : null;
  }

  /** After the draft was written as a whole. */
  clear(branchId: string, recoveryRevision: number): void {
    const { scope, namespace, key } = this.#address(branchId);
    const remove = () => {
      const entry = this.#read(branchId);
      if (entry && (entry.recoveryRevision ?? 0) < recoveryRevision)
        this.#state.delete(scope, namespace, key);
    };
    this.#state.withoutSync(() => this.#state.transaction(remove));
  }

  noteSent(branchId: string, value: DraftSubmission): void {
    const address = this.#address(`${branchId}:sent`);
    this.#state.set({ ...address, codec: SENT, value, updatedAt: timestamp(this.#now) });
  }

  lastSent(branchId: string): DraftSubmission | null {
    return this.#state.get({ ...this.#address(`${branchId}:sent`), codec: SENT })?.value ?? null;
  }

  #read(branchId: string): LocalTemplateChanges | null {
    return this.#state.get({ ...this.#address(branchId), codec: TYPED })?.value ?? null;
  }

  #address(key: string) {
    const scope = { kind: 'organization', scope: this.#scope } as const;
    return { scope, namespace: WORKFLOW_DRAFTS.journal, key };
  }
}
