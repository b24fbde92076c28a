/*
 * Exercises the settings parsers, the sound ids and parts of the chat catalogue. One complete
 * settings object serves as the base: it must pass unchanged, and the refusal cases replace single
 * fields in it, so that the expected message can be traced to the changed field.
 */
import { expect, test } from 'vitest';
import { hiddenFromModelPicker, parseChatCatalog } from '../chat/catalogue.ts';
import { SIDEBAR_DEFAULT_WIDTH, parseDeviceSettingsView } from './device-settings.ts';
import { DEFAULT_MEETING_SETTINGS } from './meeting-settings.ts';
import { SOUND_IDS, defaultSoundSettings, parseSoundSettings } from './sounds.ts';

/**
 * The fixed values are written out here and not imported, so changing a voice constant makes these
 * tests fail until this object is changed too.
 */
const settings = {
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
  cloudCopyWholeMegabytes: 0,
  cloudCopySpaceGigabytes: 5,
  meetings: DEFAULT_MEETING_SETTINGS,
  notificationReadStateLocal: true,
  voiceModel: 'whisper-large-v3-turbo-q5_0',
  voiceRuntime: 'whisper.cpp v1.8.6',
  voiceAudioRetention: 'device_only',
  diagnosticsEnabled: true,
};

test('the default settings pass unchanged', () => {
  expect(parseDeviceSettingsView(settings)).toEqual(settings);
  // The families add up to 10 + 10 + 7 + 12 + 6 = 45.
  expect(SOUND_IDS).toHaveLength(45);
});

// The first row breaks two fields at once and expects the message of the fixed one, which pins the
// order of the checks. The other rows sit just outside a limit or a list.
test.each<[Record<string, unknown>, string]>([
  [{ voiceModel: 'other', theme: 'other' }, 'Device settings contain an incompatible value'],
  [{ diagnosticsEnabled: undefined }, 'Missing field: diagnosticsEnabled'],
  [{ sidebarWidth: 301 }, 'sidebarWidth is invalid'],
  [{ cloudCopySpaceGigabytes: 0 }, 'cloudCopySpaceGigabytes is invalid'],
  [{ meetings: { ...DEFAULT_MEETING_SETTINGS, reminderMinutes: 3 } }, 'invalid meeting settings'],
  [{ sounds: { ...defaultSoundSettings(), volume: NaN } }, 'invalid sound preferences'],
])('%o is refused', (change, message) => {
  // A string given to toThrow need only be part of the message, which is why some rows quote just
  // the end of it.
  expect(() => parseDeviceSettingsView({ ...settings, ...change })).toThrow(message);
});

// Called directly, the sound parser shows its own messages, which the device settings replace. The
// alert family ends at 10, so alert-11 has the right form but is unknown.
test('sounds have a refusal of their own where they are stored', () => {
  const sounds = defaultSoundSettings();
  expect(() => parseSoundSettings({ ...sounds, volume: 1.5 })).toThrow('Invalid sound volume or enablement');
  expect(() => parseSoundSettings({ ...sounds, errors: { enabled: true, soundId: 'alert-11' } })).toThrow(
    'Invalid sound choice',
  );
});

const connector = { id: 'c', label: 'Mail', faviconUrl: null, fallbackIcon: 'plug' };
const catalog = { models: [], skills: [], connectors: [connector] };

test('a chat catalogue always names a default model or none', () => {
  // The input names no default model; the parser adds the field as null.
  expect(parseChatCatalog(catalog)).toEqual({ ...catalog, defaultModelId: null });
  for (const bad of [
    { ...connector, faviconUrl: undefined },
    { ...connector, faviconUrl: 'http://a.example' },
  ]) {
    expect(() => parseChatCatalog({ ...catalog, connectors: [bad] })).toThrow(
      'connector favicon URL is invalid',
    );
  }
  expect(() =>
    parseChatCatalog({ ...catalog, connectors: [{ ...connector, pendingReload: false }] }),
  ).toThrow('connector reload state is invalid');
});

test('only a model that does nothing but reason is hidden', () => {
  const shown = [undefined, [], ['reasoning', 'default']] as const;
  expect(hiddenFromModelPicker({ roles: ['reasoning'] })).toBe(true);
  // A model stays visible with no roles field, with an empty list, and with another role beside
  // reasoning.
  expect(shown.some((roles) => hiddenFromModelPicker(roles ? { roles: [...roles] } : {}))).toBe(false);
});
