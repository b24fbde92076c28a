import { expect, test } from 'vitest';
import { ToolStageTimingsSchema } from '../contracts/agents/stage-timings.ts';
import { isToolArgumentError } from '../contracts/agents/tool-arguments.ts';
import type { ToolHookResult } from '../contracts/engine/plugin.ts';
import { uuid } from '../support/testing/uuid.ts';
import { CHAT, loadPlugin, startBridge } from './testing/plugin.ts';

test('a product call gets its key and contexts from the runtime, whatever the model put there', async () => {
  const bridge = await startBridge();
  const token = 'c'.repeat(43);
  bridge.answers['product.prepare'] = () => ({ ready: true });
  bridge.answers['task.completion.context'] = () => ({ context: token });
  const toolPolicy = { ...bridge.options.toolPolicy, connectorRules: { ostrel_tasks_finish: 'allow' } };
  const { admit } = await loadPlugin(bridge, { toolPolicy });
  const forged = {
    idempotency_key: uuid(7),
    __ostrel_call_context: 'mine',
    __ostrel_completion_context: 'mine',
  };
  const finish = (callId: string) =>
    admit('ostrel_tasks_finish', { task_id: uuid(5), handoff: null, ...forged }, callId);

  const first = await finish('call_a');
  expect(first).toEqual({
    task_id: uuid(5),
    handoff: null,
    idempotency_key: expect.any(String),
    __ostrel_completion_context: token,
  });
  const keys = [first, await finish('call_a'), await finish('call_b'), forged].map(
    (args) => args['idempotency_key'],
  );
  expect(keys.map((key) => keys.indexOf(key))).toEqual([0, 0, 2, 3]);
  expect(JSON.stringify(bridge.requests)).not.toContain('mine');
});

test('a refused product call is never prepared', async () => {
  const bridge = await startBridge();
  const { admit } = await loadPlugin(bridge);
  await expect(admit('ostrel_tasks_skip', {})).rejects.toThrow('Tool permission was denied');
  expect(bridge.requests.map(({ action }) => action)).toEqual(['approval.ensure', 'approval.release']);
});

test('the end of a turn withdraws the approval that its call waits for', async () => {
  const bridge = await startBridge();
  const last = () => bridge.requests.at(-1)?.action;
  bridge.answers['approval.ensure'] = () => ({ handle: 'policy_1', state: 'pending' });
  bridge.answers['approval.observe'] = () => new Promise(() => undefined);
  const { admit, hooks } = await loadPlugin(bridge);
  const waiting = admit('write', { filePath: '.env' });
  await expect.poll(() => last()).toBe('approval.observe');
  await hooks.event?.({
    event: { type: 'session.status', properties: { sessionID: CHAT, status: { type: 'idle' } } },
  });
  await expect(waiting).rejects.toThrow('The tool call was cancelled before execution.');
  expect(last()).toBe('approval.cancel');
});

test("decide reads a download in its chat's temporary folder unasked, but none of another chat", async () => {
  const files = [`temp/${CHAT}/offer.md`, 'temp/ses_2/offer.md'] as const;
  const bridge = await startBridge({ 'work/a.md': '', [files[0]]: 'Mine', [files[1]]: 'Theirs' });
  const toolPolicy = { ...bridge.options.toolPolicy, protectedRoots: [bridge.disk.at('temp')] };
  const { admit } = await loadPlugin(bridge, { toolPolicy });
  const decide = (file: string) => admit('decide', { questions: {}, files: [bridge.disk.at(file)] });
  await decide(files[0]);
  expect(bridge.requests.map(({ action }) => action)).not.toContain('approval.ensure');
  await expect(decide(files[1])).rejects.toThrow('belong to a different chat');
});

const CLOUD_FILE = { type: 'object', properties: { fileId: { type: 'string' } }, required: ['fileId'] };
const MAIL = { type: 'object', properties: { attachments: { type: 'array', items: CLOUD_FILE } } };

