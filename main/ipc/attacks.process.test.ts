// Every channel of the product window in the real browser: through the real bridge to its handler and back, and then
// everything that a page should not get away with.
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { bundlePageScript } from '../../platform/page-scripts.ts';
import type { AppWindow, ChannelsPort } from '../../platform/ports.ts';
import { openTestView } from '../../platform/testing/window.ts';
import * as tables from '../contracts/ipc/channels.ts';
import { CALLS, NEWS } from './testing/traffic.ts';
import { openTestChannels, testHarness } from './testing/window.ts';

const { DESKTOP_IPC_CHANNELS: DESKTOP } = tables;
const PRODUCT = 'ostrel-app://renderer/index.html';
const quoted = (value: unknown) => JSON.stringify(value);
const here = openTestView({
  '/index.html': '<h1>Product</h1><iframe src="/inner.html"></iframe>',
  '/inner.html': '',
});
const productBridge = await bundlePageScript(
  path.resolve(import.meta.dirname, '../../bridge/product-window.ts'),
);
// As if the page had broken into its bridge: it reaches every channel with whatever it likes.
const brokenInto = `
  let evaluations = 0;
  globalThis.Function = new Proxy(Function, { construct: () => { evaluations += 1; throw new EvalError(); } });
  ${productBridge}
  bridge.publish('raw', {
    ask: (name, value) => bridge.ask(name, value),
    evaluations: () => evaluations,
  });
`;

type Handler = Parameters<ChannelsPort['answer']>[1];
/** The real channels, which remember what the bridge sent. */
const handlers = new Map<string, Handler>();
const answered = new Set<string>();
const requests = new Map<string, unknown>();
const channels: ChannelsPort = {
  ...here.view.ports.channels,
  answer(name, handler) {
    if (!answered.has(name)) {
      answered.add(name);
      here.view.ports.channels.answer(name, (sender, request) => {
        requests.set(name, request);
        const current = handlers.get(name);
        if (!current) throw new Error('closed');
        return current(sender, request);
      });
    }
    handlers.set(name, handler);
    return () => void handlers.delete(name);
  },
};

/** A service that has every method, tells when one is called, and fails. */
const touched: string[] = [];
function watched(name: string, own: object = {}): never {
  const method = (key: string) =>
    key.startsWith('subscribe')
      ? () => () => undefined
      : () => {
          touched.push(`${name}.${key}`);
          const failure = Promise.reject(new Error('secret'));
          // Not every handler waits for its service.
          failure.catch(() => undefined);
          return failure;
        };
  return new Proxy(own, {
    get: (_own, key) => Reflect.get(own, key) ?? (typeof key === 'string' ? method(key) : undefined),
  }) as never;
}

const { window } = here.open(brokenInto);
const { page } = window;
const other = here.open(brokenInto).window;
const inPage = (script: string, where: AppWindow = window) =>
  where.page.evaluate(`(async () => { const desktop = globalThis.ostrelDesktop; ${script} })()`);
const OUTCOME = `const outcome = async (run) => {
  try {
    const answer = await run();
    return answer?.schemaVersion === 1 && 'ok' in answer ? (answer.ok ? 'ok' : answer.error.code) : 'answered';
  } catch (error) { return 'failed: ' + error.message; }
};`;

beforeAll(async () => {
  await Promise.all([page.load(PRODUCT), other.page.load(PRODUCT)]);
});
afterAll(async () => {
  await here.close();
  expect(here.faults).toEqual([]);
});

test('every channel goes through the bridge to its handler and back', async () => {
  let mounted = 0;
  const received: number[] = [];
  here.view.ports.channels.hear(DESKTOP.rendererMounted, () => (mounted += 1));
  const fail = () => {
    throw Object.assign(new Error('x'), { name: 'PreviewUnavailableError' });
  };
  const reject = async () => fail();
  const { close } = openTestChannels({
    channels,
    getWindow: () => window,
    preview: {
      snapshot: {
        schemaVersion: 1,
        phase: 'idle',
        sequence: 0,
      },
      subscribe: () => () => undefined,
      run: reject,
      setBounds: fail,
      setView: reject,
      capture: reject,
      close: reject,
    },
    nativeChat: {
      actions: { openExternalUrl: reject },
      staging: {
        begin: async () => ({ uploadId: crypto.randomUUID() }),
        write: async (_page: number, { bytes }: { bytes: Uint8Array }) => void received.push(...bytes),
        finish: async () => [
          { attachmentHandleId: 'attachment_000001', displayName: 'a', mimeType: 'a/b', byteSize: 3 },
        ],
        cancelSender: async () => undefined,
      },
    } as never,
    artifactPreviews: new Proxy(
      {},
      {
        get: () => () =>
          Promise.reject(Object.assign(new Error('x'), { name: 'ArtifactPreviewServiceError' })),
      },
    ) as never,
    learningGuide: { handle: async () => null, subscribe: () => () => undefined },
    connectorSetup: watched('setup', { discard: () => undefined }),
    browser: watched('browser', {
      state: (sessionId: string) => ({ sessionId, mode: 'idle', tabs: [] }),
      capture: async () => null,
      reset: async () => undefined,
    }),
  });

  await inPage(`
    window.heard = {};
    ${NEWS.map(([method, name]) => `${method}((value) => { heard[${quoted(name)}] = value; });`).join('\n')}
    desktop.rendererMounted();
  `);
  const outcomes = await inPage(`${OUTCOME}
    const outcomes = {};
    ${Object.keys(CALLS)
      .map((call) => `outcomes[${quoted(call)}] = await outcome(() => ${call});`)
      .join('\n')}
    return outcomes;
  `);
  expect(outcomes).toEqual(CALLS);
  expect(String.fromCharCode(...received)).toBe('abc');
  // The page's policy would refuse it.
  expect(await inPage('return raw.evaluations()')).toBe(0);

  // A broken value after a good one leaves the good one standing.
  for (const [, name, value] of NEWS) page.push(name, value);
  for (const [, name] of NEWS) page.push(name, { broken: true });
  const expected = Object.fromEntries(NEWS.map(([, name, value]) => [name, value]));
  await expect.poll(() => inPage('return heard')).toEqual(expected);
  expect(mounted).toBe(1);

  const { MEETING_CAPTURE_CHANNELS: _apart, ...own } = tables;
  const all = Object.values(own).flatMap((table) =>
    typeof table === 'string' ? table : Object.values(table),
  );
  const reached = [...requests.keys(), ...Object.keys(expected), DESKTOP.rendererMounted];
  expect(reached.toSorted()).toEqual(all.toSorted());
  expect(all).toHaveLength(91);
  close();
  touched.length = 0;
});

