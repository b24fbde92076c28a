import { createRoot } from 'react-dom/client';
import type { DesktopApi } from '../bridge/desktop-api.ts';
import { resolveLocale } from '../main/contracts/desktop/locales.ts';
import { App } from './app/app.tsx';
import { loadCatalogue } from './i18n/languages.ts';
import { createTexts } from './i18n/texts.ts';
import './theme/base.css';

declare global {
  /** Published by the bridge before this script runs; the page's only way to the runtime. */
  const ostrelDesktop: DesktopApi;
}

const root = document.getElementById('root');
if (root) {
  const locale = resolveLocale({
    storedLocale: ostrelDesktop.initialLocalePreference,
    browserLocales: navigator.languages,
  });
  const texts = createTexts(locale, await loadCatalogue(locale));
  createRoot(root).render(<App desktop={ostrelDesktop} texts={texts} />);
  requestAnimationFrame(() => ostrelDesktop.rendererMounted());
}
