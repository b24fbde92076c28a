export const localeDescriptors = [
  { code: 'en', label: 'English' },
  { code: 'es', label: 'Español' },
  { code: 'nl', label: 'Nederlands' },
  { code: 'de', label: 'Deutsch' },
  { code: 'fr', label: 'Français' },
  { code: 'pt-PT', label: 'Português (Portugal)' },
] as const;

export type DesktopLocale = (typeof localeDescriptors)[number]['code'];

export const DESKTOP_LOCALES: readonly DesktopLocale[] = localeDescriptors.map(({ code }) => code);
export const defaultLocale: DesktopLocale = 'en';

/** The language that a tag names, or the one nearest to it: "pt-BR" is read as Portuguese of Portugal. */
export function matchLocale(tag: string | null | undefined): DesktopLocale | null {
  const wanted = (tag ?? '').trim().replaceAll('_', '-').toLowerCase();
  if (wanted === '') return null;
  const exact = DESKTOP_LOCALES.find((code) => code.toLowerCase() === wanted);
  return exact ?? DESKTOP_LOCALES.find((code) => languageOf(code) === languageOf(wanted)) ?? null;
}

export function resolveLocale(choice: {
  readonly accountLocale?: string | null;
  readonly storedLocale?: string | null;
  readonly browserLocales?: readonly string[];
}): DesktopLocale {
  for (const tag of [choice.accountLocale, choice.storedLocale, ...(choice.browserLocales ?? [])]) {
    const locale = matchLocale(tag);
    if (locale) return locale;
  }
  return defaultLocale;
}

function languageOf(tag: string): string {
  return tag.split('-', 1)[0] ?? '';
}
