/*
 * Checks the readers for people, organizations and the home calendar against accepted and refused
 * input. Accepted cases compare the whole parsed value, which also shows what is normalised or
 * dropped; refused cases match part of the error message, so they prove which rule failed. Tables
 * of bad input start from one valid sample and spoil it in a single place where possible.
 */
import { expect, test } from 'vitest';
import { parseHomeCalendarRange, parseHomeCalendarView } from '../home/calendar.ts';
import { ids, person } from '../testing/samples.ts';
import { parseOrganizationOption, parsePeopleContext, parsePersonView } from './people.ts';

test('people are looked for in an item, or to assign a member without one', () => {
  // Takes the e-mail out of the sample, to show that a person is valid without one.
  const { email: _email, ...withoutEmail } = person;
  expect(parsePersonView(withoutEmail)).toEqual(withoutEmail);
  expect(parsePeopleContext({ purpose: 'library_share', contextId: ids.task }).contextId).toBe(ids.task);
  // One row for each way to break the pairing: an assignment with a context id, and an invitation
  // without one.
  for (const [purpose, contextId] of [
    ['member_assignment', ids.task],
    ['workflow_invite', null],
  ]) {
    expect(() => parsePeopleContext({ purpose, contextId })).toThrow('Invalid people context.');
  }
});

test('an organization may have an empty website but no empty e-mail domain', () => {
  // An empty website passes and is kept as an empty string, while the same empty text in
  // creatorEmailDomain is refused below.
  const option = { id: ids.organization, name: 'Acme', websiteDomain: '', role: 'owner' };
  expect(parseOrganizationOption(option)).toEqual(option);
  expect(() => parseOrganizationOption({ ...option, creatorEmailDomain: '' })).toThrow('organization domain');
});

/**
 * Local midnight at an offset of two hours, which is 22:00 UTC on the day before.
 */
const from = '2026-03-02T00:00:00+02:00';

test('a calendar range is one local day, in canonical time', () => {
  // The two ends are 26 hours apart, the longest span accepted, so a local day may exceed 24
  // hours. The lower-case t is accepted too, and both ends come back in UTC.
  expect(parseHomeCalendarRange({ from, to: '2026-03-03t02:00:00+02:00' })).toEqual({
    from: '2026-03-01T22:00:00.000Z',
    to: '2026-03-03T00:00:00.000Z',
  });
});

// The first row is one millisecond over the 26 hours and the second is empty. Next come a time
// without an offset and a date that does not exist. The row with zone also has equal ends, yet it
// reports the extra key, so keys are checked before the span.
test.each([
  [{ from, to: '2026-03-03T02:00:00.001+02:00' }, 'Calendar range must fit one local day'],
  [{ from, to: from }, 'Calendar range must fit one local day'],
  [{ from, to: '2026-03-02T10:00:00' }, 'Invalid calendar timestamp'],
  [{ from, to: '2026-02-30T10:00:00Z' }, 'Invalid calendar timestamp'],
  [{ from, to: from, zone: 'UTC' }, 'Invalid calendar range'],
  [null, 'Invalid home calendar data'],
])('%o is no calendar range', (range, message) => {
  expect(() => parseHomeCalendarRange(range)).toThrow(message);
});

/**
 * A valid meeting of one hour without a link; the cases below change one field of it.
 */
const meeting = { id: 'm', title: 'Plan', url: null, startsAt: from, endsAt: '2026-03-02T01:00:00+02:00' };

test('unknown keys of a meeting are dropped', () => {
  // Extra keys are put both in the meeting and in the view, and neither survives. This is laxer
  // than the range reader, which refuses an unknown key.
  const view = parseHomeCalendarView({ enabled: true, meetings: [{ ...meeting, notes: 'x' }], source: 'x' });
  expect(view).toEqual({
    enabled: true,
    meetings: [{ ...meeting, startsAt: '2026-03-01T22:00:00.000Z', endsAt: '2026-03-01T23:00:00.000Z' }],
  });
});

// A missing URL is refused although null is allowed, so the key must be given. Plain http, a blank
// title and a meeting of zero length are refused as well.
test.each([
  [{ ...meeting, url: 'http://example.org' }, 'Invalid meeting URL'],
  [{ ...meeting, url: undefined }, 'Invalid meeting URL'],
  [{ ...meeting, title: ' ' }, 'Invalid meeting'],
  [{ ...meeting, endsAt: from }, 'Invalid meeting duration'],
])('%o is no meeting', (bad, message) => {
  expect(() => parseHomeCalendarView({ enabled: true, meetings: [bad] })).toThrow(message);
  // Uses the unspoiled meeting, so the refusal can only come from the calendar being disabled
  // while it still lists something.
  expect(() => parseHomeCalendarView({ enabled: false, meetings: [meeting] })).toThrow('Disabled calendar');
});
