/*
 * Runs the real channel registration in memory, without a browser. openTestChannels hands
 * registerDesktopIpc a channels port that keeps each handler in a map under its channel name, and
 * ask later calls such a handler as a page would. In the other direction, whatever is sent to the
 * window ends up in the pushed list of its TestPage. The variable current ties both sides
 * together: it is the page that the window shows and the default sender of a request. Services can
 * be replaced one by one, and the defaults either do nothing or are marked as unused.
 */
import type { AppWindow, ChannelsPort, Page, PageEvents, Sender } from '../../../platform/ports.ts';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { unused } from '../../support/testing/unused.ts';
import type { HarnessServices } from '../harness-services.ts';
import { registerDesktopIpc, type DesktopIpcOptions } from '../register.ts';
import { resolveRendererTarget } from '../renderer-target.ts';
import { ENGINE_STATUS } from './traffic.ts';

/**
 * The pages take their address from the same target that the registration gets, so the address
 * check in assertTrustedSender compares like with like.
 */
const target = resolveRendererTarget({ packaged: true });

/** A page of the product window, with the events that end its documents. */
export class TestPage {
  /**
   * assertTrustedSender compares this id with that of the window's page, so a test that wants a
   * foreign page must give it another number.
   */
  readonly id: number;
  readonly address = target.url;
  /**
   * Made once per page, because assertTrustedSender compares frames by identity: a copy with the
   * same address would be refused.
   */
  readonly mainFrame = { address: target.url, main: true };
  /**
   * Kept in the order of sending, as pairs of channel and value.
   */
  readonly pushed: (readonly [channel: string, value: unknown])[] = [];
  /**
   * A test may set this to true, after which sendToTrustedRenderer returns false and pushes
   * nothing.
   */
  destroyed = false;
  readonly #listeners = new Map<string, ListenerSet<unknown>>();

  constructor(id: number) {
    this.id = id;
  }

  push(channel: string, value: unknown): void {
    this.pushed.push([channel, value]);
  }

  /**
   * The set for an event is made when its first listener arrives and reused after that. The result
   * is what ends the listening.
   */
  on(event: string, listener: (detail: never) => void): () => void {
    const listeners = this.#listeners.get(event) ?? new ListenerSet<unknown>();
    this.#listeners.set(event, listeners);
    return listeners.add(listener as (detail: unknown) => void);
  }

  /**
   * Does nothing when nobody has ever listened to the event.
   */
  emit<Name extends keyof PageEvents>(event: Name, detail: PageEvents[Name]): void {
    this.#listeners.get(event)?.notify(detail);
  }

  /**
   * Reports a navigation of the main frame to the address it already has. By default it replaces
   * the document; with true the document stays.
   */
  navigate(sameDocument = false): void {
    this.emit('navigation-started', { address: target.url, mainFrame: true, sameDocument });
  }

