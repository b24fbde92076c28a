/*
 * Checks how failure notices of the chat commands behave over several tries: when the refusal of a
 * folder goes away, and that a failed "Undo" can be tried again. Small components expose one
 * command each as a button, and a test runtime with prepared answers stands behind them.
 */
import { expect, test } from 'vitest';
import { PICKER_FAILURES } from '../../../main/contracts/ipc/attachments.ts';
import { ipcFailure, ipcSuccess } from '../../../main/contracts/ipc/envelope.ts';
import { click, showPage } from '../../testing/page.tsx';
import { useChatCommands, useWorkInFolder } from './commands.ts';
import { ChatsProvider } from './state/context.tsx';
import { CHAT, refuse, TestRuntime } from './testing/runtime.ts';

function WorkInFolder() {
  const workInFolder = useWorkInFolder();
  return <button onClick={() => void workInFolder()}>Work in a folder</button>;
}

test('the refusal of a folder goes once another one is added', async () => {
  const { desktop } = new TestRuntime();
  const folder = { id: 'folder', displayName: 'Offers', pinnedAt: null, order: 0 };
  const localChats = { ...desktop.localChats, listWorkspaces: async () => ipcSuccess([folder]) };
  // Used up in this order, one per click: a refused folder, a choice closed without a folder, and
  // a folder that is added.
  const choices = [
    ipcFailure('invalid-request', PICKER_FAILURES.selection),
    ipcSuccess(null),
    ipcSuccess({ workspaceHandleId: folder.id, displayName: 'Offers' }),
  ];
  const files = { selectWorkspace: async () => choices.shift() };
  await showPage(
    <ChatsProvider>
      <WorkInFolder />
    </ChatsProvider>,
    {},
    { ...desktop, localChats, files } as never,
  );
  const isRefused = async () => {
    await click('Work in a folder');
    return document.body.textContent.includes('A whole drive can’t be chosen.');
  };
  // The second click adds nothing, so the first refusal has to remain on the page; only the added
  // folder ends it.
  expect([await isRefused(), await isRefused(), await isRefused()]).toEqual([true, true, false]);
});

function Archive() {
  const { setLifecycle } = useChatCommands(CHAT);
  return <button onClick={() => void setLifecycle('archived')}>Archive</button>;
}

test('the "Undo" of an archived chat that fails is offered again until it works', async () => {
  const runtime = new TestRuntime();
  let isAway = false;
  runtime.answers['sessions.lifecycle'] = ({ lifecycle }) => {
    // The refusal has to end the call before the stored session changes; the check for "archived"
    // after the first "Undo" relies on that.
    if (isAway) refuse('harness-unavailable');
    const archivedAt = lifecycle === 'archived' ? CHAT.updatedAt : null;
    return (runtime.session = { ...runtime.session, lifecycle, archivedAt });
  };
  await showPage(
    <ChatsProvider>
      <Archive />
    </ChatsProvider>,
    {},
    runtime.desktop as never,
  );
  await click('Archive');
  isAway = true;
  await click('Undo');
  expect(runtime.session.lifecycle).toBe('archived');
  isAway = false;
  // This button can only come from the notice of the failed try, which has to carry the same offer
  // on.
  await click('Undo');
  expect(runtime.session.lifecycle).toBe('active');
  // The success must also clear the notices, so that neither the failure nor a used "Undo" stays
  // behind.
  expect(document.querySelector('[role=region]')?.textContent).toBe('');
});
