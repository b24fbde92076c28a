/*
 * Makes SQLite files with a given number of generated tasks and opens them as the local data that
 * product code reads. copyOf fills a file on the first request and afterwards returns its path,
 * while openCopy gives access to a file, both for the filling and for a later reader. The filling
 * takes one generation from its beginning, through a single page with all tasks, to its
 * activation. All files lie in one temporary folder, which is removed when the process exits.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import type { JsonValue } from '../../main/contracts/values/json.ts';
import { AutomationStore } from '../../main/local-data/automations.ts';
import { DEFAULT_SQLITE_CACHE_LIMITS } from '../../main/local-data/cache/limits.ts';
import { SqliteLocalCacheRepository } from '../../main/local-data/cache.ts';
import { SqliteDeviceStateRepository } from '../../main/local-data/device-state.ts';
import { applyLocalDataMigrations } from '../../main/local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../../main/local-data/sqlite.ts';
import type { LocalDataAccess } from '../../main/product/context/local-data.ts';
import { SCOPE, taskRow } from '../../main/product/testing/application.ts';
import { UPDATED } from '../../main/product/testing/local-data.ts';

const DAY_MS = 86_400_000;
const OWN = 1_000;
const COLLEAGUE = '22222222-2222-4222-8222-222222222222';
const DESCRIPTION = 'Ask the forwarder for the papers. '.repeat(8);
const shared = { organizationId: SCOPE.organizationId, revision: 1, updatedAt: UPDATED };

/** Of ten tasks in a mixed copy; the rest are open. */
const MIX: readonly object[] = [
  { status: 'completed' },
  { status: 'completed' },
  { status: 'completed' },
  { status: 'cancelled' },
  { status: 'completed', archived_at: UPDATED },
  { scheduled_for: '2030-01-01T08:00:00.000Z' },
  { status: 'needs_input', execution_type: 'agent' },
];

type Content = 'open' | 'mixed';

const made = new Map<string, string>();
let folder: string | undefined;

/** The file of a copy with this many tasks. Making a large one takes seconds, so each is made once. */
export function copyOf(size: number, content: Content = 'open'): string {
  const name = `${size}-${content}`;
  let file = made.get(name);
  if (file === undefined) {
    folder ??= makeFolder();
    file = path.join(folder, `${name}.sqlite`);
    const copy = openCopy(file);
    fillCopy(copy, size, content);
    copy.connection.close();
    // Noted only after the filling and closing, so a copy that failed halfway is not handed out as
    // a finished one.
    made.set(name, file);
  }
  return file;
}

function makeFolder(): string {
  const created = mkdtempSync(path.join(tmpdir(), 'ostrel-bench-'));
  // Removed synchronously, because an exit listener cannot wait for asynchronous work.
  process.once('exit', () => rmSync(created, { recursive: true, force: true }));
  return created;
}

export function openCopy(file: string): LocalDataAccess & { readonly connection: SqliteConnection } {
  const connection = SqliteConnection.open(file);
  // Runs on each opening and before the repositories are made, since a new file has no tables yet.
  applyLocalDataMigrations(connection);
  // fillCopy puts all its tasks into one page, so the limit for a page has to reach the size of
  // the largest copy.
  const limits = { ...DEFAULT_SQLITE_CACHE_LIMITS, maximumPageRecords: 100_000 };
  const cache = new SqliteLocalCacheRepository(connection, limits);
  return {
    scope: SCOPE,
    cache,
    deviceState: new SqliteDeviceStateRepository(connection),
    automationStore: new AutomationStore(connection),
    connection,
  };
}

/** A thousand of the tasks are the member's own. */
function fillCopy({ cache, scope }: LocalDataAccess, size: number, content: Content): void {
  const generation = { scope, generationId: 'generation-1' };
  // Given both when the generation begins and when it is activated: a new copy has no active
  // generation that this one would replace.
  const nothingBefore = { expectedActiveGenerationId: null };
  cache.beginGeneration({ ...generation, ...nothingBefore, mode: 'bootstrap', createdAt: UPDATED });
  const records = Array.from({ length: size }, (_, number) => {
    // The due days run over 400 days and then begin again, so task 400 is due on the same day as
    // task 0.
    const due_on = new Date(Date.parse(UPDATED) + (number % 400) * DAY_MS).toISOString().slice(0, 10);
    // Spreads the member's tasks evenly. With 100,000 tasks the quotient is 100, so tasks 0, 100,
    // 200 and so on are the member's; with 1,000 it is 1 and every task is.
    const owner_id = number % (size / OWN) < 1 ? SCOPE.accountId : COLLEAGUE;
    // Counts in blocks of that same quotient, so the member's own tasks go through the whole mix.
    // With 100,000 tasks, 500 to 599 have index 5 and are scheduled; by the bare number every own
    // task would get index 0. Indexes 7 to 9 lie past the end of MIX and add nothing.
    const state = content === 'mixed' ? MIX[Math.floor(number / (size / OWN)) % 10] : undefined;
    const payload = taskRow(number, { owner_id, due_on, description: DESCRIPTION, ...state });
    // In a mixed copy the tasks were changed in another order than they were made.
    const age = content === 'mixed' ? ((number * 7_919) % size) * 1_000 : 0;
    return {
      ...shared,
      updatedAt: new Date(Date.parse(UPDATED) - age).toISOString(),
      id: payload.id,
      payload: payload as JsonValue,
    };
  });
  const revisions = { baseRemoteRevision: 0, targetRemoteRevision: 1 };
  const page = { collection: 'tasks', pageNumber: 1, tombstones: [], nextCursor: null, done: true };
  cache.applyPage({ ...generation, ...revisions, ...page, records });
  const expectedCollectionRevisions = { tasks: 1 };
  cache.activateGeneration({
    ...generation,
    ...nothingBefore,
    expectedCollectionRevisions,
    activatedAt: UPDATED,
  });
}
