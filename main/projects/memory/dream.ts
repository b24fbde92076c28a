/*
 * Decides whether a project's shared memory is due for consolidation and, if so, lets an agent
 * rework a private copy whose result is then applied to the memory. The cheap checks come first
 * and the lock last, so an idle project costs only a few reads. All work on the copy happens
 * between claiming and releasing the lock, and ownership is checked again before anything is
 * applied. The recorded time and fingerprint are written only after a completed run was applied,
 * so a failed or cancelled run leaves the memory due.
 */
import { randomUUID } from 'node:crypto';
import { redactCredentialLikeValues } from '../../contracts/safety/credentials.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { timestamp } from '../../support/clock.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { anySignal, sleep } from '../../support/wait.ts';
import {
  claimDreamLock,
  EMPTY_MEMORY_FINGERPRINT,
  hasDreamInput,
  memoryFingerprint,
  ownsDreamLock,
  pruneDigests,
  readDreamState,
  releaseDreamLock,
  removeEmptyMemory,
  writeDreamState,
} from './dream-state.ts';
import { LinkFreeFolder } from './folder.ts';
import type { DreamRequest, DreamStatus, MemoryPass } from './jobs.ts';
import { ensureProjectMemory, projectMemoryDirectory, type MemoryProject } from './layout.ts';
import { dreamPrompt } from './prompts.ts';
import { readProjectRules } from './rules.ts';
import { applyDream, NO_CHANGES, prepareDreamSnapshot, type DreamCounts } from './snapshot.ts';

/** The longest run, and the lifetime of its lock. */
const DREAM_DEADLINE_MS = 30 * 60_000;
/**
 * The wait is this minimum plus a random share of the spread: a random() of 0.5 gives 2000 + 4000
 * = 6000 ms, and the longest wait is 9999 ms.
 */
const MIN_START_DELAY_MS = 2000;
const START_DELAY_SPREAD_MS = 8000;
const DIGEST_RETENTION_DAYS = 90;

type DreamResult =
  | { readonly outcome: 'empty' | 'unchanged' | 'too_soon' | 'locked' }
  | ({ readonly outcome: DreamStatus } & DreamCounts);

interface Run {
  readonly project: MemoryProject;
  readonly memory: LinkFreeFolder;
  readonly runId: string;
  readonly start: number;
  readonly sinceDay: string | null;
}

/** Consolidates a project's memory: at most once a day across all members' devices, and only when it has changed. */
export async function dreamProject(pass: MemoryPass, project: MemoryProject): Promise<DreamResult> {
  const { clock, signal } = pass;
  const memory = projectMemoryDirectory(project.workspace, project.id);
  const state = await readDreamState(memory, clock.now());
  const lastDream = state && Date.parse(state.lastDreamAt);
  // Whole days, not instants: digestFiles keeps days equal to or later than this one, so the day
  // of the last run counts again.
  const sinceDay = lastDream === null ? null : pass.localDate(lastDream);
  if (!(await hasDreamInput(memory, sinceDay))) {
    // Tidies up only when the last recorded run already left an empty memory; with no recorded
    // state the folder stays.
    if (state?.fingerprint === EMPTY_MEMORY_FINGERPRINT) await removeEmptyMemory(memory);
    return { outcome: 'empty' };
  }
  if ((await memoryFingerprint(memory)) === state?.fingerprint) return { outcome: 'unchanged' };
  const start = clock.now();
  // Counted from the start of the last run, not its end. A gap of exactly DAY_MS is enough.
  if (lastDream !== null && start - lastDream < DAY_MS) return { outcome: 'too_soon' };
  // Comes after the checks, so a project with nothing due gets no folders created.
  await ensureProjectMemory(project, pass.platform);
  const runId = randomUUID();
  if (!(await claimDreamLock(memory, runId, start, DREAM_DEADLINE_MS))) return { outcome: 'locked' };
  try {
    // Gives another device's claim the time to arrive through the shared drive.
    await sleep(MIN_START_DELAY_MS + Math.floor(clock.random() * START_DELAY_SPREAD_MS), signal, clock);
    if (!(await ownsDreamLock(memory, runId))) return { outcome: 'locked' };
    return await consolidate(pass, { project, memory, runId, start, sinceDay });
  } finally {
    await releaseDreamLock(memory, runId);
  }
}

async function consolidate(
  pass: MemoryPass,
  { project, memory, runId, start, sinceDay }: Run,
): Promise<DreamResult> {
  const directory = await pass.jobs.snapshotFolder(pass.scope, runId);
  try {
    const copy = new LinkFreeFolder(directory);
    const snapshot = await prepareDreamSnapshot(memory, copy, sinceDay);
    const today = pass.localDate(start);
    // A prompt that holds something like a key is refused, and the rules are anybody's text.
    const prompt = redactCredentialLikeValues(
      dreamPrompt(today, snapshot.digests, await readProjectRules(project.workspace)),
    );
    const outcome = await runAgent(pass, { projectId: project.id, runId, directory, prompt });
    // Only the pass's own signal throws here. Without this, a run that ended after a cancellation
    // could still be reported or applied.
    pass.signal.throwIfAborted();
    if (outcome !== 'completed') return { outcome, ...NO_CHANGES };
    // The lock went with the memory when a manager switched it off; an apply would bring the facts back.
    if (!(await ownsDreamLock(memory, runId))) return { outcome: 'locked' };
    const counts = await applyDream(memory, copy, snapshot, today);
    await pruneDigests(memory, pass.localDate(start - DIGEST_RETENTION_DAYS * DAY_MS));
    // Taken after applying and pruning, so the stored value describes the memory as this run
    // leaves it and its own edits do not count as a change next time.
    const fingerprint = await memoryFingerprint(memory);
    await writeDreamState(memory, { lastDreamAt: timestamp(() => start), fingerprint });
    return { outcome, ...counts };
  } finally {
    await removeTree(directory);
  }
}

/**
 * The agent stops at whichever comes first, the pass's cancellation or the deadline of 30 minutes.
 * The timer is dropped as soon as the job settles.
 */
function runAgent({ jobs, scope, clock, signal }: MemoryPass, request: Omit<DreamRequest, 'signal'>) {
  const deadline = new AbortController();
  const cancel = clock.schedule(DREAM_DEADLINE_MS, () =>
    deadline.abort(new DOMException('Memory consolidation took too long.', 'TimeoutError')),
  );
  return jobs.dream(scope, { ...request, signal: anySignal(signal, deadline.signal) }).finally(cancel);
}
