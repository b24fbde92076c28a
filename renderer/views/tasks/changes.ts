import { z } from 'zod';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { TaskCommand } from '../../../main/contracts/product-api/tasks/commands.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import type { Observable } from '../../data/cell.ts';
import type { DraftStore } from '../../data/draft-store.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import type { Readings } from '../../data/readings.ts';
import type { Task } from './task.ts';

/** What a member can change in the panel of a task. */
export interface TaskFields {
  readonly title: string;
  readonly description: string;
  readonly instructions: string;
  readonly result: string;
  readonly execution: Task['execution'];
  readonly priority: Task['priority'];
  readonly dueOn: string | null;
  readonly scheduledFor: string | null;
  readonly reviewerId: string | null;
  readonly ownerId: string;
}
export type TaskField = keyof TaskFields;

const TEXT_FIELDS = ['title', 'description', 'instructions', 'result'] as const;
export type TextField = (typeof TEXT_FIELDS)[number];

const UnsavedTextsSchema = z.partialRecord(
  z.enum(TEXT_FIELDS),
  z.object({ value: z.string(), seen: z.string() }),
);
export type UnsavedTexts = z.infer<typeof UnsavedTextsSchema>;

/** A value that was chosen and is not yet, or could not be, saved. */
export interface Change<Field extends TaskField = TaskField> {
  readonly value: TaskFields[Field];
  /** "conflict" when somebody else has changed the same field meanwhile; "restored" after a restart. */
  readonly phase: 'saving' | 'failed' | 'conflict' | 'restored';
  readonly fault: Fault | null;
}
export type Changes = { readonly [Field in TaskField]?: Change<Field> };

interface Attempt {
  readonly field: TaskField;
  readonly value: TaskFields[TaskField];
  /** What the member saw when they chose the new value, or chose themselves just before. */
  seen: TaskFields[TaskField];
  /** Kept while it is unknown whether the command arrived: the same one is then never carried out twice. */
  sent: { readonly commandId: string; readonly command: TaskCommand } | null;
}

const MAX_CONFLICTS = 3;

/** Saves the changes of one task one after the other, and keeps what could not be saved; texts also across a restart. */
export class TaskChanges {
  readonly #taskId: string;
  readonly #methods: ProductMethods;
  readonly #readings: Readings;
  readonly #drafts: DraftStore<UnsavedTexts>;
  readonly #typed: UnsavedTexts = {};
  readonly #listeners = new ListenerSet<null>();
  readonly #attempts = new Map<TaskField, Attempt>();
  #changes: Changes = {};
  readonly #restored: Promise<void>;
  #queue: Promise<void> = Promise.resolve();

  constructor(taskId: string, methods: ProductMethods, readings: Readings, drafts: DraftStore<UnsavedTexts>) {
    this.#taskId = taskId;
    this.#methods = methods;
    this.#readings = readings;
    this.#drafts = drafts;
    this.#restored = this.#restore();
  }

  /** False while the texts could not be stored on this computer. */
  get stored(): Observable<boolean> {
    return this.#drafts.stored;
  }

  readonly get = (): Changes => this.#changes;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  /** Keeps the text of a field that is still being edited; null when the member has left it. */
  keepTyped(field: TextField, value: string | null, task: Task): void {
    if (value === null) delete this.#typed[field];
    else this.#typed[field] = { value, seen: fieldOf(task, field) };
    this.#storeTexts();
  }