/** Channels that read no request: whoever may ask them at all gets what everybody gets. */
const UNREAD = new Set<string>([
  DESKTOP.authRecoveryCancel,
  tables.CONNECTOR_AUTH_CHANNELS.snapshot,
  tables.LOCAL_CONNECTOR_CREDENTIAL_CHANNELS.snapshot,
]);

test('a page that tries everything reaches no service', async () => {
  let shown: AppWindow = window;
  const { close } = openTestChannels({
    channels,
    getWindow: () => shown,
    product: watched('product'),
    recovery: {
      withInteractiveAuthRecovery: (operation) => operation(),
      subscribeInteractiveAuthRecovery: () => () => undefined,
      cancelInteractiveAuthRecovery: () => void touched.push('recovery'),
    },
    preview: watched('preview', { snapshot: null }),
    voice: watched('voice'),
    voiceModel: watched('voiceModel'),
    permissions: watched('permissions'),
    artifactPreviews: watched('artifacts'),
    planProviders: watched('plans'),
    connectorSetup: watched('setup'),
    connectorPrompts: watched('prompts'),
    localConnectorPrompts: watched('credentials'),
    nativeChat: watched('chat', {
      staging: watched('staging', { cancelSender: async () => undefined }),
      actions: watched('actions'),
    }),
    learningGuide: watched('guide'),
    browser: watched('browser', { reset: async () => undefined }),
    resourcePicker: watched('picker'),
    providerAuthorization: watched('provider'),
    localePreference: watched('locale'),
    palettePreference: watched('palette'),
    authEmailPreference: watched('email'),
    mail: watched('mail'),
    harness: testHarness({
      relay: watched('relay'),
      chats: watched('chats', { observeQueuePause: () => () => undefined }),
      recover: async () => void touched.push('recover'),
      restartEngine: async () => void touched.push('restart'),
    }),
  });
  const sound = [...requests];
  /** Sends every request as `change`, a function of the page, leaves it. */
  const sendAll = (where: AppWindow, entries = sound, change = '(request) => request') =>
    inPage(
      `${OUTCOME}
       return Object.fromEntries(await Promise.all(
         ${quoted(entries)}.map(async ([name, request]) =>
           [name, await outcome(() => raw.ask(name, (${change})(request)))]),
       ));`,
      where,
    ) as Promise<Record<string, string>>;
  const refusals = (outcomes: Record<string, string>) =>
    new Set(Object.values(outcomes).map((outcome) => outcome.replace(/^failed: .*/s, 'failed')));

  // Requests that are not what their channel reads.
  const read = sound.filter(([name]) => !UNREAD.has(name));
  for (const change of [
    "() => 'x'",
    '() => []',
    '() => undefined',
    '() => ({ schemaVersion: 1, constructor: { prototype: {} } })',
    '(request) => ({ ...request, schemaVersion: 2 })',
    '(request) => ({ ...request, extra: 1 })',
    "(request) => ({ ...request, requestId: '../../etc/passwd', text: 'x'.repeat(300_000) })",
  ]) {
    // A connector's setup words its failures itself.
    expect(refusals(await sendAll(window, read, change)), change).toEqual(
      new Set(['invalid-request', 'failed', 'internal-error', 'answered']),
    );
    expect(touched, change).toEqual([]);
  }

  // Sound requests from where none may come: another window, an embedded page, a document that took the page's place.
  const outside = new Set(['failed', 'harness-unavailable', 'not-authorized']);
  expect(refusals(await sendAll(other))).toEqual(outside);
  expect(await inPage("return ['ostrelDesktop', 'raw'].filter((name) => name in frames[0])")).toEqual([]);
  await page.load('ostrel-app://elsewhere/index.html');
  expect(refusals(await sendAll(window))).toEqual(outside);
  await page.load(PRODUCT);
  shown = other;
  expect(refusals(await sendAll(window))).toEqual(outside);
  shown = window;
  expect(touched).toEqual([]);

  // The same requests do reach the services from the right place, or all of the above would prove nothing.
  await sendAll(window);
  expect(new Set(touched.map((call) => call.split('.')[0])).size).toBeGreaterThan(20);
  touched.length = 0;

  close();
  const late = await sendAll(window);
  const { [DESKTOP.productRequest]: product, ...others } = late;
  expect(product).toBe('ok');
  expect(refusals(others)).toEqual(new Set(['failed']));
  expect(touched).toEqual([]);
});
