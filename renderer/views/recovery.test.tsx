/*
 * Checks that three kinds of dialog show "Cancel waiting" while a sign-in recovery is under way.
 * Each is drawn inside the recovery provider, on a page whose runtime calls are replaced by stubs.
 */
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { Dialog } from '../parts/dialog.tsx';
import { RecoveryProvider } from '../parts/recovery.tsx';
import { showPage, value } from '../testing/page.tsx';
import Steps from './brief/steps.tsx';
import { SettingsDialog } from './settings/settings.tsx';

const close = () => undefined;

test.each<[name: string, dialog: ReactNode]>([
  [
    'a question',
    <Dialog key="" title="" onClose={close}>
      {null}
    </Dialog>,
  ],
  ['the settings', <SettingsDialog key="" section="copies" onClose={close} />],
  ["what's new", <Steps key="" briefs={['item-chat']} onClose={close} />],
])('%s says that it waits for the sign-in, and how to stop waiting', async (_name, dialog) => {
  await showPage(
    <RecoveryProvider>{dialog}</RecoveryProvider>,
    { 'settings.load': () => value(null) },
    {
      // Reports the recovery as soon as the provider subscribes, so the test needs no event of its
      // own to start the waiting.
      onAuthRecoveryChanged(listener) {
        listener(true);
        return () => undefined;
      },
    },
  );
  expect(document.querySelector('[role=dialog]')?.textContent).toContain('Cancel waiting');
});
