/*
 * Builds the methods through which the page reaches the desktop. Requests go through `ask` with a
 * channel, a parser for the answer and, where needed, an object of fields. Notices come through
 * `hear`, which gets a parser too, and bare values go through the local `tell`. The caller
 * supplies the messaging and both helpers, so nothing here holds state of its own.
 */
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../main/contracts/ipc/channels.ts';
import { parseDesktopBootstrap } from '../../main/contracts/ipc/bootstrap.ts';
import {
  parseAuthEmailPreference,
  type parseSaveAuthEmailPreferenceRequest,
  type parseSaveLocalePreferenceRequest,
  type parseSavePalettePreferenceRequest,
  type parseSetWindowChromeAppearanceRequest,
} from '../../main/contracts/ipc/desktop-requests.ts';
import { parseFlag, parseNull } from '../../main/contracts/ipc/fields.ts';
import { parseStartupSnapshot } from '../../main/contracts/ipc/startup.ts';
import type { NavigationDiagnostic, RendererErrorReport } from '../../main/contracts/ipc/window-reports.ts';
import { invokeAndValidate, type DesktopCalls, type FieldsOf, type Messaging } from '../ipc.ts';

/** The desktop around the page: its start, the window, what belongs to the computer, and the page's own reports. */
export function desktopMethods(messaging: Messaging, { ask, hear }: DesktopCalls) {
  /** These channels take a value without a version. */
  const tell = (channel: string, value: unknown) => invokeAndValidate(messaging, channel, value, parseNull);
  return {
    getBootstrap: () => ask(CHANNELS.getBootstrap, parseDesktopBootstrap),
    onStartupChanged: hear(CHANNELS.startupChanged, parseStartupSnapshot),
    // Goes straight to `messaging.tell`, not to the local `tell`, so no answer is parsed here.
    rendererMounted: () => messaging.tell(CHANNELS.rendererMounted, null),

    // The argument's type is read off the request parser, which is imported as a type only. A
    // change to that parser's fields shows up here when types are checked, without its code being
    // loaded for it.
    saveLocalePreference: (locale: FieldsOf<typeof parseSaveLocalePreferenceRequest>['locale']) =>
      ask(CHANNELS.localePreferenceSave, parseNull, { locale }),
    savePalettePreference: (palette: FieldsOf<typeof parseSavePalettePreferenceRequest>['palette']) =>
      ask(CHANNELS.palettePreferenceSave, parseNull, { palette }),
    loadAuthEmailPreference: () => ask(CHANNELS.authEmailPreferenceLoad, parseAuthEmailPreference),
    saveAuthEmailPreference: (email: FieldsOf<typeof parseSaveAuthEmailPreferenceRequest>['email']) =>
      ask(CHANNELS.authEmailPreferenceSave, parseNull, { email }),
    setWindowChromeAppearance: (
      appearance: FieldsOf<typeof parseSetWindowChromeAppearanceRequest>['appearance'],
    ) => ask(CHANNELS.windowChromeAppearanceSet, parseNull, { appearance }),

    /** True while something waits for the member to sign in again. */
    onAuthRecoveryChanged: hear(CHANNELS.authRecoveryChanged, (value) =>
      parseFlag(value, 'sign-in recovery'),
    ),
    // There is nothing to send along, so the value is null, and the answer must pass parseNull.
    cancelAuthRecovery: () => tell(CHANNELS.authRecoveryCancel, null),

    reportNavigation: (report: NavigationDiagnostic) => tell(CHANNELS.reportNavigation, report),
    reportRendererError: (report: RendererErrorReport) => tell(CHANNELS.reportRendererError, report),
  };
}
