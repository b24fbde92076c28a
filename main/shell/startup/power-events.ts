/*
 * Listens for waking, unlocking and window focus, and has the agents recover after each. Waking
 * also refreshes the product data.
 */
import type { ProductionDesktopApplication } from '../../composition/application.ts';
import type { DesktopStart } from './start-context.ts';

/** Connections rarely survive a sleep, so they are checked whenever the member comes back. Returns the end of that. */
export function followPower(
  { platform, state }: DesktopStart,
  application: ProductionDesktopApplication,
): () => void {
  const { host, life, power } = platform;
  const { agents, files, productDataRefresh } = application;
  const onReturn = (trigger: 'resume' | 'unlock-screen') => {
    // The dialog is restored on every system; only macOS also needs the Dock icon and the
    // application brought forward, and only if there was a dialog.
    if (files.nativeDialogs.restoreActiveDialog(trigger) && host.system === 'darwin') {
      life.setDockMode('regular');
      life.bringForward();
    }
    // Unlocking counts as `resume` for the agents too.
    agents.current?.recover('resume');
  };
  const ends = [
    power.on('resume', () => {
      void productDataRefresh.request('resume');
      onReturn('resume');
    }),
    power.on('unlock-screen', () => onReturn('unlock-screen')),
    life.onWindowFocused((window) => {
      // Focus on another window than the product's is ignored.
      if (window === state.windowManager?.currentWindow) agents.current?.recover('focus');
    }),
  ];
  return () => {
    for (const end of ends) end();
    state.presence?.dispose();
  };
}
