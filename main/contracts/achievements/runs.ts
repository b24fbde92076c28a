/*
 * Validates the record of one agent run, merges successive records of it, and decides which
 * achievement a successful run earns. Input passes through normalizedRun, which checks every field
 * and fills in missing facts; mergeRun combines two such records and sends the result through
 * normalizedRun again. evaluateAchievementRun then turns the facts into a table of satisfied keys
 * and leaves the final pick to selectAchievement. The functions keep no state and return new
 * objects.
 */
import { assertCanonicalTimestamp, assertOpaqueId, assertUuid } from '../cloud/local-data.ts';
import {
  PROGRESS_TARGETS,
  RUN_ACHIEVEMENT_KEYS,
  selectAchievement,
  type AchievementKey,
  type RunAchievementKey,
} from './keys.ts';

/**
 * This one list drives the RunFlags type, the type check in normalizedRun and the merge in
 * mergeFacts, so a flag added here is covered by all three.
 */
export const RUN_BOOLEAN_KEYS = [
  'assistantCompleted',
  'terminalCompleted',
  'permissionResolved',
  'fileRead',
  'fileWrite',
  'shellCommand',
  'webSearch',
  'uploadAccepted',
  'modelChanged',
  'connectorUsed',
  'skillUsed',
] as const;

const RUN_STATUSES = ['running', 'succeeded', 'failed', 'cancelled'] as const;
const MODEL_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:/-]{0,191}$/;
/**
 * Limits the lists as they are given, before mergeFacts cuts them down to 3 tools and 2
 * connectors.
 */
const MAX_GIVEN_IDENTITIES = 128;

type RunFlags = Readonly<Record<(typeof RUN_BOOLEAN_KEYS)[number], boolean>>;

export interface RunFacts extends RunFlags {
  readonly completedToolIds: readonly string[];
  readonly connectorServerIds: readonly string[];
}

interface RunIdentity {
  readonly runId: string;
  readonly sessionId: string;
  readonly selectedModelId?: string;
  readonly initiatorUserId: string;
  readonly userInitiated: boolean;
  readonly topLevel: boolean;
  readonly startedAt: string;
  readonly occurredAt: string;
  readonly status: (typeof RUN_STATUSES)[number];
}

/** One top-level prompt of a chat, and what happened while it was answered. */
export type AchievementRun = RunIdentity & RunFacts;
export type AchievementRunInput = RunIdentity & Partial<RunFacts>;

/** A fact stays true once either side holds it. More identities than the largest target change no outcome. */
export function mergeFacts(left: Partial<RunFacts>, right: Partial<RunFacts>): RunFacts {
  // Keeps the first ids seen, left side first: ['a', 'b'] merged with ['b', 'c', 'd'] under a
  // limit of 3 gives ['a', 'b', 'c'].
  const union = (key: 'completedToolIds' | 'connectorServerIds', limit: number) =>
    [...new Set([...(left[key] ?? []), ...(right[key] ?? [])])].slice(0, limit);
  // Comparing with true turns a missing flag into false, so the result has every flag set.
  const flags = RUN_BOOLEAN_KEYS.map((key) => [key, left[key] === true || right[key] === true]);
  return {
    completedToolIds: union('completedToolIds', PROGRESS_TARGETS.tool_chain),
    connectorServerIds: union('connectorServerIds', PROGRESS_TARGETS.cross_connector_run),
    ...(Object.fromEntries(flags) as RunFlags),
  };
}

/** Also reads stored runs, so it trusts none of the declared types. */
export function normalizedRun(input: AchievementRunInput): AchievementRun {
  const { runId, sessionId, selectedModelId, initiatorUserId, userInitiated, topLevel } = input;
  const { startedAt, occurredAt, status } = input;
  assertOpaqueId(runId, 'runId');
  assertOpaqueId(sessionId, 'sessionId');
  assertUuid(initiatorUserId, 'initiatorUserId');
  // An absent model is allowed; isModel is then false and the spread below adds no selectedModelId
  // property at all.
  const isModel = typeof selectedModelId === 'string' && MODEL_PATTERN.test(selectedModelId);
  if (selectedModelId !== undefined && !isModel) {
    throw new TypeError('Selected model must be a bounded model identity.');
  }
  assertCanonicalTimestamp(startedAt, 'startedAt');
  assertCanonicalTimestamp(occurredAt, 'occurredAt');
  // This compares text, which matches time order only for timestamps of one uniform format, so it
  // has to follow the two assertions. Equal times pass.
  if (occurredAt < startedAt) throw new TypeError('Run fact predates its start.');
  if (typeof userInitiated !== 'boolean' || typeof topLevel !== 'boolean') {
    throw new TypeError('Run ownership flags must be boolean.');
  }
  if (!RUN_STATUSES.includes(status)) throw new TypeError('Run status is invalid.');
  // The lists must be checked before mergeFacts spreads them, since a plain string would be spread
  // into single characters.
  assertIdentities(input.completedToolIds, 'Completed tool');
  assertIdentities(input.connectorServerIds, 'Connector');
  if (RUN_BOOLEAN_KEYS.some((key) => input[key] !== undefined && typeof input[key] !== 'boolean')) {
    throw new TypeError('Run operation facts must be boolean.');
  }
  // Built from named fields, so unknown properties of the input are dropped. The user id is
  // lower-cased because mergeRun compares it exactly.
  return {
    runId,
    sessionId,
    ...(isModel && { selectedModelId }),
    initiatorUserId: initiatorUserId.toLowerCase(),
    userInitiated,
    topLevel,
    startedAt,
    occurredAt,
    status,
    ...mergeFacts(input, {}),
  };
}

