/*
 * Lays out the signed-in window and holds the state that its parts share: the folding of the
 * navigation, the open dialogs and the text shown while an organization is left. Views reach back
 * through contexts, to open the settings, ask for room or unfold a hidden navigation. The route
 * picks the view, whose code may still be loading; a skeleton stands in until then. Leaving makes
 * the whole shell inert and lays a cover beside it, so the cover must stay outside the inert
 * element.
 */
import { use, useEffect, useMemo, useRef, useState, type CSSProperties } from 'react';
import { useCell } from '../data/cell.ts';
import { useRuntime } from '../data/context.tsx';
import { settle } from '../data/outcome.ts';
import { useTexts } from '../i18n/context.tsx';
import { classes } from '../parts/classes.ts';
import { catchFocus, focusSoon, focusView } from '../parts/focus.ts';
import { HiddenNavigationContext, RoomContext, ViewFrame } from '../parts/frame.tsx';
import { loadable, useLoadable } from '../parts/loadable.tsx';
import { useNarrow } from '../parts/narrow.ts';
import { RecoveryStrip } from '../parts/recovery.tsx';
import { SidePanelProvider } from '../parts/side-panel.tsx';
import { Spinner } from '../parts/spinner.tsx';
import { SkeletonRows } from '../parts/states.tsx';
import { ScreenToasts, useToast } from '../parts/toasts.tsx';
import { Celebrations } from '../views/achievements/celebrations.tsx';
import { useCurrentProject } from './current-project.ts';
import { useWaitingAutomations } from '../views/automations/waiting.ts';
import { Briefs, useBriefs } from '../views/brief/briefs.tsx';
import { useChats } from '../views/chats/state/context.tsx';
import { CopyNotices } from '../views/folders/copy-notices.tsx';
import { useOutboxNotices } from '../views/mail/outbox-notices.ts';
import { RecordingContext, RecordingStatus } from '../views/meetings/recording.tsx';
import { useWaitingCount } from '../views/pending/waiting.ts';
import { PlanNotices } from '../views/plans/notices.tsx';
import { ConnectorPrompts } from '../views/settings/connectors/prompts.tsx';
import { useAccountAccess } from './account.tsx';
import { Boundary } from './boundary.tsx';
import { useCutPasteNotice } from './cut-paste.ts';
import { useGoneProjects } from './gone-projects.ts';
import { Navigation } from './navigation.tsx';
import { useNavigationWidth } from './navigation-width.ts';
import { ReportsContext } from './reports.tsx';
import { useNavigation } from './route.tsx';
import { SettingsDialogContext } from './settings.tsx';
import css from './shell.module.css';
import { useAutoRefresh } from './refresh.ts';
import { useRegionKeys } from './region-keys.ts';
import { useUpdateNotice } from './update-steps.ts';
import { findView, loadViewsWhenIdle, type View } from './views.ts';

/**
 * This dialog is a named export, so it is handed on as the default one, the shape that the two
 * imports below pass on directly.
 */
const SettingsDialog = loadable(async () => ({
  default: (await import('../views/settings/settings.tsx')).SettingsDialog,
}));
const AchievementsDialog = loadable(() => import('../views/achievements/achievements.tsx'));
const SignOutQuestion = loadable(() => import('../views/meetings/sign-out-question.tsx'));

/** A smaller window has room for the names of the views or for the view itself. */
const NAVIGATION_BESIDE_VIEW = 900;

