/*
 * Tests two kinds of connector against a fake bridge. Those with a manifest become plugin tools,
 * whose schemas, arguments and failures are checked through real calls. Those without one are
 * called by the engine, so the tests drive the hooks around it: preparing servers for a message,
 * holding a tool until sign-in, and replacing its result. The start helper sets up both kinds, and
 * its asked function shows what reached the bridge.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { CapabilityFailure, safeCapabilityFailure } from '../../contracts/agents/failures.ts';
import type { EngineClient, ToolHookResult } from '../../contracts/engine/plugin.ts';
import type { PluginConnector } from '../../governance/records.ts';
import { CHAT, loadPlugin, startBridge } from '../testing/plugin.ts';

/**
 * Takes a single digit, which fills the last group of the UUID to twelve places.
 */
const id = (number: number) => `00000000-0000-4000-8000-00000000000${number}`;
const text = (value: string) => ({ type: 'text', text: value });

async function start(connectors: PluginConnector[], client?: EngineClient) {
  const bridge = await startBridge();
  const externalPrefixes = connectors.map(({ serverName }) => `${serverName}_`);
  const capabilityManagement = { ...bridge.options.capabilityManagement, connectors, externalPrefixes };
  // Tools called or admitted in these tests need a rule here. notes_remind has none, since its
  // test only reads the definition.
  const allowed = ['notes_create', 'notes_unusual', 'wiki_search', 'wiki_get'].map((name) => [name, 'allow']);
  const toolPolicy = { ...bridge.options.toolPolicy, connectorRules: Object.fromEntries(allowed) };
  // The prefixes go in before the plugin loads, so the chat counts these connectors as its own
  // from the start.
  bridge.context.connectorPrefixes.push(...externalPrefixes);
  const plugin = await loadPlugin(bridge, { capabilityManagement, toolPolicy }, client);
  // Filters the live list at each call, so a test can ask again after later steps.
  const asked = (action: string) => bridge.requests.filter((request) => request.action === action);
  return { ...bridge, ...plugin, asked };
}

describe('a connector with a manifest', () => {
  // Has an if and else, and a pattern that its format does not imply. Both must survive on the way
  // to the model.
  const unusual = {
    type: 'object',
    properties: { a: { type: 'string', format: 'email', pattern: '@northfold\\.example$' } },
    if: { required: ['a'] },
    else: { required: ['b'] },
  };
  const plain = {
    type: 'object',
    properties: { title: { type: 'string' }, tag: { type: 'string' } },
    required: ['title'],
  };
  // The first name already carries the server's name, the second does not, and the third takes an
  // array. They cover a prefix that must not be doubled, one that must be added, and a tool that
  // must be dropped.
  const notes: PluginConnector = {
    id: id(1),
    serverName: 'notes',
    tools: [
      { id: id(2), name: 'notes.notes_create', inputSchema: plain },
      { id: id(3), name: 'unusual', inputSchema: unusual },
      { id: id(4), name: 'broken', inputSchema: { type: 'array' } },
    ],
  };

  test('shows a generated pattern by its format alone', async () => {
    const schema = (time: object) => ({
      type: 'object',
      properties: { times: { type: 'array', items: time } },
    });
    // Zod writes a long pattern beside the date-time format. The $schema key is taken off because
    // it belongs at the root of a schema, and this one is nested under items.
    const { $schema: _dialect, ...time } = z.toJSONSchema(z.iso.datetime());
    const { hooks } = await start([
      { ...notes, tools: [{ id: id(2), name: 'remind', inputSchema: schema(time) }] },
    ]);
    const definition = { description: '', jsonSchema: {} };
    await hooks['tool.definition']?.({ toolID: 'notes_remind' }, definition);
    expect(definition.jsonSchema).toEqual(schema({ type: 'string', format: 'date-time' }));
  });

  test('loses only the tool that takes no object, and shows the model each schema as it is', async () => {
    const { hooks, answers, call } = await start([notes]);
    answers['connector.execute'] = () => ({ content: [text('done')] });
    // broken is missing from the list, while its two neighbours stay.
    expect(Object.keys(hooks.tool ?? {}).filter((name) => name.startsWith('notes_'))).toEqual([
      'notes_create',
      'notes_unusual',
    ]);
    const definition = { description: '', jsonSchema: {} };
    await hooks['tool.definition']?.({ toolID: 'notes_unusual' }, definition);
    expect(definition.jsonSchema).toEqual(unusual);
    // The value x fits neither the email format nor the pattern, yet the call is expected to go
    // through.
    expect((await call('notes_unusual', { a: 'x', b: 1 })).output).toBe('done');
  });

  test('sends arguments that fit under the tool’s own name, and none that do not', async () => {
    const { answers, call, asked } = await start([notes]);
    answers['connector.execute'] = () => ({ content: [text('{"id":"1"}')], structuredContent: { id: '1' } });
    // Without the required title the call must fail before anything is sent; the single request
    // expected below confirms it.
    await expect(call('notes_create', { tag: 'x' })).rejects.toThrow('title');
    // A null for the optional tag is removed, so the connector receives only the title.
    expect((await call('notes_create', { title: 'Milk', tag: null })).output).toBe('{"id":"1"}');
    // The request carries the manifest's name, notes.notes_create, although the agent called
    // notes_create.
    expect(asked('connector.execute')).toEqual([
      expect.objectContaining({ toolName: 'notes.notes_create', arguments: { title: 'Milk' } }),
    ]);
  });

  test.each([
    ['a reply that was lost', () => Promise.reject(new Error('gone')), 'connector_execution_failed'],
    [
      'a refusal',
      () => safeCapabilityFailure(new CapabilityFailure('connector_tool_disabled')),
      'connector_tool_disabled',
    ],
  ])('tells the agent of %s, and does not send again', async (_, answer, code) => {
    const { answers, call, asked } = await start([notes]);
    answers['connector.execute'] = answer;
    expect(JSON.parse((await call('notes_create', { title: 'Milk' })).output)).toMatchObject({
      error: { code },
    });
    // A lost reply does not tell whether the tool ran, so a second request could do the work
    // twice.
    expect(asked('connector.execute')).toHaveLength(1);
  });
});

