/*
 * Turns device settings into their stored form and back, for schema versions 1 to 14. Decoding
 * runs in a fixed order: the version is checked, fields that the version did not know are filled
 * from the defaults, the merged record goes through the contract's parser, and last a few old
 * defaults are exchanged for the current ones. The defaults used for filling are also the base of
 * the cautious substitute for unreadable settings.
 */
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { asRecord } from '../../contracts/product-api/primitives/index.ts';
import {
  CLOUD_COPY_DEFAULT_SPACE_GIGABYTES,
  CLOUD_COPY_DEFAULT_WHOLE_MEGABYTES,
  parseDeviceSettingsView,
  SIDEBAR_DEFAULT_WIDTH,
  SIDEBAR_MIN_WIDTH,
  type DeviceSettingsView,
} from '../../contracts/product-api/settings/device-settings.ts';
import {
  DEFAULT_MEETING_SETTINGS,
  LONGEST_KEEP_DAYS,
} from '../../contracts/product-api/settings/meeting-settings.ts';
import { defaultSoundSettings } from '../../contracts/product-api/settings/sounds.ts';
import type { DeviceStateCodec } from '../../local-data/device-state.ts';

/**
 * A new stored field needs a higher number here and an entry in ADDED_IN. Without the entry it
 * counts as version 1, and older records reach the parser without a default for it.
 */
const SETTINGS_SCHEMA_VERSION = 14;

/** The version that first stored a field. Fields that are not named here were there from the start. */
const ADDED_IN: Partial<Record<keyof DeviceSettingsView, number>> = {
  showReasoningText: 2,
  sounds: 3,
  showReasoningLevel: 4,
  showHomeBackground: 5,
  reducedMotion: 6,
  sidebarWidth: 7,
  inlineUi: 9,
  autoCleanup: 11,
  cloudCopyWholeMegabytes: 12,
  cloudCopySpaceGigabytes: 12,
  meetings: 13,
};

export function defaultSettings(): DeviceSettingsView {
  return {
    sounds: defaultSoundSettings(),
    density: 'compact',
    theme: 'ostrel',
    reducedMotion: false,
    sidebarWidth: SIDEBAR_DEFAULT_WIDTH,
    showHomeBackground: true,
    showReasoningText: false,
    showReasoningLevel: false,
    inlineUi: true,
    autoCleanup: true,
    cloudCopyWholeMegabytes: CLOUD_COPY_DEFAULT_WHOLE_MEGABYTES,
    cloudCopySpaceGigabytes: CLOUD_COPY_DEFAULT_SPACE_GIGABYTES,
    meetings: DEFAULT_MEETING_SETTINGS,
    notificationReadStateLocal: true,
    voiceModel: 'whisper-large-v3-turbo-q5_0',
    voiceRuntime: 'whisper.cpp v1.8.6',
    voiceAudioRetention: 'device_only',
    diagnosticsEnabled: true,
  };
}

/** In place of settings that this version cannot read, until the member saves new ones. No guess may delete files. */
export function substituteSettings(): DeviceSettingsView {
  return {
    ...defaultSettings(),
    autoCleanup: false,
    meetings: { ...DEFAULT_MEETING_SETTINGS, keepDays: LONGEST_KEEP_DAYS },
  };
}

export const settingsCodec: DeviceStateCodec<DeviceSettingsView> = {
  schemaVersion: SETTINGS_SCHEMA_VERSION,
  encode: ({ meetings, sounds, ...settings }) => ({
    ...settings,
    meetings: { ...meetings },
    sounds: {
      ...sounds,
      agent: { ...sounds.agent },
      permissions: { ...sounds.permissions },
      achievements: { ...sounds.achievements },
      errors: { ...sounds.errors },
    },
  }),
  decode(value, version) {
    if (!isWholeNumberWithin(version, 1, SETTINGS_SCHEMA_VERSION)) {
      throw new TypeError('Unsupported settings schema');
    }
    const stored = asRecord(value);
    // Read as version 11, a record gets both cloud copy fields (12) and meetings (13) from the
    // defaults, while autoCleanup (11) must come from the record, since 11 > 11 is false.
    const later = Object.entries(defaultSettings()).filter(
      ([name]) => (ADDED_IN[name as keyof DeviceSettingsView] ?? 1) > version,
    );
    // Refused here because the defaults are spread over the record below and would silently
    // replace such a value.
    if (later.some(([name]) => Object.hasOwn(stored, name))) throw new TypeError('Unexpected key');
    // Version 9 admitted the field before anything followed it.
    const fixed = { ...Object.fromEntries(later), ...(version === 9 && { inlineUi: true }) };
    return withNewDefaults(parseDeviceSettingsView({ ...stored, ...fixed }), version);
  },
};

/** Moves a default that was stored only because nobody had chosen, once, in the version that changed it. */
function withNewDefaults(settings: DeviceSettingsView, version: number): DeviceSettingsView {
  // The exact version tests protect real choices: a width equal to the minimum becomes the default
  // when read from version 7, but is kept from version 8 on. The same holds for a reminder of 2
  // minutes, which moves only from version 13.
  const { sidebarWidth, meetings } = settings;
  return {
    ...settings,
    sidebarWidth: version === 7 && sidebarWidth === SIDEBAR_MIN_WIDTH ? SIDEBAR_DEFAULT_WIDTH : sidebarWidth,
    meetings:
      version === 13 && meetings.reminderMinutes === 2
        ? { ...meetings, reminderMinutes: DEFAULT_MEETING_SETTINGS.reminderMinutes }
        : meetings,
  };
}
