import { useCallback } from 'react';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import type { DesktopLocale } from '../../main/contracts/desktop/locales.ts';
import { RuntimeProvider } from '../data/context.tsx';
import { KeptProvider } from '../data/kept.tsx';
import { TextsProvider } from '../i18n/context.tsx';
import type { Texts } from '../i18n/texts.ts';
import { ToastProvider } from '../parts/toasts.tsx';
import { SignIn, type SignInState } from '../views/sign-in/sign-in.tsx';
import { FirstStart } from '../views/start/first-start.tsx';
import { AccountProvider, accountOf, useAccountAccess } from './account.tsx';
import { Boundary } from './boundary.tsx';
import { NavigationProvider } from './route.tsx';
import { DefaultAppearance, SettingsProvider } from './settings.tsx';
import { Shell } from './shell.tsx';

export function App({ desktop, texts }: { readonly desktop: DesktopApi; readonly texts: Texts }) {
  const keepLanguage = useCallback(
    (locale: DesktopLocale) => void desktop.saveLocalePreference(locale).catch(() => undefined),
    [desktop],
  );
  return (
    <TextsProvider initial={texts} onChoose={keepLanguage}>
      <RuntimeProvider desktop={desktop}>
        <AccountProvider>
          <Door />
        </AccountProvider>
      </RuntimeProvider>
    </TextsProvider>
  );
}

/** Start, sign-in or the signed-in window: where the member stands decides. */
function Door() {
  const { state } = useAccountAccess();
  const account = accountOf(state);
  if (!account) {
    return (
      <DefaultAppearance>
        <Boundary>
          {state.kind === 'loading' ? <FirstStart /> : <SignIn state={state as SignInState} />}
        </Boundary>
      </DefaultAppearance>
    );
  }
  return (
    <SettingsProvider key={`${account.userId}:${account.organizationId}`}>
      <ToastProvider>
        <KeptProvider>
          <NavigationProvider>
            <Boundary>
              <Shell />
            </Boundary>
          </NavigationProvider>
        </KeptProvider>
      </ToastProvider>
    </SettingsProvider>
  );
}
