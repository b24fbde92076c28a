/*
 * Describes the calls on projects: their views, commands, build list, automation runners, moves
 * and files. Payloads are read first, then args spreads the named fields into positional
 * arguments, and the value reader checks what the method returns. Every entry is optional and
 * takes its fallback from one shared object, so a missing project service gives the same answer
 * everywhere. Two small builders cover the frequent shapes, a project alone and a project with a
 * file path; the other entries are written out in full.
 */
import { BUILD_LIST_MAX } from '../../boards/build-overview.ts';
import { parseBuildOverview } from '../boards/views.ts';
import {
  ProductContractError,
  list,
  named,
  nullable,
  oneOf,
  optional,
  parseBoolean,
  parseEmptyPayload,
  parseNullProductValue,
  parsePositiveRevision,
  parseUuid,
  record,
  type Reader,
} from '../primitives/index.ts';
import { AUTOMATION_RUN_MODES, parseProjectAutomations } from '../projects/automations.ts';
import { parseProjectCommand } from '../projects/commands.ts';
import {
  parseProjectFileQuery,
  parseProjectFileSearchView,
  parseProjectFilesView,
} from '../projects/files.ts';
import {
  parseProjectFolderLink,
  parseProjectHandoverPreview,
  parseProjectWorkspaceLinks,
} from '../projects/members.ts';
import { parseProjectMoveDestination, parseProjectMovePreview } from '../projects/moves.ts';
import { parseProjectUpgradeReport } from '../projects/upgrade-report.ts';
import {
  parseProjectArchivePreview,
  parseProjectMutationValue,
  parseProjectView,
  parseProjectViews,
} from '../projects/views.ts';
import { parseProjectFilePath, parseProjectMoveNames, parseWorkspaceHandle } from '../projects/values.ts';
import { optionalOperation } from './operation.ts';
import { unavailableProjects } from './unavailable.ts';

/**
 * Spread into the entries below so that they cannot drift apart. The const assertion keeps the
 * flag typed as the literal true instead of boolean.
 */
const absent = { unserved: () => unavailableProjects, unservedWhenNull: true } as const;

const parseProject = record({ projectId: parseUuid });
const parseProjectFile = record({ projectId: parseUuid, path: parseProjectFilePath });

/**
 * Builds an entry whose only input is a project id, passed on as the single argument. Method is
 * inferred as a literal such as 'loadProject', so optionalOperation receives the exact name in its
 * type and not just string.
 */
function ofProject<const Method extends string, Value>(method: Method, value: Reader<Value>) {
  return optionalOperation(parseProject, {
    method,
    args: ({ projectId }) => [projectId],
    value,
    ...absent,
  });
}

/**
 * Works as ofProject does, but the path is read as well and follows the project id in the
 * arguments. Listing, opening, revealing and copying a path differ only in method name and answer.
 */
function ofFile<const Method extends string, Value>(method: Method, value: Reader<Value>) {
  return optionalOperation(parseProjectFile, {
    method,
    args: ({ projectId, path }) => [projectId, path],
    value,
    ...absent,
  });
}

/**
 * Reads the fields one by one; the rule that ties runMode to runnerId needs both values and is
 * left to parseRunner.
 */
const readRunner = record({
  runMode: oneOf(AUTOMATION_RUN_MODES),
  runnerId: nullable(parseUuid),
  projectId: parseUuid,
  automationId: parseUuid,
  expectedRevision: parsePositiveRevision,
});

function parseRunner(value: unknown) {
  const choice = readRunner(value);
  // A runner id must be present exactly when the mode is 'one_person'. With 'one_person' and null
  // the test is true !== false and throws; with another mode and an id it is false !== true and
  // throws too. The remaining two pairings pass.
  if ((choice.runMode === 'one_person') !== (choice.runnerId !== null)) {
    throw new ProductContractError('runnerId is invalid');
  }
  return choice;
}

function parseQuery(value: unknown): string {
  const query = parseProjectFileQuery(value);
  // Trimming serves the test only: a query of three spaces is refused, while one with words keeps
  // its outer spaces in the returned text.
  if (query.trim() === '') throw new ProductContractError('project file query is empty');
  return query;
}

