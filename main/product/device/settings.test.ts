/*
 * Checks the settings codec on records shaped as older versions wrote them, then saving and
 * loading through a signed-in application. The codec cases build a record by encoding today's
 * defaults and removing fields the older version lacked, so they follow the defaults as these
 * change. The application cases cover followers of saved settings and a stored record with a newer
 * schema.
 */
import { expect, test, vi } from 'vitest';
import type { JsonValue } from '../../contracts/values/json.ts';
import { SCOPE, signedInApplication } from '../testing/application.ts';
import { anyForm, UPDATED } from '../testing/local-data.ts';
import { defaultSettings, settingsCodec } from './settings-codec.ts';

const {
  density,
  theme,
  notificationReadStateLocal,
  voiceModel,
  voiceRuntime,
  voiceAudioRetention,
  diagnosticsEnabled,
} = defaultSettings();
/**
 * Only the fields without an entry in ADDED_IN, which makes this a complete version 1 record.
 */
const first = {
  density,
  theme,
  notificationReadStateLocal,
  voiceModel,
  voiceRuntime,
  voiceAudioRetention,
  diagnosticsEnabled,
};

/** The record as a version stored it, with what that version did not know left out. */
function stored(version: number, changes: Partial<ReturnType<typeof defaultSettings>>): JsonValue {
  const record = settingsCodec.encode({ ...defaultSettings(), ...changes }) as Record<string, JsonValue>;
  // A case for another version needs its own row: an unnamed one falls back to an empty list, and
  // decode refuses fields that came later than the version it is given.
  const later = { 7: ['inlineUi'], 8: ['inlineUi'], 9: [], 10: [], 13: [], 14: [] }[version] ?? [];
  const copies =
    version < 11 ? ['autoCleanup', 'cloudCopyWholeMegabytes', 'cloudCopySpaceGigabytes', 'meetings'] : [];
  return Object.fromEntries(Object.entries(record).filter(([name]) => ![...later, ...copies].includes(name)));
}

test('the first version reads with the defaults of everything that came later', () => {
  expect(settingsCodec.decode(first, 1)).toEqual(defaultSettings());
  expect(() => settingsCodec.decode({ ...first, sounds: {} }, 1)).toThrow('Unexpected key');
  expect(() => settingsCodec.decode(first, 15)).toThrow('Unsupported settings schema');
  expect(() => settingsCodec.decode({ ...first, voiceModel: 'other' }, 1)).toThrow();
});

const meetings = { ...defaultSettings().meetings, reminderMinutes: 2 } as const;
// Versions next to each other show that a change applies once: a width of 188 turns into 240 from
// version 7 but stays 188 from version 8.
test.each([
  [7, { sidebarWidth: 188 }, { sidebarWidth: 240 }],
  [7, { sidebarWidth: 300 }, { sidebarWidth: 300 }],
  [8, { sidebarWidth: 188 }, { sidebarWidth: 188 }],
  [9, { inlineUi: false }, { inlineUi: true }],
  [10, { inlineUi: false }, { inlineUi: false }],
  [13, { meetings }, { meetings: { reminderMinutes: 1 } }],
  [14, { meetings }, { meetings: { reminderMinutes: 2 } }],
])('version %i with %o reads %o', (version, written, read) => {
  expect(settingsCodec.decode(stored(version, written), version)).toMatchObject(read);
});

test('saved settings reach everybody who follows them, and a follower that fails spoils nothing', async () => {
  const { application } = await signedInApplication({});
  const heard = vi.fn();
  // The failing follower subscribes first, so an error that stopped the round would leave the
  // second one without its call.
  application.subscribeSettings(() => {
    throw new Error('broken');
  });
  application.subscribeSettings(heard);
  const settings = defaultSettings();
  expect(await application.saveSettings(settings)).toEqual({ ok: true, value: settings });
  expect(heard.mock.calls).toEqual([[settings]]);
});

test('settings of a later version lock nobody out, and delete nothing meanwhile', async () => {
  const { application, localData } = await signedInApplication({});
  localData.access?.deviceState.set({
    scope: { kind: 'organization', scope: SCOPE },
    namespace: 'desktop-product',
    key: 'settings-v1',
    codec: { ...anyForm, schemaVersion: 15 },
    value: { autoCleanup: false },
    updatedAt: UPDATED,
  });
  // The stored value has no keepDays, so the 365 cannot have been read from the record.
  expect(await application.loadSettings()).toMatchObject({
    ok: true,
    value: { autoCleanup: false, meetings: { keepDays: 365 } },
  });
});
