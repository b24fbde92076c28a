import { expect, test } from 'vitest';
import { LocalToolNameSchema } from '../../contracts/agents/tool-names.ts';
import type { EngineError } from '../../contracts/engine/parts.ts';
import { publicText } from '../../contracts/safety/public-text.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { projectOpenCodeQuestion, projectOpenCodeTodos } from './engine-records.ts';
import { projectOpenCodePart } from './parts.ts';
import { executionErrorCode, publicError } from './public-error.ts';
import { toolFileUri } from './tool-files.ts';
import { findNativeOpenCodeTool } from './tool-lookup.ts';
import { toolState } from './tool-state.ts';

/**
 * Has the 36 characters that publicError asks of a gateway's requestId, and also serves as the id
 * of tasks, templates and runs.
 */
const ID = '11111111-1111-4111-8111-111111111111';
const time = { start: 1, end: 2 };

/**
 * Input, output and metadata are the parts a test varies. An object given as output is turned into
 * JSON text, the form in which a structured result is read back; a string goes in unchanged, as
 * terminal output does.
 */
function completed(
  tool: string,
  input: PlainRecord,
  output: string | object = '',
  metadata: PlainRecord = {},
) {
  const text = typeof output === 'string' ? output : JSON.stringify(output);
  return toolState(tool, {
    status: 'completed',
    input,
    output: text,
    metadata,
    title: '/home/mara/a.txt',
    time,
  });
}

// The words Basic and Bearer in ordinary prose must stay, and only a credential after them is
// replaced. Paths in a home or temporary folder are hidden, while /opt/var/x and a web address
// containing /home are kept.
test.each([
  ['Basic setup for the CRM, Bearer bonds', 'Basic setup for the CRM, Bearer bonds'],
  [`Basic ${btoa('mara:password')}`, '[credential redacted]'],
  ['Bearer abcdefgh1jklmnop', '[credential redacted]'],
  [
    'see "/home/mara/a.txt", file:///tmp/x and C:\\Users\\m',
    'see "[path redacted]", [path redacted] and [path redacted]',
  ],
  ['/opt/var/x https://example.com/home/y', '/opt/var/x https://example.com/home/y'],
])('public text of %j', (text, shown) => {
  expect(publicText(text, 240)).toBe(shown);
});

test('every local tool has a label', () => {
  // Comparing the names without a label to an empty list makes a failure print which ones are
  // missing.
  expect(LocalToolNameSchema.options.filter((name) => !findNativeOpenCodeTool(name))).toEqual([]);
});

test.each<[string, PlainRecord, string | null]>([
  ['read', { filePath: '/home/mara/notes.txt', offset: -1, limit: 50 }, 'notes.txt · limit=50'],
  ['websearch', { query: 'about https://example.com/private?x=1 now' }, 'about https://example.com now'],
  ['webfetch', { url: 'nonsense', format: 'text' }, 'Parameters: format, url'],
  ['todowrite', { todos: [{ status: 'completed' }, { status: 'pending' }] }, '1/2'],
  ['bash', { command: 'cat secret' }, null],
  ['computer_hotkey', { keys: ['command', '4'] }, 'command+4'],
  ['crm_update', { password: 'x' }, 'Parameters: password'],
])('the line of %s', (tool, input, line) => {
  expect(completed(tool, input).inputSummary).toBe(line);
});

// The engine reports each of these calls as completed; the exit metadata decides what is shown.
// Without metadata the call stays completed, but its summary says that a normal exit was not
// confirmed.
test.each([
  [
    { exit: 0, outcome: 'succeeded' },
    { status: 'completed', shellExitOutcome: 'succeeded', title: null },
  ],
  [
    { exit: 2, outcome: 'failed' },
    { status: 'failed', error: 'Command exited with code 2.' },
  ],
  [
    { exit: null, outcome: 'timed_out' },
    { status: 'failed', error: expect.stringContaining('timed out') },
  ],
  [{}, { status: 'completed', outputSummary: expect.stringContaining('without a confirmed normal exit') }],
])('a command that ended with %o', (metadata, state) => {
  // The colour codes around the word must be gone in every row, whatever the exit was.
  expect(completed('bash', {}, '\u001b[31mred\u001b[0m', metadata)).toMatchObject({
    ...state,
    shellOutput: 'red',
  });
});

// The input has 16,001 characters. The last 15,970 are kept, 15,969 times "a" and the "z", behind
// a notice that takes 25 with its line break.
test('long shell output keeps its end', () => {
  const { shellOutput } = completed('bash', {}, `${'a'.repeat(16_000)}z`);
  expect(shellOutput).toBe(`[Earlier output omitted]\n${'a'.repeat(15_969)}z`);
});

