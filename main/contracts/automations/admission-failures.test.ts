/*
 * Pins down what the two parsers let through. One valid failed run and one valid command serve as
 * bases, and each refused case overrides or adds a single property, so that this property alone
 * explains the error.
 */
import { expect, test } from 'vitest';
import { parseAutomationFailures, parseResolveAutomationFailure } from './admission-failures.ts';

const id = '00000000-0000-0000-0000-00000000000A';
/**
 * Valid as it stands, empty title included. Its issue is one that may name a field, which the
 * cases below rely on.
 */
const failure = {
  instanceId: id,
  automationId: id,
  revision: 1,
  title: '',
  nominalAt: '2026-03-02T08:00:00Z',
  status: 'failed',
  reason: 'configuration',
  canRetry: true,
  canDismiss: true,
  issue: 'missing_entity_field',
  fieldName: 'Customer',
};

test('a failed run tells why, and nothing that was not agreed', () => {
  // An unknown key is dropped here, whereas the command parser refuses one.
  expect(parseAutomationFailures([{ ...failure, trace: 'internal' }])).toEqual([failure]);
});

// The first case has a known issue, but one that may not come with the `fieldName` left over from
// the base. The 241 characters are one above the limit.
test.each([
  { issue: 'invalid_entity_data' },
  { fieldName: '/etc/hosts' },
  { fieldName: 'C:\\secrets' },
  { fieldName: 'a\nb' },
  { fieldName: 'x'.repeat(241) },
  { fieldName: `Bearer ${'a1b2'.repeat(5)}` },
  { reason: 'offline' },
  { nominalAt: 'soon' },
])('a failed run with %o is refused', (change) => {
  expect(() => parseAutomationFailures([{ ...failure, ...change }])).toThrow('Invalid automation failure');
});

test('a failed run is tried again or dismissed, and nothing else', () => {
  const command = { instanceId: id, expectedRevision: 1, action: 'retry' };
  expect(parseResolveAutomationFailure(command)).toEqual(command);
  for (const [change, message] of [
    [{ note: 'x' }, 'Invalid occurrence resolution'],
    [{ action: 'delete' }, 'Invalid occurrence resolution'],
    [{ instanceId: 'a' }, 'Invalid occurrence identity'],
    [{ expectedRevision: 0 }, 'Invalid occurrence revision'],
  ] as const) {
    expect(() => parseResolveAutomationFailure({ ...command, ...change })).toThrow(message);
  }
});
