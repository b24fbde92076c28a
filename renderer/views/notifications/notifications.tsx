/*
 * Shows a bell whose popover lists the member's notifications, with a mark while any of them is
 * unread. One reading feeds the mark, the rows and the button that marks all. Opening a row and
 * marking all both go through `mark`, which sends the ids in batches and then reloads that
 * reading, so the read state on screen comes from the list itself and not from a local edit. A row
 * that leads somewhere also closes the popover and navigates.
 */
import {
  Popover,
  PopoverDisclosure,
  PopoverHeading,
  PopoverProvider,
  usePopoverStore,
} from '@ariakit/react/popover';
import {
  Bell,
  FolderOpen,
  Library,
  ListChecks,
  MessageSquare,
  Sparkles,
  type LucideIcon,
} from 'lucide-react';
import { useState } from 'react';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import type { NotificationView } from '../../../main/contracts/product-api/notifications/notifications.ts';
import { useNavigation, type Route } from '../../app/route.tsx';
import { viewNamed } from '../../app/views.ts';
import { useReading, useRuntime } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { settle, type Outcome } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { Button, IconButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { localDay } from '../../rules/days.ts';
import { commonFaultText } from '../../rules/faults.ts';
import css from './notifications.module.css';

/**
 * The record type asks for an icon for every kind, so a new kind does not compile until it has one
 * here.
 */
const ICONS: Readonly<Record<NotificationView['kind'], LucideIcon>> = {
  catalog: Sparkles,
  project: FolderOpen,
  share: Library,
  task: ListChecks,
  workspace: MessageSquare,
};
/** So many can be marked in one request. */
const MAX_AT_ONCE = 100;
/**
 * The reading, its reload after marking and the check in `markRead` share this input, so that all
 * of them ask for the same list.
 */
const ALL = { refreshCatalog: false } as const;
/**
 * A success without a request: it lets the loop in `mark` begin, and it is the result when nothing
 * is left to mark.
 */
const MARKED = { ok: true, value: null } as const;

/** One that has gone meanwhile has all of them refused; what is left of them is marked then. */
async function markRead(product: ProductMethods, notificationIds: string[]): Promise<Outcome<null>> {
  const outcome = await settle(product['notifications.markRead']({ notificationIds }));
  // Only `forbidden` can mean that an id has gone. Other faults go back to the caller without a
  // second try.
  if (outcome.ok || outcome.fault !== 'forbidden') return outcome;
  const current = await settle(product['notifications.list'](ALL));
  if (!current.ok) return current;
  // With a, b and c asked for and only a and c still listed, a and c are left.
  const left = notificationIds.filter((id) => current.value.some((notification) => notification.id === id));
  if (left.length === 0) return MARKED;
  // It tries again only with fewer ids than before, so the recursion must end. When all of them
  // are still listed, the refusal has another cause and is returned.
  return left.length < notificationIds.length ? markRead(product, left) : outcome;
}

/** What happened while the member looked elsewhere, behind a bell. */
export function Notifications({ onChoose }: { readonly onChoose: () => void }) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const { go } = useNavigation();
  const toast = useToast();
  const popover = usePopoverStore({ placement: 'top-start' });
  const { value, fault, reload } = useReading('notifications.list', ALL);
  const [marking, setMarking] = useState(false);
  // Empty until the list has been read, so neither the mark on the bell nor the button shows
  // before that.
  const unread = (value ?? []).filter(({ read }) => !read).map(({ id }) => id);

  const mark = async (ids: readonly string[]) => {
    setMarking(true);
    let outcome: Outcome<null> = MARKED;
    // 250 ids go out as 100, 100 and 50, one request after the other. The first failure ends the
    // loop, and the batches before it stay marked.
    for (let start = 0; outcome.ok && start < ids.length; start += MAX_AT_ONCE) {
      outcome = await markRead(desktop.product, ids.slice(start, start + MAX_AT_ONCE));
    }
    // This runs after a failure too, since earlier batches may have been marked. `marking` is
    // cleared only afterwards, so the button shows as working for as long as the old list is on
    // screen.
    await readings.reload('notifications.list', ALL);
    setMarking(false);
    return outcome;
  };
  const markAll = async () => {
    const outcome = await mark(unread);
    if (!outcome.ok) toast({ tone: 'critical', text: commonFaultText(t, outcome.fault) });
  };
  const open = (notification: NotificationView) => {
    // Not awaited, so the view changes without waiting for the request. The outcome is not looked
    // at here; only `markAll` reports a fault.
    if (!notification.read) void mark([notification.id]);
    const route = routeOf(notification);
    // A notification that leads nowhere is still marked as read, but the popover stays open.
    if (!route) return;
    popover.hide();
    go(route);
    onChoose();
  };
  return (
    <PopoverProvider store={popover}>
      <span className={css.bell}>
        <PopoverDisclosure render={<IconButton small icon={Bell} label={t('notifications.title')} />} />
        {unread.length > 0 && (
          <span className={css.new}>
            <span className="visually-hidden">{t('notifications.unread', { count: unread.length })}</span>
          </span>
        )}
      </span>
      <Popover gutter={8} portal className={css.popover} unmountOnHide>
        <div className={css.head}>
          <PopoverHeading className={css.title}>{t('notifications.title')}</PopoverHeading>
          {unread.length > 0 && (
            <Button small look="quiet" working={marking} onClick={() => void markAll()}>
              {t('notifications.markAll')}
            </Button>
          )}
        </div>
        {value && value.length > 0 ? (
          <ul className={css.list}>
            {value.map((notification) => (
              <li key={notification.id}>
                <NotificationRow notification={notification} onOpen={() => open(notification)} />
              </li>
            ))}
          </ul>
        ) : value ? (
          <p className={css.empty}>{t('notifications.empty')}</p>
        ) : fault ? (
          <Failure title={t('notifications.failed')} text={commonFaultText(t, fault)} onRetry={reload} />
        ) : (
          <SkeletonRows count={4} />
        )}
      </Popover>
    </PopoverProvider>
  );
}

