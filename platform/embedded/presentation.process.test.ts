/*
 * Shows views inside application windows and checks both directions: pictures going to the
 * window's page, and the member's mouse and keys coming back. The first test needs a display for
 * real desktop input and is skipped without one; the second emulates its screen. Both count
 * pictures by spying on what is pushed to the window's page, and they share one layer and one
 * site.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { startSite } from '../../standins/site/site.ts';
import type { AppWindow } from '../ports.ts';
import { Desk } from '../testing/desk.ts';
import { startDisplay } from '../testing/display.ts';
import { openTestView } from '../testing/window.ts';

const SOON = { timeout: 20_000 };
const BOUNDS = { x: 200, y: 100, width: 640, height: 560 };
/**
 * The listeners run in the capture phase, so input that reaches the window's document is noted
 * before an element can stop it.
 */
const SPY = `<input aria-label="Own field" value="from the window"><script>
  heard = [];
  const types = 'keydown keyup keypress beforeinput input textInput paste copy compositionupdate compositionend';
  for (const type of types.split(' ')) addEventListener(type, (event) => heard.push(type), true);
</script>`;

const display = await startDisplay();
const site = await startSite();
const layer = openTestView({ '/': SPY }, display?.name ?? null);
afterAll(async () => {
  await Promise.all([layer.close(), site.close()]);
  display?.stop();
});

/**
 * Returns a function that lists the pictures pushed so far. Messages without `base64`, such as
 * those for place or cursor, drop out as empty lists.
 */
function watchPictures(window: AppWindow): () => string[] {
  const { mock } = vi.spyOn(window.page, 'push');
  return () => mock.calls.flatMap(([, value]) => (value as [number, { base64?: string }])[1].base64 ?? []);
}

