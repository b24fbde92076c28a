/*
 * Tests the member parsers for release scopes, preferences and item notes, with the sample ids as
 * building blocks. Accepted values are expected back unchanged, and refused ones by their message,
 * which shows the check that stopped them.
 */
import { expect, test } from 'vitest';
import { ids } from '../testing/samples.ts';
import { parseItemNoteSaveRequest, parseItemNotes, parseItemNotesLoadRequest } from './item-notes.ts';
import {
  defaultMemberPreferences,
  parseMemberPreferenceSaveRequest,
  parseMemberPreferenceValue,
  parseMemberPreferences,
  type MemberPreferenceKey,
} from './preferences.ts';
import { parseWhatsNewReleaseScope } from './scope.ts';

/**
 * The user id is in capitals, so the tests also show that ids are accepted and returned without a
 * change of case.
 */
const scope = { userId: ids.user.toUpperCase(), organizationId: ids.organization };

test('a release is asked for by its name, then by the member', () => {
  expect(parseWhatsNewReleaseScope({ ...scope, release: 'item-chat' })).toEqual({
    ...scope,
    release: 'item-chat',
  });
  // Both the name and the member ids are wrong here; the message shows that the name is checked
  // first.
  expect(() => parseWhatsNewReleaseScope({ release: 'other' })).toThrow('Unknown release');
  expect(() => parseWhatsNewReleaseScope({ ...scope, release: 'item-chat', x: 1 })).toThrow(
    'Invalid onboarding scope',
  );
});

// The rows mark edges of the rules. Ids that differ only in case are not duplicates, an unseen
// name must also be known, a postponement may be negative but not fractional, and its tasks may
// repeat.
test.each<[MemberPreferenceKey, unknown, boolean]>([
  ['pinnedProjects', [ids.task, ids.task.toUpperCase()], true],
  ['pinnedProjects', [ids.task, ids.task], false],
  ['catalogDiscovery', {}, true],
  ['catalogDiscovery', { skills: { known: [], unseen: [] } }, false],
  ['catalogDiscovery', { models: { known: ['a'], unseen: ['b'] } }, false],
  ['reminderPostpones', { constructor: { until: -1, tasks: ['a', 'a'] } }, true],
  ['reminderPostpones', { a: { until: 1.5, tasks: [] } }, false],
  ['viewChat', { size: 'full', open: true, pinned: false }, true],
  ['viewChatSessions', { [ids.task]: '.chat' }, false],
  ['skipTaskSharingConfirmation', 1, false],
])('the preference %s as %o', (key, value, accepted) => {
  if (accepted) expect(parseMemberPreferenceValue(key, value)).toEqual(value);
  else expect(() => parseMemberPreferenceValue(key, value)).toThrow(`Invalid ${key} preference`);
});

test('preferences come whole, and are saved one at a time', () => {
  // Taking viewChat out leaves a record that lacks just one key, which is enough to refuse it.
  const { viewChat, ...incomplete } = defaultMemberPreferences();
  expect(parseMemberPreferences({ ...incomplete, viewChat })).toEqual(defaultMemberPreferences());
  expect(() => parseMemberPreferences(incomplete)).toThrow('Invalid member preference');
  const save = { scope, change: { key: 'viewChat', value: viewChat } };
  expect(parseMemberPreferenceSaveRequest(save)).toEqual(save);
  // Every object inherits toString, so this row shows that only listed preference names count as
  // keys.
  expect(() => parseMemberPreferenceSaveRequest({ scope, change: { key: 'toString', value: 1 } })).toThrow(
    'Invalid change preference',
  );
});

test('a blank note is asked for only to remove one', () => {
  const save = { scope, workflowId: ids.workflow, text: ' ' };
  expect(parseItemNoteSaveRequest(save)).toEqual(save);
  expect(() => parseItemNoteSaveRequest({ ...save, text: 'x'.repeat(20_001) })).toThrow(
    'Invalid item note text',
  );
  expect(() => parseItemNotes({ [ids.workflow]: ' ' })).toThrow('Invalid item note text');
  expect(() => parseItemNotes({ other: 'x' })).toThrow('Invalid item note id');
  // One more than the 200 ids allowed; their being equal does not reduce the count.
  const workflowIds = Array.from({ length: 201 }, () => ids.workflow);
  expect(() => parseItemNotesLoadRequest({ scope, workflowIds })).toThrow('Invalid item note load');
});