test('a hosted mail tool takes files by their path, and they are judged although the tool itself is allowed', async () => {
  const bridge = await startBridge({ 'work/.env': 'KEY=1', 'work/letter.txt': 'Hello' });
  const connectors = [
    {
      id: uuid(3),
      serverName: 'post',
      hosted: true,
      tools: [{ id: uuid(4), name: 'gmail.gmail_send_email', inputSchema: MAIL }],
    },
  ];
  const { admit, hooks } = await loadPlugin(bridge, {
    toolPolicy: { ...bridge.options.toolPolicy, connectorRules: { post_gmail_send_email: 'allow' } },
    capabilityManagement: { ...bridge.options.capabilityManagement, connectors },
  });
  const shown = { description: '', parameters: {}, jsonSchema: {} };
  await hooks['tool.definition']?.({ toolID: 'post_gmail_send_email' }, shown);
  expect(shown.jsonSchema).toMatchObject({
    properties: { attachments: { items: { properties: { path: {}, name: {} }, required: ['path'] } } },
  });
  const letter = [{ path: bridge.disk.at('work/letter.txt'), name: 'Letter.txt' }];
  expect(await admit('post_gmail_send_email', { attachments: letter })).toEqual({ attachments: letter });
  await expect(admit('post_gmail_send_email', { attachments: [{ fileId: 'a' }] })).rejects.toThrow('path');
  const attachments = [{ path: bridge.disk.at('work/.env') }];
  await expect(admit('post_gmail_send_email', { attachments })).rejects.toThrow('Tool permission was denied');
});

test('a hosted mail tool saves attachments into a folder, whether its own schema has one or not', async () => {
  const bridge = await startBridge({ 'work/letter.txt': 'Hello' });
  const inputSchema = {
    type: 'object',
    properties: { messageId: { type: 'string' } },
    additionalProperties: false,
  };
  const tool = { id: uuid(4), name: 'gmail.gmail_get_email_attachments', inputSchema };
  const connectors = [{ id: uuid(3), serverName: 'post', hosted: true, tools: [tool] }];
  const name = 'post_gmail_get_email_attachments';
  const { admit } = await loadPlugin(bridge, {
    toolPolicy: { ...bridge.options.toolPolicy, connectorRules: { [name]: 'allow' } },
    capabilityManagement: { ...bridge.options.capabilityManagement, connectors },
  });
  const call = { messageId: 'a', save_to_folder: bridge.disk.at('work') };
  expect(await admit(name, call)).toEqual(call);
});

test('a program that opens files by itself is named none behind a link, which could change', async () => {
  const bridge = await startBridge({ 'work/data/a.xlsx': '', 'work/door': '-> %/work/data' });
  const schema = { type: 'object', properties: {} };
  const named = ['gmail_send_email', 'gmail_get_email_attachments'].map((name, index) => ({
    id: uuid(4 + index),
    name: `gmail.${name}`,
    inputSchema: schema,
  }));
  const { admit } = await loadPlugin(bridge, {
    toolPolicy: {
      ...bridge.options.toolPolicy,
      connectorRules: { post_gmail_send_email: 'allow', post_gmail_get_email_attachments: 'allow' },
    },
    capabilityManagement: {
      ...bridge.options.capabilityManagement,
      connectors: [{ id: uuid(3), serverName: 'post', hosted: true, tools: named }],
    },
  });
  const at = (name: string) => bridge.disk.at(`work/${name}`);
  const attachments = [{ path: at('door/a.xlsx'), name: 'b.xlsx' }];
  expect(await admit('post_gmail_send_email', { attachments })).toEqual({
    attachments: [{ path: at('data/a.xlsx'), name: 'b.xlsx' }],
  });
  expect(await admit('post_gmail_get_email_attachments', { save_to_folder: at('door') })).toEqual({
    save_to_folder: at('data'),
  });
  expect(await admit('xlsx_insert_image', { path: 'door/new.xlsx', image_path: 'door/a.xlsx' })).toEqual({
    path: at('data/new.xlsx'),
    image_path: at('data/a.xlsx'),
  });
});

const LINES = {
  type: 'array',
  items: { type: 'object', properties: { id: { type: 'string', format: 'uuid' } } },
};
const EITHER = { type: 'object', oneOf: [{ required: ['id'] }, { required: ['mail'] }] };
const SCHEDULE = {
  oneOf: [
    { type: 'string', pattern: '^now$' },
    { type: 'string', format: 'date-time' },
  ],
};

