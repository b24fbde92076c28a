/*
 * Tests the parsers for shared workspace commands, results and project copy notices, with accepted
 * values compared whole and refusals compared by message. Small base objects hold a valid value,
 * and a case spreads one and changes a single part, so the refusal can be traced to that change.
 */
import { expect, test } from 'vitest';
import { parseProjectCopyNotice } from './project-copy-notice.ts';
import { parseSharedWorkspaceCommand } from './shared-workspace-commands.ts';
import { emptySharedWorkspaceResult, parseSharedWorkspaceResult } from './shared-workspace-results.ts';

/**
 * The IDs start again after 40, so a longer list contains repeats.
 */
const people = (count: number) => Array.from({ length: count }, (_, index) => `person-${index % 40}`);
const invite = { kind: 'invite', workspaceId: 'w', requestKey: 'k' };
const decide = { kind: 'resolve_invitation', invitationId: 'i', expectedRevision: 1, decision: 'accept' };

test('a command carries what its kind needs', () => {
  for (const command of [
    { kind: 'list' },
    { kind: 'recipients', cursor: null, search: '' },
    { kind: 'search', chooseFolder: true },
    { kind: 'fallback', taskId: 't', expectedRevision: 1, workspaceId: null },
    decide,
  ]) {
    expect(parseSharedWorkspaceCommand(command)).toEqual(command);
  }
  // Fifty entries are just within the limit. Indexes 40 to 49 repeat `person-0` to `person-9`,
  // which leaves 40 people.
  expect(parseSharedWorkspaceCommand({ ...invite, recipientIds: people(50) })).toEqual({
    ...invite,
    recipientIds: people(40),
  });
});

// The messages show which rule refused. A missing cursor fails under the rule for its ID, because
// a nullable field may be null but not absent. `toString` shows that a name every object inherits
// is not taken for a kind.
test.each<[unknown, string]>([
  [{ kind: 'recipients', search: '' }, 'Invalid shared workspace ID'],
  [{ ...invite, recipientIds: people(51) }, 'Invalid recipients'],
  [{ ...invite, recipientIds: [] }, 'Invalid recipients'],
  [{ ...decide, expectedRevision: '3' }, 'Invalid invitation decision'],
  [{ ...decide, decision: 'Accept' }, 'Invalid invitation decision'],
  [{ kind: 'search', chooseFolder: true, folder: '   ' }, 'Invalid shared workspace folder name'],
  [{ kind: 'open', workspaceId: 'w', chooseFolder: true }, 'Unexpected shared workspace field'],
  [{ kind: 'toString' }, 'Unknown shared workspace command'],
  [[], 'Invalid shared workspace data'],
])('%o is no command', (command, message) => {
  expect(() => parseSharedWorkspaceCommand(command)).toThrow(new TypeError(message));
});

/**
 * The repeated `a` is there for the merging of members.
 */
const entry = { id: 'w', label: 'Close', added: false, memberIds: ['a', 'a', 'b'] };
const listed = { ...emptySharedWorkspaceResult('listed'), workspaces: [entry] };

test('a result names each member once and explains its proposal', () => {
  expect(parseSharedWorkspaceResult(listed).workspaces[0]?.memberIds).toEqual(['a', 'b']);
  // Each change is laid over a valid result, so it is the only thing wrong with it.
  for (const [change, message] of [
    [{ companyWorkspaceState: 'pending' }, 'Invalid workspace proposal state'],
    [{ error: 'x' }, 'Invalid shared workspace response'],
    [{ workspaces: [{ ...entry, path: '/a' }] }, 'Invalid shared workspace entry'],
  ] as const) {
    expect(() => parseSharedWorkspaceResult({ ...listed, ...change })).toThrow(new TypeError(message));
  }
});

test('a notice of copied files names at least one', () => {
  const notice = {
    organizationId: 'o',
    userId: 'u',
    projectId: 'p',
    projectName: 'Close',
    sideBySide: [],
    notSent: [],
    failed: ['Plan.pdf'],
  };
  expect(parseProjectCopyNotice(notice)).toEqual(notice);
  // The other two lists are empty already, so clearing `failed` leaves no path at all.
  expect(() => parseProjectCopyNotice({ ...notice, failed: [] })).toThrow('An empty project copy notice');
});
