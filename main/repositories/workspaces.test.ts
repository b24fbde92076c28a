/*
 * Checks how replies about shared folders are read, with a fresh repository for each call. How
 * strict the reader is depends on the list: one bad confirmation or discovery hint refuses the
 * whole reply, while a bad cloud location is dropped and the others are kept.
 */
import { expect, test } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import { CollaborationRepository } from './collaboration.ts';
import { ORGANIZATION, OWNER } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

const answering = (...replies: unknown[]) => new CollaborationRepository(new TableTransport(...replies));

test('members who confirmed a folder are named once each', async () => {
  const command = (reply: unknown) =>
    answering(reply).sharedWorkspaceCommand({
      organizationId: ORGANIZATION,
      workspaceId: 'shared-1',
      kind: 'inspect',
      discoveryKey: null,
      deviceId: uuid(1),
    });
  expect(await command([OWNER, uuid(2), OWNER])).toEqual([OWNER, uuid(2)]);
  // The long list names one person 10,001 times, so its length is judged before duplicates are
  // removed.
  for (const reply of [null, [1], Array(10_001).fill(OWNER)]) {
    await expect(command(reply)).rejects.toThrow('Invalid shared workspace confirmations');
  }
});

test('an unreadable place of a folder is left out, an unreadable hint is refused', async () => {
  const place = {
    workspaceId: 'shared-1',
    location: { container: { kind: 'onedrive' }, path: ['Menu'] },
    revision: 1,
    mine: true,
  };
  // A path that climbs with ".." could leave the shared folder, so it counts as unreadable.
  const upwards = { ...place, location: { container: { kind: 'onedrive' }, path: ['..'] } };
  expect(await answering([upwards, 7, place]).listSharedWorkspaceCloudLocations(ORGANIZATION)).toEqual([
    place,
  ]);
  const hint = { workspaceId: 'shared-1', platform: 'linux', directory: '/menu', label: 'Menu', revision: 1 };
  expect(await answering([hint]).listSharedWorkspaceDiscoveryHints(ORGANIZATION)).toEqual([hint]);
  // The first hint is good, yet the blank label beside it fails the call.
  const blank = answering([hint, { ...hint, label: '   ' }]).listSharedWorkspaceDiscoveryHints(ORGANIZATION);
  await expect(blank).rejects.toThrow('Invalid workspace discovery hint');
});
