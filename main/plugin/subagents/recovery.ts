import { shareInFlight } from '../../support/serial-queue.ts';
import type { SubagentJobs } from './jobs.ts';
import type { SubagentJob, SubagentJournal } from './journal.ts';
import { isActive, isWorkRejected, type SubagentSessions } from './sessions.ts';

const RECOVERY_ATTEMPTS = 3;

export interface SubagentServices {
  readonly sessions: SubagentSessions;
  readonly journal: SubagentJournal;
  readonly jobs: SubagentJobs;
  readonly directory: string;
}

/** Takes up the jobs that an earlier instance left. Their tool calls are gone, so all end with a message. */
export class SubagentRecovery {
  /** Resolves after the first sweep. Never rejects. */
  readonly swept: Promise<void>;
  readonly #services: SubagentServices;
  readonly #failedAttempts = new Map<string, number>();
  readonly #retry = shareInFlight(() => this.#sweep(({ id }) => this.#failedAttempts.has(id)));

  constructor(services: SubagentServices) {
    this.#services = services;
    this.swept = this.#sweep(() => true);
  }

  /** Includes a job in the next retry. */
  add(jobId: string): void {
    this.#failedAttempts.set(jobId, 0);
  }

  async retry(): Promise<void> {
    if (this.#failedAttempts.size > 0) await this.#retry();
  }

  async #sweep(isEligible: (job: SubagentJob) => boolean): Promise<void> {
    const { journal, jobs } = this.#services;
    const journaled = await journal.list().catch(() => []);
    for (const jobId of this.#failedAttempts.keys()) {
      if (jobs.isRunning(jobId) || !journaled.some(({ id }) => id === jobId))
        this.#failedAttempts.delete(jobId);
    }
    for (const job of journaled) {
      if (jobs.lifetime.aborted) return;
      if (!jobs.isRunning(job.id) && isEligible(job)) await this.#attempt(job);
    }
  }

  async #attempt(job: SubagentJob): Promise<void> {
    const attempts = (this.#failedAttempts.get(job.id) ?? 0) + 1;
    this.#failedAttempts.delete(job.id);
    try {
      await this.#recover(job);
    } catch (error) {
      if (isWorkRejected(error)) await this.#services.jobs.drop(job).catch(() => undefined);
      else if (attempts < RECOVERY_ATTEMPTS) this.#failedAttempts.set(job.id, attempts);
    }
  }

  async #recover(job: SubagentJob): Promise<void> {
    const { sessions, jobs, directory } = this.#services;
    const [child, parent] = await Promise.all([sessions.find(job.sessionID), sessions.find(job.parentID)]);
    const isForeign = child && (child.parentID !== job.parentID || child.directory !== directory);
    if (!isActive(parent) || isForeign) return jobs.drop(job);
    if (!isActive(child)) return jobs.cancelChild(job);
    await sessions.register(job.parentID, child, job.agent);
    // Also for a cancelled job: the desktop may never have been told of it, and refuses any other first phase.
    await sessions.report(job, 'pending');
    if (job.result?.status === 'cancelled') await jobs.cancelChild(job);
    else void jobs.launch({ ...job, background: true });
  }
}
