import {
  distinct,
  list,
  named,
  nullable,
  oneOf,
  openText,
  parseBoolean,
  parsePositiveRevision,
  parseUuid,
  record,
  variants,
} from '../primitives/index.ts';
import {
  MAX_PROJECT_HANDOVER_ASSIGNMENTS,
  parseProjectIcon,
  parseProjectMoveIds,
  parseProjectMoveNames,
  parseProjectName,
  parseProjectRole,
  parseWorkspaceHandle,
} from './values.ts';

const MAX_NEW_MEMBERS = 200;

/** The folder of this computer that becomes the project's. */
export const parseProjectWorkspaceSource = variants('workspace source', {
  existing_folder: { workspaceHandleId: parseWorkspaceHandle },
});
export type ProjectWorkspaceSource = ReturnType<typeof parseProjectWorkspaceSource>;

/** The people that a project starts with besides its creator. */
export const parseNewProjectMembers = named(
  'project members',
  distinct(
    'project members repeat a person',
    list(record({ userId: named('project member', parseUuid), role: parseProjectRole }), MAX_NEW_MEMBERS),
    ({ userId }) => userId,
  ),
);

const parseRecipient = named('handover recipient', parseUuid);

/** Who gets the items of a member that leaves. */
export const parseProjectHandover = nullable(
  record({
    assignments: named(
      'handover assignments',
      distinct(
        'handover assignments repeat an item',
        list(
          record({
            kind: named('handover item kind', oneOf(['task', 'automation'])),
            id: named('handover item', parseUuid),
            recipientId: parseRecipient,
          }),
          MAX_PROJECT_HANDOVER_ASSIGNMENTS,
        ),
        ({ kind, id }) => `${kind}:${id}`,
      ),
    ),
    /** Gets whatever is not assigned. */
    defaultRecipientId: nullable(parseRecipient),
  }),
);
export type ProjectHandover = ReturnType<typeof parseProjectHandover>;

const versioned = { projectId: parseUuid, expectedRevision: parsePositiveRevision };
const description = {
  name: parseProjectName,
  icon: parseProjectIcon,
  memoryEnabled: named('project memoryEnabled', parseBoolean),
  brief: named('project brief', openText(4000)),
};
const start = { workspace: parseProjectWorkspaceSource, members: parseNewProjectMembers };

export const parseProjectCommand = variants('project command', {
  create: { ...description, ...start },
  update: { ...versioned, ...description },
  /** Without a role the person leaves the project. */
  set_member: {
    ...versioned,
    userId: parseUuid,
    role: nullable(parseProjectRole),
    handover: parseProjectHandover,
  },
  leave: { ...versioned, handover: parseProjectHandover },
  /** The choice is what becomes of the project's workflow templates. */
  archive: { ...versioned, templates: named('project templates', nullable(oneOf(['move', 'delete']))) },
  /** Names this computer's copy of a shared project's folder. */
  link_folder: { ...versioned, workspace: parseProjectWorkspaceSource },
  /** Makes a new project of a part of this one. A repeated command with the same `moveId` is the same move. */
  move: {
    ...versioned,
    moveId: parseUuid,
    ...description,
    ...start,
    entries: parseProjectMoveNames,
    templates: named('moved templates', parseProjectMoveIds),
    automations: named('moved automations', parseProjectMoveIds),
  },
});
export type ProjectCommand = ReturnType<typeof parseProjectCommand>;
