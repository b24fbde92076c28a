/*
 * Exercises the project parsers with small valid samples and with variations that each break one
 * rule. Accepted samples are compared with the parser's result, which shows that values come back
 * unchanged; refused ones are matched by message, which shows that the intended rule caught them.
 * The samples are shared constants, and the cases spread them into new objects instead of changing
 * them.
 */
import { expect, test } from 'vitest';
import { ids, person } from '../testing/samples.ts';
import { parseProjectAutomations } from './automations.ts';
import { parseProjectCommand } from './commands.ts';
import { parseProjectFileSearchView, parseProjectFilesView } from './files.ts';
import { parseProjectFolderLink } from './members.ts';
import { parseProjectMoveDestination, parseProjectMoveProgress } from './moves.ts';
import { parseProjectUpgradeReport } from './upgrade-report.ts';
import { parseProjectFilePath, parseProjectIcon, parseProjectMoveIds, parseProjectName } from './values.ts';
import { parseProjectMutationValue, parseProjectViews } from './views.ts';

const time = '2026-03-02T08:00:00Z';
/**
 * Valid but close to the limits: needsMe equals openTasks, so raising it by one breaks the rule,
 * and the spaces around the name show that parsing does not trim it.
 */
const project = {
  id: ids.task,
  kind: 'shared',
  name: ' Close ',
  icon: 'folder-open',
  memoryEnabled: true,
  brief: '',
  workspace: { label: 'Close', sharedId: null },
  createdBy: ids.user,
  revision: 1,
  createdAt: time,
  updatedAt: time,
  members: [{ ...person, role: 'manager' }],
  role: 'manager',
  counts: { workflows: 0, openTasks: 2, needsMe: 2 },
};

// The comparison with toEqual ignores keys whose value is undefined, so it does not tell a missing
// optional field from one set to undefined.
test('a project passes as it came, and a command may leave none', () => {
  expect(parseProjectViews([project])).toEqual([project]);
  expect(parseProjectMutationValue(null)).toBeNull();
});

// Each change replaces whole top-level fields, because the spread is shallow. That is why the
// counts case copies the old counts before setting needsMe to 3 against 2 open tasks. The first
// two cases break the same rule from both sides: shared without a workspace, and private with one.
test.each<[Record<string, unknown>, string]>([
  [{ workspace: null }, 'project workspace does not match its kind'],
  [{ kind: 'private' }, 'project workspace does not match its kind'],
  [{ members: [project.members[0], project.members[0]] }, 'project members repeat a person'],
  [{ members: [person] }, 'project role is invalid'],
  [{ counts: { ...project.counts, needsMe: 3 } }, 'project counts are inconsistent'],
])('a project with %o is refused', (change, message) => {
  expect(() => parseProjectViews([{ ...project, ...change }])).toThrow(message);
});

// The reads are wrapped in functions so that they throw inside the assertion and not while the
// table is built. The name of mixed white space trims to nothing. The icon "lock" fits the pattern
// but is reserved, while "a--b" fails the pattern itself. A lone ".." is stopped by the rule for
// names, whereas ".git" is a valid name that only the path refuses. The list of 65 names is one
// above the depth limit.
test.each<[() => unknown, string]>([
  [() => parseProjectViews([project, project]), 'projects repeat a project'],
  [() => parseProjectName(' \u2003\n'), 'project name is invalid'],
  [() => parseProjectIcon('lock'), 'project icon is invalid'],
  [() => parseProjectIcon('a--b'), 'project icon is invalid'],
  [() => parseProjectFilePath(['..']), 'project file name is invalid'],
  [() => parseProjectFilePath(['a/b']), 'project file name is invalid'],
  [() => parseProjectFilePath(['a', '.git']), 'project file path is invalid'],
  [() => parseProjectFilePath(Array.from({ length: 65 }, () => 'a')), 'exceeds its item limit'],
  [
    () => parseProjectMoveIds([ids.task, ids.task.toUpperCase()], 'moved templates'),
    'moved templates repeat an item',
  ],
])('a project value is refused: %#', (read, message) => {
  expect(read).toThrow(message);
});

