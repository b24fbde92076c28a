import { lazy, Suspense, use, useEffect, useState, type CSSProperties } from 'react';
import { useCell } from '../data/cell.ts';
import { useRuntime } from '../data/context.tsx';
import { settle } from '../data/outcome.ts';
import { useTexts } from '../i18n/context.tsx';
import { classes } from '../parts/classes.ts';
import { HiddenNavigationContext, RoomContext } from '../parts/frame.tsx';
import { useNarrow } from '../parts/narrow.ts';
import { SidePanelProvider } from '../parts/side-panel.tsx';
import { SkeletonRows } from '../parts/states.tsx';
import { useToast } from '../parts/toasts.tsx';
import { useSound } from '../sounds/use-sound.ts';
import { Briefs, useBriefs } from '../views/brief/briefs.tsx';
import { useChats } from '../views/chats/state/context.tsx';
import { CopyNotices } from '../views/folders/copy-notices.tsx';
import { useWaitingCount } from '../views/pending/waiting.ts';
import { ConnectorPrompts } from '../views/settings/connectors/prompts.tsx';
import { useAccountAccess } from './account.tsx';
import { Boundary } from './boundary.tsx';
import { Navigation } from './navigation.tsx';
import { ReportsContext } from './reports.tsx';
import { useNavigation, type ViewId } from './route.tsx';
import { useSettings } from './settings.tsx';
import css from './shell.module.css';
import { useAutoRefresh } from './refresh.ts';
import { useRegionKeys } from './region-keys.ts';
import { useUpdateNotice } from './update-steps.ts';
import { findView } from './views.ts';

const SettingsDialog = lazy(async () => ({
  default: (await import('../views/settings/settings.tsx')).SettingsDialog,
}));

/** The signed-in window: the navigation, the chosen view and what lies over both. */
export function Shell() {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const { reload, signOut } = useAccountAccess();
  const { route } = useNavigation();
  const [firstRoute] = useState(route);
  const { settings } = useSettings();
  const toast = useToast();
  const [wantsFolded, setFolded] = useState(false);
  const [viewNeedsRoom, needRoom] = useState(false);
  // Over a narrow window it always has its words.
  const folded = !useNarrow() && (wantsFolded || viewNeedsRoom);
  const [navigationOpen, setNavigationOpen] = useState(false);
  const [settingsOpen, setSettingsOpen] = useState(false);
  const waiting = useWaitingCount();
  const waitingInChats = useCell(useChats().waits.state).length;
  const play = useSound();
  const reports = use(ReportsContext);
  const briefs = useBriefs();
  useRegionKeys();
  useAutoRefresh();
  useUpdateNotice();

  useEffect(() => desktop.onAchievementUnlocked(() => play('achievements')), [desktop, play]);

  const tellFailure = (text: string) => toast({ tone: 'warning', text });
  const leave = async () => {
    if (!(await signOut())) tellFailure(t('shell.signOutFailed'));
  };
  const changeOrganization = async (organizationId: string) => {
    const outcome = await settle(desktop.product['auth.selectOrganization']({ organizationId }));
    if (!outcome.ok) tellFailure(t('shell.organizationFailed'));
    await reload();
  };

  const View = findView(route.view).component;
  const width = { '--navigation-width': `${settings?.sidebarWidth ?? 240}px` } as CSSProperties;
  return (
    <div className={classes(css.shell, folded && css.folded)} style={folded ? {} : width}>
      <a href="#content" className={css.skip}>
        {t('shell.skip')}
      </a>
      {navigationOpen && <div className={css.curtain} onClick={() => setNavigationOpen(false)} />}
      <Navigation
        folded={folded}
        open={navigationOpen}
        waiting={{ pending: waiting, chat: waitingInChats }}
        onFold={() => {
          setFolded(!folded);
          needRoom(false);
        }}
        onChoose={() => setNavigationOpen(false)}
        onSettings={() => setSettingsOpen(true)}
        onNews={() => briefs.open('news')}
        onSignOut={() => void leave()}
        onOrganization={(id) => void changeOrganization(id)}
      />
      <main id="content" className={css.main} tabIndex={-1}>
        <HiddenNavigationContext value={{ waiting, open: () => setNavigationOpen(true) }}>
          <Boundary key={route.view} onError={(error) => reports?.error('boundary', error)}>
            <Suspense fallback={<SkeletonRows count={8} />}>
              <RoomContext value={needRoom}>
                <SidePanelProvider>
                  <View />
                </SidePanelProvider>
              </RoomContext>
              <Visible view={route.view} hasNavigated={route !== firstRoute} />
            </Suspense>
          </Boundary>
        </HiddenNavigationContext>
      </main>
      <Suspense fallback={null}>
        {settingsOpen && <SettingsDialog onClose={() => setSettingsOpen(false)} />}
      </Suspense>
      <Briefs {...briefs} />
      <CopyNotices />
      <ConnectorPrompts />
    </div>
  );
}

/** Comes in together with the view that it stands beside. */
function Visible({ view, hasNavigated }: { readonly view: ViewId; readonly hasNavigated: boolean }) {
  const reports = use(ReportsContext);
  useEffect(() => reports?.navigation('view-visible', view), [reports, view]);
  useEffect(() => {
    // The card or link that led here has gone with the view before.
    if (!hasNavigated || document.activeElement !== document.body) return;
    (document.querySelector<HTMLElement>('[data-panel]') ?? document.getElementById('content'))?.focus();
  }, [hasNavigated]);
  return null;
}
