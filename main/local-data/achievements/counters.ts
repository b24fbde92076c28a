/*
 * Counts distinct sources per kind and derives from each counter how far its achievements have
 * come. countSource is the way in: it records the source, raises the counter and passes the new
 * value to raiseProgress, while reachedTargets reads the counter back to tell which keys are
 * earned.
 */
import {
  COUNTER_CAPS,
  PROGRESS_TARGETS,
  type CounterKind,
  type ProgressKey,
} from '../../contracts/achievements/keys.ts';
import { expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import { IN_SCOPE, SCOPE_VALUES, type ScopeRows } from './scope-rows.ts';

/**
 * One counter can feed several keys with different targets, as finished tasks do.
 */
const COUNTED_TOWARDS: Readonly<Record<CounterKind, readonly ProgressKey[]>> = {
  task_completed: ['task_finisher', 'task_champion'],
  workflow_materialized: ['workflow_operator'],
  successful_runs: ['runs_practitioner'],
};

export interface Progress {
  readonly achievementKey: string;
  readonly value: number;
  readonly target: number;
}

/**
 * The target is looked up by key, not stored, so a row's key must be in PROGRESS_TARGETS.
 */
export function listProgress(rows: ScopeRows): readonly Progress[] {
  return rows
    .all(`SELECT * FROM achievement_progress WHERE ${IN_SCOPE} ORDER BY achievement_key`)
    .map((row) => {
      const achievementKey = expectSqliteString(row, 'achievement_key') as ProgressKey;
      return {
        achievementKey,
        value: expectSqliteNumber(row, 'value'),
        target: PROGRESS_TARGETS[achievementKey],
      };
    });
}

export function readCounter(rows: ScopeRows, kind: CounterKind): number {
  const row = rows.get(`SELECT value FROM achievement_counters WHERE ${IN_SCOPE} AND counter_kind = @kind`, {
    kind,
  });
  // No row yet means that nothing was counted.
  return row ? expectSqliteNumber(row, 'value') : 0;
}

/** The keys whose target this counter has reached. */
export function reachedTargets(rows: ScopeRows, kind: CounterKind): readonly ProgressKey[] {
  const value = readCounter(rows, kind);
  return COUNTED_TOWARDS[kind].filter((key) => value >= PROGRESS_TARGETS[key]);
}

/** Counts each source once, up to the counter's cap. Returns whether the counter rose. */
export function countSource(rows: ScopeRows, kind: CounterKind, sourceId: string, at: string): boolean {
  // At the cap nothing is written, not even the source.
  const value = readCounter(rows, kind) + 1;
  if (value > COUNTER_CAPS[kind]) return false;
  // The counter's row must exist first, because the source row refers to it by foreign key.
  rows.run(`INSERT INTO achievement_counters VALUES (${SCOPE_VALUES}, @kind, 0) ON CONFLICT DO NOTHING`, {
    kind,
  });
  const isNew = rows.run(
    `INSERT INTO achievement_counter_sources VALUES (${SCOPE_VALUES}, @kind, @sourceId) ON CONFLICT DO NOTHING`,
    { kind, sourceId },
  );
  // A source seen before leaves the counter as it was.
  if (!isNew) return false;
  rows.run(`UPDATE achievement_counters SET value = @value WHERE ${IN_SCOPE} AND counter_kind = @kind`, {
    kind,
    value,
  });
  for (const key of COUNTED_TOWARDS[kind]) raiseProgress(rows, key, value, at);
  return true;
}

/** Progress never falls. Returns whether it rose. */
export function raiseProgress(rows: ScopeRows, key: ProgressKey, reached: number, at: string): boolean {
  // Zero creates no row. Above the target the value is cut: with a target of 10, a reached 12 is
  // stored as 10, and a later 13 changes nothing since 10 is not above 10.
  if (reached === 0) return false;
  return rows.run(
    `INSERT INTO achievement_progress VALUES (${SCOPE_VALUES}, @key, @value, @at)
     ON CONFLICT DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at WHERE excluded.value > value`,
    { key, value: Math.min(reached, PROGRESS_TARGETS[key]), at },
  );
}