/**
 * Spread into commands that act on an existing project; the create command does without it.
 */
const versioned = { projectId: ids.task, expectedRevision: 1 };
const folder = { kind: 'existing_folder', workspaceHandleId: 'workspace_handle' };
const newcomer = { userId: ids.user, role: 'viewer' };
const { name, icon, memoryEnabled, brief } = project;
/**
 * The second member's id differs from the first only in letter case and is accepted as another
 * person. Ids in a move are compared without regard to case, so the two checks are not
 * interchangeable.
 */
const create = {
  kind: 'create',
  name,
  icon,
  memoryEnabled,
  brief,
  workspace: folder,
  members: [newcomer, { ...newcomer, userId: ids.user.toUpperCase() }],
};
const handover = {
  defaultRecipientId: null,
  assignments: [{ kind: 'task', id: ids.task, recipientId: ids.user }],
};

// In the move command, kind has to follow the spread of create, which would otherwise overwrite
// it. Its entry ".env" shows that a move may take along a name with a leading dot, though a file
// path may not contain one.
test('a project command carries exactly what its kind needs', () => {
  for (const command of [
    create,
    { ...versioned, kind: 'set_member', userId: ids.user, role: null, handover: null },
    { ...versioned, kind: 'leave', handover },
    { ...versioned, kind: 'archive', templates: null },
    {
      ...versioned,
      ...create,
      kind: 'move',
      moveId: ids.workflow,
      entries: ['.env', 'Plan.pdf'],
      templates: [],
      automations: [],
    },
  ]) {
    expect(parseProjectCommand(command)).toEqual(command);
  }
});

// The repeated member here is the very same object twice, so the ids match to the letter. The
// assignment case likewise repeats one kind and id, and rebuilds handover so that the shared
// sample stays whole.
test.each<[Record<string, unknown>, string]>([
  [{ kind: 'delete', extra: 1 }, 'project command is invalid'],
  [{ ...versioned, kind: 'leave', handover: null, templates: null }, 'Unexpected field: templates'],
  [{ ...create, workspace: { kind: 'cloud', extra: 1 } }, 'workspace source is invalid'],
  [{ ...create, workspace: { ...folder, workspaceHandleId: '/home/ann' } }, 'workspace handle is invalid'],
  [{ ...create, members: [newcomer, newcomer] }, 'project members repeat a person'],
  [
    {
      ...versioned,
      kind: 'leave',
      handover: { ...handover, assignments: [handover.assignments[0], handover.assignments[0]] },
    },
    'handover assignments repeat an item',
  ],
])('%o is no project command', (command, message) => {
  expect(() => parseProjectCommand(command)).toThrow(message);
});

/**
 * A size of 0 and an unknown time are both accepted, which makes this the barest valid entry.
 */
const entry = { name: 'Plan.pdf', kind: 'file', modifiedAt: null, size: 0 };
/**
 * Describes the top of a folder, as the path is empty. Its two names differ only in case, and the
 * empty label is accepted as well.
 */
const files = {
  projectId: ids.task,
  folderLabel: '',
  path: [],
  available: true,
  entries: [entry, { ...entry, name: 'plan.pdf', cloudOnly: true }],
  truncated: false,
};
const copy = { service: 'onedrive', checkedAt: null };
const recovery = { workspaceId: 'w', displayName: 'Close', revision: 1, availability: 'missing' };

test('a folder is shown as it is, or with what reconnects it', () => {
  for (const view of [files, { ...files, copy }, { ...files, available: false, entries: [], recovery }]) {
    expect(parseProjectFilesView(view)).toEqual(view);
  }
});