/** The signed-in window: the navigation, the chosen view and what lies over both. */
export function Shell() {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const { reload, signOut } = useAccountAccess();
  const { route } = useNavigation();
  // Kept to compare by identity: any later go() with a new route object counts as navigation, even
  // to the same view.
  const [firstRoute] = useState(route);
  const [navigationWidth, changeNavigationWidth] = useNavigationWidth();
  const toast = useToast();
  const size = useNarrow(NAVIGATION_BESIDE_VIEW) ? 'small' : 'large';
  /** Unfolded in a large window, it must not cover half of a small one. */
  const [wantsFolded, setFolded] = useState({ small: true, large: false });
  // Kept apart from the member's own choice, so that the choice holds again once the view no
  // longer needs the room.
  const [viewNeedsRoom, needRoom] = useState(false);
  const narrow = useNarrow();
  // Over a narrow window it always has its words.
  const folded = !narrow && (wantsFolded[size] || viewNeedsRoom);
  // Counts only in a narrow window, where the navigation lies over the view.
  const [navigationOpen, setNavigationOpen] = useState(false);
  const navigationOpener = useRef<Element | null>(null);
  const [settingsSection, showSettings] = useState<string | null>(null);
  // The setter never changes, so consumers of this context render again only when a section opens,
  // changes or closes.
  const settingsDialog = useMemo(
    () => ({
      isOpen: settingsSection !== null,
      show: showSettings,
      showConnectors: () => showSettings('connectors'),
    }),
    [settingsSection],
  );
  const waiting = useWaitingCount();
  // Counted for the current project; without one the id is undefined.
  const automations = useWaitingAutomations(useCurrentProject().project?.id);
  const chats = useChats();
  const waitingInChats = useCell(chats.waits.state).length;
  const [achievementsOpen, showAchievements] = useState(false);
  /** What the member is told while the organization's data is going. */
  const [leaving, setLeaving] = useState<string | null>(null);
  const reports = use(ReportsContext);
  const briefs = useBriefs();
  const recording = use(RecordingContext);
  const [signOutAsked, askSignOut] = useState(false);
  useRegionKeys();
  useAutoRefresh();
  useUpdateNotice();
  useOutboxNotices();
  useGoneProjects(chats);
  useCutPasteNotice();
  // Runs once after the first render. The void keeps the promise from being returned as a cleanup.
  useEffect(() => void loadViewsWhenIdle(), []);

  const openNavigation = () => {
    // Must be noted before the navigation opens, while the focus is still on what opened it.
    navigationOpener.current = document.activeElement;
    setNavigationOpen(true);
  };
  const closeNavigation = () => {
    setNavigationOpen(false);
    // The ref is read when the focus moves, not now. Choosing a view skips this way of closing, so
    // the focus doesn't go back to the opener then.
    focusSoon(() => navigationOpener.current as HTMLElement | null);
  };
  const tellFailure = (text: string) => toast({ tone: 'warning', text });
  const leave = async () => {
    // Set before signing out, so the cover is up and the shell inert while the data goes.
    setLeaving(t('shell.signingOut'));
    await signOut();
    setLeaving(null);
  };
  const changeOrganization = async (organizationId: string, name: string) => {
    setLeaving(t('shell.openingOrganization', { name }));
    const outcome = await settle(desktop.product['auth.selectOrganization']({ organizationId }));
    if (!outcome.ok) tellFailure(t('shell.organizationFailed'));
    // Runs after a failed switch too; the warning has been raised by then.
    await reload();
    // After a switch that worked, this shell is gone by now.
    setLeaving(null);
    // The cover held the focus and has just been taken away, so the focus goes back to the view
    // that is still here.
    if (!outcome.ok) focusView();
  };

  const view = findView(route.view);
  return (
    <>
      <div
        className={classes(css.shell, folded && css.folded)}
        style={folded ? {} : ({ '--navigation-width': `${navigationWidth}px` } as CSSProperties)}
        inert={leaving !== null}
      >
        <a href="#content" className={css.skip}>
          {t('shell.skip')}
        </a>
        {navigationOpen && <div className={css.curtain} onClick={closeNavigation} />}
        <Navigation
          folded={folded}
          open={narrow && navigationOpen}
          width={navigationWidth}
          waiting={{
            pending: waiting,
            chat: waitingInChats,
            automations,
          }}
          onFold={() => {
            // Turns around what is seen, not what was stored. Say a large window has false stored
            // but the view needs room: it shows folded, so a click stores false again, and only
            // dropping the need below unfolds it. The choice for the other size is untouched.
            setFolded({ ...wantsFolded, [size]: !folded });
            // Otherwise the view's wish would keep the navigation folded in spite of the click.
            needRoom(false);
          }}
          onChoose={() => setNavigationOpen(false)}
          onClose={closeNavigation}
          onWidth={changeNavigationWidth}
          onSettings={() => showSettings('look')}
          onAchievements={() => showAchievements(true)}
          onNews={briefs.showNews}
          onSignOut={() => (recording.get().kind === 'idle' ? void leave() : askSignOut(true))}
          onOrganization={(id, name) => void changeOrganization(id, name)}
        />
        <main id="content" className={css.main} tabIndex={-1}>
          <HiddenNavigationContext value={{ waiting, open: openNavigation }}>
            <Boundary
              key={route.view}
              title={t(view.label)}
              onError={(error) => reports?.error('boundary', error)}
            >
              <ScreenToasts>
                <RoomContext value={needRoom}>
                  <SidePanelProvider>
                    <SettingsDialogContext value={settingsDialog}>
                      <CurrentView view={view} hasNavigated={route !== firstRoute} />
                    </SettingsDialogContext>
                  </SidePanelProvider>
                </RoomContext>
              </ScreenToasts>
            </Boundary>
          </HiddenNavigationContext>
          <RecordingStatus />
        </main>
        {settingsSection && (
          <ScreenToasts>
            <SettingsDialog section={settingsSection} onClose={() => showSettings(null)} />
          </ScreenToasts>
        )}
        {achievementsOpen && <AchievementsDialog onClose={() => showAchievements(false)} />}
        {signOutAsked && <SignOutQuestion onSignOut={leave} onClose={() => askSignOut(false)} />}
        {/* Its toast would cover the buttons of a brief, so it waits. */}
        {briefs.shown.length === 0 && <Celebrations onShow={() => showAchievements(true)} />}
        <Briefs {...briefs} />
        <CopyNotices />
        <ConnectorPrompts />
        <PlanNotices />
      </div>
      {leaving !== null && <Leaving text={leaving} />}
    </>
  );
}

