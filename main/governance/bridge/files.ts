import { z } from 'zod';
import { absolutePath, PathSchema } from '../records/fields.ts';

export const PROJECT_FILES_LIST_MAX = 500;
export const PROJECT_FILES_FETCH_MAX = 50;

/** `root` holds the temporary folder of every chat; `directory` is this chat's own. */
export const SessionTemporaryDirectorySchema = z.strictObject({
  root: absolutePath(),
  directory: absolutePath(),
});
export type SessionTemporaryDirectory = z.infer<typeof SessionTemporaryDirectorySchema>;

export const ProjectFilePathSchema = PathSchema.refine(
  (path) => path.split(/[\\/]/).every((part) => part !== '' && part !== '.' && part !== '..'),
  'Give the path relative to the project folder, as list shows it, such as Reports/Budget.xlsx.',
);

/** The files of a project's cloud folder that are not on this computer yet. */
export const ProjectFilesListResultSchema = z.strictObject({
  files: z.array(z.strictObject({ path: PathSchema, size: z.int().min(0) })).max(PROJECT_FILES_LIST_MAX),
  truncated: z.boolean(),
});
export type ProjectFilesListResult = z.infer<typeof ProjectFilesListResultSchema>;

const fetchedPaths = z.array(z.string().max(4096)).max(PROJECT_FILES_FETCH_MAX);

export const ProjectFilesFetchResultSchema = z.strictObject({
  downloaded: fetchedPaths,
  failed: fetchedPaths,
  missing: fetchedPaths,
});
export type ProjectFilesFetchResult = z.infer<typeof ProjectFilesFetchResultSchema>;