function assertIdentities(identities: unknown, label: string): void {
  if (identities === undefined) return;
  if (!Array.isArray(identities) || identities.length > MAX_GIVEN_IDENTITIES) {
    throw new TypeError(`${label} identities must be bounded.`);
  }
  for (const identity of identities) {
    if (typeof identity !== 'string') throw new TypeError(`${label} identity must be text.`);
    assertOpaqueId(identity, `${label} identity`);
  }
}

/**
 * Expects two normalized runs: the fixed fields are compared as they stand, before the final
 * normalizedRun call.
 */
export function mergeRun(previous: AchievementRun, next: AchievementRun): AchievementRun {
  const fixed = ['sessionId', 'startedAt', 'initiatorUserId', 'topLevel', 'userInitiated'] as const;
  if (fixed.some((key) => previous[key] !== next[key])) {
    throw new Error('Achievement run identity collided with different ownership or start metadata.');
  }
  // A model may become known late, but then it stays: nothing followed by "m1" gives "m1", "m1"
  // followed by nothing keeps "m1", and "m1" followed by "m2" throws.
  const selectedModelId = previous.selectedModelId ?? next.selectedModelId;
  if (next.selectedModelId !== undefined && next.selectedModelId !== selectedModelId) {
    throw new Error('Achievement run model identity changed within the same run.');
  }
  // The status comes from next, while occurredAt is the later of the two and so never moves back.
  return normalizedRun({
    ...next,
    ...(selectedModelId !== undefined && { selectedModelId }),
    occurredAt: previous.occurredAt > next.occurredAt ? previous.occurredAt : next.occurredAt,
    ...mergeFacts(previous, next),
  });
}

export function isOwnSuccess({ status, topLevel, userInitiated }: AchievementRun): boolean {
  return status === 'succeeded' && topLevel && userInitiated;
}

/** Returns the key that a finished run earns, if any. */
export function evaluateAchievementRun(
  run: AchievementRun,
  alreadyUnlocked: ReadonlySet<string> = new Set(),
  successfulRunCount = 0,
): readonly AchievementKey[] {
  if (!isOwnSuccess(run)) return [];
  // Counts distinct ids, so a repeated id does not help towards tool_chain.
  const tools = new Set(run.completedToolIds).size;
  // File, search, shell and connector flags count only if at least one tool completed; permission,
  // upload, model and skill flags stand alone.
  const usedTool = tools >= 1;
  const read = run.fileRead && usedTool;
  const wrote = run.fileWrite && usedTool;
  const searched = run.webSearch && usedTool;
  const connected = run.connectorUsed && usedTool;
  const chained = tools >= PROGRESS_TARGETS.tool_chain;
  // first_run can be true outright because unsuccessful, nested and not user-initiated runs have
  // already returned.
  const satisfied: Record<RunAchievementKey, boolean> = {
    first_run: true,
    first_tool: usedTool,
    first_permission: run.permissionResolved,
    first_file_read: read,
    first_file_write: wrote,
    first_shell_command: run.shellCommand && usedTool,
    first_web_search: searched,
    first_upload_used: run.uploadAccepted,
    first_model_change: run.modelChanged,
    first_connector: connected,
    first_skill: run.skillUsed,
    tool_chain: chained,
    file_transformation: read && wrote,
    research_report: searched && wrote,
    skill_connector_run: run.skillUsed && connected,
    cross_connector_run:
      connected && new Set(run.connectorServerIds).size >= PROGRESS_TARGETS.cross_connector_run,
    full_agent_stack: run.skillUsed && connected && read && wrote && chained,
    runs_practitioner: successfulRunCount >= PROGRESS_TARGETS.runs_practitioner,
  };
  // Take two completed tools and a file read: first_run, first_tool and first_file_read are
  // satisfied, and tool_chain is not, as 2 < 3. With nothing unlocked the run earns first_run;
  // with first_run unlocked it earns first_tool.
  const key = selectAchievement(
    RUN_ACHIEVEMENT_KEYS.filter((candidate) => satisfied[candidate]),
    alreadyUnlocked,
  );
  return key === undefined ? [] : [key];
}
