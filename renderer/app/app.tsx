/*
 * Builds the window from its outermost providers down to the shell, and decides which of three
 * screens stands inside. The desktop, the texts and the error reports come in from outside and go
 * down through context. `Door` reads the account state on each change and shows the start screen,
 * the sign-in or the signed-in window. The providers around it outlive that change, while those
 * inside it begin anew for another member or organization.
 */
import { use, useCallback } from 'react';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import type { DesktopLocale } from '../../main/contracts/desktop/locales.ts';
import { RuntimeProvider } from '../data/context.tsx';
import { KeptProvider } from '../data/kept.tsx';
import { TextsProvider } from '../i18n/context.tsx';
import { CHOSEN_LANGUAGE_KEY } from '../i18n/languages.ts';
import type { Texts } from '../i18n/texts.ts';
import { Loadable, useLoadable } from '../parts/loadable.tsx';
import { RecoveryProvider } from '../parts/recovery.tsx';
import { ToastProvider } from '../parts/toasts.tsx';
import { EarlyMessages } from '../views/chats/composer/early-messages.tsx';
import { ChatsProvider } from '../views/chats/state/context.tsx';
import { RecordingProvider } from '../views/meetings/recording.tsx';
import type { SignInState } from '../views/sign-in/steps.ts';
import { FirstStart } from '../views/start/first-start.tsx';
import { TaskAgentsProvider } from '../views/tasks/agent/context.tsx';
import { AccountProvider, accountOf, useAccountAccess } from './account.tsx';
import { Boundary } from './boundary.tsx';
import { ReportsContext, type WindowReports } from './reports.tsx';
import { NavigationProvider } from './route.tsx';
import { DefaultAppearance, SettingsProvider } from './settings.tsx';
import { Shell } from './shell.tsx';
import { UpdatesProvider } from './updates.tsx';
import { VersionGate } from './version-gate.tsx';

interface AppProps {
  readonly desktop: DesktopApi;
  readonly reports: WindowReports;
  readonly texts: Texts;
}

export function App({ desktop, reports, texts }: AppProps) {
  // The session's own copy comes first and outlasts a reload of the window, so the choice holds
  // there even when saving it on the desktop fails, which is ignored.
  const keepLanguage = useCallback(
    (locale: DesktopLocale) => {
      sessionStorage.setItem(CHOSEN_LANGUAGE_KEY, locale);
      void desktop.saveLocalePreference(locale).catch(() => undefined);
    },
    [desktop],
  );
  // The order matters: the account provider reads the runtime from the provider around it, and
  // recording lies above `Door`, so that a change of account does not unmount it.
  return (
    <TextsProvider initial={texts} onChoose={keepLanguage}>
      <ReportsContext value={reports}>
        <RuntimeProvider desktop={desktop}>
          <UpdatesProvider>
            <AccountProvider>
              <RecoveryProvider>
                <RecordingProvider>
                  <Door />
                </RecordingProvider>
              </RecoveryProvider>
            </AccountProvider>
          </UpdatesProvider>
        </RuntimeProvider>
      </ReportsContext>
    </TextsProvider>
  );
}

/**
 * One instance for the module, so that renders share it; the view's code is a dynamic import.
 */
const signIn = new Loadable(async () => ({
  default: (await import('../views/sign-in/sign-in.tsx')).SignIn,
}));

/** Most windows begin signed in, and need nothing of it. */
function Entrance({ state }: { readonly state: SignInState }) {
  return useLoadable(signIn, { state }) ?? <FirstStart />;
}

/** Start, sign-in or the signed-in window: where the member stands decides. */
function Door() {
  const reports = use(ReportsContext);
  const { state } = useAccountAccess();
  const account = accountOf(state);
  const onError = (error: unknown) => reports?.error('boundary', error);
  // A member whose agents are not set up still has an account here and goes on to the shell. What
  // remains is `loading` or a state for the entrance.
  if (!account) {
    return (
      <DefaultAppearance>
        <Boundary onError={onError}>
          {state.kind === 'loading' ? <FirstStart /> : <Entrance state={state as SignInState} />}
        </Boundary>
        <VersionGate />
      </DefaultAppearance>
    );
  }
  // The key remounts everything inside when the member or the organization changes, say from `u:o`
  // to `u:p`, so no component state of one reaches the other.
  return (
    <SettingsProvider
      key={`${account.userId}:${account.organizationId}`}
      meanwhile={<FirstStart isNearlyThere />}
    >
      <ToastProvider>
        <KeptProvider>
          <NavigationProvider>
            <Boundary onError={onError}>
              <ChatsProvider>
                <TaskAgentsProvider>
                  <Shell />
                  <EarlyMessages />
                </TaskAgentsProvider>
              </ChatsProvider>
            </Boundary>
          </NavigationProvider>
        </KeptProvider>
      </ToastProvider>
      <VersionGate />
    </SettingsProvider>
  );
}
