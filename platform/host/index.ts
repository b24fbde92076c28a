import path from 'node:path';
import process from 'node:process';
import { homeTrashFolder } from '../../main/support/trash.ts';
import { findBrowser } from '../chromium/find-browser.ts';
import type { Platform, SessionsPort, WindowsPort } from '../ports.ts';
import { createActions } from './actions.ts';
import { createCrashes } from './crashes.ts';
import { DevelopmentPort } from './development-port.ts';
import { createDialogs } from './dialogs.ts';
import { createFileDialogs } from './file-dialogs.ts';
import { quitWhenTold } from './endings.ts';
import { Instance } from './instance.ts';
import { Life } from './life.ts';
import { Links } from './links.ts';
import {
  createLoginItem,
  createMenu,
  createNotices,
  createPermissions,
  createPower,
  createTheme,
} from './member.ts';
import { createMetrics } from './metrics.ts';
import { OutsideBrowser } from './outside-browser.ts';
import type { Panel } from './panel.ts';
import { findPlaces } from './places.ts';
import { FileKeySecrets } from './secrets.ts';
import { createHost, readApplicationFacts } from './system.ts';
import { createTray } from './tray.ts';
import { HttpUpdateFeed } from './update-feed.ts';

// Both a checkout and a packed application have this code two folders below their root.
export const APPLICATION = path.resolve(import.meta.dirname, '../..');

/** The ports that need no window of their own. */
type HostPorts = Omit<Platform, 'windows' | 'sessions' | 'partitions' | 'channels' | 'screens'>;

interface HostHalf {
  readonly ports: HostPorts;
  /** The life port's other side: what the windows add to starting, quitting and ending. */
  readonly life: Life;
  readonly development: DevelopmentPort;
}

interface HostPortsOptions {
  readonly panel: Pick<Panel, 'follow' | 'render' | 'addNotice' | 'open'>;
  /** The browser's version, known once it has answered. */
  readonly shellVersion: () => string;
  /** Without a display windows exist only for the protocol. */
  readonly headless: boolean;
  readonly windows: () => WindowsPort;
  readonly sessions: () => SessionsPort;
  /**
   * Where the browsers leave the dumps of crashed pages: BREAKPAD_DUMP_LOCATION in their environment, without the switch
   * "--disable-breakpad". Null when they leave none.
   */
  readonly browserDumps: () => string | null;
}

export function createHostPorts(options: HostPortsOptions): HostHalf {
  const environment = process.env;
  const facts = readApplicationFacts(APPLICATION);
  // A smoke run on the member's own data must not be open to control.
  const isDisposableSmoke =
    environment['OSTREL_PACKAGED_STARTUP_SMOKE'] === '1' &&
    environment['OSTREL_PACKAGED_STARTUP_SMOKE_USER_DATA_PATH'] !== undefined;
  const testData = facts.packaged ? undefined : environment['OSTREL_DEVELOPMENT_TEST_USER_DATA_PATH'];
  const places = findPlaces(APPLICATION, facts.packaged, environment);
  // A test run has a home of its own, and its Trash lies there.
  const trashFolder =
    testData === undefined
      ? homeTrashFolder(places.home, environment)
      : homeTrashFolder(`${testData}.home`, {});
  const development = new DevelopmentPort(!facts.packaged || isDisposableSmoke);
  const life = new Life();
  quitWhenTold(life);
  const links = new Links();
  const notices = createNotices(development, options.panel);
  const { windows, sessions } = options;
  const browser = new OutsideBrowser({
    program: findBrowser,
    headless: options.headless,
    onLink: (address) => life.openLink(address),
  });

  let languages: readonly string[] | null = null;
  development.add('languages', ({ list }) => {
    if (typeof list !== 'string')
      throw new Error('Name the languages, such as list=de-DE,en, or none: list=');
    languages = list === '' ? null : list.split(',');
  });
  development.add('open-link', ({ address }) => {
    if (typeof address !== 'string') throw new Error('Name the link, such as address=ostrel://app/open.');
    life.openLink(address);
  });
  development.add('activate', () => life.activate());
  development.add('quit', () => void setImmediate(() => life.quit()));
  development.add('life', () => ({ pid: process.pid, dockMode: life.dockMode, identity: life.identity }));

  const host = createHost({
    facts,
    environment,
    shellVersion: options.shellVersion,
    scriptedLanguages: () => languages,
  });
  return {
    life,
    development,
    ports: {
      host,
      places,
      life,
      links,
      instance: new Instance({ life, answerOther: (request) => development.run(request) }),
      secrets: new FileKeySecrets({
        keyFile: () => `${life.dataFolder}.key`,
        name: () => life.name,
        allowed: !facts.packaged || process.platform === 'linux',
      }),
      notices,
      dialogs: {
        ...createDialogs({ windows, sessions, development }),
        ...createFileDialogs({ startFolder: places.home, development }),
      },
      actions: createActions({
        browser,
        links,
        notices,
        windows: () => windows().all(),
        development,
        trashFolder: process.platform === 'linux' ? trashFolder : null,
      }),
      crashes: createCrashes(options.browserDumps),
      power: createPower(development),
      permissions: createPermissions(development),
      metrics: createMetrics(),
      menu: createMenu(development),
      tray: createTray(development, options.panel, notices),
      theme: createTheme(development),
      loginItem: createLoginItem(() => life.dataFolder),
      updates: {
        openFeed: (settings) =>
          new HttpUpdateFeed({
            ...settings,
            system: host.system,
            version: host.applicationVersion,
            cacheFolder: path.join(life.dataFolder, 'updater'),
            quit: () => life.quit(),
          }),
      },
    },
  };
}
