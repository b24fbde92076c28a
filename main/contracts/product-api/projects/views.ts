/*
 * Turns untyped data into the project views that lists and commands return. Each project passes
 * through a record of field rules and then through two checks across fields, and the list parser
 * and the mutation parser both reuse that path, so a project obeys the same rules wherever it
 * arrives. Members are read by a function of their own, because a member is a person with a role
 * added.
 */
import { parsePersonView, type PersonView } from '../people/people.ts';
import {
  ProductContractError,
  asRecord,
  distinct,
  idOf,
  list,
  named,
  nullable,
  nullableId,
  oneOf,
  openText,
  optional,
  parseBoolean,
  parseId,
  parsePositiveRevision,
  parseTimestamp,
  record,
  text,
  whole,
} from '../primitives/index.ts';
import {
  MAX_PROJECTS,
  MAX_PROJECT_HANDOVER_ITEMS,
  MAX_PROJECT_MEMBERS,
  PROJECT_KINDS,
  parseProjectIcon,
  parseProjectName,
  parseProjectRole,
  type ProjectRole,
} from './values.ts';

export type ProjectMember = PersonView & { readonly role: ProjectRole };

export function parseProjectMember(value: unknown): ProjectMember {
  // The role is split off so that the person parser receives only the person's own fields. It is
  // joined on again after both parts are read, and a member without one is refused as an invalid
  // role.
  const { role, ...person } = asRecord(value);
  return { ...parsePersonView(person), role: parseProjectRole(role) };
}

/**
 * The member count is not compared with the list, which may hold fewer people than the project
 * has.
 */
const readProject = record({
  kind: named('project kind', oneOf(PROJECT_KINDS)),
  workspace: nullable(
    record({
      label: named('project workspace label', text(240)),
      /** Null while the folder is not shared. */
      sharedId: named('project workspace', nullableId),
    }),
  ),
  members: distinct('project members repeat a person', list(parseProjectMember, MAX_PROJECT_MEMBERS), idOf),
  /** Only in a list, for a project with more people than are listed. */
  memberCount: optional(named('project member count', whole(0))),
  counts: record({
    openTasks: named('open tasks', whole(0)),
    needsMe: named('tasks that need you', whole(0)),
    workflows: whole(0),
  }),
  id: named('project id', parseId),
  name: parseProjectName,
  icon: parseProjectIcon,
  memoryEnabled: named('project memoryEnabled', parseBoolean),
  brief: named('project brief', openText(4000)),
  createdBy: named('project creator', parseId),
  revision: parsePositiveRevision,
  createdAt: named('project createdAt', parseTimestamp),
  updatedAt: named('project updatedAt', parseTimestamp),
  /** The role of the member who looks at it. */
  role: parseProjectRole,
});
export type ProjectView = ReturnType<typeof readProject>;

export function parseProjectView(value: unknown): ProjectView {
  const project = readProject(value);
  // Both sides have to agree: shared needs a workspace and private needs null. For a shared
  // project with null the comparison is true against false, so it is refused.
  if ((project.kind === 'shared') !== (project.workspace !== null)) {
    throw new ProductContractError('project workspace does not match its kind');
  }
  // Tasks that need the member are a part of the open ones: 2 of 2 passes and 3 of 2 does not.
  if (project.counts.needsMe > project.counts.openTasks) {
    throw new ProductContractError('project counts are inconsistent');
  }
  return project;
}

/**
 * Repeats are looked for by id after each project has been read in full, so an invalid project is
 * refused whatever its id.
 */
export const parseProjectViews = named(
  'projects',
  distinct('projects repeat a project', list(parseProjectView, MAX_PROJECTS), idOf),
);

/** Null when the command left the member without access to the project. */
export const parseProjectMutationValue = nullable(parseProjectView);
export type ProjectMutationValue = ProjectView | null;

/** The workflow templates that archiving the project would move or delete. */
export const parseProjectArchivePreview = record({
  templates: named(
    'archived project templates',
    list(
      record({
        id: named('template id', parseId),
        title: named('template title', text(512)),
        ownerName: named('template owner', text(512)),
      }),
      MAX_PROJECT_HANDOVER_ITEMS,
    ),
  ),
});
/**
 * The list is bounded by the handover limit of 5000 and not by the smaller one for automations.
 */
export type ProjectArchivePreview = ReturnType<typeof parseProjectArchivePreview>;