interface NotificationRowProps {
  readonly notification: NotificationView;
  readonly onOpen: () => void;
}

function NotificationRow({ notification, onOpen }: NotificationRowProps) {
  const texts = useTexts();
  const { t } = texts;
  // Both days come from `localDay`: a notification of today shows its time, an older one its day.
  const today = localDay(useNow());
  const { kind, read, occurredAt } = notification;
  const Icon = ICONS[kind];
  const moment = new Date(occurredAt);
  return (
    <button type="button" className={classes(css.row, !read && css.unread)} onClick={onOpen}>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <span>
        {notificationText(notification, t)}
        {!read && <span className="visually-hidden"> ({t('notifications.new')})</span>}
      </span>
      <time dateTime={occurredAt}>{texts.date(moment, localDay(moment) === today ? 'time' : 'day')}</time>
    </button>
  );
}

/** In the member's language where the notification says what it is made of. */
function notificationText(notification: NotificationView, t: Translate): string {
  // A project comes before a shared item, and the text that came with the notification is used
  // only when it has neither.
  const { project, sharedItem, componentType, title, body } = notification;
  if (project) {
    const { name, addedBy } = project;
    return addedBy === null
      ? t('notifications.added', { project: name })
      : t('notifications.addedBy', { project: name, person: addedBy });
  }
  if (sharedItem) {
    const { person, title: item } = sharedItem;
    return t(`notifications.shared.${componentType ?? 'item'}`, { person, title: item });
  }
  // With `||` an empty body gives way to the title too, which `??` would not do.
  return body || title;
}

function routeOf({ project, taskId, route }: NotificationView): Route | null {
  // The most exact target wins: the project, then the task, then the view that the route names.
  // Without a match the result is null, and `open` stays where it is.
  if (project) return { view: 'projects', projectId: project.id };
  if (taskId !== undefined) return { view: 'tasks', taskId };
  const view = viewNamed(route);
  return view ? { view: view.id } : null;
}
