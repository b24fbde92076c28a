/*
 * Checks that a folder answer which arrives late fills in the name without wiping text typed in
 * the meantime.
 */
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import { ipcSuccess } from '../../../main/contracts/ipc/envelope.ts';
import { after, click, control, showPage, type, value } from '../../testing/page.tsx';
import { NewProject } from './new-project.tsx';

test('what is typed while the folder is being chosen stays', async () => {
  // Resolved by hand further down, so the typing surely falls between the click and the answer.
  const chosen = Promise.withResolvers<unknown>();
  const files = { selectWorkspace: () => chosen.promise } as unknown as DesktopApi['files'];
  await showPage(
    <NewProject onCreated={() => undefined} onClose={() => undefined} />,
    { 'itemNotes.load': () => value({}), 'itemNotes.save': () => value(null) },
    { files },
  );
  await click('Choose a folder');
  await type('What the project is for', 'The autumn fair');
  // The name is still empty here and so takes the folder's displayName.
  await after(() => chosen.resolve(ipcSuccess({ workspaceHandleId: 'w1', displayName: 'Fair' })));
  expect(control<HTMLInputElement>('Name').value).toBe('Fair');
  expect(control<HTMLTextAreaElement>('What the project is for').value).toBe('The autumn fair');
});
