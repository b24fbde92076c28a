import type { DeviceSettingsView } from '../product-api/settings/device-settings.ts';

export type Palette = Exclude<DeviceSettingsView['theme'], 'system'>;

/** The ground of each palette, which the window shows before its page has drawn anything. */
export const PALETTE_BACKGROUNDS: Readonly<Record<Palette, string>> = {
  ostrel: '#f3efe7',
  dark: '#0f1417',
  light: '#f3f4f5',
  blue: '#e8f1fa',
  green: '#ebf3e8',
  lavender: '#f0ecf9',
  sand: '#f5e9d6',
  rose: '#faebee',
  'sea-glass': '#e3f3f1',
  peach: '#feebe2',
  silver: '#e6eaed',
};

export const PALETTES = Object.keys(PALETTE_BACKGROUNDS) as readonly Palette[];
