import type { AchievementCatalogue } from '../../../main/contracts/achievements/texts.ts';
import { withFrenchSpaces } from '../../../main/contracts/desktop/french-spaces.ts';
import type { DesktopLocale } from '../../../main/contracts/desktop/locales.ts';

const CATALOGUES = {
  es: () => import('./es.ts'),
  nl: () => import('./nl.ts'),
  de: () => import('./de.ts'),
  fr: async () => withFrenchSpaces(await import('./fr.ts')),
  'pt-PT': () => import('./pt-PT.ts'),
};

/** These texts are long and rarely shown, so they load apart from the rest. The English ones come with each achievement. */
export async function loadAchievementCatalogue(locale: DesktopLocale): Promise<AchievementCatalogue | null> {
  return locale === 'en' ? null : (await CATALOGUES[locale]()).catalogue;
}
