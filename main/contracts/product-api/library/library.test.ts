/*
 * Exercises the library parsers with plain sample objects: branch and share views, commands, agent
 * resources and discovered skills. Each group starts from one valid sample and spreads a small
 * change over it, so a refusal can be traced to that change. The expected messages matter as much
 * as the refusal, since they show which check spoke first. The samples are shared between tests
 * and are spread into new objects, not altered.
 */
import { expect, test } from 'vitest';
import { ids, person } from '../testing/samples.ts';
import { parseTaskAgentResources } from './agent-resources.ts';
import { parseLibraryBranchView, parsePublishedSkillObjectKey } from './branches.ts';
import { parseLibraryCommand, parseLibraryMutationValue, serializeLibraryMutationValue } from './commands.ts';
import { parseLocalSkillDiscovery } from './skill-discovery.ts';

/**
 * As long as a hexadecimal SHA-256 digest, 64 characters.
 */
const contentHash = 'a'.repeat(64);
const time = '2026-03-02T08:00:00Z';
/**
 * A complete personal skill branch. It carries skillMetadata, which is why changing only its
 * component type is enough to make it invalid.
 */
const branch = {
  id: ids.task,
  title: 'Writer',
  description: '',
  componentType: 'skill',
  branchKind: 'personal',
  ownerName: 'Ann Lee',
  revision: 0,
  contentHash,
  lineageRootId: ids.task,
  parentBranchId: null,
  parentRevisionAtFork: null,
  updatedAt: time,
  usages: null,
  files: [{ path: 'SKILL.md', kind: 'markdown', content: '', editable: true }],
  diagnostics: [{ severity: 'warning', path: null, message: 'No description' }],
  allowedActions: ['share', 'edit'],
  skillMetadata: {
    slug: 'writer',
    status: 'published',
    packageHash: contentHash,
    storageObjectPath: 'skills/a/b.zip',
    packageManifest: {},
    compatibility: {},
  },
};
const share = {
  id: ids.workflow,
  branchId: ids.task,
  title: 'Writer',
  sender: person,
  recipient: person,
  status: 'pending',
  revision: 1,
  createdAt: time,
  expiresAt: null,
};

// Goes through parsing and serializing in turn, and expects the input back unchanged for both
// shapes.
test('a Library command answers a branch or a share, and either leaves in wire form', () => {
  for (const value of [branch, share]) {
    expect(serializeLibraryMutationValue(parseLibraryMutationValue(value))).toEqual(value);
  }
  // Unusable connector ids are dropped and do not fail the branch: the number, the empty text, the
  // one of 201 characters and the repeated mail all go, which leaves one mail.
  const connectorIds = [7, '', 'mail', 'x'.repeat(201), 'mail'];
  expect(parseLibraryBranchView({ ...branch, connectorIds }).connectorIds).toEqual(['mail']);
});

// Every change is laid over the valid branch, so componentType stays present and the value is read
// as a branch. That is why sender, a field of shares, is reported as unexpected here.
test.each<[Record<string, unknown>, string]>([
  [{ componentType: 'task_template' }, 'Only skills contain published skill metadata'],
  [{ entityIcon: 'person' }, 'Only workflow templates contain entity icons'],
  [{ allowedActions: ['edit', 'edit'] }, 'library actions contains duplicates'],
  [{ sender: person }, 'Unexpected field: sender'],
  [{ files: [{ ...branch.files[0], path: '/etc/hosts' }] }, 'Library path must be package-relative'],
  [
    { skillMetadata: { ...branch.skillMetadata, packageManifest: { text: 'x'.repeat(131_072) } } },
    'Skill package manifest exceeds its aggregate limit',
  ],
])('a branch with %o is refused', (change, message) => {
  expect(() => parseLibraryMutationValue({ ...branch, ...change })).toThrow(message);
});

// Covers a leading, a trailing and a doubled slash, a parent step, a colon and a backslash.
test.each(['/a', 'a/', 'a//b', 'a/../b', 'a:b', 'a\\b'])('%s is no place of a published skill', (key) => {
  expect(() => parsePublishedSkillObjectKey(key)).toThrow('Invalid published skill object key');
});

/**
 * Valid without a target because the decision is keep_both; the refusal cases add a target or
 * change the decision to break that pairing.
 */
const resolve = {
  kind: 'resolve_workflow_share',
  shareId: 's',
  decision: 'keep_both',
  expectedShareRevision: 1,
  expectedSourceRevision: 1,
  expectedSourceContentHash: contentHash,
};
const target = { branchId: 'b', revision: 1, contentHash };
const create = { kind: 'create', componentType: 'task_template', title: 'Report' };
const saveFile = {
  kind: 'update_skill_file',
  branchId: 'b',
  expectedBranchRevision: 0,
  expectedBranchContentHash: contentHash,
  path: 'SKILL.md',
  content: '',
};

