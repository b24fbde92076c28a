/*
 * Runs a batch of tasks on two computers under random faults and checks that each task still ran
 * exactly once. Every call passes a hook that first records claims and then sometimes strikes;
 * stormy rounds add tasks, and calm rounds let the rest finish. A witness outside the executors
 * notes what really took effect, and its notes, the engines' chats and the backend's rows form the
 * evidence that is judged at the end.
 */
import { expect, onTestFinished, test } from 'vitest';
import { CloudSupabaseError } from '../cloud/errors.ts';
import type { Call, Computer } from './testing/computer.ts';
import type { MemoryChat } from './testing/engine.ts';
import { violations, type Turn } from './testing/invariants.ts';
import { startOffice, type Office } from './testing/office.ts';

// In one process and with an engine in memory; roads/task-storm has real ones.

const TASKS = 12;
/**
 * Twelve tasks at two per round make six stormy rounds.
 */
const TASKS_PER_ROUND = 2;
/**
 * Thirteen passes of 30 seconds give six and a half simulated minutes for unfinished work to
 * recover.
 */
const CALM_ROUNDS = 13;
/** Of all calls to the cloud and the engine, before and after each. */
const FAULT_SHARE = 0.02;

const chance = (share: number) => Math.random() < share;

/** What happened, as seen from outside the executors. */
class Witness {
  /**
   * Task id to the launch ids that claimed it. A set, so a claim repeated with the same launch id
   * counts once, while a second launch shows as two.
   */
  readonly claims = new Map<string, Set<string>>();
  readonly finished = new Set<string>();
  /** Tasks whose first prompt was journaled, and lost on its way to the engine. */
  readonly lostSends = new Set<string>();
}

function kill(computer: Computer, witness: Witness): void {
  // The journal is read before the kill, while it still shows which prompts were on their way.
  for (const key of computer.journal.unfinishedKeys()) {
    const record = computer.journal.read(key);
    if (record?.phase === 'dispatching') witness.lostSends.add(record.taskId);
  }
  computer.kill();
}

function strike(computer: Computer, witness: Witness, { name, when, input }: Call): void {
  // One roll picks the fault: 35% kill, 10% sleep, 10% an engine crash, and the other 45% just a
  // failed call. Kill and sleep return without an error, while a crash goes on to fail the call as
  // well.
  const roll = Math.random();
  if (roll < 0.35) return kill(computer, witness);
  if (roll < 0.45) return computer.sleep(true);
  if (roll < 0.55) computer.engine.crash();
  // Names with a dot are engine operations, the others are cloud calls, and each kind gets its own
  // error.
  if (!name.includes('.')) throw new CloudSupabaseError('unavailable', 'The network is gone.');
  // Only a fault before the send loses the prompt; after it, the engine already has it.
  if (name === 'messages.send' && when === 'before') {
    witness.lostSends.add(computer.engine.chats.get(input.sessionId)?.session.taskId);
  }
  throw new Error('The engine did not answer.');
}

/** Most agents finish their task and then reply; some only reply. */
async function work(office: Office, computer: Computer, witness: Witness, pace: number): Promise<void> {
  for (const chat of computer.engine.chats.values()) {
    const { taskId } = chat.session;
    // A function, because finishing is awaited and a fault may kill the computer or stop the chat
    // meanwhile. It is asked again before the reply.
    const isAtWork = () => chat.session.state === 'running' && computer.isRunning && !computer.asleep;
    if (!isAtWork() || !chance(pace)) continue;
    // Counts as finished only if the backend accepted it; a failed or refused attempt leaves the
    // task to end by its reply.
    if (chance(0.7) && (await office.finish(computer, chat))) witness.finished.add(taskId);
    if (isAtWork() && chance(pace))
      computer.engine.endTurn(chat, 'completed', `Reply ${chat.messages.at(-1).id}`);
  }
}

/** One for each send, so a prompt that was sent twice shows twice. */
function turnsOf({ sends, messages }: MemoryChat): Turn[] {
  // Two sends of one id give two turns with the same `promptId`, which breaks the rule that each
  // prompt comes once. An interrupted or still open answer gives no replies.
  return sends.map(({ messageId, text }) => {
    const answer = messages.find(({ parentMessageId }) => parentMessageId === messageId);
    const replies = answer.state === 'complete' ? [answer.parts[0].text] : [];
    return { promptId: messageId, text, replies, hasFailed: false };
  });
}

test(
  `${TASKS} tasks on two computers that are killed, put to sleep and cut off run once each`,
  { timeout: 120_000 },
  async () => {
    const office = await startOffice();
    onTestFinished(() => office.close());
    const computers = [await office.computer(), await office.computer()];
    const witness = new Witness();
    const ids: string[] = [];
    let isStormy = true;
    for (const computer of computers) {
      computer.onCall = (call) => {
        const { name, input, result } = call;
        // Noted before the strike below, so a claim whose response is then lost still counts as
        // one that took effect.
        if (name === 'claimTaskAgent' && result?.claimed) {
          witness.claims.set(
            input.taskId,
            (witness.claims.get(input.taskId) ?? new Set<string>()).add(input.launchId),
          );
        }
        if (isStormy && chance(FAULT_SHARE)) strike(computer, witness, call);
      };
    }
    const round = async () => {
      for (const computer of computers) {
        // Undoes the kills and sleeps of the round before, so that each round begins with both
        // computers awake.
        if (!computer.isRunning) computer.start();
        if (computer.asleep) computer.sleep(false);
      }
      await office.pass();
      for (const computer of computers) await work(office, computer, witness, isStormy ? 0.7 : 1);
      await office.settle();
    };
    while (ids.length < TASKS) {
      for (let added = 0; added < TASKS_PER_ROUND; added += 1) ids.push(await office.dueTask());
      await round();
    }
    isStormy = false;
    for (let rounds = 0; rounds < CALM_ROUNDS; rounds += 1) await round();

    for (const id of ids) {
      const { status, execution_error: error } = await office.task(id);
      const evidence = {
        claims: witness.claims.get(id)?.size ?? 0,
        resets: 0,
        chats: computers.flatMap(({ engine }) => engine.chatsOf(id)).map(turnsOf),
        replies: await office.replies(id),
        status,
        error,
        isFinished: witness.finished.has(id),
        wasSendCutOff: witness.lostSends.has(id),
      };
      // Shown only when the check fails. `prepared` is set to undefined because JSON leaves such
      // keys out.
      const records = computers.map(({ journal }) => ({ ...journal.read(id), prepared: undefined }));
      expect(violations(evidence), JSON.stringify({ evidence, records })).toEqual([]);
    }
  },
);
