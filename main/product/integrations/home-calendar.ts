import {
  ConnectorDiscoveryFailure,
  failedWith,
  type ConnectorFailureCode,
} from '../../connectors/failures.ts';
import { connectorPreferenceAction, readConnectorPreferences } from '../../connectors/preferences.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { SERVER_KEYS } from '../../contracts/mail/server-keys.ts';
import type {
  HomeCalendarRange,
  HomeCalendarView,
  HomeMeeting,
} from '../../contracts/product-api/home/calendar.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { IntegrationCatalogEntry as Entry } from '../../governance/catalogue.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import type { CloudProductContext } from '../context/context.ts';
import { calendarMeetings, MAX_MEETINGS, type CalendarKind } from './calendar-events.ts';
import {
  deviceAccess,
  organizationChanged,
  pendingRemovals,
  type IntegrationPorts,
  type LateIntegrations,
} from './ports.ts';
import { toolsOf } from './tool-defaults.ts';

const EVENTS_ASKED = 50;
/** Home does not wait longer for a calendar that hangs. */
const PATIENCE_MS = 10_000;
const LISTING_TOOLS: ReadonlyMap<string, CalendarKind> = new Map([
  ['google_calendar_list_events', 'google'],
  ['outlook_calendar_list_events', 'outlook'],
]);

const CLOSED_CODES: readonly ConnectorFailureCode[] = [
  'tool_not_permitted',
  'connector_tool_policy_denied',
  'connector_tool_disabled',
  'connector_access_denied',
  'connector_policy_denied',
  'organization_access_denied',
  'connection_required',
  'reauthentication_required',
  'authentication_required',
  'upstream_credentials_rejected',
  'connection_unavailable',
  'catalog_connection_unavailable',
  'credential_unavailable',
  'tool_unavailable',
];

interface Reading {
  readonly ports: IntegrationPorts;
  readonly scope: LocalDataScope;
  readonly range: HomeCalendarRange;
  readonly signal: AbortSignal | undefined;
}

/** The meetings of one day, from every calendar that the member has connected. */
export class HomeCalendar {
  readonly #context: CloudProductContext;
  readonly #integrations: LateIntegrations;

  constructor(context: CloudProductContext, integrations: LateIntegrations) {
    this.#context = context;
    this.#integrations = integrations;
  }

  load(range: HomeCalendarRange, signal?: AbortSignal): Promise<ProductResult<HomeCalendarView>> {
    return this.#context.run(async () => {
      const { scope } = await this.#context.active();
      const ports = await this.#integrations.loaded(signal);
      const reading = { ports, scope, range, signal };
      const entries = (await ports.catalog.loadIntegrationCatalog(scope, signal)).filter(mayBeCalendar);
      const pending = await pendingRemovals(ports, scope, entries);
      const asked = entries.filter((candidate) => !pending.has(candidate));
      const answers = await Promise.allSettled(asked.map((entry) => this.#readInTime(reading, entry)));
      await this.#assertCurrent(reading);
      const calendars = answers.flatMap((answer) =>
        answer.status === 'fulfilled' && answer.value ? [answer.value] : [],
      );
      const failures = answers.flatMap((answer, index) =>
        answer.status === 'rejected' && !isClosed(answer.reason)
          ? [{ name: asked[index]?.name ?? '', reason: answer.reason as unknown }]
          : [],
      );
      if (failures[0] && calendars.length === 0) throw failures[0].reason;
      const meetings = calendars
        .flat()
        .toSorted((left, right) => compareCodeUnits(left.startsAt, right.startsAt));
      return {
        enabled: calendars.length > 0,
        meetings: meetings.slice(0, MAX_MEETINGS),
        ...(failures.length > 0 && { failed: failures.map(({ name }) => name) }),
      };
    });
  }

  async #readInTime(reading: Reading, entry: Entry): Promise<readonly HomeMeeting[] | undefined> {
    const signal = deadlineSignal(PATIENCE_MS, reading.signal && [reading.signal]);
    return raceSignal(this.#read({ ...reading, signal }, entry), signal);
  }

  /** None for a connector that is no calendar, or whose listing the member does not let run unasked. */
  async #read(reading: Reading, entry: Entry): Promise<readonly HomeMeeting[] | undefined> {
    const { ports, scope, range, signal } = reading;
    const { id, gatewayRouteId: route } = entry;
    const toolName = (await toolsOf(ports, scope, entry, signal)).find(({ name }) => kindOf(name))?.name;
    const kind = kindOf(toolName ?? '');
    if (!toolName || !kind || !route) return undefined;
    await this.#assertCurrent(reading);
    const preferences = readConnectorPreferences(deviceAccess(this.#context, scope), id);
    if (connectorPreferenceAction(preferences, toolName) !== 'allow') return undefined;
    const input =
      kind === 'google'
        ? { min_end_datetime: range.from, max_start_datetime: range.to, max_results: EVENTS_ASKED }
        : { start_datetime: range.from, end_datetime: range.to, top: EVENTS_ASKED };
    const result = await ports.gateway.call(scope, { route, toolName, arguments: input, signal });
    return calendarMeetings(result, id, kind, range);
  }

  async #assertCurrent({ scope, signal }: Reading): Promise<void> {
    signal?.throwIfAborted();
    if (!scopesEqual(scope, (await this.#context.active()).scope)) throw organizationChanged();
  }
}

/** Only these are worth a listing of their tools. */
function mayBeCalendar({ source, connection, gatewayRouteId, toolExposure, serverKey }: Entry): boolean {
  const isUsable = source === 'api_adapter' && connection.status === 'connected' && gatewayRouteId !== null;
  return isUsable && (toolExposure === 'listed' || SERVER_KEYS.calendar.includes(serverKey));
}

function kindOf(toolName: string): CalendarKind | undefined {
  return LISTING_TOOLS.get(toolName.slice(toolName.lastIndexOf('.') + 1));
}

/** Disconnected or refused: the day is shown without this calendar. */
function isClosed(error: unknown): boolean {
  const isRefused = error instanceof ConnectorDiscoveryFailure && [401, 403].includes(error.status ?? 0);
  return failedWith(error, CLOSED_CODES) || (isRefused && error.code === 'http_error');
}
