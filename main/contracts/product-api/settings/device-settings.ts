/*
 * Turns an unknown value into typed device settings, or throws when a field does not fit. The four
 * fixed facts head the field list, so a window of another version hears of the mismatch before an
 * ordinary bad field such as an unknown theme. Sounds and meetings go to their own parsers, whose
 * errors are replaced by one message apiece. The settings type is derived from the parser, so a
 * change of the record changes both.
 */
import { LOCAL_VOICE_MODEL_ID, LOCAL_VOICE_RUNTIME_VERSION } from '../../ipc/voice.ts';
import { exactly, oneOf, parseBoolean, record, refusedAs, whole } from '../primitives/index.ts';
import { parseMeetingSettings } from './meeting-settings.ts';
import { parseSoundSettings } from './sounds.ts';

export const SIDEBAR_MIN_WIDTH = 188;
export const SIDEBAR_DEFAULT_WIDTH = 240;
export const SIDEBAR_MAX_WIDTH = 300;
/**
 * This default and its maximum are in megabytes, the space limits below in gigabytes; 10,240 MB is
 * 10 GB at 1024 to one.
 */
export const CLOUD_COPY_DEFAULT_WHOLE_MEGABYTES = 200;
export const CLOUD_COPY_MAX_WHOLE_MEGABYTES = 10_240;
export const CLOUD_COPY_DEFAULT_SPACE_GIGABYTES = 5;
export const CLOUD_COPY_MAX_SPACE_GIGABYTES = 1024;

export const THEMES = [
  'ostrel',
  'dark',
  'light',
  'blue',
  'green',
  'system',
  'lavender',
  'sand',
  'rose',
  'sea-glass',
  'peach',
  'silver',
] as const;
const DENSITIES = ['comfortable', 'compact'] as const;

/** Facts of this version that travel with the settings; a window of another version would show them wrongly. */
const FIXED = {
  notificationReadStateLocal: true,
  voiceModel: LOCAL_VOICE_MODEL_ID,
  voiceRuntime: LOCAL_VOICE_RUNTIME_VERSION,
  voiceAudioRetention: 'device_only',
} as const;

export const parseDeviceMeetingSettings = refusedAs(
  'Device settings contain invalid meeting settings',
  parseMeetingSettings,
);

/**
 * Shared by the four fixed fields, so the message does not tell which of them differed.
 */
const incompatible = 'Device settings contain an incompatible value';

/**
 * Zero megabytes is a valid whole-copy limit, while the space for copies starts at 1 GB and 0 is
 * refused.
 */
export const parseDeviceSettingsView = record({
  notificationReadStateLocal: refusedAs(incompatible, exactly(FIXED.notificationReadStateLocal)),
  voiceModel: refusedAs(incompatible, exactly(FIXED.voiceModel)),
  voiceRuntime: refusedAs(incompatible, exactly(FIXED.voiceRuntime)),
  voiceAudioRetention: refusedAs(incompatible, exactly(FIXED.voiceAudioRetention)),
  sounds: refusedAs('Device settings contain invalid sound preferences', parseSoundSettings),
  density: oneOf(DENSITIES),
  theme: oneOf(THEMES),
  reducedMotion: parseBoolean,
  sidebarWidth: whole(SIDEBAR_MIN_WIDTH, SIDEBAR_MAX_WIDTH),
  showHomeBackground: parseBoolean,
  showReasoningText: parseBoolean,
  showReasoningLevel: parseBoolean,
  inlineUi: parseBoolean,
  /** Files and idle chats that were not used for 90 days are removed. */
  autoCleanup: parseBoolean,
  meetings: parseDeviceMeetingSettings,
  /** Cloud folders up to this size are copied whole. */
  cloudCopyWholeMegabytes: whole(0, CLOUD_COPY_MAX_WHOLE_MEGABYTES),
  cloudCopySpaceGigabytes: whole(1, CLOUD_COPY_MAX_SPACE_GIGABYTES),
  diagnosticsEnabled: parseBoolean,
});
export type DeviceSettingsView = ReturnType<typeof parseDeviceSettingsView>;
