/*
 * Keeps one list of jobs per chat in the organization's local records, under a hash of the session
 * id. `record` reads the list, drops the older entry of the same job and writes the whole list
 * back. None of the record methods takes the lock itself: a caller that combines them with
 * asynchronous steps has to wrap the sequence in `withLock`, which runs the actions of one session
 * through a queue.
 */
import { z } from 'zod';
import {
  advancesSubagentWork,
  SubagentWorkSchema,
  type SubagentWork,
} from '../contracts/agents/subagent-work.ts';
import { firstVersionCodec, OrganizationRecords, type DeviceAccess } from '../local-data/device-records.ts';
import { timestamp, type Clock } from '../support/clock.ts';
import { sha256 } from '../support/digest.ts';
import { KeyedQueue } from '../support/serial-queue.ts';

const MAX_JOBS = 1024;

const records = new OrganizationRecords(
  'chat-subagent-work',
  firstVersionCodec(z.array(SubagentWorkSchema).max(MAX_JOBS), 'Invalid chat child work'),
);

/** The subagent jobs of chats without a task, so that a task which adopts such a chat knows what is still to come. */
export class ChatSubagentJournal {
  readonly #locks = new KeyedQueue();
  readonly #now: Clock;

  constructor(now: Clock) {
    this.#now = now;
  }

  withLock<Value>(sessionId: string, action: () => Promise<Value>): Promise<Value> {
    return this.#locks.run(sessionId, action);
  }

  read(access: DeviceAccess, sessionId: string): readonly SubagentWork[] {
    return records.get(access, sha256(sessionId)) ?? [];
  }

  clear(access: DeviceAccess, sessionId: string): void {
    records.delete(access, sha256(sessionId));
  }

  record(access: DeviceAccess, sessionId: string, work: SubagentWork): void {
    const key = sha256(sessionId);
    const known = records.get(access, key) ?? [];
    const recorded = known.find(({ jobId }) => jobId === work.jobId);
    // A report that does not advance its job is ignored, and the stored list stays as it was.
    if (!advancesSubagentWork(recorded, work, 'Chat')) return;
    // The updated job moves to the end, so the list runs from the least to the most recently
    // changed.
    const jobs = [...known.filter((job) => job !== recorded), work];
    if (jobs.length > MAX_JOBS) {
      // A 1,025th job pushes out the first delivered one in the list, which can be the new job
      // itself. If none is delivered, the error comes before the write and the stored list is
      // unchanged.
      const oldestDelivered = jobs.findIndex(({ phase }) => phase === 'delivered');
      if (oldestDelivered === -1) throw new Error('Chat child capacity exceeded');
      jobs.splice(oldestDelivered, 1);
    }
    records.set(access, key, jobs, timestamp(this.#now));
  }
}
