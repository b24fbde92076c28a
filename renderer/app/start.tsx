import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import { resolveLocale } from '../../main/contracts/desktop/locales.ts';
import { CHOSEN_LANGUAGE_KEY, loadCatalogue } from '../i18n/languages.ts';
import { createTexts } from '../i18n/texts.ts';
import { showFirstPalette } from '../theme/appearance.tsx';
import { App } from './app.tsx';
import { WindowReports } from './reports.tsx';
import { findView } from './views.ts';

declare global {
  /** Published by the bridge before this script runs; the page's only way to the runtime. */
  const ostrelDesktop: DesktopApi;
}

export async function start(): Promise<void> {
  const root = document.getElementById('root');
  if (!root) return;
  const reports = new WindowReports(ostrelDesktop);
  reports.listen(window);
  showFirstPalette(ostrelDesktop.initialPalettePreference);
  // The first view of a signed-in member. The shell tries again, and says so if that fails too.
  void findView('home')
    .component.load()
    .catch(() => undefined);
  const locale = resolveLocale({
    storedLocale: sessionStorage.getItem(CHOSEN_LANGUAGE_KEY) ?? ostrelDesktop.initialLocalePreference,
    browserLocales: navigator.languages,
  });
  const texts = createTexts(locale, await loadCatalogue(locale));
  // Not on an animation frame: a hidden window gets none, and its reload would count as failed.
  flushSync(() => createRoot(root).render(<App desktop={ostrelDesktop} reports={reports} texts={texts} />));
  ostrelDesktop.rendererMounted();
}
