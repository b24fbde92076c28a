/*
 * Stores the facts of runs and turns finished ones into counters, progress and unlocks. A report
 * is merged with what is stored and dropped when it says nothing new; a running one is only saved,
 * while a finished one is also counted, evaluated and then compacted. All of this happens in one
 * transaction, so a run can't be stored as finished without having been counted. Finished runs are
 * thinned out, and a watermark keeps deleted ones from counting twice.
 */
import {
  evaluateAchievementRun,
  isOwnSuccess,
  mergeRun,
  normalizedRun,
  type AchievementRun,
  type AchievementRunInput,
} from '../../contracts/achievements/runs.ts';
import { assertOpaqueId } from '../../contracts/cloud/local-data.ts';
import { canonicalJson } from '../../support/canonical-json.ts';
import { expectSqliteNumber, expectSqliteString, sqliteBoolean } from '../sqlite/row-readers.ts';
import { countSource, raiseProgress, readCounter } from './counters.ts';
import { parseRun } from './records.ts';
import {
  IN_SCOPE,
  SCOPE_VALUES,
  STORED_JSON_LIMITS,
  type AchievementChange,
  type ScopeRows,
} from './scope-rows.ts';
import { hasEarned, unlockedKeys, unlockLocally } from './unlocks.ts';

const ACHIEVEMENT_MAX_RETAINED_RUNS = 256;
const ACHIEVEMENT_MAX_UNFINISHED_RUNS = 128;
const MAX_SESSION_MODELS = 512;

/**
 * Shared by the listing and the limit check, so both mean the same rows.
 */
const UNFINISHED = `FROM achievement_runs WHERE ${IN_SCOPE} AND finalized = 0`;
/**
 * Canonical text lets withNews compare two runs as strings.
 */
const storedForm = (run: AchievementRun) => canonicalJson(run, STORED_JSON_LIMITS).json;

export function loadRun(rows: ScopeRows, runId: string): AchievementRun | undefined {
  assertOpaqueId(runId, 'runId');
  const row = rows.get(`SELECT facts_json FROM achievement_runs WHERE ${IN_SCOPE} AND run_id = @runId`, {
    runId,
  });
  return row && parseRun(row);
}

/**
 * Oldest first, and the limit equals the number of unfinished runs that withNews admits.
 */
export function listPendingRuns(rows: ScopeRows): readonly AchievementRun[] {
  return rows
    .all(
      `SELECT facts_json ${UNFINISHED} ORDER BY started_at, run_id LIMIT ${ACHIEVEMENT_MAX_UNFINISHED_RUNS}`,
    )
    .map(parseRun);
}

export function lastSuccessfulModel(rows: ScopeRows, sessionId: string): string | undefined {
  assertOpaqueId(sessionId, 'sessionId');
  const row = rows.get(
    `SELECT model_id FROM achievement_session_models WHERE ${IN_SCOPE} AND session_id = @sessionId`,
    { sessionId },
  );
  return row && expectSqliteString(row, 'model_id');
}

