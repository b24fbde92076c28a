/*
 * Reads the small preferences and appearance requests of the window. Requests go through
 * desktopRequest, which adds the schema version, while stored preferences are bare values that may
 * be null. Both use the same field parsers, so a locale or email that can be saved can also be
 * loaded.
 */
import { DESKTOP_LOCALES, type DesktopLocale } from '../desktop/locales.ts';
import { PALETTES } from '../desktop/palettes.ts';
import { trimmedEmail } from '../values/email.ts';
import { DesktopContractError, desktopRequest, parseEnum } from './fields.ts';

export const WINDOW_CHROME_APPEARANCES = ['light', 'dark'] as const;
export type WindowChromeAppearance = (typeof WINDOW_CHROME_APPEARANCES)[number];

/** The request of every channel that takes no arguments. */
export const parseGetBootstrapRequest = desktopRequest({});

function parseLocale(value: unknown): DesktopLocale {
  return parseEnum(value, DESKTOP_LOCALES, 'desktop locale');
}

/** Null stands for a member who never chose one. */
export function parseDesktopLocalePreference(value: unknown): DesktopLocale | null {
  return value === null ? null : parseLocale(value);
}

/**
 * Uses parseLocale directly, so null is refused here although a loaded preference may be null.
 */
export const parseSaveLocalePreferenceRequest = desktopRequest({ locale: parseLocale });

export const parseSavePalettePreferenceRequest = desktopRequest({
  palette: (value) => parseEnum(value, PALETTES, 'desktop palette'),
});

function parseRememberedEmail(value: unknown): string {
  const email = trimmedEmail(value);
  if (email === null) throw new DesktopContractError('Invalid desktop email preference');
  return email;
}

export function parseAuthEmailPreference(value: unknown): string | null {
  return value === null ? null : parseRememberedEmail(value);
}

export const parseSaveAuthEmailPreferenceRequest = desktopRequest({ email: parseRememberedEmail });

export const parseSetWindowChromeAppearanceRequest = desktopRequest({
  appearance: (value) => parseEnum(value, WINDOW_CHROME_APPEARANCES, 'window chrome appearance'),
});
