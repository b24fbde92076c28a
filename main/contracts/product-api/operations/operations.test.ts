/*
 * Holds the operation table to its contract: the exact set of names, which rows are commands, what
 * an unserved row answers, and how payloads become arguments. The rows are called directly,
 * without a product application behind them. Names and expected results are written out by hand
 * here, so a change in a domain's rows shows up as a failure until this list is changed as well.
 */
import { expect, test } from 'vitest';
import { ids } from '../testing/samples.ts';
import { productOperations, type ProductOperationName } from './index.ts';
import type { ProductOperation } from './operation.ts';

/** What the window of every version may ask for. A name that is gone or new breaks it. */
const OPERATIONS = {
  home: 'calendar',
  mailCalendar: 'invoke',
  meetings: 'invoke',
  workflowBoards: 'request',
  people: 'search resolve cancel',
  directory: 'list',
  product: 'capabilities',
  system: 'loadRuntime refreshProductData loadUpdater installUpdate openUpdateInstaller',
  auth:
    'loadState selectOrganization signIn signInWithPassword resendVerification cancelVerification onboard signUp ' +
    'createOrganization recoverPassword signOut',
  automations: 'failures resolveFailure review decide',
  tasks:
    'recurrences saveRecurrence comments agentResources templates previewAttachment downloadAttachment ' +
    'eligibleMembers suggestTitle execute launchAgent resetAgent relaunchUnstarted list load previewCascadeReopen ' +
    'retryRemaining setPlacement',
  dependencies: 'execute',
  sharedWorkspaces: 'execute',
  workflows:
    'archive complete create eligibleMembers execute listTasks list load loadTemplateDraft history restore saveTemplate',
  projects:
    'list load execute handoverPreview archivePreview workspaceLinks automations build buildList.set ' +
    'automationRunner.set folderLink movePreview moveDestination cancelMove trashMoved upgradeReport files openFile ' +
    'revealFile copyFilePath searchFiles',
  library:
    'execute discoverSkills importSkill load list recipients shares sharesPage taskTemplate.load ' +
    'taskTemplate.materialize taskTemplate.save templates.context workflowTemplate.localLoad ' +
    'workflowTemplate.localSave workflowTemplate.load workflowTemplate.materialize workflowTemplate.save',
  achievements: 'list acknowledge',
  notifications: 'list markRead',
  integrations: 'connect disconnect tools.load tools.save list',
  onboarding: 'load complete',
  whatsNew: 'release.load release.complete',
  preferences: 'load save',
  itemNotes: 'load save',
  settings: 'load save',
  chat: 'catalog pendingApprovals approvalText',
};

// Compares the table with OPERATIONS in both directions, so an added row fails just as a removed
// one does.
test('the table holds exactly the operations that the window may ask for', () => {
  // Joins each domain with its actions: whatsNew with 'release.load' gives
  // 'whatsNew.release.load'. The actions are split at single spaces, so a string continued with a
  // plus needs its trailing space, or two names would run together.
  const names = Object.entries(OPERATIONS).flatMap(([domain, actions]) =>
    actions.split(' ').map((action) => `${domain}.${action}`),
  );
  // Guards the handwritten list itself, since a lost or repeated entry changes the count. Adding
  // an operation means raising this number too.
  expect(names).toHaveLength(121);
  // Both sides are sorted, so the order of the spreads in the table does not matter.
  expect(Object.keys(productOperations).toSorted()).toEqual(names.toSorted());
});

// A command gets an identity so that a repeat is carried out once, so a row that wrongly gains or
// loses the mark changes how repeats are handled.
test('only what changes something is a command', () => {
  // One payload does for all rows, because isCommand is called without parsing. Most rows ignore
  // it, but library.execute reads command.kind and would throw on a payload without a command.
  const payload = { command: { kind: 'fork' } };
  // The cast gives the rows one common type; their own payload types differ, so isCommand could
  // not be called on their union with this value.
  const commands = Object.entries(productOperations as unknown as Record<string, ProductOperation>)
    .filter(([, row]) => row.isCommand(payload))
    .map(([name]) => name);
  // Sorted by name, as the result is; a new command must be put in its alphabetical place.
  expect(commands.toSorted()).toEqual([
    'automations.decide',
    'library.execute',
    'library.importSkill',
    'library.taskTemplate.materialize',
    'library.taskTemplate.save',
    'library.workflowTemplate.materialize',
    'library.workflowTemplate.save',
    'projects.automationRunner.set',
    'projects.buildList.set',
    'projects.execute',
    'tasks.execute',
    'tasks.launchAgent',
    'tasks.relaunchUnstarted',
    'tasks.resetAgent',
    'tasks.saveRecurrence',
    'workflowBoards.request',
    'workflows.archive',
    'workflows.complete',
    'workflows.create',
    'workflows.execute',
    'workflows.restore',
    'workflows.saveTemplate',
  ]);
  // The same row with the one kind that only loads: the answer turns from true to false.
  const load = { command: { kind: 'load_skill_package', branchId: ids.task } } as const;
  expect(productOperations['library.execute'].isCommand(load)).toBe(false);
});