  save<Field extends TaskField>(field: Field, value: TaskFields[Field], task: Task): void {
    const seen = fieldOf(task, field);
    // While another value is on its way, the old one is a change too.
    if (value === seen && this.#changes[field]?.phase !== 'saving') this.discard(field);
    else this.#try({ field, value, seen, sent: null });
  }

  /** Sends a failed change once more. After a conflict the member's value wins over the one that they now see. */
  retry(field: TaskField): void {
    const attempt = this.#attempts.get(field);
    const task = this.#task;
    if (!attempt || !task || this.#changes[field]?.phase === 'saving') return;
    const overrule = this.#changes[field]?.phase === 'conflict';
    this.#try(overrule ? { ...attempt, seen: fieldOf(task, field), sent: null } : attempt);
  }

  discard(field: TaskField): void {
    this.#attempts.delete(field);
    this.#show(field, null);
  }

  get #task(): Task | undefined {
    return this.#readings.get('tasks.load', { taskId: this.#taskId }).value;
  }

  async #restore(): Promise<void> {
    const texts = await this.#drafts.load(UnsavedTextsSchema);
    for (const field of TEXT_FIELDS) {
      const text = texts?.[field];
      if (!text || this.#attempts.has(field) || this.#typed[field]) continue;
      if (this.#task && fieldOf(this.#task, field) === text.value) continue;
      this.#attempts.set(field, { field, ...text, sent: null });
      this.#show(field, { value: text.value, phase: 'restored', fault: null });
    }
  }

  #storeTexts(): void {
    // A write before the stored texts are read would drop them.
    void this.#restored.then(() => {
      const entries = TEXT_FIELDS.flatMap((field) => {
        const text = this.#typed[field] ?? this.#attempts.get(field);
        return text ? [[field, { value: text.value, seen: text.seen }] as const] : [];
      });
      this.#drafts.save(entries.length > 0 ? Object.fromEntries(entries) : null);
    });
  }

  #try(attempt: Attempt): void {
    this.#attempts.set(attempt.field, attempt);
    this.#show(attempt.field, { value: attempt.value, phase: 'saving', fault: null });
    this.#queue = this.#queue.then(() => this.#send(attempt));
  }

  async #send(attempt: Attempt): Promise<void> {
    const { field, value } = attempt;
    const isCurrent = () => this.#attempts.get(field) === attempt;
    for (let conflicts = 0; isCurrent();) {
      const task = this.#task ?? (await this.#loadAnew());
      if (!task) return this.#fail(attempt, 'unavailable');
      // A change of another field can stand beside this one.
      if (!attempt.sent && fieldOf(task, field) !== attempt.seen) {
        if (fieldOf(task, field) === value) this.discard(field);
        else this.#show(field, { value, phase: 'conflict', fault: null });
        return;
      }
      attempt.sent ??= { commandId: crypto.randomUUID(), command: commandFor(task, field, value) };
      const { command, commandId } = attempt.sent;
      const outcome = await settle(this.#methods['tasks.execute']({ command }, commandId));
      if (outcome.ok || outcome.fault === 'saved') {
        if (outcome.ok) this.#readings.put('tasks.load', { taskId: task.id }, outcome.value as Task);
        else await this.#readings.reload('tasks.load', { taskId: task.id });
        const next = this.#attempts.get(field);
        if (next === attempt) this.discard(field);
        else if (next) next.seen = outcome.ok ? fieldOf(outcome.value as Task, field) : value;
        return;
      }
      if (outcome.fault !== 'conflict') {
        if (!outcome.retryable) attempt.sent = null;
        return this.#fail(attempt, outcome.fault);
      }
      attempt.sent = null;
      conflicts += 1;
      if (!(await this.#loadAnew()) || conflicts === MAX_CONFLICTS) return this.#fail(attempt, 'conflict');
    }
  }

  async #loadAnew(): Promise<Task | null> {
    const taskId = this.#taskId;
    const outcome = await settle(this.#methods['tasks.load']({ taskId, fresh: true }));
    if (!outcome.ok) return null;
    this.#readings.put('tasks.load', { taskId }, outcome.value);
    return outcome.value;
  }

  #fail(attempt: Attempt, fault: Fault): void {
    const { field, value } = attempt;
    if (this.#attempts.get(field) === attempt) this.#show(field, { value, phase: 'failed', fault });
  }

  #show(field: TaskField, change: Change | null): void {
    const { [field]: _, ...others } = this.#changes;
    this.#changes = change ? { ...others, [field]: change } : others;
    this.#storeTexts();
    this.#listeners.notify(null);
  }
}

export function fieldOf<Field extends TaskField>(task: Task, field: Field): TaskFields[Field] {
  const fields: TaskFields = {
    ...task,
    result: task.result ?? '',
    reviewerId: task.reviewer?.id ?? null,
    ownerId: task.owner.id,
  };
  return fields[field];
}

function commandFor(task: Task, field: TaskField, value: TaskFields[TaskField]): TaskCommand {
  const target = { taskId: task.id, expectedRevision: task.revision };
  if (field === 'result') return { kind: 'edit', ...target, result: value || null };
  return field === 'ownerId'
    ? { kind: 'reassign', ...target, ownerId: value as string }
    : { kind: 'edit', ...target, [field]: value };
}
