import { isEmptyFieldValue } from '../../../main/contracts/boards/field-values.ts';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { WorkflowEntityValue } from '../../../main/contracts/boards/definition.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { Intents } from '../../data/intent.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import type { Readings } from '../../data/readings.ts';
import { itemRequest } from './requests.ts';

/** A value that was given and is not yet, or could not be, saved. */
interface FieldChange {
  readonly value: WorkflowEntityValue;
  /** What the member saw when they gave it: a newer value of somebody else is not replaced unseen. */
  readonly seen: WorkflowEntityValue;
  /** Why it is not saved; null while it is on its way. */
  readonly fault: Fault | null;
}
type FieldChanges = Readonly<Record<string, FieldChange>>;

/** Saves the values of one item one after the other, and keeps what could not be saved. */
export class ItemChanges {
  readonly #workflowId: string;
  readonly #methods: ProductMethods;
  readonly #readings: Readings;
  readonly #listeners = new ListenerSet<null>();
  readonly #intents = new Intents();
  #changes: FieldChanges = {};
  #queue: Promise<void> = Promise.resolve();

  constructor(workflowId: string, methods: ProductMethods, readings: Readings) {
    this.#workflowId = workflowId;
    this.#methods = methods;
    this.#readings = readings;
  }

  readonly get = (): FieldChanges => this.#changes;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  save(fieldId: string, value: WorkflowEntityValue, seen: WorkflowEntityValue): void {
    const last = this.#changes[fieldId];
    const change: FieldChange = { value, seen: last?.fault ? last.seen : seen, fault: null };
    this.#show(fieldId, change);
    this.#queue = this.#queue.then(() => this.#send(fieldId, change));
  }

  /** Sends a value that was not saved once more. After a conflict it wins over the one that the member now sees. */
  retry(fieldId: string): void {
    const change = this.#changes[fieldId];
    if (change?.fault) this.save(fieldId, change.value, change.seen);
  }

  discard(fieldId: string): void {
    this.#show(fieldId, null);
  }

  async #send(fieldId: string, change: FieldChange, isFirst = true): Promise<void> {
    const isCurrent = () => this.#changes[fieldId] === change;
    const request = itemRequest(this.#workflowId);
    const read = () => this.#readings.get('workflowBoards.request', request).value?.context;
    const item = read();
    if (!isCurrent()) return;
    if (!item) return this.#show(fieldId, { ...change, fault: 'unavailable' });
    if (areSame(item.data[fieldId], change.value)) return this.#show(fieldId, null);
    const patch = {
      action: 'entity.patch',
      workflowId: this.#workflowId,
      before: { stateId: item.stateId },
      patch: { [fieldId]: { before: change.seen, after: change.value } },
    } as const;
    const outcome = await this.#intents
      .of(fieldId)
      .carryOut(patch, (id) => settle(this.#methods['workflowBoards.request'](patch, id)));
    if (outcome.ok && outcome.value.context) {
      this.#readings.put('workflowBoards.request', request, outcome.value);
    } else await this.#readings.reload('workflowBoards.request', request);
    if (!isCurrent()) return;
    if (outcome.ok || outcome.fault === 'saved') return this.#show(fieldId, null);
    const { fault } = outcome;
    if (fault !== 'conflict') return this.#show(fieldId, { ...change, fault });
    const theirs = read()?.data[fieldId] ?? null;
    // The item was only moved on meanwhile: both changes can stand.
    if (isFirst && areSame(theirs, change.seen)) return this.#send(fieldId, change, false);
    this.#show(fieldId, areSame(theirs, change.value) ? null : { ...change, seen: theirs, fault });
  }

  #show(fieldId: string, change: FieldChange | null): void {
    const { [fieldId]: _, ...others } = this.#changes;
    this.#changes = change ? { ...others, [fieldId]: change } : others;
    this.#listeners.notify(null);
  }
}

function areSame(left: WorkflowEntityValue | undefined, right: WorkflowEntityValue): boolean {
  return (
    JSON.stringify(left ?? null) === JSON.stringify(right) ||
    (isEmptyFieldValue(left) && isEmptyFieldValue(right))
  );
}
