/*
 * Chooses the tray icon files by platform, packaging and taskbar colour, and returns them in the
 * form the tray port takes. Paths are only joined; whether the files exist is not checked.
 */
import path from 'node:path';
import type { HostSystem, TrayIcon } from '../../../platform/ports.ts';

export interface TrayIconOptions {
  readonly platform: HostSystem;
  readonly packaged: boolean;
  readonly applicationPath: string;
  readonly resourcesPath: string;
}

interface TrayIconPaths {
  readonly standard: string;
  /** The other size on macOS, the icon for dark taskbars on Windows. */
  readonly variant: string;
}

function resolveRuntimeTrayIconPaths(options: TrayIconOptions): TrayIconPaths {
  // With /resources as its resources path, a packaged Windows build on a dark taskbar ends at
  // /resources/icons/ostrel-tray-dark.ico.
  const folder = options.packaged
    ? path.join(options.resourcesPath, 'icons')
    : path.join(options.applicationPath, 'build', 'icons');
  const [standard, variant] =
    options.platform === 'win32'
      ? ['ostrel-tray.ico', 'ostrel-tray-dark.ico']
      : ['ostrel-trayTemplate.png', 'ostrel-trayTemplate@2x.png'];
  return { standard: path.join(folder, standard), variant: path.join(folder, variant) };
}

export function createRuntimeTrayIcon(options: TrayIconOptions, trayIsDark: boolean): TrayIcon {
  const { standard, variant } = resolveRuntimeTrayIconPaths(options);
  if (options.platform === 'win32') return { file: trayIsDark ? variant : standard };
  // The second file is the same picture at double resolution, so both go out together and
  // trayIsDark plays no part.
  return { file: standard, doubleResolutionFile: variant, tinted: true };
}
