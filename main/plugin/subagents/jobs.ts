import { KeyedQueue } from '../../support/serial-queue.ts';
import type { SubagentJob, SubagentJournal, SubagentResult } from './journal.ts';
import { isActive, isWorkRejected, type SubagentSessions } from './sessions.ts';

const FAILED: SubagentResult = {
  status: 'failed',
  output: 'The subagent could not complete its request. The user can open its conversation to retry.',
};
const RETIRED: SubagentResult = { status: 'cancelled', output: 'Conversation archived or deleted.' };
const CHILD_GONE: SubagentResult = {
  status: 'cancelled',
  output:
    'The child conversation was archived or deleted. Decide whether its work is still needed; continue with an alternative or explain why the task cannot be completed.',
};

const ignore = () => undefined;

/** Runs journaled jobs and gets their results to the parents. A job leaves the journal only when that is settled. */
export class SubagentJobs {
  readonly #sessions: SubagentSessions;
  readonly #journal: SubagentJournal;
  readonly #lifetime = new AbortController();
  readonly #launches = new Map<
    string,
    { readonly childId: string; readonly result: Promise<SubagentResult> }
  >();
  /** Jobs whose child or parent was archived or deleted while they ran. */
  readonly #retired = new Set<string>();
  /** By parent, which gets its results one at a time. */
  readonly #deliveries = new KeyedQueue();

  constructor(sessions: SubagentSessions, journal: SubagentJournal) {
    this.#sessions = sessions;
    this.#journal = journal;
  }

  get lifetime(): AbortSignal {
    return this.#lifetime.signal;
  }

  isRunning(jobId: string): boolean {
    return this.#launches.has(jobId);
  }

  /** Nobody needs to wait for the result: a failed launch stays in the journal for the next instance. */
  launch(job: SubagentJob): Promise<SubagentResult> {
    const running = this.#launches.get(job.id);
    if (running) return running.result;
    const result = this.#run(job).finally(() => {
      this.#launches.delete(job.id);
      this.#retired.delete(job.id);
    });
    result.catch(ignore);
    this.#launches.set(job.id, { childId: job.sessionID, result });
    return result;
  }

  /** The parent is still told: of the result if there was one, else of the cancellation. */
  async cancelChild(job: SubagentJob): Promise<void> {
    this.#retired.add(job.id);
    await this.#sessions.abort(job.sessionID);
    const cancelled = { ...job, background: true, result: job.result ?? CHILD_GONE };
    await this.#journal.save(cancelled);
    await this.#sessions.report(cancelled, 'cancelled');
    this.#deliverCancelled(cancelled).catch(ignore);
  }

  /** For a job whose result has nowhere to go. */
  async drop(job: SubagentJob): Promise<void> {
    this.#retired.add(job.id);
    await this.#sessions.abort(job.sessionID);
    // The desktop takes no reports for a chat that is archived or gone.
    await this.#sessions.report(job, 'cancelled').catch(ignore);
    await this.#journal.delete(job.id);
    if (!this.isRunning(job.id)) this.#retired.delete(job.id);
  }

  async dispose(): Promise<void> {
    this.#lifetime.abort(new Error('Subagent runtime stopped'));
    const launches = [...this.#launches.values()];
    await Promise.all(launches.map(({ childId }) => this.#sessions.abort(childId)));
    await Promise.allSettled(launches.map(({ result }) => result));
  }

  async #run(job: SubagentJob): Promise<SubagentResult> {
    const result = job.result ?? (await this.#sessions.run(job, this.lifetime).catch(() => FAILED));
    if (!this.#goesOn(job)) return RETIRED;
    const finished = { ...job, result };
    if (!job.result) await this.#journal.save(finished);
    if (!this.#goesOn(job)) return RETIRED;
    if (job.background) await this.#deliveries.run(job.parentID, () => this.#deliver(finished));
    else await this.#close(job);
    return result;
  }

  async #deliver(job: SubagentJob): Promise<void> {
    if (!this.#goesOn(job)) return;
    try {
      await this.#sessions.report(job, 'delivering');
    } catch (error) {
      if (!isWorkRejected(error)) throw error;
      return this.#journal.delete(job.id);
    }
    await this.#sessions.notify(job, this.lifetime);
    if (this.#goesOn(job)) await this.#close(job);
  }

  async #deliverCancelled(job: SubagentJob): Promise<void> {
    await this.#launches.get(job.id)?.result.catch(ignore);
    if (this.lifetime.aborted || !(await this.#journal.find(job.id))) return;
    this.#retired.delete(job.id);
    if (!isActive(await this.#sessions.find(job.parentID))) return this.#journal.delete(job.id);
    await this.#journal.save(job);
    await this.launch(job);
  }

  async #close(job: SubagentJob): Promise<void> {
    await this.#sessions.report(job, 'delivered');
    await this.#journal.delete(job.id);
  }

  /** Throws once the instance is disposed; false for a retired job. */
  #goesOn({ id }: SubagentJob): boolean {
    this.lifetime.throwIfAborted();
    return !this.#retired.has(id);
  }
}