  /**
   * Adds up the listeners of all events, so two on one event and one on another give 3. A test can
   * compare the number before and after closing.
   */
  listening(): number {
    return [...this.#listeners.values()].reduce((sum, { size }) => sum + size, 0);
  }

  /**
   * Each read makes a new object, but the frame inside is the page's own, which keeps the identity
   * check working.
   */
  get sender(): Sender {
    return { page: this as unknown as Page, frame: this.mainFrame };
  }
}

/**
 * Fits every subscribe method: it ignores the listener and returns a function that ends nothing.
 * Used for hear, it drops the listener, so ask cannot reach those channels.
 */
const idle = () => () => undefined;

/** A product application that serves only the operations in `own`. */
export function testProduct(own: object = {}): DesktopIpcOptions['product'] {
  return {
    subscribeRuntime: idle,
    subscribeUpdater: idle,
    subscribeWorkspaceRecovery: idle,
    subscribeTaskLaunchNotices: idle,
    subscribeProjectMoveProgress: idle,
    subscribeProjectCopyNotices: idle,
    subscribeAchievementUnlocked: idle,
    subscribeAchievements: idle,
    // Sends at once, with no regard to the session, and passes the result on.
    whileMemberWrites: (_sessionId, send) => send(),
    recoverAchievementRuns: async () => undefined,
    observeAchievementHarnessEvent: () => undefined,
    ...own,
  };
}

/**
 * The given parts replace whole members, not single fields: a runtime without subscribeStatus
 * would leave the harness without one.
 */
export function testHarness(own: Partial<HarnessServices> = {}): HarnessServices {
  return {
    runtime: { snapshot: ENGINE_STATUS as never, subscribeStatus: idle },
    relay: unused('relay'),
    chats: unused('chats', { observeQueuePause: idle }),
    isScopeReady: () => true,
    recover: async () => undefined,
    restartEngine: async () => undefined,
    recovery: { reportConnectionFailure: () => undefined, subscribeRecovered: idle },
    ...own,
  };
}

/** All channels of the product window over services that a test gives, without a browser. */
export function openTestChannels(services: Partial<DesktopIpcOptions> = {}) {
  const handlers = new Map<string, Parameters<ChannelsPort['answer']>[1]>();
  const records: DiagnosticRequest[] = [];
  const page = new TestPage(1);
  // Read anew by getWindow and ask on each call, so show takes effect without a new registration.
  let current = page;
  const close = registerDesktopIpc({
    channels: {
      answer: (name, handler) => {
        // A second handler would silently replace the first in the map, so it is an error here.
        if (handlers.has(name)) throw new Error(`Somebody answers ${name} already.`);
        handlers.set(name, handler);
        return () => void handlers.delete(name);
      },
      hear: idle,
    },
    target,
    getWindow: () => ({ page: current, destroyed: false }) as unknown as AppWindow,
    diagnostics: { runId: 'run', record: (request) => void records.push(request) },
    appVersion: '1.0.0',
    platform: 'darwin',
    startup: {
      snapshot: { schemaVersion: 1, phase: 'ready', sequence: 5, enteredAt: '2026-01-01T00:00:00.000Z' },
      subscribe: idle,
    },
    product: testProduct(),
    harness: testHarness(),
    artifactPreviews: unused('artifactPreviews'),
    authEmailPreference: unused('authEmailPreference'),
    browser: unused('browser'),
    connectorPrompts: { snapshot: () => ({ revision: 0, prompt: null }), respond() {}, subscribe: idle },
    localConnectorPrompts: {
      snapshot: () => ({ revision: 0, prompt: null, notice: null }),
      respond() {},
      subscribe: idle,
    },
    localePreference: unused('localePreference'),
    palettePreference: unused('palettePreference'),
    mail: unused('mail'),
    meetings: unused('meetings'),
    nativeChat: unused('nativeChat', { staging: unused('staging'), actions: unused('actions') }),
    permissions: unused('permissions'),
    providerAuthorization: unused('providerAuthorization'),
    resourcePicker: unused('resourcePicker'),
    preview: { snapshot: { schemaVersion: 1, phase: 'idle', sequence: 0 }, subscribe: idle } as never,
    dialogs: { ask: async () => 0 },
    connectorSetup: unused('connectorSetup'),
    planProviders: { handle: async () => ({ providers: [], reconnect: null, limit: null }), subscribe: idle },
    learningGuide: { handle: async () => null, subscribe: idle },
    voice: {
      ready: async () => false,
      transcribe: async () => ({ text: '', language: 'en', segments: [] }),
      cancel: idle,
    },
    voiceModel: {
      snapshot: () => ({
        revision: 0,
        state: 'ready',
        downloadedBytes: 1,
        totalBytes: 1,
        failure: 'none',
        inUse: false,
      }),
      subscribe: idle,
      status: idle,
      download: idle,
      cancel: idle,
      remove: idle,
    } as never,
    recovery: {
      withInteractiveAuthRecovery: (operation) => operation(),
      subscribeInteractiveAuthRecovery: idle,
      cancelInteractiveAuthRecovery: () => undefined,
    },
    ...services,
  });
  return {
    page,
    records,
    close,
    /** Shows another page in the window. */
    show: (next: TestPage) => void (current = next),
    // Being async, it rejects for a channel without a handler instead of throwing at once. Passing
    // another page as from tests how a request from outside the window is met.
    ask: async (channel: string, request: unknown, from: TestPage = current): Promise<any> => {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nobody answers ${channel}.`);
      return handler(from.sender, request);
    },
  };
}
