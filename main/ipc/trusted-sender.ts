import type { AppWindow, Sender } from '../../platform/ports.ts';
import { UntrustedIpcSenderError } from './failure-map.ts';
import { isAllowedRendererNavigation, type RendererTarget } from './renderer-target.ts';

/** The one page that may ask and be told, and how to find it. */
export interface TrustedWindow {
  readonly getWindow: () => AppWindow | null;
  readonly target: RendererTarget;
}

/** Lets through only the main frame of the product window, while it shows the product. */
export function assertTrustedSender({ page, frame }: Sender, { getWindow, target }: TrustedWindow): void {
  const window = getWindow();
  const trusted =
    window !== null &&
    !window.destroyed &&
    page.id === window.page.id &&
    frame !== null &&
    frame === window.page.mainFrame &&
    isAllowedRendererNavigation(frame.address, target);
  if (!trusted) throw new UntrustedIpcSenderError();
}

/** Tells the product window, or nobody: no other page is ever shown the value. Returns whether there was one to tell. */
export function sendToTrustedRenderer(
  { getWindow, target }: TrustedWindow,
  channel: string,
  value: unknown,
): boolean {
  const window = getWindow();
  if (!window || window.destroyed || window.page.destroyed) return false;
  if (!isAllowedRendererNavigation(window.page.address, target)) return false;
  window.page.push(channel, value);
  return true;
}
