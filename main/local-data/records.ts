/** What the stored cloud rows become for the product services. */
export {
  booleanValue,
  enumValue,
  jsonRecord,
  nullableString,
  nullableTimestamp,
  requiredNumber,
  requiredString,
  requiredTimestamp,
} from './records/fields.ts';
export {
  PROJECT_ID_PATTERN,
  libraryBranchFromCache,
  libraryShareFromCache,
  projectOf,
  taskFromCache,
  workflowFromCache,
  workflowMembershipFromCache,
  workflowTemplateFromCache,
} from './records/mappers.ts';
export type { StoredRecord, StoredWorkflowTemplate } from './records/mappers.ts';
export {
  buildWorkflowFamilies,
  listMirrorProjects,
  mirrorProjectEntry,
  projectFromCache,
  projectMemberFromCache,
  readMirrorProjects,
} from './records/projects.ts';
export type {
  MirrorAccess,
  MirrorProjects,
  MirroredProject,
  MirroredProjectMember,
  ProjectEntry,
} from './records/projects.ts';
export { createMirrorProjectDirectory } from './records/project-directory.ts';
export type { MirrorProjectDirectory } from './records/project-directory.ts';
export { taskUpdateLocalState } from './records/task-updates.ts';
