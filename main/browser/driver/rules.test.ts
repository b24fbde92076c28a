/*
 * Checks the rules of the browser driver without a real browser: which addresses are web sites,
 * how a deadline is reported, how snapshots are paged, and which tabs go to sleep. Most cases call
 * a pure function with made-up input. The last one joins LoadedTabs and SleepingTabs over bare
 * event emitters that stand for page views.
 */
import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import type { PageView } from '../../../platform/ports.ts';
import { isBrowserUrl } from '../../contracts/safety/web-addresses.ts';
import { browserOperationFailure } from '../managed/failures.ts';
import type { PageNode } from './page-node.ts';
import { SleepingTabs, tabsToSleep } from './sleep.ts';
import { browserSnapshot, type AccessibilityNode } from './snapshot.ts';
import { LoadedTabs } from './tabs.ts';

test('the address guard refuses this computer and what is no web site, and passes the intranet', () => {
  const refused = [
    'http://LOCALHOST./ http://a.localhost http://127.1 http://0x7f.1 http://0.0.0.0 http://[::1]:8080 http://[::]',
    'http://[::ffff:10.0.0.1] http://169.254.169.254 http://user@example.com http://:word@example.com',
    'file:///etc/passwd ftp://example.com data:text/html,x nonsense',
  ].flatMap((line) => line.split(' '));
  // The last name catches a check that looks for the ending localhost without the dot before it.
  const passed = ['HTTPS://Example.com', 'http://169.254.1.1', 'http://10.0.0.5', 'http://notlocalhost'];
  // One comparison covers both lists: a refused address that slips through or a passed one that is
  // dropped changes the result.
  expect([...refused, ...passed].filter(isBrowserUrl)).toEqual(passed);
});

test("a deadline is a timeout, unless the caller's own deadline ran out", () => {
  // Both calls get the same error, so the outcome depends on which signal has fired: the caller's,
  // given second, or the operation's, given third.
  const reason = new DOMException('Too long.', 'TimeoutError');
  const late = AbortSignal.abort(reason);
  const open = new AbortController().signal;
  expect(browserOperationFailure(reason, open, late)).toMatchObject({ code: 'browser_page_timeout' });
  expect(browserOperationFailure(reason, late, late)).toBe(reason);
});

test('a large page is read in bounded pages that miss nothing, each replacing the references', () => {
  const frame = { id: 'main', owner: null, process: null };
  const tree = Array.from({ length: 250 }, (_, index): AccessibilityNode => {
    // A link's name is cut to 200 characters, here about 400 bytes, so the limit of 20,000 bytes
    // ends a page after some 45 links, long before the limit of 100.
    const name = { value: `${index} ${'é'.repeat(300)}` };
    return { ignored: false, role: { value: 'link' }, name, place: { frame, backendNodeId: index } };
  });
  const refs = new Map<string, PageNode>();
  const seen: number[] = [];
  for (let offset: number | null = 0; offset !== null;) {
    const page: ReturnType<typeof browserSnapshot> = browserSnapshot(tree, { offset, limit: 100 }, 'p', refs);
    // The extra 100 bytes leave room for the brackets and commas, which the sum over single
    // entries does not count.
    expect(Buffer.byteLength(JSON.stringify(page.nodes))).toBeLessThan(20_100);
    // If a snapshot did not clear the map first, earlier ids would turn up here again.
    seen.push(...refs.values().map(({ backendNodeId }) => backendNodeId));
    offset = page.nextOffset;
  }
  expect(seen).toEqual([...tree.keys()]);
});

test('a text longer than a page is read whole, piece by piece, and the name of a control is a label', () => {
  // Each repeat is three UTF-16 units but ten bytes of JSON, as the control character is escaped.
  // A piece of 3,000 units thus takes 10,000 bytes, and two of them with their roles overflow a
  // page.
  const text = '\u0001🫘'.repeat(9_000);
  const tree = ['StaticText', 'button'].map((role) => ({
    ignored: false,
    role: { value: role },
    name: { value: text },
  }));
  const read: string[] = [];
  for (let offset: number | null = 0; offset !== null;) {
    const page: ReturnType<typeof browserSnapshot> = browserSnapshot(tree, { offset }, 'p', new Map());
    read.push(...page.nodes.map(({ name }) => name));
    offset = page.nextOffset;
  }
  // The button's label comes last. A cut at 200 would fall inside the emoji's surrogate pair,
  // after 66 repeats and a control character, so 199 units remain.
  expect([read.slice(0, -1).join('') === text, read.at(-1)?.length]).toEqual([true, 199]);
});

test('the least recently used idle tabs sleep, but never the one shown last', () => {
  const tabs = ['a', 'b', 'c', 'd', 'e'].map((id, used) => ({ id, used }));
  const sleeping = (shown: string | null) => tabsToSleep(tabs, shown).map(({ id }) => id);
  // Three of the five stay awake. The shown tab ranks as most recent and takes one of those
  // places, so c sleeps in its stead.
  expect([sleeping(null), sleeping('a')]).toEqual([
    ['a', 'b'],
    ['b', 'c'],
  ]);
});

test('a tab in which somebody has typed sleeps only once its page was left', () => {
  const views: EventEmitter[] = [];
  const none = () => undefined;
  const tabs = new LoadedTabs({
    createSiteView() {
      // An emitter with these few members is enough, because the tabs react to events. Its close
      // emits nothing, so a tab put to sleep also stays in LoadedTabs.
      const view = Object.assign(new EventEmitter(), { address: '', title: '', close: none });
      views.push(view);
      return view as unknown as PageView;
    },
    takeDownload: () => false,
    lost: none,
    removed: none,
    changed: none,
  });
  const sleeping = new SleepingTabs({ tabs, isIdle: () => true, lastShown: () => null, changed: none });
  const [first, second] = Array.from({ length: 5 }, () => tabs.create('chat').id);
  const asleep = () => sleeping.all().map(({ id }) => id);
  views[0]!.emit('edited');
  sleeping.rest();
  // The edited tab is not counted as idle, which leaves four, one more than may stay awake.
  expect(asleep()).toEqual([second]);
  // Leaving the page clears the edited mark, so five tabs are idle again and the first is the
  // least recently used.
  views[0]!.emit('navigation-started');
  sleeping.rest();
  expect(asleep()).toContain(first);
});
