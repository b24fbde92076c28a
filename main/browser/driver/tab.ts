import { randomUUID } from 'node:crypto';
import type {
  Credentials,
  DebugSession,
  Glow,
  LoginChallenge,
  PageDialog,
  PageView,
} from '../../../platform/ports.ts';
import type { BrowserState } from '../../contracts/ipc/browser.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import { browserUrl } from '../managed/addresses.ts';
import { browserOperationFailure, SUPERSEDED, tabUnavailable } from '../managed/failures.ts';
import type { PageNode } from './page-node.ts';
import type { TabPreview } from './preview-tabs.ts';

export type TabEntry = BrowserState['tabs'][number];

/** What a tab keeps while it sleeps. The stamps come from one counter. */
export interface TabIdentity {
  readonly id: string;
  readonly owner: string;
  readonly created: number;
}

interface TabParts {
  readonly view: PageView;
  /** The tab whose page has opened this one. */
  readonly opener?: BrowserTab | undefined;
  readonly preview: TabPreview | undefined;
  readonly changed: () => void;
}

export type PageCommands = Pick<DebugSession, 'send' | 'on'>;

/** One operation's access to a page. No command is sent once its signal has fired. */
export interface PageRun extends PageCommands, Pick<DebugSession, 'mainFrameId'> {
  readonly tab: BrowserTab;
  readonly signal: AbortSignal;
  /** The same for a frame that has a process of its own. */
  readonly frame: (frameId: string) => Promise<PageCommands>;
  /** Sends a command that cleans up, whatever became of the run. */
  readonly tidy: (command: (session: DebugSession) => Promise<unknown>) => void;
}

const OPERATION_TIMEOUT_MS = 30_000;
const MAX_HOST_LENGTH = 300;

function commandsOf(session: DebugSession, signal: AbortSignal): PageCommands {
  return {
    async send(command, ...parameters) {
      signal.throwIfAborted();
      return session.send(command, ...parameters);
    },
    on: (event, listener) => session.on(event, listener),
  };
}

export class BrowserTab implements TabIdentity {
  readonly id: string;
  readonly owner: string;
  readonly created: number;
  readonly view: PageView;
  readonly preview: TabPreview | undefined;
  readonly opener: BrowserTab | undefined;
  /** The elements of the last snapshot. */
  readonly refs = new Map<string, PageNode>();
  /** What the page has asked since the agent last heard of it. */
  readonly dialogs: PageDialog[] = [];
  /** Clean-ups of staged uploads: the page may read such a file for as long as it lives. */
  readonly uploads: (() => void)[] = [];
  used: number;
  /** The page holds what somebody has entered, which would be lost with it. */
  edited = false;
  /** `site` ties the member's answer to the origin and realm that asked. */
  signIn: { readonly site: string; readonly request: NonNullable<TabEntry['signIn']> } | null = null;
  answer: (Credentials & { readonly site: string }) | null = null;
  interaction: Glow['point'] = null;
  /** The load of a tab that was just woken. */
  waking: Promise<void> | null = null;
  readonly #changed: () => void;
  /** Stands in for the view's own state until a page has come: its browser may need seconds to start. */
  #requested = { address: '', loading: false };
  #debugger: Promise<DebugSession> | null = null;

  constructor(
    { id, owner, created }: TabIdentity,
    used: number,
    { view, preview, opener, changed }: TabParts,
  ) {
    this.id = id;
    this.owner = owner;
    this.created = created;
    this.used = used;
    this.view = view;
    this.preview = preview;
    this.opener = opener;
    this.#changed = changed;
  }

  get entry(): TabEntry {
    const { address, title, loading, fault, canGo } = this.view;
    const page = address === '' ? this.#requested : { address, loading };
    const signIn = this.signIn?.request;
    return {
      id: this.id,
      url: page.address,
      title,
      loading: page.loading,
      canGo,
      ...(fault && { fault }),
      ...(signIn && { signIn }),
    };
  }

  /** Without a signal it has no deadline either. */
  async load(address: string, signal?: AbortSignal): Promise<void> {
    const request = { address, loading: true };
    this.#requested = request;
    this.#changed();
    const ended = () => {
      request.loading = false;
      this.#changed();
    };
    const load = () => this.view.load(address).finally(ended);
    try {
      await (signal ? this.bounded(signal, load) : load());
    } catch (error) {
      if (signal?.reason !== SUPERSEDED) ended();
      throw error;
    }
  }

  /** A tab whose first load was stopped has no page yet, so it loads that one. */
  reload(): Promise<void> {
    const { address } = this.#requested;
    return this.view.address === '' && address !== '' ? this.load(address) : this.view.reload();
  }

  /** The address to load, if this tab may go there. */
  admit(address: string): string {
    return this.preview ? this.preview.admit(address) : browserUrl(address);
  }

  /** Gives the member's answer to the one challenge it was meant for; any other site's challenge becomes a request. */
  challenged({
    address,
    realm,
    scheme,
    proxy,
    navigation,
    firstAttempt,
  }: LoginChallenge): Credentials | null {
    if (proxy || !navigation || this.preview) return null;
    const { origin, host, protocol } = new URL(address);
    const site = `${origin} ${realm}`;
    const { answer } = this;
    if (answer?.site === site) {
      this.answer = null;
      return answer;
    }
    const request = {
      id: randomUUID(),
      host: cutWhole(host, MAX_HOST_LENGTH),
      secure: protocol === 'https:',
      windows: ['ntlm', 'negotiate'].includes(scheme.toLowerCase()),
      rejected: !firstAttempt,
    };
    this.signIn = { site, request };
    return null;
  }

  /**
   * Runs one operation on the page. A timeout or cancellation stops the load and drops every waiting command, but a
   * member who takes over or turns to another tab leaves this one loading.
   */
  async bounded<Value>(
    caller: AbortSignal,
    operation: (run: PageRun) => Promise<Value>,
    { hasDeadline = true } = {},
  ): Promise<Value> {
    const signal = hasDeadline ? deadlineSignal(OPERATION_TIMEOUT_MS, [caller]) : caller;
    try {
      signal.throwIfAborted();
      return await raceSignal(this.#open(signal).then(operation), signal);
    } catch (error) {
      if (signal.aborted) {
        if (signal.reason !== SUPERSEDED) this.view.stop();
        this.#detach();
      } else if (this.view.destroyed) throw tabUnavailable();
      throw browserOperationFailure(error, caller, signal);
    }
  }

  async #open(signal: AbortSignal): Promise<PageRun> {
    this.#debugger ??= this.#attach();
    const session = await this.#debugger;
    if (signal.reason !== SUPERSEDED) signal.throwIfAborted();
    return {
      ...commandsOf(session, signal),
      tab: this,
      mainFrameId: session.mainFrameId,
      signal,
      frame: async (frameId) => commandsOf(await session.frame(frameId), signal),
      tidy: (command) => void command(session).catch(() => undefined),
    };
  }

  async #attach(): Promise<DebugSession> {
    const session = await this.view.attachDebugger();
    // Not awaited: a page that hangs or has crashed would not answer, and it must still be possible to leave it.
    session.send('Page.enable').catch(() => undefined);
    return session;
  }

  #detach(): void {
    this.#debugger?.then((session) => session.detach()).catch(() => undefined);
    this.#debugger = null;
  }
}
