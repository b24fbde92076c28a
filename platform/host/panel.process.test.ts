/*
 * Runs the panel in real windows together with the tray and notices that feed it. The first test
 * takes one panel from opening through a click and a close request to the end of its tray; the
 * second lets its windows fail until the panel gives up. Both share one test view, which is closed
 * after the last test, and each builds its own panel with a quit that is only recorded.
 */
import { afterAll, expect, test, vi } from 'vitest';
import type { SessionsPort, TrayEntry } from '../ports.ts';
import { driveWindow } from '../testing/driver.ts';
import { openTestView } from '../testing/window.ts';
import { DevelopmentPort } from './development-port.ts';
import { createNotices } from './member.ts';
import { Panel } from './panel.ts';
import { createTray } from './tray.ts';

const eventually = (read: () => unknown) => expect.poll(read, { timeout: 30_000 });
const testView = openTestView({});
const { ports, ownWindows } = testView.view;

afterAll(() => testView.close());

/**
 * Creating the tray is what gives the panel something to show; without one, open() does nothing.
 */
function trayWithPanel(sessions: SessionsPort) {
  const quit = vi.fn<() => void>();
  const applicationWindows = ports.windows;
  const panel = new Panel({
    headless: false,
    sessions,
    applicationWindows,
    ownWindows,
    quit,
    report: () => {},
  });
  const development = new DevelopmentPort(false);
  const tray = createTray(development, panel, createNotices(development, panel)).create({ file: '' });
  return { panel, tray, quit };
}

test('the panel follows the tray, shows its notices, and stays when it is the last window', async () => {
  const { panel, tray } = trayWithPanel(ports.sessions);
  const menu = (checked: boolean): readonly TrayEntry[] => [
    { kind: 'item', label: 'Recording <b>Review</b>', enabled: false },
    { kind: 'checkbox', label: 'At login', enabled: true, checked, click: (on) => tray.setMenu(menu(on)) },
  ];
  tray.setMenu(menu(false));
  // No window exists yet. The panel keeps the notice and draws it once its page has loaded.
  tray.announce({ title: 'Update', text: 'Downloading.' });
  panel.open();
  const window = ownWindows.all()[0]!;
  const page = driveWindow(window);
  await page.find('StaticText', 'Recording <b>Review</b>');
  await page.find('StaticText', 'Downloading.');
  await page.click('checkbox', 'At login');
  // The click sets a new menu, which replaces the checkbox row. Reading the state from the focused
  // element proves both that the row was redrawn and that the new one took over the focus.
  await eventually(() => page.evaluate('document.activeElement.ariaChecked')).toBe('true');

  // The application has no window of its own here, so the panel hides instead of being destroyed.
  await page.askToClose();
  await eventually(() => window.visible).toBe(false);
  expect(window.destroyed).toBe(false);
  tray.destroy();
  expect(window.destroyed).toBe(true);
});

test('a process that can open no window at all ends', async () => {
  const broken = ports.sessions.named('broken', { kept: false });
  vi.spyOn(broken, 'serve').mockReturnValue(() => {});
  const { panel, quit } = trayWithPanel({ declareSchemes: () => {}, named: () => broken });
  // Opens a window after a short wait. Each failure leads to the next attempt by the same path,
  // and the third calls quit because there is no application window.
  panel.windowGone();
  // Not before the third window has failed.
  await expect.poll(() => quit.mock.calls, { timeout: 120_000 }).toHaveLength(1);
});