describe('connectors that the engine calls itself', () => {
  const connectors = ['wiki', 'crm'].map((serverName, index) => ({ id: id(index + 1), serverName }));

  /** An engine whose servers connect, unless they are dead. */
  function engine(...dead: string[]) {
    // status hands out this same object and connect changes it, so a server that connected is seen
    // as connected by the next message.
    const statuses: Record<string, { status: string }> = {
      wiki: { status: 'failed' },
      crm: { status: 'failed' },
    };
    const connect = vi.fn(async ({ path: { name } }) => {
      if (!dead.includes(name)) statuses[name] = { status: 'connected' };
    });
    return {
      statuses,
      client: { mcp: { status: async () => ({ data: statuses }), connect } } as unknown as EngineClient,
    };
  }

  test('are all prepared for a message at once; the next prepares only the dead one, and goes on', async () => {
    const { client, statuses } = engine('crm');
    const { hooks, answers, asked } = await start(connectors, client);
    answers['connector.authenticate'] = () => ({ authenticated: true });
    const message = () => hooks['chat.message']?.({ sessionID: CHAT }, { parts: [] });
    await message();
    // Both connectors are authenticated although crm never connects, and its failure does not stop
    // wiki or the message.
    expect([asked('connector.authenticate').length, statuses['wiki']?.status]).toEqual([2, 'connected']);
    await message();
    // The first two requests belong to the first message. What follows must be the one for crm
    // alone, as wiki is already connected.
    expect(asked('connector.authenticate').slice(2)).toMatchObject([{ connectorId: id(2) }]);
  });

  test('keep no message waiting while the member has not signed in', async () => {
    // Only setTimeout is faked. The loop below needs the real setImmediate to let the requests
    // arrive.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const { hooks, answers, asked } = await start(connectors, engine().client);
    answers['connector.authenticate'] = () => new Promise(() => undefined);
    const message = hooks['chat.message']?.({ sessionID: CHAT }, { parts: [] });
    // The clock may move only after both requests are waiting; advanced earlier, it could pass
    // before their timers are set.
    while (asked('connector.authenticate').length < 2) await new Promise((resolve) => setImmediate(resolve));
    await vi.advanceTimersByTimeAsync(5000);
    // Sign-in never answers here, so the message can finish only because the wait is given up
    // within the 5000 ms.
    await message;
  });

  test('do not run before the member has signed in; the wait ends with the turn', async () => {
    const { hooks, answers, admit, asked } = await start(connectors);
    answers['connector.authenticate'] = () => new Promise(() => undefined);
    const admitted = admit('wiki_search', {});
    // The turn must end while the tool is really waiting for sign-in, so the idle event is held
    // back until the request has been seen.
    await vi.waitUntil(() => asked('connector.authenticate').length > 0, { timeout: 20_000 });
    const event = {
      type: 'session.status',
      properties: { sessionID: CHAT, status: { type: 'idle' } },
    } as const;
    // The expectation stands first, so it is already listening when the event causes the
    // rejection.
    await Promise.all([
      expect(admitted).rejects.toMatchObject({ code: 'cancelled' }),
      hooks.event?.({ event }),
    ]);
  });

  test.each([
    [{ content: [text('saved')] }, false, 'saved'],
    [safeCapabilityFailure(new CapabilityFailure('session_expired')), true, 'Do not run it again.'],
  ])('never hand the agent their raw result', async (reply, isError, words) => {
    const { hooks, answers, admit } = await start(connectors);
    answers['connector.authenticate'] = () => ({ authenticated: true });
    answers['connector.materialize'] = () => reply;
    await admit('wiki_get', {}, 'call_wiki');
    // Stands for what the engine got from the server. The hook changes this object in place, and
    // the image and structured data must be gone afterwards.
    const output: ToolHookResult = {
      content: [{ type: 'image', data: 'AAAA' }],
      structuredContent: { data: 'AAAA' },
    };
    await hooks['tool.execute.after']?.(
      { tool: 'wiki_get', sessionID: CHAT, callID: 'call_wiki', args: {} },
      output,
    );
    // What the agent reads comes from the bridge's reply: saved without an error, or for an
    // expired session an error that tells it not to run the tool again.
    expect(output).toEqual({ isError, content: [text(expect.stringContaining(words))] });
  });
});