export const projectOperations = {
  'projects.list': optionalOperation(parseEmptyPayload, {
    method: 'listProjects',
    value: parseProjectViews,
    ...absent,
  }),
  'projects.load': ofProject('loadProject', parseProjectView),
  'projects.execute': optionalOperation(record({ command: parseProjectCommand }), {
    method: 'executeProject',
    args: ({ command }) => [command],
    value: parseProjectMutationValue,
    command: true,
    ...absent,
  }),
  'projects.handoverPreview': optionalOperation(record({ projectId: parseUuid, userId: parseUuid }), {
    method: 'previewProjectHandover',
    args: ({ projectId, userId }) => [projectId, userId],
    value: parseProjectHandoverPreview,
    ...absent,
  }),
  'projects.archivePreview': ofProject('previewProjectArchive', parseProjectArchivePreview),
  'projects.workspaceLinks': ofProject('listProjectWorkspaceLinks', parseProjectWorkspaceLinks),
  'projects.automations': ofProject('listProjectAutomations', parseProjectAutomations),
  'projects.build': optionalOperation(record({ projectId: parseUuid, fresh: optional(parseBoolean) }), {
    method: 'loadProjectBuild',
    // A payload without fresh counts as false, so the method gets two arguments either way.
    args: ({ projectId, fresh = false }) => [projectId, fresh],
    value: parseBuildOverview,
    ...absent,
  }),
  'projects.buildList.set': optionalOperation(
    record({
      projectId: parseUuid,
      expectedRevision: parsePositiveRevision,
      workflowFamilies: named('Build list', list(named('workflowFamily', parseUuid), BUILD_LIST_MAX)),
    }),
    {
      method: 'setProjectBuildList',
      // Arguments go by position: project, expected revision, then the families. The answer is a
      // single positive revision, not the changed list.
      args: ({ projectId, expectedRevision, workflowFamilies }) => [
        projectId,
        expectedRevision,
        workflowFamilies,
      ],
      value: parsePositiveRevision,
      command: true,
      ...absent,
    },
  ),
  'projects.automationRunner.set': optionalOperation(parseRunner, {
    method: 'setProjectAutomationRunner',
    // The project id is split off and the rest stays one object with runMode, runnerId,
    // automationId and expectedRevision. A field added to readRunner would therefore reach the
    // method without a change here.
    args: ({ projectId, ...runner }) => [projectId, runner],
    value: parsePositiveRevision,
    command: true,
    ...absent,
  }),
  'projects.folderLink': ofProject('loadProjectFolderLink', parseProjectFolderLink),
  'projects.movePreview': ofProject('previewProjectMove', parseProjectMovePreview),
  'projects.moveDestination': optionalOperation(
    record({
      workspaceHandleId: parseWorkspaceHandle,
      projectId: parseUuid,
      entries: parseProjectMoveNames,
    }),
    {
      method: 'checkProjectMoveDestination',
      // The project comes first here although the payload record names the workspace handle first;
      // the method depends on this order, not on that of the record.
      args: ({ projectId, workspaceHandleId, entries }) => [projectId, workspaceHandleId, entries],
      value: parseProjectMoveDestination,
      ...absent,
    },
  ),
  'projects.cancelMove': optionalOperation(record({ moveId: parseUuid }), {
    method: 'cancelProjectMove',
    args: ({ moveId }) => [moveId],
    value: parseNullProductValue,
    ...absent,
  }),
  'projects.trashMoved': optionalOperation(record({ projectId: parseUuid, entries: parseProjectMoveNames }), {
    method: 'trashMovedOriginals',
    // The same name reader serves here and in the destination check, so both calls accept the same
    // entries.
    args: ({ projectId, entries }) => [projectId, entries],
    value: parseNullProductValue,
    ...absent,
  }),
  'projects.upgradeReport': optionalOperation(parseEmptyPayload, {
    method: 'loadProjectUpgradeReport',
    value: parseProjectUpgradeReport,
    ...absent,
  }),
  'projects.files': ofFile('listProjectFiles', parseProjectFilesView),
  'projects.openFile': ofFile('openProjectFile', parseNullProductValue),
  'projects.revealFile': ofFile('revealProjectFile', parseNullProductValue),
  'projects.copyFilePath': ofFile('copyProjectFilePath', parseNullProductValue),
  'projects.searchFiles': optionalOperation(record({ query: parseQuery, projectId: parseUuid }), {
    method: 'searchProjectFiles',
    // The query was already refused by parseQuery if blank, and it follows the project id in the
    // arguments.
    args: ({ projectId, query }) => [projectId, query],
    value: parseProjectFileSearchView,
    ...absent,
  }),
};