/**
 * Defined once outside the component: React calls a ref function again when its identity changes,
 * so an inline one would pull the focus back at every render.
 */
const takeFocus = (element: HTMLElement | null) => element?.focus();

/** Covers the organization that is being left: its data is going, so its views would show it as empty. */
function Leaving({ text }: { readonly text: string }) {
  // The shell behind is inert and can't hold the focus, so the message takes it as soon as it
  // appears. The recovery strip is repeated here because the one within a view can't be used
  // meanwhile.
  return (
    <div className={css.leaving}>
      <p role="status" tabIndex={-1} ref={takeFocus}>
        <Spinner />
        {text}
      </p>
      <RecoveryStrip />
    </div>
  );
}

interface CurrentViewProps {
  readonly view: View;
  /**
   * False while the first route stands, so that opening the window moves no focus.
   */
  readonly hasNavigated: boolean;
}

/**
 * The boundary around it is keyed by the view, so each change of view mounts this anew, and an
 * error in one view doesn't linger over the next.
 */
function CurrentView({ view, hasNavigated }: CurrentViewProps) {
  const { t } = useTexts();
  const reports = use(ReportsContext);
  // Null until the view's code has arrived; both effects below wait for that.
  const content = useLoadable(view.component, {});
  const isLoaded = content !== null;
  useEffect(() => {
    // Completes the 'requested' report that the route sends on a change of view. The first view
    // has no such request, yet is reported as visible too.
    if (isLoaded) reports?.navigation('view-visible', view.id);
  }, [reports, view, isLoaded]);
  useEffect(() => {
    // The card or link that led here has gone with the view before.
    if (isLoaded && hasNavigated) catchFocus();
  }, [isLoaded, hasNavigated]);
  return (
    content ?? (
      <ViewFrame title={t(view.label)}>
        <SkeletonRows count={8} />
      </ViewFrame>
    )
  );
}
