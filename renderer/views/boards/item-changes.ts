import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { WorkflowEntityValue } from '../../../main/contracts/boards/definition.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import type { Readings } from '../../data/readings.ts';
import { itemRequest } from './requests.ts';
import { isBlank } from './values.ts';

/** A value that was given and is not yet, or could not be, saved. */
export interface FieldChange {
  readonly value: WorkflowEntityValue;
  /** Why it is not saved; null while it is on its way. */
  readonly fault: Fault | null;
}
export type FieldChanges = Readonly<Record<string, FieldChange>>;

/** Saves the values of one item one after the other, and keeps what could not be saved. */
export class ItemChanges {
  readonly #workflowId: string;
  readonly #methods: ProductMethods;
  readonly #readings: Readings;
  readonly #listeners = new ListenerSet<null>();
  #changes: FieldChanges = {};
  #queue: Promise<void> = Promise.resolve();

  constructor(workflowId: string, methods: ProductMethods, readings: Readings) {
    this.#workflowId = workflowId;
    this.#methods = methods;
    this.#readings = readings;
  }

  readonly get = (): FieldChanges => this.#changes;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  save(fieldId: string, value: WorkflowEntityValue): void {
    const change: FieldChange = { value, fault: null };
    this.#show(fieldId, change);
    this.#queue = this.#queue.then(() => this.#send(fieldId, change));
  }

  discard(fieldId: string): void {
    this.#show(fieldId, null);
  }

  async #send(fieldId: string, change: FieldChange): Promise<void> {
    const isCurrent = () => this.#changes[fieldId] === change;
    const request = itemRequest(this.#workflowId);
    const item = this.#readings.get('workflowBoards.request', request).value?.context;
    if (!isCurrent()) return;
    if (!item) return this.#show(fieldId, { ...change, fault: 'unavailable' });
    const before = item.data[fieldId] ?? null;
    if (
      JSON.stringify(before) === JSON.stringify(change.value) ||
      (isBlank(before) && isBlank(change.value))
    ) {
      return this.#show(fieldId, null);
    }
    const outcome = await settle(
      this.#methods['workflowBoards.request'](
        {
          action: 'entity.patch',
          workflowId: this.#workflowId,
          before: { stateId: item.stateId },
          patch: { [fieldId]: { before, after: change.value } },
        },
        crypto.randomUUID(),
      ),
    );
    if (outcome.ok && outcome.value.context) {
      this.#readings.put('workflowBoards.request', request, outcome.value);
    } else await this.#readings.reload('workflowBoards.request', request);
    if (!isCurrent()) return;
    const saved = outcome.ok || outcome.fault === 'saved';
    this.#show(fieldId, saved ? null : { ...change, fault: outcome.fault });
  }

  #show(fieldId: string, change: FieldChange | null): void {
    const { [fieldId]: _, ...others } = this.#changes;
    this.#changes = change ? { ...others, [fieldId]: change } : others;
    this.#listeners.notify(null);
  }
}
