/*
 * Checks that making a Private folder stays bound to the member who asked: another member signs in
 * before the promise settles, so it must reject and leave no workspace listed.
 */
import { expect, test } from 'vitest';
import { projectsOn } from '../harness-state/testing/application.ts';
import { ACME, inAcme, TestDevice, TOMAS } from '../harness-state/testing/device.ts';

test('a colleague who signs in while a Private folder is made does not get it', async () => {
  const device = new TestDevice();
  const making = projectsOn(device).privateFolders.ensure(ACME);
  device.signIn(TOMAS);
  await expect(making).rejects.toMatchObject({ code: 'not_active' });
  const all = { lifecycle: 'active', query: '', beforeWorkspaceId: null, limit: 10 };
  expect(await device.catalogue.list(inAcme(all))).toEqual([]);
});