export function recordRun(rows: ScopeRows, input: AchievementRunInput): AchievementChange {
  const given = normalizedRun(input);
  // Checked before the transaction, so a run of another account leaves no trace, not even a scope
  // row.
  if (given.initiatorUserId !== rows.scope.accountId) {
    throw new TypeError('Achievement run does not belong to the active account.');
  }
  return rows.write(() => {
    const run = withNews(rows, given);
    if (!run) return rows.change(false);
    const { runId, sessionId, startedAt, occurredAt, status } = run;
    // On conflict the session and start time stay as first stored; only the facts, the latest time
    // and the finished flag move on.
    rows.run(
      `INSERT INTO achievement_runs
       VALUES (${SCOPE_VALUES}, @runId, @sessionId, @startedAt, @occurredAt, @finalized, @facts)
       ON CONFLICT DO UPDATE
       SET occurred_at = excluded.occurred_at, finalized = excluded.finalized, facts_json = excluded.facts_json`,
      {
        runId,
        sessionId,
        startedAt,
        occurredAt,
        finalized: sqliteBoolean(status !== 'running'),
        facts: storedForm(run),
      },
    );
    // A running run is saved without raising the revision, as the member sees no difference yet.
    if (status === 'running') return rows.change(false);
    // Counting must come before the evaluation, which reads the counter: the first success has to
    // be seen as 1 and not 0. A failed run isn't counted but is still evaluated.
    const hasAdvanced = isOwnSuccess(run) && countSuccess(rows, run);
    // Only the first key is taken, so one run unlocks at most one achievement.
    const [key] = evaluateAchievementRun(run, unlockedKeys(rows), readCounter(rows, 'successful_runs'));
    const unlocked = unlockLocally(rows, key, {
      sourceClass: 'desktop_run',
      sourceId: runId,
      unlockedAt: occurredAt,
    });
    // Comes last, because the run just stored may itself be among the oldest and be deleted.
    // Unfinished runs are left out of the rule and so are never compacted.
    rows.compact({
      table: 'achievement_runs',
      id: 'run_id',
      where: 'finalized = 1',
      keep: ACHIEVEMENT_MAX_RETAINED_RUNS,
      watermark: 'compacted_before',
    });
    return rows.change(hasAdvanced, unlocked);
  });
}

/** Returns the run as it is to be stored, or null when it has ended before or says nothing new. */
function withNews(rows: ScopeRows, given: AchievementRun): AchievementRun | null {
  // The unlock outlives the run's own row, so this also stops a run whose facts have been
  // compacted away.
  if (hasEarned(rows, 'desktop_run', given.runId)) return null;
  const stored = loadRun(rows, given.runId);
  if (stored) {
    // Merging comes before the status check, so contradictory facts are refused even for a run
    // that has ended.
    const merged = mergeRun(stored, given);
    // The time is set back for the comparison, so a report in which only occurredAt differs is no
    // news.
    const isSame = storedForm({ ...merged, occurredAt: stored.occurredAt }) === storedForm(stored);
    return stored.status !== 'running' || isSame ? null : merged;
  }
  if (rows.isCompacted('compacted_before', given.startedAt)) return null;
  const unfinished = expectSqliteNumber(rows.get(`SELECT count(*) AS count ${UNFINISHED}`) ?? {}, 'count');
  // Only a new running run is held to the limit. Updates to stored runs returned above, and a run
  // first reported as finished takes up no place.
  if (given.status === 'running' && unfinished >= ACHIEVEMENT_MAX_UNFINISHED_RUNS) {
    throw new RangeError('Too many unfinished achievement runs; reconcile pending evidence first.');
  }
  return given;
}

/** Returns whether a counter or a progress rose. */
function countSuccess(rows: ScopeRows, run: AchievementRun): boolean {
  const { runId, sessionId, selectedModelId, occurredAt } = run;
  if (selectedModelId !== undefined) {
    // A late report of an older run must not replace a newer model, while one with an equal time
    // does.
    rows.run(
      `INSERT INTO achievement_session_models VALUES (${SCOPE_VALUES}, @sessionId, @selectedModelId, @occurredAt)
       ON CONFLICT DO UPDATE SET model_id = excluded.model_id, completed_at = excluded.completed_at
       WHERE excluded.completed_at >= completed_at`,
      { sessionId, selectedModelId, occurredAt },
    );
    // LIMIT -1 with an offset selects everything past the newest 512 sessions, so a 513th pushes
    // out the one that completed longest ago.
    rows.run(
      `DELETE FROM achievement_session_models WHERE ${IN_SCOPE} AND session_id IN (
         SELECT session_id FROM achievement_session_models WHERE ${IN_SCOPE}
         ORDER BY completed_at DESC, session_id DESC LIMIT -1 OFFSET ${MAX_SESSION_MODELS})`,
    );
  }
  // The array makes all three calls run. Joined with ||, the first true would skip the others and
  // lose their progress.
  return [
    countSource(rows, 'successful_runs', runId, occurredAt),
    raiseProgress(rows, 'tool_chain', run.completedToolIds.length, occurredAt),
    raiseProgress(rows, 'cross_connector_run', run.connectorServerIds.length, occurredAt),
  ].includes(true);
}
