import type { Platform } from '../../../platform/ports.ts';
import type { ProcessState } from './process-state.ts';

/** Brings the product window to the member, making it first where there is none. */
export async function openProductApplication(
  { host, life }: Pick<Platform, 'host' | 'life'>,
  state: ProcessState,
): Promise<void> {
  if (!state.windowManager) throw new Error('The Ostrel product window is not ready');
  if (host.system === 'darwin') life.setDockMode('regular');
  await state.windowManager.open();
  state.windowManager.focus();
  state.application?.files.nativeDialogs.restoreActiveDialog('product-window-open');
  if (host.system === 'darwin') life.bringForward();
}
