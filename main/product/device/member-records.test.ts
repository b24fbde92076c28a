/*
 * Runs the records of onboarding, news, preferences and notes through a signed-in application
 * instead of testing each service alone. Some tests write straight into the device state, past the
 * services, to leave a record there that the real codecs refuse. The steps within a test build on
 * each other, since each one reads what the earlier ones left. Every test signs in its own
 * application.
 */
import { expect, test } from 'vitest';
import { ACME, BOLT, MEMBER, unanswered } from '../../cloud/testing/session-fixture.ts';
import { defaultMemberPreferences } from '../../contracts/product-api/member/preferences.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { SCOPE, signedInApplication } from '../testing/application.ts';
import { anyForm, UPDATED } from '../testing/local-data.ts';

/**
 * The user id is in upper case, while the account record written further down is addressed with
 * MEMBER as it stands. Both spellings must reach the same record for the preference test to pass.
 */
const member = { userId: MEMBER.toUpperCase(), organizationId: ACME };

test('who finishes the onboarding has seen all news, and news seen finishes no onboarding', async () => {
  const { application, localData } = await signedInApplication({});
  const item = { ...member, release: 'item-chat' } as const;
  const map = { ...member, release: 'map-and-monitor' } as const;
  const complete = { ok: true, value: { complete: true } };
  const incomplete = { ok: true, value: { complete: false } };
  // Finishing one release must leave the other release and the onboarding open, which the two
  // incomplete answers below show.
  expect(await application.completeWhatsNewRelease(item)).toEqual(complete);
  // What this version cannot read counts as not yet done.
  localData.access?.deviceState.set({
    scope: { kind: 'organization', scope: SCOPE },
    namespace: 'desktop-member-onboarding',
    key: 'daily-brief-v1',
    codec: anyForm,
    value: 'done',
    updatedAt: UPDATED,
  });
  expect(await application.loadMemberOnboarding(member)).toEqual(incomplete);
  expect(await application.loadWhatsNewRelease(map)).toEqual(incomplete);
  // This completion has to replace the unreadable record set above. It also marks the map release,
  // which was never completed by itself, so the last check turns from incomplete to complete.
  expect(await application.completeMemberOnboarding(member)).toEqual(complete);
  expect(await application.loadMemberOnboarding(member)).toEqual(complete);
  expect(await application.loadWhatsNewRelease(map)).toEqual(complete);
});

test('preferences are kept where they belong, and one that cannot be read is as it was first', async () => {
  const { application, localData } = await signedInApplication({});
  const viewChat = { size: 'full', open: true, pinned: false } as const;
  await application.saveMemberPreference(member, { key: 'pinnedProjects', value: [uuid(1)] });
  await application.saveMemberPreference(member, { key: 'viewChat', value: viewChat });
  await application.saveMemberPreference(member, { key: 'skipTaskRetryExplanation', value: true });
  const saved = { ...defaultMemberPreferences(), viewChat, skipTaskRetryExplanation: true };
  expect(await application.loadMemberPreferences(member)).toEqual({
    ok: true,
    value: { ...saved, pinnedProjects: [uuid(1)] },
  });

  const records = localData.access?.deviceState;
  // The codec carries schema version 1 like the real one but lets any object through. The stored
  // version is therefore accepted on reading, and it is the value that gets refused.
  const codec = { schemaVersion: 1, encode: (value: object) => value, decode: (value: object) => value };
  for (const [kind, key] of [
    ['organization', 'pinnedProjects'],
    ['account', 'viewChat'],
  ]) {
    const scope = kind === 'account' ? { kind, accountId: MEMBER } : { kind, scope: SCOPE };
    // The casts get an address past the type checker that the typed repository would not take with
    // this loose codec.
    const address = { scope, namespace: 'desktop-member-preferences', key, codec } as never as object;
    records?.set({ ...address, value: { size: 'other' }, updatedAt: '2026-05-01T09:00:00.000Z' } as never);
  }
  // The two overwritten preferences fall back to their defaults, while the untouched third one
  // keeps its saved value. One bad record must not cost the member the others.
  expect(await application.loadMemberPreferences(member)).toEqual({
    ok: true,
    value: { ...defaultMemberPreferences(), skipTaskRetryExplanation: true },
  });
});

test('a preference may be as large as its contract allows', async () => {
  const { application } = await signedInApplication({});
  // Each entry is its index filled up with dashes to 256 characters, so 7 is followed by 255
  // dashes and all 5,000 differ. Used in both lists, that makes 2,560,000 characters.
  const known = Array.from({ length: 5_000 }, (_, index) => `${index}`.padEnd(256, '-'));
  const value = { models: { known, unseen: known } };
  await application.saveMemberPreference(member, { key: 'catalogDiscovery', value });
  const loaded = await application.loadMemberPreferences(member);
  // A failed load gives false here, and a value that fell back to its default would not have the
  // 5,000 entries, so neither can pass unnoticed.
  expect(loaded.ok && loaded.value.catalogDiscovery.models?.unseen.length).toBe(5_000);
});

test('a note is kept at once although the sign-in has run out and cannot be renewed', async () => {
  const { application, session } = await signedInApplication({});
  session.auth.refreshSession.mockImplementation(() => unanswered(undefined));
  // One hour passes, and the renewal has been made to go unanswered just before. Saving and
  // loading must then manage with the scope that is already open.
  await session.time.advance(3_600_000);
  expect(await application.saveItemNote(member, uuid(1), 'Ask for the second page.')).toMatchObject({
    ok: true,
  });
  expect(await application.loadItemNotes(member, [uuid(1)])).toMatchObject({
    value: { [uuid(1)]: 'Ask for the second page.' },
  });
});

test('a note lies with its workflow until it is blank, and another member is refused', async () => {
  const { application } = await signedInApplication({});
  const ids = [uuid(1), uuid(2), uuid(1)];
  await application.saveItemNote(member, uuid(1), 'Ask for the second page.');
  await application.saveItemNote(member, uuid(2), 'Soon gone');
  await application.saveItemNote(member, uuid(2), '   ');
  const notes = { ok: true, value: { [uuid(1)]: 'Ask for the second page.' } };
  expect(await application.loadItemNotes(member, ids)).toEqual(notes);

  const other = { ...member, organizationId: BOLT };
  const changed = { ok: false, issue: 'auth_expired', message: 'The active account changed.' };
  // A blank text would delete the note if it got through, so the last check of this test also
  // proves that the refusal comes before any change.
  expect(await application.saveItemNote(other, uuid(1), '')).toMatchObject(changed);
  expect(await application.loadMemberOnboarding(other)).toMatchObject(changed);
  expect(await application.loadItemNotes(member, ids)).toEqual(notes);
});
