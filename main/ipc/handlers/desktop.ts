import type { DesktopLocale } from '../../contracts/desktop/locales.ts';
import type { StartupSnapshot } from '../../contracts/desktop/startup.ts';
import type { AppWindow, HostSystem } from '../../../platform/ports.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../records/channels.ts';
import {
  parseGetBootstrapRequest,
  parseSaveAuthEmailPreferenceRequest,
  parseSaveLocalePreferenceRequest,
  parseSetWindowChromeAppearanceRequest,
} from '../records/desktop-requests.ts';
import { DESKTOP_IPC_SCHEMA_VERSION, ipcSuccess } from '../records/envelope.ts';
import { windowsCaptionOverlay } from '../window-chrome.ts';
import type { WindowChannels } from './channels.ts';

export class LocalePreferenceUnavailableError extends Error {
  override readonly name = 'LocalePreferenceUnavailableError';

  constructor() {
    super('Desktop locale preference is unavailable');
  }
}

export interface DesktopFacts {
  readonly appVersion: string;
  readonly platform: HostSystem;
  readonly getWindow: () => AppWindow | null;
  readonly startup: {
    readonly snapshot: StartupSnapshot;
    subscribe(listener: (snapshot: StartupSnapshot) => void): () => void;
  };
  readonly localePreference?: { save(locale: DesktopLocale): Promise<void> };
  readonly authEmailPreference?: { load(): Promise<string | null>; save(email: string): Promise<void> };
}

/** What no preview has ever been shown looks like, until there is a service that shows them. */
const IDLE_PREVIEW = Object.freeze({ schemaVersion: DESKTOP_IPC_SCHEMA_VERSION, phase: 'idle', sequence: 0 });

/** What the window needs to know of the desktop around it, and the member's choices that belong to the computer. */
export function registerDesktopHandlers(
  channels: WindowChannels,
  facts: DesktopFacts,
): readonly (() => void)[] {
  const { appVersion, platform, startup, getWindow, localePreference, authEmailPreference } = facts;
  const rememberedEmail = () => {
    if (!authEmailPreference) throw new Error('Email preference unavailable');
    return authEmailPreference;
  };
  return [
    channels.handle(CHANNELS.getBootstrap, (request) => {
      const { schemaVersion } = parseGetBootstrapRequest(request);
      return ipcSuccess({
        schemaVersion,
        appVersion,
        platform,
        startup: startup.snapshot,
        preview: IDLE_PREVIEW,
      });
    }),
    channels.handle(CHANNELS.localePreferenceSave, async (request) => {
      const { locale } = parseSaveLocalePreferenceRequest(request);
      if (!localePreference) throw new LocalePreferenceUnavailableError();
      await localePreference.save(locale);
      return ipcSuccess(null);
    }),
    channels.handle(CHANNELS.authEmailPreferenceLoad, async (request) => {
      parseGetBootstrapRequest(request);
      return ipcSuccess(await rememberedEmail().load());
    }),
    channels.handle(CHANNELS.authEmailPreferenceSave, async (request) => {
      const { email } = parseSaveAuthEmailPreferenceRequest(request);
      await rememberedEmail().save(email);
      return ipcSuccess(null);
    }),
    channels.handle(CHANNELS.windowChromeAppearanceSet, (request) => {
      const { appearance } = parseSetWindowChromeAppearanceRequest(request);
      if (platform === 'win32') getWindow()?.setCaptionOverlay(windowsCaptionOverlay(appearance));
      return ipcSuccess(null);
    }),
    startup.subscribe((snapshot) => channels.push(CHANNELS.startupChanged, snapshot)),
  ];
}
