/*
 * Derives the private runtime's paths from one folder and holds the modes that seal folders and
 * files.
 */
import path from 'node:path';

export { OPENCODE_CONFIG_FILE_NAME as CONFIG_FILE_NAME } from '../../contracts/agents/engine-names.ts';

/**
 * The configuration folder is not listed because it is prepared separately, with the sealed mode.
 */
export const STATE_DIRECTORIES = ['data', 'xdg-config', 'cache', 'state', 'home', 'tmp'] as const;
/**
 * The owner can list and enter the folder but not add, rename or remove entries.
 */
export const SEALED_FOLDER_MODE = 0o500;
export const SEALED_FILE_MODE = 0o400;

export type PrivateRuntimeLayout = ReturnType<typeof privateRuntimeLayout>;

/**
 * Keeps what a later verification needs to find the file and recognize its content.
 */
export interface MaterializedConfiguration {
  readonly directory: string;
  readonly filePath: string;
  readonly sha256: string;
}

/** Where the engine of one account and organization keeps its state. */
export function privateRuntimeLayout(runtime: string) {
  const runtimeDirectory = path.resolve(runtime);
  return Object.freeze({
    runtimeDirectory,
    homeDirectory: path.join(runtimeDirectory, 'home'),
    configDirectory: path.join(runtimeDirectory, 'config'),
    globalConfigDirectory: path.join(runtimeDirectory, 'xdg-config', 'opencode'),
    databasePath: path.join(runtimeDirectory, 'data', 'opencode.db'),
  });
}
