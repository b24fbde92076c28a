import type { ActionsPort, DialogsPort } from '../../../platform/ports.ts';

/** Offers the sign-in link to be copied when no browser opened with it. Returns whether the member took it. */
export async function presentDesktopSignInFallback(
  dialogs: DialogsPort,
  actions: Pick<ActionsPort, 'copyText'>,
  address: string,
): Promise<boolean> {
  const answer = await dialogs.ask({
    type: 'warning',
    title: 'Open Ostrel sign-in',
    message: 'Your browser could not be opened automatically.',
    detail: 'Copy the secure sign-in link, paste it into your browser, and keep Ostrel open.',
    buttons: ['Cancel', 'Copy secure link'],
    defaultButton: 1,
    cancelButton: 0,
  });
  if (answer !== 1) return false;
  await actions.copyText(address);
  return true;
}