// One sample for each wording of the unavailable answer. The rows come from different domains,
// which bring their own messages.
test.each<[ProductOperationName, string]>([
  ['mailCalendar.invoke', 'This feature is unavailable.'],
  ['automations.decide', 'Automation checks are unavailable in this desktop build.'],
  ['projects.files', 'Projects are unavailable in this desktop build.'],
  ['workflows.history', 'Item history is unavailable in this desktop build.'],
  ['sharedWorkspaces.execute', 'Shared workspaces are unavailable.'],
  ['achievements.acknowledge', 'Achievements are unavailable.'],
])('%s says what is missing when nothing serves it', (name, message) => {
  // Matches only the named fields, so the result may hold others besides.
  expect(productOperations[name].unserved()).toMatchObject({ ok: false, issue: 'unavailable', message });
});

// Covers the two ways other than a failed result: throwing, and succeeding with null.
test('what cannot be answered without its service fails', () => {
  // The function is handed over uncalled, so that expect can call it and catch the error.
  expect(productOperations['workflowBoards.request'].unserved).toThrow('WorkflowBoards unavailable');
  expect(productOperations['dependencies.execute'].unserved).toThrow('Dependency setup is unavailable');
  // A suggested title can be done without, so its absence is a success with null.
  expect(productOperations['tasks.suggestTitle'].unserved()).toEqual({ ok: true, value: null });
});

/**
 * Shared by all cases, so an expected argument list can hold the very signal that a row passes on.
 */
const { signal } = new AbortController();
const project = { projectId: ids.task };
/**
 * Holds the fields common to the runner cases. It also serves as a bad payload for
 * projects.buildList.set, which does not accept automationId.
 */
const runner = { ...project, automationId: ids.task, expectedRevision: 1 };
/**
 * A decision without its verdict; the case that uses it adds the verdict and a field that does not
 * go with it.
 */
const decision = { automationId: ids.task, fingerprint: 'a'.repeat(64) };

/**
 * Takes a payload the way of a real request up to the call: the row's reader first, then its args
 * function. The method itself is not called.
 */
function argumentsOf(name: ProductOperationName, payload: unknown): readonly unknown[] {
  const row = productOperations[name] as unknown as ProductOperation;
  // If the reader refuses the payload, args does not run, so the refusal cases below see the
  // reader's error.
  return row.args(row.payload(payload), signal);
}

// The cases show what args does beyond passing fields on. An absent option shortens the list, as
// in library.importSkill, or becomes a default, as the false in projects.build. The search query
// keeps its outer spaces. For projects.automationRunner.set, projectId becomes the first argument
// and is left out of the second.
test.each<[ProductOperationName, unknown, readonly unknown[]]>([
  ['tasks.agentResources', {}, []],
  ['tasks.agentResources', { models: 'refresh' }, [{ models: 'refresh' }]],
  ['library.importSkill', {}, []],
  ['library.list', { page: { cursor: null, limit: 50 } }, [{ cursor: null, limit: 50 }]],
  ['projects.build', project, [ids.task, false]],
  ['projects.searchFiles', { ...project, query: ' plan ' }, [ids.task, ' plan ']],
  ['meetings.invoke', { method: 'pause', input: null }, [{ method: 'pause', input: null }, signal]],
  [
    'projects.automationRunner.set',
    { ...runner, runMode: 'each_member', runnerId: null },
    [ids.task, { automationId: ids.task, expectedRevision: 1, runMode: 'each_member', runnerId: null }],
  ],
])('%s %o reaches its method with its arguments', (name, payload, args) => {
  // Compares the whole list, so an extra or missing argument fails as well as a wrong one.
  expect(argumentsOf(name, payload)).toEqual(args);
});

// Each case breaks one rule: an unknown choice, a query of spaces only, a field that does not
// belong, a list of 11 entries that is too long, a runner missing where one person is to run, or a
// repeated id.
test.each<[ProductOperationName, unknown, string]>([
  ['tasks.agentResources', { models: 'all' }, 'Invalid task model request'],
  ['projects.searchFiles', { ...project, query: '  ' }, 'project file query is empty'],
  ['projects.buildList.set', { ...runner, workflowFamilies: [] }, 'Unexpected field: automationId'],
  [
    'projects.buildList.set',
    { ...project, expectedRevision: 1, workflowFamilies: Array.from({ length: 11 }, () => ids.task) },
    'Build list exceeds its item limit',
  ],
  [
    'projects.automationRunner.set',
    { ...runner, runMode: 'one_person', runnerId: null },
    'runnerId is invalid',
  ],
  [
    'automations.decide',
    { command: { ...decision, decision: 'declined', runMissed: true } },
    'automation decision is invalid',
  ],
  [
    'library.workflowTemplate.load',
    { branchId: ids.task, selection: 'latest' },
    'workflow template selection is invalid',
  ],
  [
    'library.workflowTemplate.localSave',
    { state: null, expectedScope: 'a:b' },
    'Local template draft is required.',
  ],
  ['notifications.markRead', { notificationIds: ['a', 'a'] }, 'notificationIds contains duplicates'],
])('%s refuses %o', (name, payload, message) => {
  // The call is wrapped so that expect can catch the error. A string given to toThrow needs only
  // to occur within the message.
  expect(() => argumentsOf(name, payload)).toThrow(message);
});
