import { z } from 'zod';
import { isOutdatedSubagentPhase, type SubagentWork } from '../../contracts/agents/subagent-work.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
} from '../../local-data/device-records.ts';
import { taskExecutionDevice } from '../../local-data/execution-device.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { cleanupKey } from './identities.ts';
import {
  isContinuing,
  isSuperseded,
  journalKey,
  MAX_CHILD_JOBS,
  MAX_PROMPT_IDS,
  MAX_PUBLISHED_REPLIES,
  runPromptId,
  taskAgentDispatchCodec,
  type TaskAgentDispatch,
} from './record.ts';

const MAX_DISMISSED_QUESTIONS = 200;

/** Lies among the records, and is none. */
export const DEVICE_KEY = 'device';

const records = new OrganizationRecords('task-agent-launches', taskAgentDispatchCodec);
/** Finished runs stay in the journal for good. This index lets a restart find the others without reading them all. */
const unfinished = new OrganizationRecords(
  'task-agent-unfinished-launches',
  firstVersionCodec(z.literal(true), 'Unsupported launch index'),
);

interface JournalOptions {
  readonly now: Clock;
  /** The task's scheduled wait no longer belongs to its record. */
  readonly onRunReplaced: (taskId: string) => void;
  readonly onDeleted: (key: string) => void;
}

interface SaveOptions {
  /** Only for the resumption that takes its predecessor's place. */
  readonly replacesLaunchId?: string;
  /** The write may move the run's prompt, and drop its terminal or dismissed questions. */
  readonly updatingTurnState?: boolean;
}

/** The runs of one member and organization on this computer. Nothing here waits, so every write is atomic. */
export class LaunchJournal {
  readonly #access: DeviceAccess;
  readonly #options: JournalOptions;

  constructor(access: DeviceAccess, options: JournalOptions) {
    this.#access = access;
    this.#options = options;
  }

