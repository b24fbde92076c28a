/*
 * Reads three answers about the people of a shared project: which folder its owner could link
 * here, who has linked one, and what a leaving member would hand over. Each parser is one nested
 * declaration without a later check across fields, and its type is derived from it. Lists are
 * bounded by the shared limits, and labels wrap the parts that are read.
 */
import { parsePersonView } from '../people/people.ts';
import {
  TASK_STATUSES,
  distinct,
  list,
  named,
  nullable,
  nullableId,
  nullableText,
  nullableTimestamp,
  oneOf,
  parseBoolean,
  parseId,
  parseUuid,
  record,
  text,
} from '../primitives/index.ts';
import {
  MAX_PROJECT_FOLDER_SUGGESTIONS,
  MAX_PROJECT_HANDOVER_ITEMS,
  MAX_PROJECT_MEMBERS,
  parseProjectRole,
  parseWorkspaceHandle,
} from './values.ts';

/** How the owner of a shared project's folder can link it on this computer; null when nothing is to be linked. */
export const parseProjectFolderLink = nullable(
  record({
    /** Best first. */
    suggestions: named(
      'folder suggestions',
      distinct(
        'folder suggestions repeat a workspace',
        list(
          record({
            workspaceHandleId: parseWorkspaceHandle,
            match: named('folder match', oneOf(['same_folder', 'same_name'])),
          }),
          MAX_PROJECT_FOLDER_SUGGESTIONS,
        ),
        ({ workspaceHandleId }) => workspaceHandleId,
      ),
    ),
    projectId: parseUuid,
    /** This computer recorded the project's folder. */
    recordedHere: parseBoolean,
  }),
);
/**
 * Includes null, because the whole record is wrapped. Two suggestions for the same workspace
 * handle are refused even if their match differs, since the handle alone is the key.
 */
export type ProjectFolderLink = ReturnType<typeof parseProjectFolderLink>;

/** Whether each member has linked the shared folder somewhere. */
export const parseProjectWorkspaceLinks = named(
  'workspace links',
  distinct(
    'workspace links repeat a person',
    list(
      record({ member: parsePersonView, role: parseProjectRole, linkedAt: nullableTimestamp }),
      MAX_PROJECT_MEMBERS,
    ),
    ({ member }) => member.id,
  ),
);
/**
 * A person is keyed by id, so the same member cannot appear twice with different roles. A null
 * linkedAt is how a member without a link is listed.
 */
export type ProjectWorkspaceLinks = ReturnType<typeof parseProjectWorkspaceLinks>;

/** What a member who leaves would hand over. */
export const parseProjectHandoverPreview = record({
  tasks: named(
    'handover tasks',
    list(
      record({
        id: named('task id', parseId),
        title: named('task title', text(512)),
        status: named('task status', oneOf(TASK_STATUSES)),
        workflowId: nullableId,
        workflowTitle: nullableText(512),
        owned: parseBoolean,
        reviewing: parseBoolean,
        archived: parseBoolean,
      }),
      MAX_PROJECT_HANDOVER_ITEMS,
    ),
  ),
  automations: named(
    'handover automations',
    list(
      record({
        id: named('automation id', parseId),
        title: named('automation title', text(512)),
        active: parseBoolean,
      }),
      MAX_PROJECT_HANDOVER_ITEMS,
    ),
  ),
});
/**
 * The flags owned and reviewing are read independently, so one task can carry both. Tasks and
 * automations each have their own limit of 5000.
 */
export type ProjectHandoverPreview = ReturnType<typeof parseProjectHandoverPreview>;
