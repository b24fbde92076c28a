import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { resolveContainedPath } from '../../support/storage-path.ts';
import { prepareOrganizationCacheLocation } from '../scope/folders.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { applyAchievementMigrations } from './migrations.ts';
import { SqliteAchievementRepository } from './repository.ts';

/** One object for as long as the scope's achievements are open. */
export interface AchievementAccess {
  readonly scope: LocalDataScope;
  readonly repository: SqliteAchievementRepository;
}

export interface OpenAchievements extends AchievementAccess {
  readonly connection: SqliteConnection;
}

interface AchievementPlace {
  readonly cacheRoot: string;
  readonly openConnection: (file: string) => SqliteConnection;
}

/** The database lies apart from the organization's copy: no sign-out or purge removes it. */
export async function openAchievements(
  { cacheRoot, openConnection }: AchievementPlace,
  scope: LocalDataScope,
): Promise<OpenAchievements> {
  const root = resolveContainedPath(cacheRoot, 'achievements');
  const { databasePath } = await prepareOrganizationCacheLocation({ root, scope, schemaVersion: 1 });
  const connection = openConnection(databasePath);
  try {
    applyAchievementMigrations(connection);
    return { scope, connection, repository: new SqliteAchievementRepository(connection) };
  } catch (error) {
    connection.close();
    throw error;
  }
}