// Commands come back equal to their input, including the edge values: revision 0 and empty content
// for a saved file, and a null agentConfiguration as distinct from a missing one.
test('a Library command carries exactly what its kind needs', () => {
  for (const command of [
    resolve,
    { ...resolve, decision: 'use_existing', target },
    create,
    { ...create, agentConfiguration: null, priority: 'low' },
    { ...create, componentType: 'workflow_template', projectId: ids.task },
    { kind: 'fork', branchId: 'b', projectId: ids.task },
    saveFile,
  ]) {
    expect(parseLibraryCommand(command)).toEqual(command);
  }
});

// The first two rows break the pairing of decision and target from both sides. The folder row has
// two faults and expects the one about componentType, which is checked first. The content row is
// one character longer than 1,048,576.
test.each<[Record<string, unknown>, string]>([
  [{ ...resolve, target }, 'Invalid share replacement target'],
  [{ ...resolve, decision: 'replace' }, 'Invalid share replacement target'],
  [{ ...create, componentType: 'folder', extra: 1 }, 'componentType is invalid'],
  [{ ...create, componentType: 'skill', projectId: ids.task }, 'Unexpected field: projectId'],
  [{ ...saveFile, content: 'x'.repeat(1_048_577) }, 'content is invalid'],
  [{ ...saveFile, path: 'a\\b' }, 'Library path must be package-relative'],
  [{ kind: 'publish' }, 'library command is invalid'],
])('%o is no Library command', (command, message) => {
  expect(() => parseLibraryCommand(command)).toThrow(message);
});

const skill = {
  libraryBranchId: 'b',
  lineageRootId: 'b',
  revision: 0,
  contentHash,
  storageObjectPath: 'skills/a/b.zip',
  displayName: 'Writer',
  description: '',
  slug: 'writer',
  branchKind: 'personal',
  token: '/writer',
};
const connector = { id: 'c', label: 'Mail', description: '', status: 'connected', token: '@team.mail' };
const workspace = { id: 'w', label: 'Reports', owner_id: 'ann', device_id: 'laptop' };

// Parsing may drop or blank a field without refusing the whole: the http icon address becomes
// null, and the workspace directory disappears from the result.
test('agent resources are cleaned of what does not matter', () => {
  const resources = parseTaskAgentResources({
    skills: [skill],
    connectors: [connector, { ...connector, faviconUrl: 'http://example.org/icon.png' }],
    workspaces: [{ ...workspace, color: '#AABBCC', directory: '/home/ann' }],
  });
  expect(resources).toEqual({
    skills: [skill],
    connectors: [connector, { ...connector, faviconUrl: null }],
    workspaces: [{ ...workspace, color: '#AABBCC' }],
  });
});

// Skills and connectors default to empty lists, so a row needs to name only the list it breaks.
// The long token is 98 characters, the at sign and 97 letters, and fails with another message than
// the doubled hyphen does.
test.each<[Record<string, unknown>, string]>([
  [{ skills: [{ ...skill, token: '/Writer' }] }, 'Invalid skill token'],
  [{ connectors: [{ ...connector, token: '@mail--box' }] }, 'Invalid connector token'],
  [{ connectors: [{ ...connector, token: `@${'a'.repeat(97)}` }] }, 'connector token is invalid'],
  [{ workspaces: [null] }, 'A workspace is required'],
  [{ workspaces: [{ ...workspace, color: '#abc' }] }, 'Invalid workspace color'],
  [{ workspaces: [{ ...workspace, sharedMemberCount: 10_001 }] }, 'workspace member count is invalid'],
])('agent resources with %o are refused', (change, message) => {
  expect(() => parseTaskAgentResources({ skills: [], connectors: [], ...change })).toThrow(message);
});

test('each found skill has an id of its own', () => {
  // The id pattern wants a third group that starts with 4, so the sample id is adjusted to fit.
  const found = { id: ids.task.replace('-1', '-4'), name: '', description: '', location: '~', problem: null };
  const discovery = { skills: [found], truncated: false, cancelled: false };
  expect(parseLocalSkillDiscovery(discovery)).toEqual(discovery);
  // Three faults in turn: the same id twice, an id in capitals where the pattern takes lower case,
  // and a line break in a name. The anchored expression matches the shared start of their
  // messages, which end differently.
  for (const skills of [
    [found, found],
    [{ ...found, id: found.id.toUpperCase() }],
    [{ ...found, name: 'a\n' }],
  ]) {
    expect(() => parseLocalSkillDiscovery({ ...discovery, skills })).toThrow(/^Invalid local skill/);
  }
});
