import type { MailCalendarAvailability } from '../../contracts/mail/availability.ts';
import type { AccountScope } from '../store/accounts.ts';

/** In the order in which a page offers them. */
export const KINDS = {
  gmail: { scope: 'mail', readTool: 'gmail_search_emails', offer: 'gmail', provider: 'gmail', name: 'Gmail' },
  outlook_mail: {
    scope: 'mail',
    readTool: 'outlook_mail_list_messages',
    offer: 'outlook',
    provider: 'outlook',
    name: 'Outlook',
  },
  google_calendar: {
    scope: 'calendar',
    readTool: 'google_calendar_list_events',
    offer: 'google_calendar',
    provider: 'google',
    name: 'Google Calendar',
  },
  outlook_calendar: {
    scope: 'calendar',
    readTool: 'outlook_calendar_list_events',
    offer: 'outlook_calendar',
    provider: 'microsoft',
    name: 'Outlook Calendar',
  },
} as const;

type ConnectionKind = keyof typeof KINDS;

interface GrantedTool {
  readonly name: string;
  readonly preference: 'default' | 'allow' | 'ask' | 'block';
}

export interface ListedConnector {
  /** Also the id of its mail or calendar account. */
  readonly connectorId: string;
  readonly route: string;
  readonly accountLabel: string | null;
  /** Changes whenever the member signs in anew, perhaps as somebody else. Null for a connection that members share. */
  readonly signIn: string | null;
  readonly tools: readonly GrantedTool[];
}

export interface MailCalendarConnection extends Omit<ListedConnector, 'tools'> {
  readonly kind: ConnectionKind;
  /** By their names without a server's prefix. */
  readonly tools: ReadonlyMap<string, GrantedTool>;
}

/** Null unless the connector's tools belong to exactly one kind. */
export function classifyConnector(connector: ListedConnector): MailCalendarConnection | null {
  const named = connector.tools.map(
    (tool) => [tool.name.slice(tool.name.lastIndexOf('.') + 1), tool] as const,
  );
  const [connection, ...others] = (Object.keys(KINDS) as ConnectionKind[])
    .map((kind) => ({
      ...connector,
      kind,
      tools: new Map(named.filter(([name]) => name.startsWith(`${kind}_`))),
    }))
    .filter(({ tools }) => tools.size > 0);
  return others.length === 0 ? (connection ?? null) : null;
}

export function hasTool({ tools }: MailCalendarConnection, name: string): boolean {
  return (tools.get(name)?.preference ?? 'block') !== 'block';
}

const readPreference = ({ kind, tools }: MailCalendarConnection) =>
  tools.get(KINDS[kind].readTool)?.preference ?? 'block';

/** Reading happens in the background, where nobody can be asked. */
export function isReadable(connection: MailCalendarConnection): boolean {
  return !['ask', 'block'].includes(readPreference(connection));
}

/** The connections are those of the scope. */
export function availabilityFor(
  scope: AccountScope,
  connections: readonly MailCalendarConnection[],
): MailCalendarAvailability {
  if (connections.some(isReadable)) return { kind: 'ready' };
  if (connections.length > 0) {
    return {
      kind: 'blocked',
      reason: connections.map(readPreference).includes('ask') ? 'tool_asks' : 'tool_blocked',
    };
  }
  return {
    kind: 'not_connected',
    providers: Object.values(KINDS)
      .filter((kind) => kind.scope === scope)
      .map(({ offer }) => offer),
  };
}
