import { desktopRequest, parseDesktopPlatform, parseEnum } from './fields.ts';

const SYSTEM_PERMISSIONS = ['not-determined', 'granted', 'denied', 'restricted', 'unknown'] as const;
/** Windows asks for neither of the two that may be "not-needed". */
const OPTIONAL_PERMISSIONS = [...SYSTEM_PERMISSIONS, 'not-needed'] as const;

/** What the system lets the runtime do on this computer. */
export const parseDevicePermissions = desktopRequest({
  platform: parseDesktopPlatform,
  microphone: (value) => parseEnum(value, SYSTEM_PERMISSIONS, 'microphone permission'),
  systemAudio: (value) =>
    parseEnum(value, ['unknown', 'unsupported', 'not-needed'], 'system audio availability'),
  accessibility: (value) => parseEnum(value, OPTIONAL_PERMISSIONS, 'accessibility permission'),
  screenRecording: (value) => parseEnum(value, OPTIONAL_PERMISSIONS, 'screen recording permission'),
});
export type DevicePermissions = ReturnType<typeof parseDevicePermissions>;
