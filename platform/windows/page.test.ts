/*
 * Drives a real ViewPage over a scripted protocol session to check that a first document which got
 * ahead of the page scripts is reloaded until a new one commits. openLate starts the load and
 * passes each Page.reload to a function that rejects, answers without effect, or plays the events
 * of a fresh document. Fake timers make the page's retry waits pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ProtocolSession } from '../chromium/protocol.ts';
import { Channels } from './channels.ts';
import { ViewPage } from './page.ts';
import type { ViewSession } from './session.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const unexpected = (fault: unknown) => expect.unreachable(String(fault));
const ADDRESS = 'https://example.com/';
const frame = { id: 'main', url: ADDRESS } as never;

type Reload = (show: () => void) => Promise<unknown>;

/** A page whose first document came before its scripts. `reload` answers each reload. */
function openLate(reload: Reload) {
  const protocol: ProtocolSession = new ProtocolSession(async (command) => {
    if (command === 'Page.getFrameTree') return { frameTree: { frame } };
    return command === 'Page.reload' ? reload(show) : {};
  }, unexpected);
  const show = () => {
    // The commit must come first: until the load is marked as committed, the page ignores the two
    // events that follow.
    protocol.receive('Page.frameNavigated', { frame, type: 'Navigation' });
    protocol.receive('Page.domContentEventFired', { timestamp: 0 });
    protocol.receive('Page.loadEventFired', { timestamp: 0 });
  };
  const session = {
    allowLoaded: () => {},
    openPage: async (_url: string, _page: unknown, attach: (...values: unknown[]) => Promise<void>) => {
      const target = { id: 'main', session: protocol };
      await attach(target, { bootstrap: '', shim: '' });
      return target;
    },
  } as unknown as ViewSession;
  const pictured = vi.fn();
  const owner = { opened: () => {}, pictured, isPutAway: () => false, gone: () => {} } as never;
  const settings = { session, bridgeScript: '', bridgeArguments: [], developerTools: false };
  const page = new ViewPage({
    settings,
    colour: '#ffffff',
    session,
    channels: new Channels(unexpected),
    probe: { everyMs: 1e6, patienceMs: 1e6 },
    owner,
  });
  return { loaded: page.load(ADDRESS), pictured };
}

const refused: Reload = () => Promise.reject(new Error('Not now'));
const dropped: Reload = async () => ({});
/**
 * The document's events arrive before the command resolves, so the load has already ended when the
 * page sees the answer.
 */
const answeredLate: Reload = async (show) => show();

test.each([
  ['comes before the reload is answered', [answeredLate]],
  ['needs a second try, since the browser refused the first', [refused, answeredLate]],
  ['needs a second try, since the browser dropped the first', [dropped, answeredLate]],
])('a document without the bridge is replaced by one that %s', async (_case, reloads) => {
  const rest = [...reloads];
  const { loaded, pictured } = openLate((show) => rest.shift()!(show));
  // Outlasts the longest wait between attempts: 20 seconds after a dropped reload, against 100 ms
  // after a refused one.
  await vi.advanceTimersByTimeAsync(30_000);
  // Checked before the load is awaited, so a document that never comes fails here instead of
  // hanging the test.
  expect(pictured).toHaveBeenCalledOnce();
  await loaded;
  expect(rest).toEqual([]);
});
