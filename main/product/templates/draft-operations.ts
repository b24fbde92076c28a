/*
 * Runs each operation on the local drafts either in place or on a thread, depending on how much
 * there is to read and write. A call is queued under its member, organization and branch, so calls
 * for one template follow each other while other templates need not wait. Notes of what is typed
 * have a separate queue and thread, and so get through during a long write. Callers receive a
 * promise in every case and see the same conflict error whichever way was taken.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isLongTemplate } from '../../contracts/product-api/templates/changes.ts';
import type { WorkflowTemplateEditorView } from '../../contracts/product-api/templates/editors.ts';
import type {
  LocalTemplateChanges,
  LocalTemplateEdit,
} from '../../contracts/product-api/templates/local-draft.ts';
import { WORKFLOW_DRAFTS, type SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import type { Clock } from '../../support/clock.ts';
import { KeyedQueue } from '../../support/serial-queue.ts';
import { TaskThread, threadBeside } from '../../support/threads.ts';
import { WorkflowTemplateLocalDrafts, WorkflowTemplateRecoveryConflict } from './local-drafts.ts';

/**
 * Operations are the method names of the drafts class, so a new method there can be called through
 * here without further wiring.
 */
type Operation = Exclude<keyof WorkflowTemplateLocalDrafts, symbol>;
type Values<Name extends Operation> = Parameters<WorkflowTemplateLocalDrafts[Name]>;
type Answer<Name extends Operation> = ReturnType<WorkflowTemplateLocalDrafts[Name]>;

type RunOnDrafts = <Name extends Operation>(
  operation: Name,
  ...values: Values<Name>
) => Promise<Answer<Name>>;

/**
 * What a thread is handed: plain data throughout. It carries the path instead of the open
 * repository and a moment instead of the clock, since neither object could be passed across.
 */
export interface DraftTask {
  readonly file: string;
  readonly scope: LocalDataScope;
  readonly now: number;
  readonly operation: Operation;
  readonly values: readonly unknown[];
}

const LONG_BYTES = 2_000_000;

/**
 * Works on the local drafts, on each template's in the order of the calls. A long one takes seconds to read, compare and
 * write, which a thread does, so that the application goes on meanwhile.
 */
export class DraftOperations {
  readonly #now: Clock;
  readonly #queue = new KeyedQueue();
  readonly #thread: TaskThread | null;
  /** For what is typed while the other thread is at work. */
  readonly #journalThread: TaskThread | null;

  /**
   * Without an entry for the thread both fields are null, and all work is done in place.
   */
  constructor(now: Clock) {
    this.#now = now;
    const entry = threadBeside(import.meta.url, 'local-drafts-thread');
    this.#thread = entry && new TaskThread(entry);
    this.#journalThread = entry && new TaskThread(entry);
  }

  /** For the drafts of one member in one organization. */
  on(state: SqliteDeviceStateRepository, scope: LocalDataScope): RunOnDrafts {
    return (operation, ...values) => this.#run(state, scope, operation, values);
  }

  #run<Name extends Operation>(
    state: SqliteDeviceStateRepository,
    scope: LocalDataScope,
    operation: Name,
    values: Values<Name>,
  ): Promise<Answer<Name>> {
    const branchId = branchOf(values[0]);
    const key = `${scope.accountId}:${scope.organizationId}:${branchId}`;
    const isEntry = operation === 'journal';
    // The choice below is made inside the queue, once earlier calls for the same key have
    // finished, so the stored length it looks at is the one they left.
    return this.#queue.run(isEntry ? `${key}:journal` : key, async () => {
      const { file } = state;
      const thread = isEntry ? this.#journalThread : this.#thread;
      // A note goes to its thread whatever its size, because the wait it avoids is for the disk.
      if (file === null || thread === null || !(isEntry || isLong(state, scope, branchId, values))) {
        const drafts = new WorkflowTemplateLocalDrafts(state, scope, this.#now);
        return Reflect.apply(drafts[operation], drafts, values) as Answer<Name>;
      }
      const task: DraftTask = { file, scope, now: this.#now(), operation, values };
      // The answer comes wrapped, which keeps it distinct from the word 'conflict' whatever its
      // value. The word stands for the error, which is created anew on this side so that callers
      // can recognise its class.
      const answered = (await thread.run(task)) as { readonly answer: Answer<Name> } | 'conflict';
      if (answered === 'conflict') throw new WorkflowTemplateRecoveryConflict();
      return answered.answer;
    });
  }

  /** Settles once everything that was handed over is on the disk. */
  idle(): Promise<void> {
    return this.#queue.idle();
  }
}

type Subject = string | WorkflowTemplateEditorView | LocalTemplateEdit | LocalTemplateChanges;

/**
 * Relies on the first argument of every operation naming the branch. The order of the tests
 * matters little between kinds, but an edit must be told from a view by its base, since only the
 * view has a branchId at the top.
 */
function branchOf(subject: Subject): string {
  if (typeof subject === 'string') return subject;
  if ('changes' in subject) return subject.changes.branchId;
  return 'base' in subject ? subject.base.branchId : subject.branchId;
}

function isLong(
  state: SqliteDeviceStateRepository,
  scope: LocalDataScope,
  key: string,
  values: readonly (Subject | null | undefined)[],
): boolean {
  // Ids and lists of changes never count as long; an edit does if either its base or its draft is.
  const isGivenLong = values.some((value) => {
    if (!value || typeof value === 'string' || 'changes' in value) return false;
    return 'base' in value ? [value.base, value.draft].some(isLongTemplate) : isLongTemplate(value);
  });
  const { namespace } = WORKFLOW_DRAFTS;
  // The stored size matters too: a load passes only an id, and a short draft may replace a long
  // one that must first be read.
  return (
    isGivenLong || state.lengthOf({ scope: { kind: 'organization', scope }, namespace, key }) > LONG_BYTES
  );
}
