import { withFrenchSpaces } from '../../main/contracts/desktop/french-spaces.ts';
import type { DesktopLocale } from '../../main/contracts/desktop/locales.ts';
import { en } from './en/index.ts';
import type { Translation } from './message.ts';

export type Catalogue = Translation<typeof en>;

/** The runtime tells a page only what was chosen before its window opened; what came later is kept under this key. */
export const CHOSEN_LANGUAGE_KEY = 'language';

/** English is part of the page; another language is read when somebody chooses it. */
const LANGUAGES: Readonly<Record<DesktopLocale, () => Promise<Catalogue> | Catalogue>> = {
  en: () => en,
  es: async () => (await import('./es/index.ts')).es,
  nl: async () => (await import('./nl/index.ts')).nl,
  de: async () => (await import('./de/index.ts')).de,
  fr: async () => withFrenchSpaces((await import('./fr/index.ts')).fr),
  'pt-PT': async () => (await import('./pt-PT/index.ts')).ptPT,
};

export function loadCatalogue(locale: DesktopLocale): Promise<Catalogue> | Catalogue {
  return LANGUAGES[locale]();
}
