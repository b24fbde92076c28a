/*
 * Turns database rows into unlocks and runs, and refuses values that don't fit. Unlocks are read
 * column by column, whereas a run is kept as one JSON text and normalized again on each read. The
 * unlock list, the outbox repair and the run functions all read through here.
 */
import {
  normalizedRun,
  type AchievementRun,
  type AchievementRunInput,
} from '../../contracts/achievements/runs.ts';
import { parseBoundedJson } from '../../support/canonical-json.ts';
import type { SqliteRow } from '../sqlite/connection.ts';
import { expectNullableSqliteString, expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import { STORED_JSON_LIMITS } from './scope-rows.ts';

/**
 * Serves both as the runtime check in unlockFromRow and as the source of the type, so a new class
 * needs adding only here.
 */
const SOURCE_CLASSES = ['desktop_run', 'desktop_command', 'remote_import'] as const;

export interface Unlock {
  readonly achievementKey: string;
  readonly unlockedAt: string;
  readonly sourceClass: (typeof SOURCE_CLASSES)[number];
  readonly sourceId: string | null;
  readonly catalogueVersion: number;
  readonly ruleVersion: number;
  /** When its celebration was closed. */
  readonly acknowledgedAt: string | null;
  readonly imported: boolean;
}

export function unlockFromRow(row: SqliteRow): Unlock {
  // Looking the value up gives it the narrow type without a cast, and an unknown class stops the
  // read.
  const sourceClass = SOURCE_CLASSES.find((known) => known === row['source_class']);
  if (!sourceClass) throw new TypeError('Stored achievement source class is invalid.');
  return {
    achievementKey: expectSqliteString(row, 'achievement_key'),
    unlockedAt: expectSqliteString(row, 'unlocked_at'),
    sourceClass,
    sourceId: expectNullableSqliteString(row, 'source_id'),
    catalogueVersion: expectSqliteNumber(row, 'catalogue_version'),
    ruleVersion: expectSqliteNumber(row, 'rule_version'),
    acknowledgedAt: expectNullableSqliteString(row, 'acknowledged_at'),
    imported: expectSqliteNumber(row, 'imported') === 1,
  };
}

/**
 * Stored facts pass through the same normalization as new input, so changes to those rules also
 * apply to runs that are already stored.
 */
export function parseRun(row: SqliteRow): AchievementRun {
  const stored: unknown = parseBoundedJson(expectSqliteString(row, 'facts_json'), STORED_JSON_LIMITS);
  return normalizedRun(stored as AchievementRunInput);
}