// Setting available to false alone leaves the two entries in place, so the rule on entries fires
// first. The case with a copy therefore empties the list, or it would never reach the rule it is
// meant for.
test.each<[Record<string, unknown>, string]>([
  [{ available: false }, 'an unavailable project folder has no entries'],
  [{ recovery }, 'an available project folder needs no recovery'],
  [{ available: false, entries: [], copy }, "only an available folder can be Ostrel's copy"],
  [{ entries: [entry, entry] }, 'project files repeat a name'],
  [{ entries: [{ ...entry, cloudOnly: false }] }, 'only a file can be in the cloud only'],
  [{ entries: [{ ...entry, kind: 'folder', cloudOnly: true }] }, 'only a file can be in the cloud only'],
])('a folder with %o is refused', (change, message) => {
  expect(() => parseProjectFilesView({ ...files, ...change })).toThrow(message);
});

/**
 * One listed clash against a count of 500 stands for a list that shows only its beginning.
 */
const destination = { folderName: 'New', existingItems: 1, clashes: ['a/b'], clashCount: 500 };
const suggestion = { workspaceHandleId: 'workspace_handle', match: 'same_name' };

// These samples are well formed field by field and fail only on a repeated handle, an empty match
// path or two numbers that disagree.
test.each<[() => unknown, string]>([
  [() => parseProjectMoveProgress({ moveId: ids.task, copied: 2, total: 1 }), 'files copied is invalid'],
  [() => parseProjectMoveDestination({ ...destination, clashCount: 0 }), 'clash count is inconsistent'],
  [
    () =>
      parseProjectFolderLink({
        projectId: ids.task,
        recordedHere: true,
        suggestions: [suggestion, suggestion],
      }),
    'folder suggestions repeat a workspace',
  ],
  [
    () =>
      parseProjectFileSearchView({
        projectId: ids.task,
        query: 'a',
        truncated: false,
        matches: [{ path: [], kind: 'file', modifiedAt: null, size: null }],
      }),
    'a match names an entry',
  ],
])('an inconsistent answer is refused: %#', (read, message) => {
  expect(read).toThrow(message);
});

// Marks the accepted side of the same rules: a count above the list's length, progress of 0 out of
// 0, and null for a folder link or an upgrade report.
test('an answer about a move or a folder may be empty or only begin the list', () => {
  expect(parseProjectMoveDestination(destination)).toEqual(destination);
  expect(parseProjectMoveProgress({ moveId: ids.task, copied: 0, total: 0 }).total).toBe(0);
  expect(parseProjectFolderLink(null)).toBeNull();
  expect(parseProjectUpgradeReport(null)).toBeNull();
});

const automation = {
  id: ids.task,
  templateBranchId: ids.task,
  templateKind: 'task_template',
  anchorDate: '2026-03-02',
  effectiveAt: time,
  templateSnapshot: null,
  title: 'Weekly report',
  ownerId: ids.user,
  reviewerId: null,
  revision: 1,
  active: true,
  schedule: { kind: 'weekly', every: 1, days: [1], time: '09:00' },
  timeZone: 'Europe/Lisbon',
  nextRunAt: null,
  dueAfterDays: null,
  dueDayKind: 'calendar',
  projectId: ids.task,
  ownerName: 'Ann Lee',
  editable: true,
  runMode: 'each_member',
  ownCopy: { id: ids.task, revision: 1, paused: false },
};

// Taking projectId out by destructuring leaves an otherwise complete automation, so the first
// refusal can come only from the missing project. The other two add a field to the full sample.
test('a project automation is an automation with what the project adds', () => {
  expect(parseProjectAutomations([automation])).toEqual([automation]);
  const { projectId: _, ...homeless } = automation;
  for (const [value, message] of [
    [homeless, 'project automation has no project'],
    [{ ...automation, surprise: 1 }, 'project automation is invalid'],
    [{ ...automation, runnerApprovals: {} }, 'runner approvals are invalid'],
  ] as const) {
    expect(() => parseProjectAutomations([value])).toThrow(message);
  }
});
