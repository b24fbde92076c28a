/*
 * Draws the navigation beside the views: the groups of views, the switch between projects, the
 * member's menu and the edge that changes the width. Where the member is comes from the route, and
 * choosing a view changes the route before the caller is told. Folding, opening over a narrow
 * window and the width belong to the caller, which gets each wish through a callback and passes
 * the new value back in. Names, projects and update steps are read from hooks where they are
 * shown.
 */
import {
  Building2,
  Check,
  ChevronsUpDown,
  Gift,
  LogOut,
  PanelLeft,
  RefreshCw,
  RotateCw,
  Settings,
  Trophy,
} from 'lucide-react';
import { useEffect, useRef, type KeyboardEvent } from 'react';
import {
  SIDEBAR_MAX_WIDTH,
  SIDEBAR_MIN_WIDTH,
} from '../../main/contracts/product-api/settings/device-settings.ts';
import { useTexts } from '../i18n/context.tsx';
import { IconButton } from '../parts/button.tsx';
import { classes } from '../parts/classes.ts';
import { Divider } from '../parts/divider.tsx';
import { Hint } from '../parts/hint.tsx';
import { Attention, PersonMark, ProductMark } from '../parts/marks.tsx';
import { matching } from '../parts/matching.tsx';
import { MAX_UNSEARCHED, Menu, MenuItem, MenuLine, MenuSection, SearchMenu } from '../parts/menu.tsx';
import { ProjectIcon } from '../parts/project-icon.tsx';
import { Notifications } from '../views/notifications/notifications.tsx';
import { useAccount, useMe } from './account.tsx';
import { useCurrentProject } from './current-project.ts';
import { useManualRefresh } from './refresh.ts';
import { useNavigation, type ViewId } from './route.tsx';
import css from './shell.module.css';
import { useUpdateSteps } from './update-steps.ts';
import { VIEW_GROUPS, type View } from './views.ts';

interface NavigationProps {
  readonly folded: boolean;
  /** In a narrow window the navigation lies over the view until something is chosen. */
  readonly open: boolean;
  readonly width: number;
  /** How many things wait for the member in each view. */
  readonly waiting: Partial<Readonly<Record<ViewId, number>>>;
  readonly onFold: () => void;
  /**
   * Called after a view is chosen, and handed to the notifications as well.
   */
  readonly onChoose: () => void;
  /** Takes it off a narrow window again, with nothing chosen. */
  readonly onClose: () => void;
  readonly onWidth: (width: number) => void;
  readonly onSettings: () => void;
  readonly onAchievements: () => void;
  readonly onNews: () => void;
  readonly onSignOut: () => void;
  readonly onOrganization: (organizationId: string, name: string) => void;
}

