import type { RequestListener } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';
import { z } from 'zod';
import type { ToolContext, ToolResult } from '../contracts/engine/tool.ts';
import { briefSchema, flexibleToolInput } from '../contracts/agents/tool-input.ts';
import { TEMPLATE_AGENT_TOOL_SCHEMAS, TEMPLATE_TOOL_NAMES } from '../contracts/templates/tools.ts';
import { UuidSchema } from '../contracts/values/identifiers.ts';
import { TOKEN } from '../governance/testing/resources.ts';
import { LoopbackServer, readRequestBody } from '../support/loopback-server.ts';
import { createWebFetchTool } from './agents/web-fetch.ts';
import { CHAT, loadPlugin, startBridge } from './testing/plugin.ts';

async function serve(listener: (...exchange: Parameters<RequestListener>) => unknown): Promise<string> {
  const server = await LoopbackServer.start({
    handle: async ({ request, response }) => {
      await listener(request, response);
    },
  });
  onTestFinished(() => server.close());
  return server.origin;
}
const outcome = (call: Promise<{ output: string }>) =>
  call.then(
    ({ output }) => output,
    ({ message }: Error) => message,
  );

const HTML = { 'content-type': 'text/html; charset=iso-8859-1' };
const PAGE = Buffer.from('<h1>Café</h1><noscript><img></noscript><script>x()</script><p>Open</p>', 'latin1');
const PAGES: Readonly<Record<string, RequestListener>> = {
  '/page': (_request, response) => response.writeHead(200, HTML).end(PAGE),
  '/denied': (_request, response) => response.writeHead(403).end(),
  '/challenge': ({ headers }, response) =>
    headers['user-agent']?.startsWith('Mozilla')
      ? response.writeHead(403, { 'cf-mitigated': 'challenge' }).end()
      : response.end('In'),
  '/endless': (_request, response) => response.write(Buffer.alloc(5_242_881)),
  '/stalled': (_request, response) => response.write('a'),
  '/cut': ({ socket }) => socket.destroy(),
  '/picture': (_request, response) => response.writeHead(200, { 'content-type': 'image/png' }).end('png'),
};

test.each([
  ['/page', {}, '# Café\n\nOpen'],
  ['/page', { format: 'text' }, 'CaféOpen'],
  ['/denied', {}, 'Web fetch failed (HTTP 403).'],
  ['/challenge', {}, 'In'],
  ['/endless', {}, 'Response exceeds the 5 MiB limit.'],
  ['/stalled', { timeout: 0.05 }, 'Web fetch timed out'],
  ['/picture', {}, 'Image fetched successfully'],
  ['/cut', {}, 'Web fetch failed: the server closed the connection.'],
  ['', { url: 'http://nowhere.invalid/' }, 'Web fetch failed: the address could not be found (DNS).'],
  ['', { url: 'file:///etc/passwd' }, 'Use an HTTP(S) URL without embedded credentials.'],
  ['', { url: 'https://ann:secret@example.com/' }, 'Use an HTTP(S) URL without embedded credentials.'],
])('webfetch %s %j', async (path, args, expected) => {
  const origin = await serve((request, response) => PAGES[request.url ?? '']?.(request, response));
  const abort = new AbortController().signal;
  const context = { abort, ask: async () => undefined } as unknown as ToolContext;
  const input = { url: origin + path, ...args } as { url: string };
  const page = createWebFetchTool(fetch).execute(input, context);
  expect(await outcome(page as Promise<ToolResult>)).toBe(expected);
});

test.each([
  [
    JSON.stringify({
      results: [
        'https://a.example/#1',
        'https://a.example/#2',
        'http://localhost/',
        'ftp://a.example/',
        'https://u:p@a.example/',
        String.raw`https://b.example\x`,
      ].map((url) => ({ url, title: 'A\tB' })),
    }),
    [{ url: 'https://a.example/', title: 'A B' }],
  ],
  [
    'Title: A\r\nPublished Date: today\r\nURL: https://a.example/x\r\nText',
    [{ url: 'https://a.example/x', title: 'A' }],
  ],
  ['{"hits":[]}', []],
])('websearch keeps only public sources of %s', async (output, sources) => {
  const origin = await serve((_request, response) => response.end(JSON.stringify({ output })));
  const { call } = await loadPlugin(await startBridge(), {
    websearch: { url: `${origin}/websearch`, token: TOKEN },
  });
  expect(await call('websearch', { query: 'coffee' })).toMatchObject({ output, metadata: { sources } });
});