  get deviceId(): string {
    return taskExecutionDevice(this.#access, timestamp(this.#options.now));
  }

  /** Throws for a record that cannot be decoded. */
  read(key: string): TaskAgentDispatch | null {
    return records.get(this.#access, key);
  }

  /** A record that cannot be decoded is reported and counts as none. */
  readOrReport(key: string, onDamaged: (error: Error) => void): TaskAgentDispatch | null {
    return records.find(this.#access, key, onDamaged);
  }

  /** The task's record as it stands now, while it is still that of this launch. */
  current({ taskId, launchId }: TaskAgentDispatch): TaskAgentDispatch | null {
    const stored = this.read(taskId);
    return stored?.launchId === launchId ? stored : null;
  }

  keyPage(after: string | null, limit: number): readonly string[] {
    return records.keyPage(this.#access, after, limit);
  }

  unfinishedKeys(): string[] {
    return [...unfinished.keys(this.#access)];
  }

  /** Changes the stored record, not the caller's copy, which may be outdated. Null when the launch has lost its place. */
  amend(record: TaskAgentDispatch, changes: Partial<TaskAgentDispatch>): TaskAgentDispatch | null {
    const stored = this.current(record);
    if (!stored) {
      this.#redirectToCleanup({ ...record, ...changes });
      return null;
    }
    const amended = { ...stored, ...changes };
    return this.save(amended, { updatingTurnState: true }) ? amended : null;
  }

  /** Returns false when the write was dropped because the run has moved on. */
  save(value: TaskAgentDispatch, { replacesLaunchId, updatingTurnState }: SaveOptions = {}): boolean {
    if (value.revoked) return this.#write(value);
    if (this.#redirectToCleanup(value)) return false;
    const stored = this.read(value.taskId);
    if (!stored) return this.#write(value);
    const childWork = mergeChildWork(stored.childWork, value.childWork);
    if (stored.launchId !== value.launchId) {
      const isResumed =
        stored.launchId === replacesLaunchId &&
        stored.resumption?.launchId === value.launchId &&
        stored.sessionId === value.sessionId;
      if (isResumed) this.#options.onRunReplaced(value.taskId);
      return isResumed && this.#write({ ...value, childWork });
    }
    if (updatingTurnState) return this.#write({ ...value, childWork });
    if (stored.promptMessageId !== value.promptMessageId && isSuperseded(stored, runPromptId(value)))
      return false;
    return this.#write({
      ...value,
      childWork,
      dismissedQuestions: stored.dismissedQuestions ?? value.dismissedQuestions,
      terminal: value.terminal ?? stored.terminal,
    });
  }

  /** Frees the task's key, and keeps the record aside until its turn is known to have stopped. */
  revoke(record: TaskAgentDispatch): void {
    this.#access.deviceState.transaction(() => {
      const stored = this.current(record);
      this.#write({ ...(stored ?? record), revoked: true });
      if (stored) this.delete(record.taskId);
    });
  }

  /** Deletes the task's record unless a newer launch has taken its place. */
  forget(record: TaskAgentDispatch): void {
    if (this.current(record)) this.delete(record.taskId);
  }

  delete(key: string): void {
    this.#access.deviceState.transaction(() => {
      records.delete(this.#access, key);
      unfinished.delete(this.#access, key);
    });
    this.#options.onDeleted(key);
  }

  /** A launch that was revoked while its caller worked only tells the cleanup what became of its prompt. */
  #redirectToCleanup({ launchId, phase, sessionId, terminal }: TaskAgentDispatch): boolean {
    const cleanup = this.read(cleanupKey(launchId));
    if (cleanup && (phase === 'admitted' || (phase === 'ready' && terminal))) {
      this.#write({ ...cleanup, phase, sessionId, terminal: terminal ?? cleanup.terminal });
    }
    return cleanup !== null;
  }

  #write(value: TaskAgentDispatch): true {
    const key = journalKey(value);
    const now = timestamp(this.#options.now);
    const isFinished = (value.retired || value.stopped) && !value.revoked && !isContinuing(value);
    if (value.revoked || value.resumption) this.#options.onRunReplaced(value.taskId);
    this.#access.deviceState.transaction(() => {
      records.set(this.#access, key, bounded(value), now);
      if (isFinished) unfinished.delete(this.#access, key);
      else unfinished.set(this.#access, key, true, now);
    });
    return true;
  }
}

/** A record whose lists outgrew their bounds could never be read again. */
function bounded(record: TaskAgentDispatch): TaskAgentDispatch {
  return {
    ...record,
    supersededPromptIds: record.supersededPromptIds?.slice(-MAX_PROMPT_IDS),
    queuedPromptIds: record.queuedPromptIds?.slice(-MAX_PROMPT_IDS),
    publishedReplyIds: record.publishedReplyIds?.slice(-MAX_PUBLISHED_REPLIES),
    dismissedQuestions: record.dismissedQuestions?.slice(-MAX_DISMISSED_QUESTIONS),
    // A retired run sends nothing more, and its prompt is most of its record.
    prepared: record.retired && record.phase !== 'ready' ? undefined : record.prepared,
    childWork: record.childWork && withinCapacity(record.childWork),
  };
}

function mergeChildWork(stored: readonly SubagentWork[] | undefined, written: SubagentWork[] | undefined) {
  if (!stored) return written;
  const jobs = new Map(stored.map((job) => [job.jobId, job]));
  for (const job of written ?? []) {
    const known = jobs.get(job.jobId);
    if (!known || !isOutdatedSubagentPhase(known.phase, job.phase)) jobs.set(job.jobId, job);
  }
  return [...jobs.values()];
}

/** The oldest delivered jobs make room for new ones. */
function withinCapacity(jobs: readonly SubagentWork[]): SubagentWork[] {
  let excess = jobs.length - MAX_CHILD_JOBS;
  const kept = jobs.filter(({ phase }) => phase !== 'delivered' || excess-- <= 0);
  if (kept.length > MAX_CHILD_JOBS) throw new Error('Task child capacity exceeded');
  return kept;
}