// Paths stay readable in the terminal, unlike in public text, but a key's value is redacted.
// Characters that change the text direction are written out as visible escapes. Empty output adds
// no line after the command. In the last row "$ ls" and its line break take 5 characters, so
// 15,965 of the output are kept instead of 15,970.
test.each([
  ['rm ~/old.txt', 'gone', '$ rm ~/old.txt\ngone'],
  ['cat /home/ann/a', '', '$ cat /home/ann/a'],
  ['ls \u202Eb', 'a\u2066', String.raw`$ ls \u{202e}b` + '\n' + String.raw`a\u{2066}`],
  ['API_KEY=abc ./send', '', '$ API_KEY=[credential redacted] ./send'],
  ['ls', 'a'.repeat(20_000), `$ ls\n[Earlier output omitted]\n${'a'.repeat(15_965)}`],
])('the terminal of %j begins with the command', (command, output, shown) => {
  // The description is passed too, and the exact comparison proves that it does not get into the
  // terminal text.
  expect(completed('bash', { command, description: 'Look around' }, output).shellOutput).toBe(shown);
});

// Two recorded calls of one tool become one entry with count 2. Without a record the program text
// is searched: tools.a and tools["c-d"] are found, while other.tools.b belongs to another object
// and is not.
test("a script's tools come from its result, else from its program", () => {
  const input = { code: 'tools.a(); other.tools.b(); tools["c-d"]()' };
  expect(completed('run_script', input, { toolCalls: ['a', 'a'] }).scriptToolCalls).toEqual([
    { name: 'a', count: 2 },
  ]);
  expect(completed('run_script', input, 'Error').scriptToolCalls?.map(({ name }) => name)).toEqual([
    'a',
    'c-d',
  ]);
});

// Without its fragment the first address equals the second, so one of them goes. The local address
// and the one with a user name and password are refused, which leaves a single source.
test('web sources are public, distinct and without fragments', () => {
  const sources = [
    'https://a.example/#x',
    'https://a.example/',
    'http://localhost/',
    'https://u:p@b.example/',
  ];
  expect(completed('websearch', {}, '', { sources }).sources).toEqual([
    { url: 'https://a.example/', title: null },
  ]);
});

// The odd status and the unreadable due date are left out of the card but do not cost the card
// itself. A result that failed, or that names another tool, gives no cards at all.
test('a task card needs a successful result of its own tool, and survives a bad extra', () => {
  const task = { task_id: ID, title: 'Call', execution_type: 'user', status: 'odd', due_on: 'soon' };
  // The fields are spread last so that a case can replace ok or toolName.
  const cards = (fields: object) =>
    completed('ostrel_tasks_create', {}, { ok: true, toolName: 'tasks.create', data: { task }, ...fields })
      .taskCards;
  expect(cards({})).toEqual([
    { taskId: ID, title: 'Call', executionType: 'user', suggestion: false, action: 'created' },
  ]);
  expect([cards({ ok: false }), cards({ toolName: 'tasks.update' })]).toEqual([undefined, undefined]);
});

// The first row gives 3 because the two equal named items merge while the two unnamed ones both
// count. In the second the successful entry is passed over. In the fifth the output of a native
// tool is not examined, whereas a skill tool's refusal is.
test.each<[string, string, object, number, boolean?]>([
  ['equal named items once', 'crm_x', { failedItems: [{ name: 'a' }, { name: 'a' }, {}, {}] }, 3],
  [
    'only the failed results',
    'crm_x',
    { results: [{ ok: true }, { success: false }, { status: 'skipped' }] },
    2,
  ],
  ['at most 20', 'crm_x', { failed_items: Array.from({ length: 250 }, () => ({})) }, 20, true],
  ['the call itself', 'crm_x', { ok: false }, 1],
  ["nothing of a native tool's output", 'read', { ok: false }, 0],
  ['a refused skill edit', 'ostrel_skills_update', { ok: false, error: { code: 'file_conflict' } }, 1],
])('issues list %s', (_, tool, output, count, truncated) => {
  // Both keys are missing when there is nothing to tell, so the default and the omitted last
  // column stand for that case.
  const { issues = [], issuesTruncated } = completed(tool, {}, output);
  expect([issues.length, issuesTruncated]).toEqual([count, truncated]);
});

// The path under the memory facts and the header of the content together make the card. The quotes
// around the description are not part of its value.
test('a written memory fact gives a card and no file', () => {
  const content = '---\nname: tone\ndescription: "Be brief"\ntype: feedback\n---\n\nShort answers.';
  const state = completed('write', { filePath: '/p/.ostrel/memory/p1/facts/tone.md', content });
  expect(state.memoryFact).toMatchObject({
    action: 'saved',
    name: 'tone',
    description: 'Be brief',
    type: 'feedback',
  });
  expect(state.files).toBeUndefined();
});

test.each([
  ['/p/.ostrel/temp/letter.py', 0],
  ['.ostrel/temp/letter.py', 0],
  ['/p/letter.docx', 1],
])('a written file counts as a result, the agent’s scratch does not: %s', (filePath, count) => {
  // A missing list and an empty one both count as no files.
  expect(completed('write', { filePath, content: '' }).files ?? []).toHaveLength(count);
});