test('the template tools are offered in less than half their size, and still describe the same arguments', async () => {
  const templateCommands = { url: 'http://127.0.0.1:1/template-commands', token: TOKEN };
  const { hooks } = await loadPlugin(await startBridge(), { templateCommands });
  const sizes = { whole: 0, offered: 0 };
  for (const toolID of TEMPLATE_TOOL_NAMES) {
    const { inputSchema: whole } = flexibleToolInput(z.object(TEMPLATE_AGENT_TOOL_SCHEMAS[toolID].shape));
    const output: { description: string; jsonSchema: Record<string, any> } = {
      description: '',
      jsonSchema: {},
    };
    await hooks['tool.definition']?.({ toolID }, output);
    const { $defs, ...offered } = output.jsonSchema;
    const expanded = (node: unknown): unknown =>
      JSON.parse(JSON.stringify(node), (_key, value) =>
        value?.$ref ? expanded($defs[value.$ref.replace('#/$defs/', '')]) : value,
      );
    if (!toolID.endsWith('_validate')) expect(expanded(offered)).toEqual(briefSchema(whole));
    sizes.whole += JSON.stringify(whole).length;
    sizes.offered += JSON.stringify(output.jsonSchema).length;
  }
  expect(sizes.offered).toBeLessThan(sizes.whole / 2);
});

test('a model is shown no null that is only tolerated, and no pattern that a format names', () => {
  const schema = z.object({
    id: UuidSchema.exactOptional(),
    until: z.iso.date().nullable().exactOptional(),
    slug: z.string().regex(/^a/),
  });
  expect(briefSchema(flexibleToolInput(schema).inputSchema)['properties']).toEqual({
    id: { type: 'string', format: 'uuid' },
    until: { anyOf: [{ type: 'string', format: 'date' }, { type: 'null' }] },
    slug: { type: 'string', pattern: '^a' },
  });
});

test('a template change without an answer may have been saved, and is repeated under its key', async () => {
  const keys: unknown[] = [];
  const origin = await serve(async (request, response) => {
    keys.push(JSON.parse(String(await readRequestBody(request, 4096))).arguments.idempotency_key);
    response.writeHead(500).end('{}');
  });
  const templateCommands = { url: `${origin}/template-commands`, token: TOKEN };
  const { call } = await loadPlugin(await startBridge(), { templateCommands });
  const failure = async (tool: string, args: object) =>
    JSON.parse((await call(`ostrel_templates_${tool}`, args, 'call_1')).output).error;
  const create = () =>
    failure('task_create', { target: { kind: 'library' }, definition: { title: 'Sweep' } });
  const [first] = [await create(), await create()];
  expect(await failure('search', {})).toMatchObject({ commit_state: 'not_committed', retryable: true });
  expect([first.commit_state, keys]).toEqual([
    'unknown',
    [first.idempotency_key, first.idempotency_key, undefined],
  ]);
});

const message = (id: string, created: number, text: string, part: object = {}) => ({
  info: { id, sessionID: CHAT, role: 'user', model: {}, time: { created } },
  parts: [{ type: 'text', text, ...part }],
});

test('the advisor is free again after four messages of the member, whatever their ids, and after a restart', async () => {
  const bridge = await startBridge();
  bridge.answers['advisor.ask'] = () => ({ advice: 'Keep it.' });
  const history: any[] = [message('msg_m', 1, 'Help')];
  const ask = async (plugin: Awaited<ReturnType<typeof loadPlugin>>) => {
    await plugin.hooks['experimental.chat.messages.transform']?.({}, { messages: history });
    return outcome(plugin.call('advisor', { message: 'Well?' }));
  };
  const first = await loadPlugin(bridge);
  const output = await ask(first);
  expect([output, await ask(first)]).toEqual([
    expect.stringContaining('Keep it.'),
    expect.stringContaining('as often as'),
  ]);
  history.push(
    {
      info: { id: 'msg_n', sessionID: CHAT, role: 'assistant', parentID: 'msg_m', time: { created: 2 } },
      parts: [{ type: 'tool', tool: 'advisor', state: { status: 'completed', output, time: {} } }],
    },
    message('msg_a', 3, 'One'),
    message('msg_z', 4, 'Two'),
    message('msg_y', 5, 'Go on', { synthetic: true }),
    message('msg_b', 6, 'Three'),
  );
  const restarted = await loadPlugin(bridge);
  expect(await ask(restarted)).toContain('after 1 more message from');
  history.push(message('msg_c', 7, 'Four'));
  expect(await ask(restarted)).toContain('Keep it.');
});

