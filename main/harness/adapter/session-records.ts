// Between a chat's binding, the engine's session and the record that leaves the adapter.
import type { RuntimeBridgeWorkTimePause } from '../../contracts/bridge/work-time-pause.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { HarnessMessageIdSchema, HarnessSessionIdSchema } from '../../contracts/harness/identifiers.ts';
import {
  HarnessSessionSchema,
  type HarnessSession,
  type HarnessSessionState,
} from '../../contracts/harness/sessions.ts';
import { publicText } from '../../contracts/safety/public-text.ts';
import type { UtcTimestamp } from '../../contracts/values/times.ts';
import type { TransportSession } from '../engine-transport.ts';
import { assertBoundary } from './guards.ts';

const DEFAULT_TITLE = /^(?:New|Child) session - \d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
/**
 * The last millisecond of the year 9999. From 10000 on, toISOString writes a sign and six digits
 * for the year, and timestamps would no longer sort as text.
 */
const LATEST_TIME_MS = Date.UTC(10_000, 0) - 1;

export const MAX_TITLE_LENGTH = 240;

export function canonicalTimestamp(milliseconds: number): UtcTimestamp {
  // NaN fails both comparisons, so it is refused together with times before 1970.
  assertBoundary(milliseconds >= 0 && milliseconds <= LATEST_TIME_MS);
  return new Date(milliseconds).toISOString() as UtcTimestamp;
}

export function optionalTimestamp(milliseconds: number | null | undefined): UtcTimestamp | null {
  // Zero is a time and becomes the first instant of 1970; null and undefined give null.
  return typeof milliseconds === 'number' ? canonicalTimestamp(milliseconds) : null;
}

/**
 * Comparing the text gives the order in time because these strings share one fixed-width UTC
 * format.
 */
export function later(current: UtcTimestamp | null, candidate: UtcTimestamp): UtcTimestamp {
  return current === null || current < candidate ? candidate : current;
}

export function isWaiting(state: HarnessSessionState): boolean {
  return state === 'awaiting_approval' || state === 'awaiting_question';
}

export function isWorking(state: HarnessSessionState): boolean {
  return state === 'running' || state === 'retrying';
}

export function isAtRest(state: HarnessSessionState): boolean {
  return state === 'idle' || state === 'failed';
}

export function toSession(binding: HarnessSessionBinding): HarnessSession {
  // cancelledMessageId and generalWorkspace are taken out here so that they do not leave with the
  // session; creationPending is added back only when it is truthy.
  const { sessionId, creationPending, cancelledMessageId: _, generalWorkspace: __, ...shared } = binding;
  return HarnessSessionSchema.parse({
    schemaVersion: 1,
    id: sessionId,
    ...shared,
    ...(creationPending && { creationPending }),
  });
}

type Mirrored = 'archivedAt' | 'createdAt' | 'lifecycle' | 'revertedMessageId' | 'updatedAt';

/** The binding with what the engine says of its session. */
export function mirrorOpenCodeSession(
  binding: Omit<HarnessSessionBinding, Mirrored>,
  native: TransportSession,
): HarnessSessionBinding {
  const title = publicText(native.title, MAX_TITLE_LENGTH).trim();
  // This runs before the default-title fallback, so a blank engine title fails and is not replaced
  // by the binding's.
  assertBoundary(native.id === binding.sessionId && title !== '');
  // The engine reports no parent for a fork, so that lineage lives in the binding alone.
  const parentSessionId = HarnessSessionIdSchema.nullable().parse(native.parentId ?? binding.parentSessionId);
  // The spread comes first so that the engine's values win. A fork keeps its parent from the
  // binding while the engine reports null, and so gets isSubagent false.
  return {
    ...binding,
    ...(parentSessionId !== null && { isSubagent: native.parentId !== null }),
    parentSessionId,
    title: isOpenCodeDefaultSessionTitle(native.title) ? binding.title : title,
    lifecycle: native.archivedAtMs === null ? 'active' : 'archived',
    revertedMessageId: HarnessMessageIdSchema.nullable().parse(native.revertedMessageId),
    createdAt: canonicalTimestamp(native.createdAtMs),
    updatedAt: canonicalTimestamp(native.updatedAtMs),
    archivedAt: optionalTimestamp(native.archivedAtMs),
  };
}

/** Opens or closes the pause in which a chat waits for the member; that time is not work time. */
export function withWorkTimePauses(
  binding: HarnessSessionBinding,
  state: HarnessSessionState,
  now: UtcTimestamp,
  waitingSince = now,
): HarnessSessionBinding {
  const pauses = binding.workTimePauses ?? [];
  const last = pauses.at(-1);
  const open = last?.completedAt === null ? last : undefined;
  // An open pause is taken off the list and put back below, either still open or closed.
  const closed = open ? pauses.slice(0, -1) : pauses;
  let pause: RuntimeBridgeWorkTimePause;
  if (isWaiting(state)) {
    const latestStart = open?.startedAt ?? now;
    // The start of an open pause may move back but not forward, and not into the pause before it:
    // if that one ended at 10:05 and waiting began at 10:03, the new pause starts at 10:05.
    const start = waitingSince < latestStart ? waitingSince : latestStart;
    pause = { startedAt: later(closed.at(-1)?.completedAt ?? null, start), completedAt: null };
  } else if (open) pause = { startedAt: open.startedAt, completedAt: later(open.startedAt, now) };
  else return binding;
  // A pause closed above ends at its own start if the clock has gone back, never before it. The
  // stored list is copied, not changed in place.
  return { ...binding, workTimePauses: [...closed, pause] };
}

/** What the engine calls a chat that nobody has named. */
export function isOpenCodeDefaultSessionTitle(title: string): boolean {
  return DEFAULT_TITLE.test(title);
}
