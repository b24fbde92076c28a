/*
 * Builds one reader for the first record the window gets: desktopRequest adds the schema version,
 * each remaining field goes to its own parser, and the type follows from the reader.
 */
import { desktopRequest, parseBoundedString, parseDesktopPlatform } from './fields.ts';
import { parsePreviewSnapshot } from './preview-snapshot.ts';
import { parseStartupSnapshot } from './startup.ts';

/** What the window learns first of the desktop around it. */
export const parseDesktopBootstrap = desktopRequest({
  appVersion: (value) => parseBoundedString(value, 'appVersion', 64),
  platform: parseDesktopPlatform,
  startup: parseStartupSnapshot,
  preview: parsePreviewSnapshot,
});
export type DesktopBootstrap = ReturnType<typeof parseDesktopBootstrap>;
