// Runs in the bridge's own world of every document, before any script of the page.
import type { Bridge } from './bridge.ts';
import { installContextMenu } from './context-menu.ts';
import { guardInput, onQuitShortcut } from './input-guards.ts';
import { MainLink } from './main-link.ts';
import type { PageCommand } from './messages.ts';
import { installSurfaces } from './surface/surfaces.ts';
import { WorldPort } from './world-port.ts';

/** Handed in by the layer around this script. `handshake` is an event name that no page can guess. */
declare const settings: {
  readonly handshake: string;
  readonly arguments: readonly string[];
  readonly developerTools: boolean;
};
/** The browser's line to the main process; it exists in this world only. */
declare const toHost: (piece: string) => void;

const fix = (name: string, value: unknown) => Object.defineProperty(globalThis, name, { value });

function start(): void {
  const link = new MainLink(toHost);
  const files = new Map<number, File>();
  let lastFile = 0;
  let page: WorldPort | undefined;

  // The page's half answers at once, in the next script.
  addEventListener(
    settings.handshake,
    (event) => {
      const node = (event as MouseEvent).relatedTarget;
      if (node === null) return;
      page = new WorldPort(node, 'bridge', 'page', (permission: string, mediaTypes: string[]) =>
        link.ask('request', 'permission', [permission, mediaTypes, navigator.userActivation.isActive]),
      );
    },
    { once: true },
  );

  const bridge: Bridge = {
    arguments: Object.freeze([...settings.arguments]),
    ask: (name, ...values) => link.ask('ask', name, values),
    tell: (name, ...values) => link.tell('tell', name, values),
    hear: (name, listener) => link.hear(name, listener),
    publish: (name, api) => void page?.callRoot(name, api),
    async locationOf(file) {
      const id = ++lastFile;
      files.set(id, file);
      try {
        return (await link.ask('request', 'file-location', [id])) as string;
      } finally {
        files.delete(id);
      }
    },
  };
  fix('bridge', Object.freeze(bridge));
  fix('fromHost', (piece: string) => link.receive(piece));
  fix('heldFile', (id: number) => files.get(id));

  const run = (command: PageCommand) => link.tell('report', 'command', [command]);
  installContextMenu(run);
  onQuitShortcut(() => run('quit'));
  installSurfaces(link);

  const notice = (what: string) => () => link.tell('report', 'window', [what]);
  addEventListener('focus', notice('focus'));
  // No event tells of a moved window; these come when one may have been moved.
  addEventListener('blur', notice('placed'));
  addEventListener('resize', notice('placed'));
  document.addEventListener('mouseenter', notice('placed'));
  document.addEventListener('visibilitychange', () => notice(document.visibilityState)());

  let leaving = false;
  // Makes the browser ask before it closes the window; the main process answers. A new document needs no question.
  addEventListener('beforeunload', (event) => {
    if (!leaving) event.preventDefault();
  });
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument) return;
    // Requests over HTTP are judged when they are made. Other addresses make none, so they end here.
    if (/^https?:/.test(event.destination.url)) {
      leaving = true;
      setTimeout(() => (leaving = false));
      return;
    }
    event.preventDefault();
    link.tell('report', 'navigation-refused', [event.destination.url]);
  });
}

guardInput(settings.developerTools);
if (window === window.top) start();
