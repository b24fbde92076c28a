/*
 * Gives mail and calendar code access to one member's connectors, bound to the scope that the port
 * was created with. Each operation checks the signed-in scope, loads the catalog and keeps the
 * connected mail and calendar entries. Listing describes those entries, while calls and resource
 * reads find theirs by route, refuse a blocked tool and then send. The scope is checked again
 * after waiting, because the member can change in the meantime.
 */
import { connectorExecutionFailure, type MemberConnectorAccess } from '../connectors/member-access.ts';
import { type LocalDataScope, scopesEqual } from '../contracts/cloud/local-data.ts';
import { MailCalendarError } from '../contracts/mail/failures.ts';
import { SERVER_KEYS } from '../contracts/mail/server-keys.ts';
import type { PlainRecord } from '../contracts/values/records.ts';
import type { ListedConnector } from './connectors/connection.ts';

const MAIL_CALENDAR_SERVER_KEYS = new Set(Object.values(SERVER_KEYS).flat());

/**
 * Reading a resource needs `toolName` too, since the preference that may block it belongs to a
 * tool.
 */
interface ToolRequest {
  readonly route: string;
  readonly toolName: string;
  readonly signal: AbortSignal;
}

export interface MailCalendarConnectorPort {
  list(signal: AbortSignal): Promise<readonly ListedConnector[]>;
  /** `onSubmit` is called just before the call itself leaves this computer. */
  call(
    request: ToolRequest & { readonly arguments: PlainRecord; readonly onSubmit?: (() => void) | undefined },
  ): Promise<PlainRecord>;
  /** The tool is the one whose result linked to the resource. */
  readResource(request: ToolRequest & { readonly uri: string }): Promise<PlainRecord>;
}

/** The accounts are as they were; only their member is not signed in now. */
export class MemberChangedError extends MailCalendarError {
  /**
   * The code is the same as for a missing connection, so callers that must tell the two apart have
   * to go by the class.
   */
  constructor() {
    super('not_connected', 'The signed-in member changed.');
  }
}

const notConnected = (cause?: unknown) =>
  new MailCalendarError('not_connected', 'This mailbox or calendar is not connected.', { cause });

/** The mail and calendar connectors of one member in one organization, and of no other. */
export function createMailCalendarConnectorPort(
  access: MemberConnectorAccess,
  scope: LocalDataScope,
): MailCalendarConnectorPort {
  // Having nobody signed in counts as a change as well.
  const requireScope = () => {
    const current = access.scope();
    if (!current || !scopesEqual(current, scope)) throw new MemberChangedError();
  };

  const qualifying = async (signal: AbortSignal) => {
    requireScope();
    const entries = await access.catalog(scope, signal);
    return entries.flatMap((entry) => {
      const { source, serverKey, connection, gatewayRouteId: route } = entry;
      const qualifies =
        source === 'api_adapter' &&
        MAIL_CALENDAR_SERVER_KEYS.has(serverKey) &&
        connection.status === 'connected';
      // An entry without a route cannot be called, so it is dropped like one that does not
      // qualify. Those kept carry `route` as a definite value.
      return qualifies && route ? { ...entry, route } : [];
    });
  };

  const withTarget = async (
    { route, toolName, signal }: ToolRequest,
    send: (target: { route: string; serverId: string }) => Promise<PlainRecord>,
  ) => {
    // The route is looked up at each request, so one whose connection has since ended is refused
    // before anything is sent.
    const entry = (await qualifying(signal)).find((one) => one.route === route);
    requireScope();
    if (!entry) throw notConnected();
    // A tool set to `ask` passes here; only `block` stops the request.
    if (access.preference(scope, entry.id, toolName) === 'block') {
      throw new MailCalendarError('blocked', 'This action is blocked in your connector settings.');
    }
    // Just the two codes that ask for a sign-in become `not_connected`, with the original error as
    // cause. Other failures go on unchanged.
    return send({ route, serverId: entry.id }).catch((error: unknown) => {
      const { code } = connectorExecutionFailure(error);
      throw code === 'connection_required' || code === 'reauthentication_required'
        ? notConnected(error)
        : error;
    });
  };

  return {
    async list(signal) {
      const entries = await qualifying(signal);
      // With no entries there are no tools to filter, so the second request is spared.
      const allowed = entries.length > 0 ? await access.allowedTools(scope, signal) : new Set<string>();
      requireScope();
      // `signIn` joins connection id and revision, so id `c1` at revision 3 gives `c1:3`, and a
      // new revision gives another value. Without a personal connection the id's own empty value
      // is passed on.
      return entries.map(({ id, route, connection, tools }) => ({
        connectorId: id,
        route,
        accountLabel: connection.accountLabel,
        signIn:
          connection.personalConnectionId &&
          `${connection.personalConnectionId}:${connection.personalConnectionRevision}`,
        tools: tools
          .filter((tool) => allowed.has(tool.id))
          .map(({ name }) => ({ name, preference: access.preference(scope, id, name) })),
      }));
    },
    call: (request) =>
      withTarget(request, (target) =>
        access.call(scope, target, request.toolName, request.arguments, request.signal, request.onSubmit),
      ),
    readResource: (request) =>
      withTarget(request, (target) => access.read(scope, target, request.uri, request.signal)),
  };
}
