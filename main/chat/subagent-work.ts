import { z } from 'zod';
import { SubagentWorkSchema, type SubagentWork } from '../contracts/agents/subagent-work.ts';
import { firstVersionCodec, OrganizationRecords, type DeviceAccess } from '../local-data/device-records.ts';
import { timestamp, type Clock } from '../support/clock.ts';
import { sha256 } from '../support/digest.ts';
import { KeyedQueue } from '../support/serial-queue.ts';

const MAX_JOBS = 1024;

const records = new OrganizationRecords(
  'chat-subagent-work',
  firstVersionCodec(z.array(SubagentWorkSchema).max(MAX_JOBS), 'Invalid chat child work'),
);

type Phase = SubagentWork['phase'];

/** Reports can arrive late. For each recorded phase, those that would take the job back. */
const OUTDATED: Readonly<Record<Phase, readonly Phase[]>> = {
  pending: [],
  cancelled: ['pending'],
  delivering: ['pending', 'cancelled'],
  delivered: ['pending', 'cancelled', 'delivering', 'delivered'],
};

/** Returns false for a report that comes too late, and throws for one that cannot be true. */
function advances(recorded: SubagentWork | undefined, { childSessionId, phase }: SubagentWork): boolean {
  if (!recorded) {
    if (phase !== 'pending') throw new Error('Chat child admission is missing');
    return true;
  }
  if (recorded.childSessionId !== childSessionId) throw new Error('Chat child identity changed');
  if (recorded.phase === 'cancelled' && phase === 'delivered') {
    throw new Error('Cancelled child result must be delivered to its parent first');
  }
  return !OUTDATED[recorded.phase].includes(phase);
}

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

  record(access: DeviceAccess, sessionId: string, work: SubagentWork): void {
    const key = sha256(sessionId);
    const known = records.get(access, key) ?? [];
    const recorded = known.find(({ jobId }) => jobId === work.jobId);
    if (!advances(recorded, work)) return;
    const jobs = [...known.filter((job) => job !== recorded), work];
    if (jobs.length > MAX_JOBS) {
      const oldestDelivered = jobs.findIndex(({ phase }) => phase === 'delivered');
      if (oldestDelivered === -1) throw new Error('Chat child capacity exceeded');
      jobs.splice(oldestDelivered, 1);
    }
    records.set(access, key, jobs, timestamp(this.#now));
  }
}
