/*
 * Tells the window about the app and its platform, and keeps the member's locale, palette and
 * sign-in e-mail. Each served channel pairs a parser with a handler for the parsed request, and a
 * save waits for its store before it answers null. Startup state travels two ways: inside the
 * bootstrap answer, then as changes on a followed channel. The caption's appearance is applied to
 * the window and not stored here.
 */
import type { DesktopLocale } from '../../contracts/desktop/locales.ts';
import type { Palette } from '../../contracts/desktop/palettes.ts';
import type { StartupSnapshot } from '../../contracts/desktop/startup.ts';
import type { AppWindow, HostSystem } from '../../../platform/ports.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import {
  parseGetBootstrapRequest,
  parseSaveAuthEmailPreferenceRequest,
  parseSaveLocalePreferenceRequest,
  parseSavePalettePreferenceRequest,
  parseSetWindowChromeAppearanceRequest,
} from '../../contracts/ipc/desktop-requests.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import { windowsCaptionOverlay } from '../window-chrome.ts';
import type { WindowChannels } from './channels.ts';

export interface DesktopFacts {
  readonly appVersion: string;
  readonly platform: HostSystem;
  /**
   * A function rather than a value, since there may be no window at the time of a call.
   */
  readonly getWindow: () => AppWindow | null;
  readonly startup: { readonly snapshot: StartupSnapshot; readonly subscribe: Source<StartupSnapshot> };
  readonly preview: { readonly snapshot: unknown };
  readonly localePreference: { save(locale: DesktopLocale): Promise<void> };
  readonly palettePreference: { save(palette: Palette): Promise<void> };
  readonly authEmailPreference: { load(): Promise<string | null>; save(email: string): Promise<void> };
}

/** What the window needs to know of the desktop around it, and the member's choices that belong to the computer. */
export function serveDesktop(channels: WindowChannels, facts: DesktopFacts): void {
  const { appVersion, platform, startup, preview, getWindow } = facts;
  const { localePreference, palettePreference, authEmailPreference } = facts;
  // Both snapshots are read from their objects at each request. Taking them out while registering
  // would keep answering with the state of that moment.
  channels.serve(CHANNELS.getBootstrap, parseGetBootstrapRequest, ({ schemaVersion }) => ({
    schemaVersion,
    appVersion,
    platform,
    startup: startup.snapshot,
    preview: preview.snapshot,
  }));
  channels.serve(CHANNELS.localePreferenceSave, parseSaveLocalePreferenceRequest, async ({ locale }) => {
    await localePreference.save(locale);
    return null;
  });
  channels.serve(CHANNELS.palettePreferenceSave, parseSavePalettePreferenceRequest, async ({ palette }) => {
    await palettePreference.save(palette);
    return null;
  });
  // Here null can be the store's own answer, whereas the saves answer null merely to say that they
  // are done.
  channels.serve(CHANNELS.authEmailPreferenceLoad, parseGetBootstrapRequest, () =>
    authEmailPreference.load(),
  );
  channels.serve(CHANNELS.authEmailPreferenceSave, parseSaveAuthEmailPreferenceRequest, async ({ email }) => {
    await authEmailPreference.save(email);
    return null;
  });
  channels.serve(
    CHANNELS.windowChromeAppearanceSet,
    parseSetWindowChromeAppearanceRequest,
    ({ appearance }) => {
      // On another platform, or with no window, nothing is applied and the request still succeeds
      // with null.
      if (platform === 'win32') getWindow()?.setCaptionOverlay(windowsCaptionOverlay(appearance));
      return null;
    },
  );
  channels.follow(CHANNELS.startupChanged, (listener) => startup.subscribe(listener));
}