test('only listed chats are searched and read, page by page', async () => {
  const bridge = await startBridge();
  const messages = Array.from({ length: 45 }, (_, index) =>
    message(`msg_${index + 1}`, index, `Line ${index + 1}`),
  );
  messages.unshift(message('msg_0', 0, 'Hidden needle', { synthetic: true }));
  messages[5] = message('msg_5', 4, `${'é'.repeat(300)} NEEDLE ${'x'.repeat(300)}`);
  bridge.answers['chat.sessions'] = () => ({
    sessions: ['gone', 'long'].map((sessionId) => ({ sessionId, title: sessionId, lastUsedAt: null })),
  });
  bridge.answers['chat.history'] = ({ sessionId }) => ({ messages: sessionId === 'long' ? messages : null });
  const { call } = await loadPlugin(bridge);
  const json = async (tool: string, args: object) => JSON.parse((await call(tool, args)).output);
  expect(await json('chat_search', { query: 'needle' })).toMatchObject({
    results: [{ sessionId: 'long', excerpts: [{ text: expect.stringMatching(/^…é{79} NEEDLE x+…$/) }] }],
    unreadableChats: 1,
  });
  const pages = await Promise.all(
    [undefined, 'msg_26', 'msg_6', 'msg_none'].map((before) => json('chat_read', { chatId: 'long', before })),
  );
  expect(pages.map((page) => [page.messages.length, page.before])).toEqual([
    [20, 'msg_26'],
    [20, 'msg_6'],
    [5, undefined],
    [0, undefined],
  ]);
  expect(await json('chat_read', { chatId: 'foreign' })).toEqual({
    error: 'Use a chatId that chat_search returned.',
  });
});

test.each([
  [[], 'Give the material'],
  [['none.md'], 'File not found: none.md'],
  [['a.bin'], 'a.bin is none of these.'],
  [['a.md', 'big.csv'], 'a.md: 1 KB, big.csv: 250 KB.'],
  [['a.md'], 'Got "Late" (not_set_up)'],
])('decide with the files %j', async (files, expected) => {
  const bridge = await startBridge({
    'work/a.md': 'Late',
    'work/a.bin': '',
    'work/big.csv': 'x'.repeat(256_000),
  });
  bridge.answers['decision.ask'] = ({ files: [file] = [] }) => ({
    ok: false,
    code: 'not_set_up',
    message: `Got "${file?.kind === 'text' && file.text}"`,
  });
  const { call } = await loadPlugin(bridge);
  expect(await outcome(call('decide', { questions: {}, files }))).toContain(expected);
});

test.each([
  [true, '[{"type":"buttons","labels":["Yes"]}]', 'Shown to the user'],
  [false, '[{"type":"buttons","labels":["Yes"]}]', 'Inline UI is off'],
  [true, '```json\n[]\n```', 'without Markdown fences'],
  [true, [{ type: 'text', text: 'Hi' }], 'Send ui as one string'],
  [true, '[{"type":"text","text":"Hi","href":"https://a.example"}]', '- /0: Unrecognized key'],
  [true, '[{"type":"table","columns":["A"],"rows":[[1,2]]}]', '- /0/rows: Every row needs'],
  [true, '[{"type":"form","title":"T","fields":[{"type":"password","label":"P"}]}]', '- /0/fields/0/type'],
])('show_ui, switched on %s, with %s', async (inlineUiEnabled, ui, expected) => {
  const bridge = await startBridge();
  Object.assign(bridge.context, { inlineUiEnabled });
  expect(await outcome((await loadPlugin(bridge)).call('show_ui', { ui }))).toContain(expected);
});
