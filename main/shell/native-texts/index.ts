import { withFrenchSpaces } from '../../contracts/desktop/french-spaces.ts';
import { resolveLocale, type DesktopLocale } from '../../contracts/desktop/locales.ts';
import { de } from './de.ts';
import { en, type NativeTexts } from './en.ts';
import { es } from './es.ts';
import { fr } from './fr.ts';
import { nl } from './nl.ts';
import { ptPT } from './pt-PT.ts';

const nativeTexts: Readonly<Record<DesktopLocale, NativeTexts>> = {
  en,
  es,
  nl,
  de,
  fr: withFrenchSpaces(fr),
  'pt-PT': ptPT,
};

/** The texts for this moment: the member's own choice of language comes before those of the system. */
export function currentNativeCatalog(
  storedLocale: DesktopLocale | null,
  systemLanguages: readonly string[],
): NativeTexts {
  return nativeTexts[resolveLocale({ storedLocale, browserLocales: systemLanguages })];
}