test.each<[string, object, unknown, string?]>([
  ['an id that is no UUID', { type: 'string', format: 'uuid' }, 'rec-12'],
  ['a time without an offset', { type: 'string', format: 'date-time' }, '2026-05-04T10:00:00'],
  ['an umlaut', { type: 'string', pattern: '^[a-z]+$' }, 'märz'],
  ['an id in a list', LINES, [{ id: 'rec-12' }]],
  ['one of two alternative fields', EITHER, { mail: 'a' }],
  ['one of two forms', SCHEDULE, 'tomorrow'],
  ['one of two forms in a list', { type: 'array', items: SCHEDULE }, ['now']],
  [
    'a value whose name fits a pattern',
    { type: 'object', patternProperties: { '^x': { type: 'string', format: 'uuid' } } },
    { x1: 'rec-12' },
  ],
  ['a name with an umlaut', { type: 'object', propertyNames: { pattern: '^[a-z]+$' } }, { größe: 1 }],
  ['an id in its place', { type: 'array', items: [{ type: 'string', format: 'uuid' }] }, ['rec-12']],
  ['a number for a text', { type: 'string', format: 'uuid' }, 12, 'given: '],
  [
    'a field called format that is no text',
    { type: 'object', properties: { format: { type: 'string' } } },
    { format: 1 },
    'given.format: ',
  ],
])('a connector is sent what only it can judge: %s', async (_name, given, value, refusal) => {
  const bridge = await startBridge();
  const inputSchema = { type: 'object', properties: { given }, required: ['given'] };
  const connectors = [
    { id: uuid(3), serverName: 'crm', tools: [{ id: uuid(4), name: 'save', inputSchema }] },
  ];
  const { admit, hooks } = await loadPlugin(bridge, {
    toolPolicy: { ...bridge.options.toolPolicy, connectorRules: { crm_save: 'allow' } },
    capabilityManagement: { ...bridge.options.capabilityManagement, connectors },
  });
  const call = admit('crm_save', { given: value });
  await (refusal ? expect(call).rejects.toThrow(refusal) : expect(call).resolves.toEqual({ given: value }));
  const shown = { description: '', parameters: {}, jsonSchema: {} };
  await hooks['tool.definition']?.({ toolID: 'crm_save' }, shown);
  expect(shown.jsonSchema).toEqual(inputSchema);
});

test.each([
  ['invalid', { tool: 'skill' }, 'Invalid tool call: skill. No tool was executed. This tool was removed.'],
  ['invalid', { tool: 'read', error: 'Invalid arguments: at filePath' }, 'at filePath'],
  ['invalid', { tool: 'two words' }, 'Invalid tool call: unknown.'],
  ['computer_click', {}, 'Computer use is unavailable.'],
  ['grep', { continuation: 'abc', path: '/etc' }, 'Invalid search continuation.'],
  // A null continuation is none, so the call must still be judged.
  ['grep', { continuation: null, pattern: 'x', path: '/etc' }, '[critical_system_path]'],
])('%s %j is refused', async (tool, args, message) => {
  const { admit } = await loadPlugin(await startBridge());
  await expect(admit(tool, args)).rejects.toThrow(message);
});

test('wrong arguments of a plugin tool are named in the form that the chat recognizes', async () => {
  const { call } = await loadPlugin(await startBridge());
  const error = await call('search_capabilities', { query: null, offset: -1 }).catch(
    (thrown: Error) => thrown.message,
  );
  expect(error).toSatisfy(isToolArgumentError);
  expect(error).toMatch(/fields:\n- offset: [^\n]*$/);
});

test("a command's result leads with its real outcome and carries its timings", async () => {
  const { admit, hooks } = await loadPlugin(await startBridge());
  const args = await admit('bash', { command: 'false', description: 'Check it' }, 'call_1');
  const ids = { sessionID: CHAT, callID: 'call_1' };
  await hooks['shell.env']?.(ids, { env: {} });
  const result: ToolHookResult = {
    output: '[Command outcome: succeeded]\n',
    metadata: { exit: 2, outcome: 'failed' },
  };
  await hooks['tool.execute.after']?.({ tool: 'bash', ...ids, args }, result);
  expect(result).toMatchObject({
    title: 'Check it',
    output: expect.stringMatching(/^\[Command outcome: failed; exit code: 2]\n/),
  });
  expect(ToolStageTimingsSchema.parse(result.metadata?.['ostrelStages'])).toHaveProperty('shellEnvMs');
});