export function Navigation(props: NavigationProps) {
  const { t } = useTexts();
  const { organizationName } = useAccount();
  const { folded, open, width, waiting, onFold, onChoose, onClose, onWidth } = props;
  const { view } = useNavigation().route;
  const element = useRef<HTMLElement>(null);
  // Also runs after folding, which changes the layout. With `nearest`, an item that is already
  // visible does not scroll.
  useEffect(() => {
    element.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [view, folded]);
  // Focus goes to the current view's item, so the keyboard starts there and Escape reaches the
  // handler on `nav`. If no item is current, focus stays where it was.
  useEffect(() => {
    if (open) element.current?.querySelector<HTMLElement>('[aria-current]')?.focus();
  }, [open]);
  // An Escape that something inside has used and marked with `preventDefault` does not close the
  // navigation too.
  const onKeyDown = (event: KeyboardEvent) => {
    if (open && event.key === 'Escape' && !event.defaultPrevented) onClose();
  };
  // The button at the top closes the navigation while it lies over the view, and otherwise folds
  // or unfolds it. The edge for dragging is left out while folded, so the width changes only when
  // unfolded.
  return (
    <nav
      ref={element}
      id="navigation"
      aria-label={t('shell.navigation')}
      className={classes(css.navigation, open && css.open)}
      data-region
      onKeyDown={onKeyDown}
    >
      <div className={css.drag}>
        <IconButton
          small
          icon={PanelLeft}
          label={t(folded ? 'shell.unfold' : 'shell.fold')}
          onClick={open ? onClose : onFold}
        />
      </div>
      <div className={css.brand}>
        <ProductMark />
        <span>Ostrel</span>
      </div>
      <div className={css.groups}>
        {VIEW_GROUPS.map(({ id, views }) => (
          <div key={id}>
            {id === 'project' && <ProjectSwitcher folded={folded} />}
            {id === 'organization' && <p className={css.groupName}>{organizationName}</p>}
            <ul>
              {views.map((view) => (
                <li key={view.id}>
                  <NavigationItem
                    view={view}
                    folded={folded}
                    waiting={waiting[view.id] ?? 0}
                    onChoose={onChoose}
                  />
                </li>
              ))}
            </ul>
          </div>
        ))}
      </div>
      <div className={css.foot}>
        <MemberMenu {...props} />
        <Notifications onChoose={onChoose} />
      </div>
      {!folded && (
        <Divider
          label={t('shell.navigationWidth')}
          column="left"
          width={width}
          least={SIDEBAR_MIN_WIDTH}
          most={SIDEBAR_MAX_WIDTH}
          onChange={onWidth}
          className={css.edge}
        />
      )}
    </nav>
  );
}

interface NavigationItemProps {
  readonly view: View;
  readonly folded: boolean;
  readonly waiting: number;
  readonly onChoose: () => void;
}

/**
 * Folded, an item has room for a dot but not for the number, so the count moves into its
 * accessible name and the label into a hint. Unfolded, the visible text names the button and no
 * `aria-label` is set.
 */
function NavigationItem({ view, folded, waiting, onChoose }: NavigationItemProps) {
  const { t } = useTexts();
  const { route, go } = useNavigation();
  const Icon = view.icon;
  const label = t(view.label);
  // With nothing waiting this is null, which leaves out the mark and drops the text from the
  // joined name, comma included.
  const attention = waiting > 0 ? t('shell.waiting', { count: waiting }) : null;
  const button = (
    <button
      type="button"
      className={classes(css.item, view.id === 'home' && css.closed)}
      aria-current={route.view === view.id ? 'page' : undefined}
      aria-label={folded ? [label, attention].filter(Boolean).join(', ') : undefined}
      onClick={() => {
        // The route changes first, so that the new view is already set when the caller responds to
        // the choice.
        go({ view: view.id });
        onChoose();
      }}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <span>{label}</span>
      {attention !== null &&
        (folded ? <i className={css.dot} /> : <Attention count={waiting} label={attention} />)}
    </button>
  );
  return folded ? (
    <Hint text={label} placement="right">
      {button}
    </Hint>
  ) : (
    button
  );
}

/** Whose map, people and settings the views below it show. */
function ProjectSwitcher({ folded }: { readonly folded: boolean }) {
  const { t, region } = useTexts();
  const { route, go } = useNavigation();
  const { projects, project, choose } = useCurrentProject();
  // Its room is kept, so that nothing below moves when it comes.
  if (!project) return <div className={css.project} />;
  // What happens to the route depends on what it names. With a project open, the projects view
  // moves on to the chosen one; with only a workflow open, the same view is shown without it; any
  // other route stays as it is.
  const change = (projectId: string) => {
    choose(projectId);
    // What is open belongs to the project before.
    if (route.projectId !== undefined) go({ view: 'projects', projectId });
    else if (route.workflowId !== undefined) go({ view: route.view });
  };
  // Shared by both kinds of menu below, so that the button looks the same with and without a
  // search. Its `title` gives the project's full name.
  const menu = {
    label: t('projects.current'),
    portal: true,
    button: (
      <button type="button" className={css.project} title={project.name}>
        <ProjectIcon project={project} size={folded ? 16 : 14} />
        <span>{project.name}</span>
        <ChevronsUpDown size={14} strokeWidth={1.75} aria-hidden="true" />
      </button>
    ),
  };
  // Takes the typed text, because the search menu calls it with what the member enters; the plain
  // menu passes an empty text.
  const items = (typed: string) =>
    matching(projects, ({ name }) => name, typed, region).map((one) => (
      <MenuItem
        key={one.id}
        mark={<ProjectIcon project={one} />}
        chosen={one.id === project.id}
        onSelect={() => change(one.id)}
      >
        {one.name}
      </MenuItem>
    ));
  // Exactly `MAX_UNSEARCHED` projects still get the plain menu; one more brings the search.
  return projects.length > MAX_UNSEARCHED ? (
    <SearchMenu {...menu}>{items}</SearchMenu>
  ) : (
    <Menu {...menu}>{items('')}</Menu>
  );
}

/**
 * Takes all the props of the navigation but uses only the callbacks. An item for updates is there
 * only while `useUpdateSteps` returns something, and is off while that step is busy.
 */
function MemberMenu({ onSettings, onAchievements, onNews, onSignOut, onOrganization }: NavigationProps) {
  const { t } = useTexts();
  // The account may come without a list of organizations, which then counts as empty.
  const { userName, organizationId, organizationName, organizations = [] } = useAccount();
  const me = useMe();
  // Somebody in one organization has no others, so the whole section is left out. Otherwise the
  // current one comes first as a checked item that is off and does nothing, and choosing another
  // passes on its name along with its id.
  const others = organizations.filter(({ id }) => id !== organizationId);
  const update = useUpdateSteps();
  const refresh = useManualRefresh();
  return (
    <Menu
      label={t('shell.memberMenu')}
      placement="top-start"
      button={
        <button type="button" className={css.member}>
          <PersonMark person={me} size={28} />
          <span className={css.memberText}>
            <span>{userName}</span>
            <span>{organizationName}</span>
          </span>
          <ChevronsUpDown size={14} strokeWidth={1.75} aria-hidden="true" />
        </button>
      }
    >
      <MenuItem icon={Settings} onSelect={onSettings}>
        {t('shell.settings')}
      </MenuItem>
      <MenuItem icon={RotateCw} onSelect={refresh}>
        {t('shell.refresh')}
      </MenuItem>
      <MenuItem icon={Trophy} onSelect={onAchievements}>
        {t('achievements.title')}
      </MenuItem>
      <MenuItem icon={Gift} onSelect={onNews}>
        {t('brief.news')}
      </MenuItem>
      {update && (
        <MenuItem icon={RefreshCw} off={update.busy} onSelect={update.run}>
          {update.label}
        </MenuItem>
      )}
      {others.length > 0 && (
        <MenuSection label={t('shell.organizations')}>
          <MenuItem icon={Check} off onSelect={() => undefined}>
            {organizationName}
          </MenuItem>
          {others.map(({ id, name }) => (
            <MenuItem key={id} icon={Building2} onSelect={() => onOrganization(id, name)}>
              {name}
            </MenuItem>
          ))}
        </MenuSection>
      )}
      <MenuLine />
      <MenuItem icon={LogOut} onSelect={onSignOut}>
        {t('shell.signOut')}
      </MenuItem>
    </Menu>
  );
}
