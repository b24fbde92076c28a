/*
 * Loads and saves device settings, with one reader for the loaded view, the submitted settings and
 * the saved answer, so a loaded view has the shape that save accepts.
 */
import { parseEmptyPayload, record } from '../primitives/index.ts';
import { parseDeviceSettingsView } from '../settings/device-settings.ts';
import { operation } from './operation.ts';

export const settingsOperations = {
  'settings.load': operation(parseEmptyPayload, {
    method: 'loadSettings',
    value: parseDeviceSettingsView,
  }),
  'settings.save': operation(record({ settings: parseDeviceSettingsView }), {
    method: 'saveSettings',
    // Unwraps the payload, so the method gets the settings themselves.
    args: ({ settings }) => [settings],
    value: parseDeviceSettingsView,
  }),
};
