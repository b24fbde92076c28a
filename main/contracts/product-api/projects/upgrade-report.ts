/*
 * Reads the report on what became of a member's work when projects were introduced, or null when
 * there is none to show. The report joins a list of projects, the folders that were finished and a
 * list of points that need attention. Projects are unique by id; the attention list is bounded but
 * not checked for repeats.
 */
import { parsePersonView } from '../people/people.ts';
import {
  distinct,
  exactly,
  list,
  named,
  nullable,
  oneOf,
  parseBoolean,
  parseId,
  record,
  text,
  whole,
} from '../primitives/index.ts';
import {
  MAX_PROJECT_MEMBERS,
  MAX_UPGRADE_FOLDERS,
  MAX_UPGRADE_PROJECTS,
  PROJECT_KINDS,
  parseProjectRole,
} from './values.ts';

/**
 * Serves both a project's own folders and the report's finished ones. The label is added at each
 * use, so that a refusal can name the list concerned.
 */
const folderLabels = list(text(240), MAX_UPGRADE_FOLDERS);
/**
 * Shared by a project's members and by those removed from a workflow, which gives both the same
 * limit of 2000.
 */
const people = list(parsePersonView, MAX_PROJECT_MEMBERS);

/**
 * The numbers are whole and start at 0, and none is compared with another or with the length of a
 * list.
 */
const parseUpgradedProject = record({
  projectId: named('upgrade project id', parseId),
  kind: named('project kind', oneOf(PROJECT_KINDS)),
  name: named('upgrade project name', text(120)),
  role: parseProjectRole,
  folderLabels: named('upgrade folder labels', folderLabels),
  folderRecords: named('upgrade folder records', whole(0)),
  /** The member's own devices that the report names for the project. */
  ownDevices: named('upgrade own devices', whole(0)),
  onThisDevice: named('on this device', parseBoolean),
  members: named('upgrade project members', people),
  workflows: named('upgrade workflows', whole(0)),
  openTasks: named('upgrade open tasks', whole(0)),
  finishedTasks: named('upgrade finished tasks', whole(0)),
  automations: named('upgrade automations', whole(0)),
});

/** What became of a member's work when projects came; null for who joined later. */
export const parseProjectUpgradeReport = nullable(
  record({
    projects: named(
      'upgrade projects',
      distinct(
        'upgrade projects repeat a project',
        list(parseUpgradedProject, MAX_UPGRADE_PROJECTS),
        ({ projectId }) => projectId,
      ),
    ),
    source: named('upgrade report source', oneOf(['upgrade', 'rebuilt'])),
    finishedFolders: named('upgrade finished folders', folderLabels),
    attention: named(
      'upgrade attention',
      list(
        record({
          kind: named('upgrade attention kind', exactly('shared_workflow_in_private')),
          workflowId: named('upgrade workflow id', parseId),
          workflowName: named('upgrade workflow name', text(512)),
          removed: named('upgrade removed members', people),
          reassignedTasks: named('upgrade reassigned tasks', whole(0)),
        }),
        MAX_UPGRADE_PROJECTS,
      ),
    ),
  }),
);
export type ProjectUpgradeReport = ReturnType<typeof parseProjectUpgradeReport>;