test.skipIf(!display)(
  'the member works in a view with mouse and keys, and the window hears none of it',
  async () => {
    const desk = new Desk(display!.name);
    const { window, driver } = layer.open();
    await window.page.load('ostrel-app://renderer/');
    window.show();
    await desk.useInternationalLayout();
    const partition = layer.view.ports.partitions.open({
      allowRequest: () => true,
      connect: async () => [{ host: '127.0.0.1', port: site.port }],
    });
    let [escapes, edits] = [0, 0];
    // The count is above zero after the increment, so the view takes Escape and the keyboard goes
    // back to the window.
    const view = partition.createView({ navigate: () => true, escape: () => ++escapes > 0 });
    view.on('edited', () => void (edits += 1));
    await view.load('http://shop.test/order');
    // The spy has to be in place before `show`, or the first pictures would be missed.
    const pictures = watchPictures(window);
    view.show(window, BOUNDS);

    // At rest the last picture is a PNG, and no more follow.
    await expect.poll(() => pictures().at(-1)?.startsWith('iVBOR'), SOON).toBe(true);
    // Only now has the window manager surely put the window in its place.
    const own = await driver.locateOnScreen('textbox', 'Own field');
    // The same field measured within the window; the difference from its place on the screen is
    // where the window's content begins.
    const inWindow = await driver.locate('textbox', 'Own field');
    const click = async (element: string) => {
      const middle = `(({ x, y, width, height }) => [x + width / 2, y + height / 2])(${element}.getBoundingClientRect())`;
      const [x, y] = (await view.evaluate(middle)) as [number, number];
      // With the field at x 350 on the screen and 50 in the window, the content starts at 300. The
      // view adds 200 and an element's middle at 40 makes 540.
      await desk.click([own[0] - inWindow.x + BOUNDS.x + x, own[1] - inWindow.y + BOUNDS.y + y]);
    };
    const field = (name: string) => `document.forms[0].elements.${name}`;
    // Gives back a polling expectation, so the caller has to add a matcher and await it.
    const valueOf = (name: string) => expect.poll(() => view.evaluate(`${field(name)}.value`), SOON);

    await desk.click(own);
    await desk.press('ctrl+a', 'ctrl+c');
    // Waits for the last key to be released as well, or a late event could land in `heard` after
    // it is emptied below.
    await expect.poll(() => driver.evaluate('heard.includes("copy") && heard.at(-1)'), SOON).toBe('keyup');

    await click(field('name'));
    await expect.poll(() => view.evaluate('document.activeElement.name'), SOON).toBe('name');
    // Clicking into a field must not count as an edit.
    expect(edits).toBe(0);
    await driver.evaluate('heard = []');
    // "Zox" loses its x, the dead key and "e" make "ë", and after the space the text copied from
    // the window is pasted.
    await desk.press('Z', 'o', 'x', 'BackSpace', 'dead_diaeresis', 'e', 'space', 'ctrl+v');
    await valueOf('name').toBe('Zoë from the window');
    expect(edits).toBeGreaterThan(0);
    await desk.press('ctrl+a', 'ctrl+c');
    // The first count is taken before the wait, so equal counts mean that no picture came for 1.2
    // seconds.
    await expect
      .poll(async () => pictures().length === (await wait(1_200).then(pictures)).length, SOON)
      .toBe(true);

    await click(field('origin'));
    await expect.poll(() => view.evaluate(`${field('origin')}.matches(':open')`), SOON).toBe(true);
    // The option is clicked where the open list shows it, so the list must be drawn inside the
    // view.
    await click(`${field('origin')}.options[2]`);
    await valueOf('origin').toBe('Tarrazú');

    // A prompt blocks the page until it is answered, so awaiting it here would never end.
    const answer = view.evaluate('prompt("How many bags?")');
    await driver.find('alertdialog', 'shop.test');
    await desk.press('7', 'Return');
    expect(await answer).toBe('7');
    await desk.press('Escape');
    await expect.poll(() => escapes, SOON).toBe(1);
    // Escape moves the keyboard when it is pressed, so its release may already reach the window;
    // hence `keyup` is left out.
    expect(await driver.evaluate('heard.filter((type) => type !== "keyup")')).toEqual([]);

    // Escape has given the keyboard back, and what was copied in the view can be pasted here.
    await desk.press('ctrl+a', 'ctrl+v');
    await expect
      .poll(() => driver.evaluate('document.activeElement.value'), SOON)
      .toBe('Zoë from the window');
    expect(layer.faults).toEqual([]);
  },
);

// A dense screen and a zoomed page are the two ways to be scaled, and a screenshot disturbs the
// stream in both.
test.each([
  { scale: 2, zoom: 1 },
  { scale: 1, zoom: 1.25 },
])(
  'a still page turns sharp and sends no more pictures at scale $scale, zoom $zoom',
  async ({ scale, zoom }) => {
    const { window, driver } = layer.open();
    await window.page.load('ostrel-app://renderer/');
    window.show();
    const screen = { width: 900, height: 700, deviceScaleFactor: scale, mobile: false };
    await driver.send('Emulation.setDeviceMetricsOverride', screen);
    const lines = '<p>Washed, and dried on raised beds'.repeat(200);
    const partition = layer.view.ports.partitions.open({
      allowRequest: () => true,
      answer: async () => new Response(lines, { headers: { 'content-type': 'text/html' } }),
    });
    onTestFinished(() => partition.close());
    const view = partition.createView();
    await view.load('ostrel-preview://page/');
    await view.setZoom(zoom);
    const pictures = watchPictures(window);
    view.show(window, BOUNDS);
    // The screen's scale reaches the view only after it is shown; at scale 1 and zoom 1.25 the
    // page has to report 1.25.
    await expect.poll(() => view.evaluate('devicePixelRatio'), SOON).toBe(scale * zoom);
    // 1,200 ms is longer than the stream's rest and its retry, so screenshots that keep setting
    // each other off would be noticed.
    const isAtRest = async () => pictures().length === (await wait(1_200).then(pictures)).length;
    await expect
      .poll(async () => (await isAtRest()) && pictures().at(-1)?.startsWith('iVBOR'), SOON)
      .toBe(true);
  },
);
