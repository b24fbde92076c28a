/*
 * Feeds hand-built messages to the plugin's hooks and checks what a model request ends up with:
 * visible tools, system prompt, reported events, title language, recovered summaries and model
 * data. `step` is the shared path, which runs the message, system and header hooks in that order
 * and collects what they changed. The hooks remember earlier requests, so successive steps within
 * a test build on each other, while a newly loaded plugin starts afresh.
 */
import { expect, test, vi } from 'vitest';
import { safeCapabilityFailure } from '../contracts/agents/failures.ts';
import { PROMPT_CACHE_PLUGIN_HEADERS } from '../contracts/agents/model-call-headers.ts';
import type { EngineMessage, EngineModel, EnginePart, EngineUserMessage } from '../contracts/engine/parts.ts';
import {
  COMPACTION_SUMMARY_HEADINGS,
  TITLE_PROMPT_OPENING,
  type EngineClient,
  type Hooks,
} from '../contracts/engine/plugin.ts';
import { uuid } from '../support/testing/uuid.ts';
import { messageLanguage } from './prompts/language.ts';
import { CHAT, loadPlugin, startBridge } from './testing/plugin.ts';

/**
 * The id and the readable name differ on purpose: the system prompt test expects the first to be
 * replaced by the second.
 */
const model = {
  id: uuid(10),
  providerID: 'house',
  name: 'House model',
  api: { id: uuid(10) },
} as EngineModel;
const route = {
  providerKind: 'custom',
  authenticationMode: 'api_key',
  baseUrl: null,
  upstreamModelId: 'own',
};
/**
 * A null limit is a route without one, which the last test needs to see the output cap lifted.
 */
const routes = [{ ...route, providerId: 'house', modelId: model.id, outputTokenLimit: null }];

/**
 * Fields in `info` override the default chat and time. Parts share the id prt_1 unless they bring
 * their own.
 */
const message = (info: object, ...parts: object[]) =>
  ({
    info: { sessionID: CHAT, time: { created: 1 }, ...info },
    parts: parts.map((part) => ({ id: 'prt_1', ...part })),
  }) as EngineMessage;
/**
 * The fixed default id makes repeated steps look like the same history; passing another id makes
 * the known message disappear.
 */
const prompt = (id = 'msg_1') => message({ id, role: 'user', model: { modelID: model.id } });

/** What the hooks make of one model request. */
async function step(hooks: Hooks, messages = [prompt()], system = ['Agent prompt']) {
  // This is the same object as in `messages`, so a `tools` map that a hook writes on it can be
  // read back below.
  const user = messages.findLast(({ info }) => info.role === 'user')?.info as EngineUserMessage;
  const call = { sessionID: CHAT, agent: 'build', message: user, model };
  const headers: Record<string, string> = {};
  await hooks['experimental.chat.messages.transform']?.({}, { messages });
  await hooks['experimental.chat.system.transform']?.(call, { system });
  await hooks['chat.headers']?.(call, { headers });
  // Only an explicit false hides a tool; a name without an entry counts as visible.
  const shown = (names: string[]) => names.filter((name) => user.tools?.[name] !== false);
  return { system, shown, events: headers[PROMPT_CACHE_PLUGIN_HEADERS.events] };
}

test('a chat sees a tool only from the request after it was loaded, at one question to the bridge each', async () => {
  const bridge = await startBridge();
  const capabilityManagement = {
    ...bridge.options.capabilityManagement,
    externalPrefixes: ['crm_', 'crm_eu_'],
  };
  const { hooks } = await loadPlugin(bridge, { capabilityManagement, routes });
  const names = [
    'read',
    'skill',
    'crm_find',
    'crm_eu_find',
    'ostrel_automations_get',
    'xlsx_read_range',
    'xlsx_set_note',
    'decide',
  ];
  expect((await step(hooks)).shown(names)).toEqual(['read']);

  // The bridge's context changes between two requests, and the next step must pick it up.
  // `crm_eu_find` also begins with `crm_`, but it belongs to the longer prefix `crm_eu_`, which is
  // not loaded, so it stays hidden.
  Object.assign(bridge.context, {
    connectorPrefixes: ['crm_'],
    productCapabilities: ['ostrel.automations', 'ostrel.excel'],
  });
  const loaded = await step(hooks);
  expect(loaded.shown(names)).toEqual(['read', 'crm_find', 'ostrel_automations_get', 'xlsx_read_range']);
  // The change is reported on the first request that sees it and not repeated on the next.
  expect([loaded.events, (await step(hooks)).events]).toEqual(['capabilities_changed', undefined]);
  // The earlier requests held msg_1. A history without it counts as rewound.
  expect((await step(hooks, [prompt('msg_other')])).events).toBe('history_rewound');
  // Four steps make four requests, however many tools and prefixes had to be judged.
  expect(bridge.requests).toHaveLength(4);
});

test('the system prompt gets the project once and loses what is not loaded', async () => {
  const bridge = await startBridge();
  bridge.context.project = { name: 'Roastery', brief: ' Beans. ', viewer: true };
  const capabilityManagement = { ...bridge.options.capabilityManagement, externalPrefixes: ['crm_'] };
  const { hooks } = await loadPlugin(bridge, { capabilityManagement });
  const system = [
    `You are powered by the model named ${model.id}. The exact model ID is house/${model.id}\n`,
    'Date\n<mcp_instructions>\n<server name="crm">Use me.</server>\n</mcp_instructions>',
  ];
  // Both runs get the same array, which the hooks edit in place. The second run therefore meets a
  // prompt that already holds the project and must not add it again.
  await step(hooks, undefined, system);
  await step(hooks, undefined, system);
  // The two entries are joined into one, the model id gives way to its name, and the instructions
  // of the `crm` server vanish because it is not loaded.
  expect(system).toEqual([
    expect.stringMatching(
      /^You are powered by the model named House model\.\n\nDate\nBuilt-in skills [^<]*<ostrel_project>/,
    ),
  ]);
  expect(system[0]?.match(/Beans\.\nThe user is a Viewer/g)).toHaveLength(1);
});

