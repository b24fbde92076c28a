/*
 * Hosts mail and calendar for the member's current scope and passes the host's callbacks on to two
 * listener sets, one for changes and one for outbox failures. The host is built at once but
 * follows local data only after start(). Background errors are classified and recorded as
 * warnings.
 */
import path from 'node:path';
import type { MemberConnectorAccess } from '../connectors/member-access.ts';
import { classifyDiagnosticError } from '../contracts/diagnostics/identifiers.ts';
import type { MailCalendarChange, MailOutboxNotice } from '../contracts/mail/notices.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { createMailCalendarConnectorPort } from '../mail-calendar/connector-port.ts';
import { MailCalendarHost } from '../mail-calendar/host.ts';
import { systemClock } from '../support/clock.ts';
import { systemScheduler } from '../support/deadline.ts';
import { downloadsFolderFiles } from '../support/downloads-folder.ts';
import type { ApplicationContext } from './context.ts';

export function createMailCalendar(
  { cloud, options, record }: ApplicationContext,
  access: MemberConnectorAccess,
) {
  // Created before the host, whose callbacks notify them; subscribers can come and go without the
  // host knowing.
  const changes = new ListenerSet<MailCalendarChange>();
  const outboxFailures = new ListenerSet<MailOutboxNotice>();
  const host = new MailCalendarHost({
    scope: access.scope,
    durableRoot: path.join(options.userDataPath, 'collaborative-cache', 'durable'),
    connectors: (scope) => createMailCalendarConnectorPort(access, scope),
    now: systemClock,
    scheduler: systemScheduler,
    files: downloadsFolderFiles(options.downloadsPath, options.systemActions.revealPath),
    onChange: (change) => changes.notify(change),
    onOutboxFailure: (notice) => outboxFailures.notify(notice),
    onBackgroundError(error) {
      const attributes = { ...classifyDiagnosticError(error) };
      record({
        level: 'warning',
        component: 'mail-calendar',
        code: 'mail_calendar.background_failed',
        attributes,
      });
    },
  });
  let stopFollowing: (() => void) | undefined;
  return {
    host,
    changes,
    outboxFailures,
    // Subscribes first and then announces the scope by hand: the subscription reports later
    // changes only, and an organization that is already open would otherwise go unnoticed.
    start(): void {
      stopFollowing = cloud.localData.subscribe(() => host.scopeChanged());
      host.scopeChanged();
    },
    // Unsubscribes before disposing, so the host hears of no scope change while it shuts down.
    stop(): Promise<void> {
      stopFollowing?.();
      return host.dispose();
    },
  };
}