// A relative path is resolved against the workspace and may lead out of it, as ../x shows. A
// network path, a home shorthand, something that looks like a scheme and a line break all give
// null.
test.each([
  ['notes/a b.txt', 'file:///home/u/ws/notes/a%20b.txt'],
  ['../x', 'file:///home/u/x'],
  ['C:\\x\\y.txt', 'file:///C:/x/y.txt'],
  ['//server/x', null],
  ['~/x', null],
  ['a:b', null],
  ['a\nb', null],
])('the file %j of a tool', (path, uri) => {
  expect(toolFileUri(path, '/home/u/ws')).toBe(uri);
});

/**
 * Whether the body carries a requestId decides if its error code is heeded, so the two rows that
 * use this differ in just that.
 */
const changed = (body: object) => ({ statusCode: 409, responseBody: JSON.stringify(body) });

// Each row gives the code shown with the message, then the code of the run. The two differ for a
// changed configuration, because executionErrorCode does not read the response body.
test.each<[EngineError['data'], string, string]>([
  [{ statusCode: 401 }, 'gateway_authorization_rejected', 'gateway_authorization_rejected'],
  [{ statusCode: 500 }, 'model_unavailable', 'model_unavailable'],
  [
    changed({ requestId: ID, error: { code: 'runtime_configuration_changed' } }),
    'runtime_configuration_changed',
    'execution_failed',
  ],
  [changed({ error: { code: 'runtime_configuration_changed' } }), 'APIError', 'execution_failed'],
])('a model call that failed with %o', (data, code, runCode) => {
  const error = { name: 'APIError', data: { ...data, message: 'provider words' } };
  expect([publicError(error)?.code, executionErrorCode(error)]).toEqual([code, runCode]);
  // The provider's own message is put into each error so that any leak of it would be caught.
  expect(publicError(error)?.message).not.toContain('provider words');
});

// Of 25 options 20 remain. The blank answer must vanish: toMatchObject also compares the length of
// an array, so a third entry would fail the test.
test('a question is cut to what a card holds, and its answers are told from its options', () => {
  const options = Array.from({ length: 25 }, (_, index) => ({ label: `Basic ${index}`, description: '' }));
  const questions = [{ header: 'Plan', question: 'Which?', options }];
  expect(
    projectOpenCodeQuestion({ id: 'q', sessionID: 's', questions }, 0).questions[0]?.options,
  ).toHaveLength(20);
  const metadata = { answers: [['Basic 1', 'Mine', ' ']] };
  const state = { status: 'completed', input: { questions }, output: '', title: '', metadata, time } as const;
  const ids = { id: 'p', sessionID: 's', messageID: 'm', callID: 'c' };
  expect(projectOpenCodePart({ type: 'tool', tool: 'question', ...ids, state })).toMatchObject({
    questions: [{ answers: [{ kind: 'option' }, { kind: 'custom', value: 'Mine' }] }],
  });
});

test('equal todos keep distinct, stable ids', () => {
  const todo = { content: 'abc', status: 'pending', priority: 'low' } as const;
  expect(projectOpenCodeTodos([todo, todo]).map(({ id }) => id)).toEqual(['todo_7aigaz_0', 'todo_7aigaz_1']);
});

// Nine nodes give a card with six steps that still tells the full count of 9. The run stands at
// stage b, so of its two stages only that one is current.
test('a workflow template shows its first steps, and a run its stages', () => {
  const nodes = Array.from({ length: 9 }, (_, index) => ({
    title: `Step ${index}`,
    execution_type: 'human',
  }));
  const data = { kind: 'workflow_template', template_id: ID, branch_id: ID, title: 'Intake', nodes };
  const receipt = {
    idempotency_key: ID,
    replayed: false,
    revision: 1,
    content_hash: 'a'.repeat(64),
    audit_event_id: ID,
  };
  // With the empty list as a fallback, a missing card shows up as undefined values in the
  // comparison instead of throwing.
  const [template] = completed('ostrel_templates_fork', {}, { ok: true, data, receipt }).templateCards ?? [];
  expect([template?.outcome, template?.steps?.length, template?.stepCount]).toEqual(['created', 6, 9]);

  const run = { workflow_run: { workflow_run_id: ID, stage_id: 'b', stage_name: 'Done' } };
  const stages = [
    { stage_id: 'a', name: 'New' },
    { stage_id: 'b', name: 'Done', final: true },
  ];
  const result = { ok: true, toolName: 'workflow_runs.move', mutation: {}, data: { ...run, stages } };
  expect(completed('ostrel_workflow_runs_move', {}, result).workflowRunCards).toMatchObject([
    { action: 'moved', stages: [{ current: false }, { current: true, final: true }] },
  ]);
});