test("a title is asked for in the language of the member's message", async () => {
  const { hooks } = await loadPlugin(await startBridge());
  const parts = [{ type: 'text', text: 'Kannst du bitte die Datei prüfen?' }] as EnginePart[];
  // The member's message has to come first: the later title request carries no message, only the
  // chat id by which the language is found.
  await hooks['chat.message']?.({ sessionID: CHAT }, { parts });
  const system = [TITLE_PROMPT_OPENING];
  await hooks['experimental.chat.system.transform']?.({ sessionID: CHAT, model }, { system });
  expect(system[0]).toContain('write the title in German.');
});

// Undefined means that no language is claimed. Repeating two words, listing bare function words,
// or having English words only inside code and a path is not enough.
test.each([
  ['Hola, puedes crear una tarea', 'Spanish'],
  ['the the the und und', undefined],
  ['el del con por para', undefined],
  ['fix `the and of` in the/and/of.txt', undefined],
])('the language of %j is %s', (text, language) => {
  expect(messageLanguage(text)).toBe(language);
});

test('loading reports each id alone, and stops once the session has expired', async () => {
  const bridge = await startBridge();
  // The pattern takes a single id, as the bridge is asked for one at a time. The id arrives
  // without its `toolset:` prefix, which the results carry again.
  bridge.answers.load_capabilities = ({ ids: [id] }) =>
    id === 'ostrel.projects'
      ? safeCapabilityFailure(null, 'session_expired')
      : { loaded: [{ id, skill: { name: 'guide', content: 'long' } }], availableFrom: 'next_model_request' };
  const { call } = await loadPlugin(bridge);
  const toolsets = ['automations', 'automations', 'excel', 'projects', 'templates'].map(
    (name) => `toolset:ostrel.${name}`,
  );
  const { output, metadata } = await call('load_capabilities', { ids: ['skill:nonsense', ...toolsets] });

  // Six ids give five results, because the doubled `automations` is answered once. The expired
  // session at `projects` ends the loop, so `templates` is skipped without being asked for, while
  // the earlier failures stopped nothing.
  expect(JSON.parse(output).results).toMatchObject([
    { status: 'failed', error: { code: 'capability_arguments_invalid' } },
    { status: 'loaded', id: 'toolset:ostrel.automations' },
    { status: 'failed', error: { code: 'connector_unavailable' } },
    { status: 'failed', error: { code: 'session_expired' } },
    { status: 'skipped', error: { code: 'session_expired' } },
  ]);
  // The skill's text is long and must not be repeated in the tool's output.
  expect(output).not.toContain('"content"');
  expect(metadata).toMatchObject({ structuredContent: { results: { length: 4 } } });
});

test('a summary that the model only thought is stored as text; a lost one is admitted', async () => {
  // Storing fails throughout this test, which shows that the request still goes on with the
  // recovered text.
  const update = vi.fn().mockRejectedValue(new Error('busy'));
  const { hooks } = await loadPlugin(await startBridge(), { routes }, {
    part: { update },
  } as unknown as EngineClient);
  const summary = (name: string) =>
    COMPACTION_SUMMARY_HEADINGS.map((heading) => `${heading}\n${name}`).join('\n');
  const thought = (id: string, text: string) =>
    message({ id, role: 'assistant', summary: true, finish: 'stop' }, { type: 'reasoning', text });
  // The first thought holds two complete summaries, and the later one, `final`, must win. In the
  // second, the added colon spoils one heading, so no complete summary is found.
  const messages = [
    thought('msg_a', `Hm.\n${summary('draft')}\n${summary('final')}\n`),
    thought('msg_b', summary('x').replace('## Next Move', '## Next Move:')),
    prompt(),
  ];
  expect((await step(hooks, messages)).events).toBe('summary_recovered,summary_missing');
  // The recovered text takes the place of the reasoning part. The message without a summary keeps
  // its reasoning and gets the admission as a second part.
  expect(messages[0]?.parts).toMatchObject([{ type: 'text', text: summary('final') }]);
  expect(messages[1]?.parts[1]).toMatchObject({ text: expect.stringContaining('No summary is available') });
  // Only the recovered summary is sent for storing; the admission stays in this request's
  // messages.
  expect(update).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ body: messages[0]?.parts[0] }));
});

test('a metadata instance lends prices to our model id, and a route without a limit lifts the cap', async () => {
  const bridge = await startBridge();
  const { hooks: metadata } = await loadPlugin(bridge, { routes, metadataProviderId: 'house' });
  // The id `own` matches the route's `upstreamModelId`, which is how the price of 3 reaches the
  // entry under our model id.
  const own = { ...model, id: 'own', cost: { input: 3 } } as EngineModel;
  const models = await metadata.provider?.models({ id: 'house', name: '', options: {}, models: { own } });
  expect(models?.[model.id]).toMatchObject({
    cost: { input: 3 },
    api: { url: `${bridge.options.gatewayBaseUrl}/llm/v1` },
  });

  const { hooks } = await loadPlugin(bridge, { routes });
  // A cap of 32,000 goes in and undefined comes out, since the route's limit is null.
  const output = { maxOutputTokens: 32_000 as number | undefined };
  await hooks['chat.params']?.({ model } as never, output);
  expect(output.maxOutputTokens).toBeUndefined();
});
