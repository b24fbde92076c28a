/*
 * Checks notifications and people search through a signed-in application whose rows and cloud
 * repositories come from the test. The notification test is one long sequence: it lists, marks,
 * overwrites the stored read state and lists again, so each step builds on what the last one left
 * on the device. The people test follows a cursor out to the caller and back to the repository.
 */
import { expect, test, vi } from 'vitest';
import { ACME, MEMBER, STRANGER } from '../../cloud/testing/session-fixture.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { SCOPE, signedInApplication, workflowRow } from '../testing/application.ts';
import { anyForm, UPDATED } from '../testing/local-data.ts';

const workspace = { id: 'folder', label: 'Beans', owner_id: MEMBER, device_id: 'mac' };
/**
 * Has to lie at least a minute after the creation time that `workflowRow` gives a project, while
 * 09:00:30 in the third membership has to lie less than a minute after it.
 */
const later = '2026-05-01T09:02:00.000Z';

/**
 * `columns` is spread last, so a case can replace `created_at`. Without `added_by` the row names
 * no adder, and the time gap decides.
 */
function membership(number: number, columns: object) {
  const project_id = uuid(number);
  const id = `${project_id}:${MEMBER}`;
  return {
    id,
    organization_id: ACME,
    project_id,
    user_id: MEMBER,
    role: 'editor',
    created_at: later,
    ...columns,
  };
}

// Of the four projects, the first has a stranger as adder and the second the member. The last two
// name nobody: the third membership came too soon after its project, the fourth late enough.
test('being added to a project is news, unless the member did it or the project was made so', async () => {
  const share = {
    id: uuid(50),
    branchId: uuid(51),
    sharedByUserId: STRANGER,
    sharedTitle: 'Cupping notes',
    sharedComponentType: 'skill',
    status: 'pending',
    expiresAt: null,
    createdAt: UPDATED,
  };
  // The second share is pending as well, but its expiry has passed, so it must not show.
  const shares = [share, { ...share, id: uuid(52), expiresAt: '2026-01-01T00:00:00.000Z' }];
  const { application, localData } = await signedInApplication(
    {
      projects: [1, 2, 3, 4].map((number) => ({
        ...workflowRow(number),
        kind: 'shared',
        name: `Project ${number}`,
        created_by: STRANGER,
        workspace,
      })),
      project_members: [
        membership(1, { added_by: STRANGER }),
        membership(2, { added_by: MEMBER }),
        membership(3, { created_at: '2026-05-01T09:00:30.000Z' }),
        membership(4, {}),
      ],
    },
    {
      library: {
        listShares: async () => ({ items: shares, nextCursor: null }) as never,
        loadBranch: async () => null,
      },
    },
  );
  const list = async () => {
    const result = await application.listNotifications();
    if (!result.ok) throw new Error(result.message);
    return result.value.map(({ title, body, id, read }) => ({ title, body, id, read }));
  };
  const news = await list();
  // Projects 1 and 4 have the same time; the stable sort keeps them in source order.
  expect(news.map(({ body }) => body)).toEqual([
    'You were added to Project 1.',
    'You were added to Project 4.',
    'Unavailable member shared Cupping notes.',
  ]);
  const ids = news.slice(1).map(({ id }) => id);
  // One unknown id refuses the whole call before anything is stored.
  expect(await application.markNotificationsRead([...ids, 'other'])).toMatchObject({ issue: 'forbidden' });
  expect(await application.markNotificationsRead(ids)).toMatchObject({ ok: true });
  expect((await list()).map(({ read }) => read)).toEqual([false, true, true]);

  // Writes under the key of the read state with a codec that takes any form, going round the
  // checks of the real one.
  const store = (value: JsonValue) =>
    localData.access?.deviceState.set({
      scope: { kind: 'organization', scope: SCOPE },
      namespace: 'desktop-product',
      key: 'notification-read-v1',
      codec: anyForm,
      value,
      updatedAt: UPDATED,
    });
  // An object where a list of ids belongs counts as no read state, so everything is new again.
  store({ of: 'another form' });
  expect((await list()).map(({ read }) => read)).toEqual([false, false, false]);
  // As many as the device stores in one record: the oldest make room.
  store(Array.from({ length: 2_912 }, (_, index) => `${index}`.padEnd(87, '-')));
  // An id of 87 characters takes 90 bytes with quotes and comma, so 2,912 of them make 262,081
  // with the brackets, 63 under the limit. Two more ids exceed it, and `markRead` drops the oldest
  // twentieth, 146 of 2,914, while the new ones at the end stay.
  expect(await application.markNotificationsRead(ids)).toMatchObject({ ok: true });
  expect((await list()).map(({ read }) => read)).toEqual([false, true, true]);
});

test('a page of people continues only for the member who asked for it', async () => {
  const searchVisiblePeople = vi.fn(async () => ({
    items: [{ userId: STRANGER, displayName: 'Bo  Chen Li', email: null }],
    policyVersion: 1,
    nextCursor: 'next',
  }));
  const { application } = await signedInApplication({}, { organizations: { searchVisiblePeople } });
  const { signal } = new AbortController();
  const query = { purpose: 'member_assignment', contextId: null, search: '', cursor: null } as const;
  const page = await application.searchPeople(query, signal);
  // The double space in the name must not yield an empty initial.
  expect(page).toMatchObject({
    value: { organizationId: ACME, nextCursor: `${MEMBER}.next`, items: [{ initials: 'BC' }] },
  });
  await application.searchPeople({ ...query, cursor: `${MEMBER}.next` }, signal);
  // The repository gets its own cursor back, without the member's prefix.
  expect(searchVisiblePeople).toHaveBeenLastCalledWith(ACME, { ...query, cursor: 'next' }, signal);
  expect(await application.searchPeople({ ...query, cursor: `${STRANGER}.next` }, signal)).toMatchObject({
    issue: 'invalid_argument',
  });
  expect(await application.searchPeople(query, AbortSignal.abort())).toMatchObject({ issue: 'cancelled' });
});
