/*
 * Builds the settings that a page is created with and the paths of the built files it runs from.
 * The two preferences travel to the bridge script as prefixed arguments, while the paths all hang
 * off the application folder.
 */
import path from 'node:path';
import type { DesktopLocale } from '../../contracts/desktop/locales.ts';
import type { Palette } from '../../contracts/desktop/palettes.ts';
import type { PageSettings, WebSession } from '../../../platform/ports.ts';

/**
 * The value follows the equals sign directly, so whatever reads the arguments has to match this
 * exact prefix.
 */
const LOCALE_ARGUMENT = '--ostrel-locale=';
const PALETTE_ARGUMENT = '--ostrel-palette=';

/** Every page of the runtime is sandboxed and isolated by the desktop layer; what differs between them is this. */
export function createSecureRendererPreferences(
  session: WebSession,
  bridgeScript: string,
  options: {
    readonly devTools: boolean;
    readonly localePreference?: DesktopLocale | null;
    readonly palettePreference?: Palette | null;
  },
): PageSettings {
  // A preference that is null or left out adds no argument at all, so the bridge never receives
  // the text 'null'. With only a palette set, the list has one entry.
  return {
    session,
    bridgeScript,
    bridgeArguments: [
      ...(options.localePreference ? [LOCALE_ARGUMENT + options.localePreference] : []),
      ...(options.palettePreference ? [PALETTE_ARGUMENT + options.palettePreference] : []),
    ],
    developerTools: options.devTools,
  };
}

interface RendererBundlePaths {
  readonly bridgeScriptPath: string;
  readonly meetingReminderBridgeScriptPath: string;
  readonly runtimeDiagnosticsBridgeScriptPath: string;
  readonly rendererRoot: string;
}

export function resolveRendererBundlePaths(applicationFolder: string): RendererBundlePaths {
  // The names given below must match the built files: 'index' becomes out/bridge/index.js under
  // the application folder.
  const bridge = (name: string) => path.join(applicationFolder, 'out', 'bridge', `${name}.js`);
  return {
    bridgeScriptPath: bridge('index'),
    meetingReminderBridgeScriptPath: bridge('meeting-reminder'),
    runtimeDiagnosticsBridgeScriptPath: bridge('runtime-diagnostics'),
    rendererRoot: path.join(applicationFolder, 'out', 'renderer'),
  };
}
