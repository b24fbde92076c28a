/*
 * Checks an unknown value field by field into one record of app version, platform, startup and
 * preview, and takes the record's type from that parser.
 */
import { desktopRequest, parseBoundedString, parseEnum } from '../../main/ipc/records/fields.ts';
import { parsePreviewSnapshot } from './preview.ts';
import { parseStartupSnapshot } from './startup.ts';

export const parseDesktopBootstrap = desktopRequest({
  appVersion: (value) => parseBoundedString(value, 'appVersion', 64),
  platform: (value) => parseEnum(value, ['darwin', 'win32'], 'platform'),
  startup: parseStartupSnapshot,
  preview: parsePreviewSnapshot,
});
export type DesktopBootstrap = ReturnType<typeof parseDesktopBootstrap>;
