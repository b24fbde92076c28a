import { normalizeScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { JsonLimits } from '../../support/canonical-json.ts';
import type { SqliteConnection, SqliteParameters, SqliteRow } from '../sqlite/connection.ts';
import { expectNullableSqliteString, expectSqliteNumber } from '../sqlite/row-readers.ts';

/** Every statement names its scope: as a condition, or as the first two values of a row. */
export const IN_SCOPE = 'account_id = @accountId AND organization_id = @organizationId';
export const SCOPE_VALUES = '@accountId, @organizationId';

export const STORED_JSON_LIMITS: JsonLimits = { maximumBytes: 4096, maximumDepth: 4, maximumKeys: 64 };

type Watermark = 'compacted_before' | 'action_compacted_before';

export interface AchievementChange {
  readonly revision: number;
  readonly newlyUnlocked: readonly string[];
}

/** The achievement database as one scope sees it. */
export class ScopeRows {
  readonly #connection: SqliteConnection;
  readonly scope: LocalDataScope;

  constructor(connection: SqliteConnection, scope: LocalDataScope) {
    this.#connection = connection;
    this.scope = normalizeScope(scope);
  }

  get(sql: string, parameters?: SqliteParameters): SqliteRow | undefined {
    return this.#connection.get(sql, { ...this.scope, ...parameters });
  }

  all(sql: string, parameters?: SqliteParameters): readonly SqliteRow[] {
    return this.#connection.all(sql, { ...this.scope, ...parameters });
  }

  /** Returns whether a row changed. */
  run(sql: string, parameters?: SqliteParameters): boolean {
    return this.#connection.run(sql, { ...this.scope, ...parameters }).changes > 0;
  }

  /** One transaction, in which the scope's own row exists. */
  write<Value>(operation: () => Value): Value {
    return this.#connection.transaction(() => {
      this.run(
        `INSERT OR IGNORE INTO achievement_scopes (account_id, organization_id) VALUES (${SCOPE_VALUES})`,
      );
      return operation();
    });
  }

  get own(): SqliteRow | undefined {
    return this.get(`SELECT * FROM achievement_scopes WHERE ${IN_SCOPE}`);
  }

  get revision(): number {
    const { own } = this;
    return own ? expectSqliteNumber(own, 'revision') : 0;
  }

  /** Raises the revision when the member can see a difference. */
  change(isVisible: boolean, newlyUnlocked: readonly string[] = []): AchievementChange {
    if (isVisible || newlyUnlocked.length > 0) {
      this.run(`UPDATE achievement_scopes SET revision = revision + 1 WHERE ${IN_SCOPE}`);
    }
    return { revision: this.revision, newlyUnlocked };
  }

  /** What started at or before a watermark may have been compacted away, and counts as seen. */
  isCompacted(watermark: Watermark, startedAt: string): boolean {
    const { own } = this;
    return startedAt <= ((own && expectNullableSqliteString(own, watermark)) ?? '');
  }

  /** Deletes all but the newest rows, and moves the watermark past them. */
  compact(rule: { table: string; id: string; where: string; keep: number; watermark: Watermark }): void {
    const { table, id, where, keep, watermark } = rule;
    const removed = this.all(
      `DELETE FROM ${table} WHERE ${IN_SCOPE} AND ${id} IN (
         SELECT ${id} FROM ${table} WHERE ${IN_SCOPE} AND ${where}
         ORDER BY started_at DESC, ${id} DESC LIMIT -1 OFFSET ${keep}
       ) RETURNING started_at`,
    );
    for (const row of removed) {
      this.run(
        `UPDATE achievement_scopes SET ${watermark} = max(coalesce(${watermark}, ''), @startedAt) WHERE ${IN_SCOPE}`,
        { startedAt: expectNullableSqliteString(row, 'started_at') },
      );
    }
  }
}
