/** The device's copy of an organization's cloud records. */
export { SqliteLocalCacheRepository } from './cache/repository.ts';
export { CacheConflictError, CacheInvariantError } from './scope/errors.ts';
export type {
  AuthoritativeRecord,
  CacheGeneration,
  CacheRecordPage,
  CacheRecordView,
  OptimisticOverlay,
  RecordAddress,
} from './cache/records.ts';
export { TODAY_LIMIT } from './cache/tasks.ts';
export type { TaskCursor, TaskQuery, TaskRecordPage, TodayTaskQuery } from './cache/tasks.ts';
export type {
  WorkflowCardCountQuery,
  WorkflowCardCursor,
  WorkflowCardPage,
  WorkflowCardQuery,
} from './cache/cards.ts';
export type { LibraryBranchQuery, LibraryShareQuery } from './cache/library-lists.ts';
export type { ProjectCounts } from './cache/projects.ts';
export type { WorkflowPeople, WorkflowQuery, WorkflowTaskCounts } from './cache/workflows.ts';
export {
  CACHE_RECORD_BATCH_MAX_IDS,
  MAXIMUM_CACHED_PROJECTS,
  MAXIMUM_CACHED_PROJECT_MEMBERS,
  MAXIMUM_WORKFLOW_RECORDS,
} from './cache/limits.ts';
