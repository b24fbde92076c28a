import { expect, onTestFinished, test, vi } from 'vitest';
import { ConnectorDiscoveryFailure } from '../../connectors/failures.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { signedInApplication } from '../testing/application.ts';
import { calendarMeetings } from './calendar-events.ts';

const DAY = { from: '2026-03-02T00:00:00.000Z', to: '2026-03-03T00:00:00.000Z' };
const at = (time: string, more = {}) => ({ dateTime: `2026-03-02T${time}`, ...more });
const event = (id: string, more = {}) => ({
  id,
  start: at('08:00:00+01:00'),
  end: at('09:00:00+01:00'),
  ...more,
});

test('only what the member attends that day is a meeting, with a safe link', () => {
  const events = [
    event('kept', { summary: ' ', htmlLink: 'https://user:secret@meet.example/a' }),
    event('cancelled', { status: 'cancelled' }),
    event('declined', { attendees: [{ self: true, responseStatus: 'declined' }] }),
    event('others declined', {
      summary: 'Tasting',
      attendees: [{ responseStatus: 'declined' }],
      htmlLink: 'https://meet.example/b',
    }),
    event('call', { location: 'Room 2, or https://zoom.us/j/42.', htmlLink: 'https://meet.example/c' }),
    event('all day', { start: { date: '2026-03-02' } }),
    event('malformed', { start: { dateTime: 'soon' } }),
    event('reminder', { end: at('08:00:00+01:00') }),
    event('ended at midnight', { start: at('00:00:00+01:00'), end: at('01:00:00+01:00') }),
  ];
  const result = { content: [{ type: 'text', text: JSON.stringify({ data: { events } }) }] };
  const times = { startsAt: '2026-03-02T07:00:00.000Z', endsAt: '2026-03-02T08:00:00.000Z' };
  expect(calendarMeetings(result, 'c', 'google', DAY)).toEqual([
    { id: 'c:kept', title: 'Meeting', url: null, ...times },
    { id: 'c:others declined', title: 'Tasting', url: 'https://meet.example/b', ...times },
    { id: 'c:call', title: 'Meeting', url: 'https://zoom.us/j/42', ...times },
  ]);
});

test('a time without a zone is read in the one that the calendar names', () => {
  const read = (timeZone: string) => {
    const value = [
      { id: 'a', start: at('08:00:00.0000000', { timeZone }), end: at('09:00:00.0000000', { timeZone }) },
    ];
    return calendarMeetings({ structuredContent: { value } }, 'c', 'outlook', DAY);
  };
  expect(read('UTC')).toMatchObject([{ startsAt: '2026-03-02T08:00:00.000Z' }]);
  expect(read('W. Europe Standard Time')).toMatchObject([{ startsAt: '2026-03-02T07:00:00.000Z' }]);
});

test.each([
  ['refuses', new ConnectorDiscoveryFailure('http_error', 401), undefined],
  ['fails', new ConnectorDiscoveryFailure('http_error', 500), ['Calendar 2']],
  ['hangs', null, ['Calendar 2']],
])('when one of three calendars %s, the meetings of the others show', async (_, failure, failed) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((delay) => {
    const limit = new AbortController();
    setTimeout(() => limit.abort(new DOMException('', 'TimeoutError')), delay);
    return limit.signal;
  });
  const replies: Record<string, object> = {
    1: event('late'),
    3: event('early', { start: at('06:00:00Z') }),
  };
  const entries = [1, 2, 3].map((number) => ({
    id: uuid(number),
    name: `Calendar ${number}`,
    source: 'api_adapter',
    gatewayRouteId: String(number),
    connection: { status: 'connected', personalConnectionId: null },
    toolExposure: 'listed',
    tools: [{ id: 'tool', name: 'calendar.google_calendar_list_events' }],
  }));
  const ports = {
    catalog: {
      loadIntegrationCatalog: async () => entries,
      loadAllowedMcpToolIds: async () => new Set(['tool']),
    },
    connections: { getPendingDisconnects: async () => [] },
    gateway: {
      async call(_scope: unknown, { route }: { route: string }) {
        if (!replies[route] && failure) throw failure;
        if (!replies[route]) return new Promise(() => undefined);
        return { structuredContent: { events: [replies[route]] } };
      },
    },
  };
  const load = async () => ports as never;
  const { application } = await signedInApplication({}, {}, { integrations: { load, loaded: load } });
  const loaded = application.loadHomeCalendar(DAY, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(10_000);
  const view = await loaded;
  expect(view).toMatchObject({
    value: { meetings: [{ id: `${uuid(3)}:early` }, { id: `${uuid(1)}:late` }] },
  });
  expect(view.ok && view.value.failed).toEqual(failed);
});
