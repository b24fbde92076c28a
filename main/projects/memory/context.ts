import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { SharedRuns } from '../../support/shared-runs.ts';
import { failureReason, memoryLog, type MemoryLog } from './diagnostics.ts';
import { readMemoryIndex, rejectMemoryFact, type MemoryIndex } from './facts.ts';
import { memoryInstructions } from './instructions.ts';
import { ProjectMemoryError, projectMemoryDirectory, type Section } from './layout.ts';
import { readFolderRules, UNREAD_FOLDER_RULES } from './rules.ts';

const PROJECT_MEMORY_READ_WAIT_MS = 4000;
const LATE = Symbol('late');

export interface ChatMemoryTarget {
  readonly workspace: string;
  readonly projectId: string;
  readonly workflowId: Section;
  readonly readOnly: boolean;
  /** False for a chat that was created while the project's memory was off. */
  readonly memory: boolean;
}

interface MemoryContextOptions {
  /** Null for a chat that has no project folder here. */
  readonly resolve: (scope: LocalDataScope, sessionId: string) => Promise<ChatMemoryTarget | null>;
  readonly record: RecordDiagnostic;
  readonly scheduler?: Scheduler;
}

type InTime = <Value>(part: 'chat' | 'rules' | 'facts', read: Promise<Value>) => Promise<Value | typeof LATE>;

/** The folder rules and the memory with which a chat starts. A slow drive may be behind them, so no chat waits long. */
export class ProjectMemoryContext {
  readonly #options: MemoryContextOptions;
  readonly #log: MemoryLog;
  // A read that came too late goes on, and the next chat joins it.
  readonly #ruleReads = new SharedRuns<string | null>();
  readonly #indexReads = new SharedRuns<MemoryIndex>();

  constructor(options: MemoryContextOptions) {
    this.#options = options;
    this.#log = memoryLog(options.record);
  }

  /** Null when there is nothing to say. Never fails. */
  async instructions(scope: LocalDataScope, sessionId: string): Promise<string | null> {
    const { resolve, scheduler = systemScheduler } = this.#options;
    const deadline = Promise.withResolvers<typeof LATE>();
    const cancel = scheduler.schedule(PROJECT_MEMORY_READ_WAIT_MS, () => deadline.resolve(LATE));
    const inTime: InTime = async (part, read) => {
      const value = await Promise.race([read, deadline.promise]);
      if (value === LATE) this.#log.warn('read.late', { part, waitMs: PROJECT_MEMORY_READ_WAIT_MS });
      return value;
    };
    try {
      const target = await inTime('chat', resolve(scope, sessionId)).catch(this.#unavailable);
      if (target === LATE || target === null) return null;
      const { workspace } = target;
      const [rules, memory] = await Promise.all([
        inTime(
          'rules',
          this.#ruleReads.join(workspace, () => readFolderRules(workspace)),
        ),
        target.memory ? this.#memorySection(target, inTime).catch(this.#unavailable) : null,
      ]);
      const text = [rules === LATE ? UNREAD_FOLDER_RULES : rules, memory].filter(Boolean).join('\n\n');
      // What members wrote must not close the block in which the system message holds it.
      return text.replace(/<(?=\s*\/\s*ostrel_project_memory)/gi, '&lt;') || null;
    } finally {
      cancel();
    }
  }

  /** The chat's binding decides project and folder; the window only names the fact that it showed. */
  async reject(
    scope: LocalDataScope,
    fact: {
      readonly sessionId: string;
      readonly projectId: string;
      readonly workflowId: Section;
      readonly name: string;
    },
  ): Promise<'rejected' | 'already_removed'> {
    const { sessionId, projectId, workflowId, name } = fact;
    const target = await this.#options.resolve(scope, sessionId);
    if (target?.projectId !== projectId || (workflowId !== null && workflowId !== target.workflowId)) {
      throw new ProjectMemoryError('not_found');
    }
    return rejectMemoryFact(projectMemoryDirectory(target.workspace, projectId), name, workflowId);
  }

  async #memorySection({ workspace, projectId, workflowId, readOnly }: ChatMemoryTarget, inTime: InTime) {
    const memory = projectMemoryDirectory(workspace, projectId);
    const key = [workspace, projectId, workflowId].join('\0');
    const read = await inTime(
      'facts',
      this.#indexReads.join(key, () => readMemoryIndex(memory, workflowId)),
    );
    const index = read === LATE ? null : read;
    if (index && index.omitted + index.invalid > 0) {
      this.#log.info('index.incomplete', { omitted: index.omitted, invalid: index.invalid });
    }
    return memoryInstructions(projectId, index, { canSave: !readOnly, workflowId });
  }

  readonly #unavailable = (error: unknown): null => {
    this.#log.warn('index.unavailable', { reason: failureReason(error) });
    return null;
  };
}
