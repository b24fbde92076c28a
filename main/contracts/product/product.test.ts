import { expect, test } from 'vitest';
import { validateInput } from './attachment-selection.ts';
import { ProductBoundaryError, checkedIdempotencyKey, firstProductResult } from './boundary-error.ts';
import { roleRefusalSentence, type ProjectRoleRefusal } from './role-refusal.ts';

const refusal: ProjectRoleRefusal = {
  action: 'templates',
  projectName: 'Launch {{role}} plan',
  role: 'editor',
  contactKind: 'manager',
  contacts: [],
  moreContacts: true,
};
const ann = { userId: 'a', name: 'Ann Lee' };
const bo = { userId: 'b', name: 'Bo Chen' };

test.each<[string, Partial<ProjectRoleRefusal>, string]>([
  ['nobody', {}, "Ask one of the project's Managers for access."],
  ['one contact', { contacts: [ann] }, 'Ask Ann Lee (a Manager) for access.'],
  [
    'two contacts',
    { contacts: [ann, bo], moreContacts: false },
    'Ask Ann Lee or Bo Chen (Managers) for access.',
  ],
  ['more contacts', { contacts: [ann, bo] }, 'Ask Ann Lee, Bo Chen or another Manager for access.'],
  [
    'admins',
    { contacts: [ann, bo], contactKind: 'administrator' },
    'Ask Ann Lee, Bo Chen or another organization admin for access.',
  ],
])('a role refusal names whom to ask: %s', (_, change, ask) => {
  expect(roleRefusalSentence({ ...refusal, ...change })).toBe(
    `You can't create or change templates in Launch {{role}} plan because you're an Editor. ${ask}`,
  );
});

test('an empty answer and a malformed idempotency key are refused', () => {
  expect(() => firstProductResult([])).toThrow(
    new ProductBoundaryError('unavailable', 'Product data is temporarily unavailable.'),
  );
  expect([8, 200].map((length) => checkedIdempotencyKey(() => 'k'.repeat(length)).length)).toEqual([8, 200]);
  for (const length of [7, 201]) {
    expect(() => checkedIdempotencyKey(() => 'k'.repeat(length))).toThrow('Invalid idempotency key');
  }
});

test('an attachment selection is held to its form', () => {
  const id = '0b5a3a52-7a43-4d6e-9c7b-0d6f6c3a1b2c';
  const selection = { taskId: id, commentId: id, attachmentId: `comment_attachment_${'a'.repeat(64)}` };
  expect(validateInput(selection)).toEqual(selection);
  for (const bad of [
    { ...selection, extra: 1 },
    { ...selection, taskId: id.replace('-4d', '-9d') },
    { ...selection, attachmentId: selection.attachmentId.toUpperCase() },
    null,
  ]) {
    expect(() => validateInput(bad)).toThrow('Attachment download selection is invalid.');
  }
});
