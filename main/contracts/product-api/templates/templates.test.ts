/*
 * Checks the template parsers, variable helpers and connector helpers against plain sample
 * objects. One valid `editor`, with its `node` and `connection`, is the base of most editor and
 * draft cases; a case spreads its change over a copy, so the samples stay as they are between
 * tests. Accepted input is compared with the output by deep equality, refused input by a fragment
 * of the message. One test also takes a very large draft through request parsing and the
 * dispatcher.
 */
import { expect, test } from 'vitest';
import { productOk } from '../../product/result.ts';
import { dispatchDesktopProductRequest } from '../dispatch.ts';
import { parseDesktopProductRequest } from '../requests.ts';
import { ids, person } from '../testing/samples.ts';
import { libraryConnectorIds, templateConnectorIds } from './connectors.ts';
import { parseWorkflowTemplateEditorView } from './editors.ts';
import { parseWorkflowTemplateLocalDraft } from './local-draft.ts';
import {
  parseTaskTemplateMaterializationInput,
  parseTemplateMaterializationContext,
  parseWorkflowTemplateMaterializationInput,
} from './materialization.ts';
import { parseTemplateVariableValues, templateVariables, templateVariableTokens } from './variables.ts';

const contentHash = 'a'.repeat(64);
/**
 * `y` sits exactly on the limit of 1,000,000, which must still pass; a case below goes one beyond
 * it with `x`.
 */
const node = {
  id: 'collect',
  title: 'Collect the figures',
  defaultOwnerId: null,
  description: '',
  instructions: 'Ask {{client name}}.',
  execution: 'agent',
  priority: 'medium',
  agentConfiguration: { connector_server_ids: ['mail'] },
  guideStorageReference: null,
  taskBranch: { libraryBranchId: ids.task, lineageRootId: ids.task, revision: 1, contentHash },
  position: { x: 0, y: 1_000_000 },
};
/**
 * The target names no node of the sample and the id is free text, yet the view must accept both.
 * Ends are thus not matched against the nodes at this point.
 */
const connection = {
  id: 'any text / at all',
  fromNodeId: 'collect',
  toNodeId: 'nowhere',
  required: true,
  outcomeKey: 'completed',
};
/**
 * `anything` is a key that the contract does not know; it is here to show that unknown settings
 * survive parsing.
 */
const editor = {
  templateId: ids.task,
  branchId: ids.workflow,
  title: 'Quarterly close',
  description: '',
  settings: { unified_workspace: null, anything: [1] },
  nodes: [node],
  connections: [connection],
  revision: 3,
  contentHash,
  editable: true,
};

test('a workflow template passes whole, as it is stored', () => {
  expect(parseWorkflowTemplateEditorView(editor)).toEqual(editor);
});

// A row replaces whole fields of `editor`, since the spread is shallow. The third row empties both
// titles and expects the complaint about the node, so that message has to be the one thrown.
test.each<[Record<string, unknown>, string]>([
  [{ nodes: [node, node] }, 'Workflow template node IDs must be unique'],
  [{ connections: [connection, connection] }, 'Workflow template connection IDs must be unique'],
  [{ title: '', nodes: [{ ...node, title: '' }] }, 'template node title is invalid'],
  [{ nodes: [{ ...node, position: { x: 1_000_001, y: 0 } }] }, 'position.x is invalid'],
  [{ settings: { unified_workspace: { label: ' ' } } }, 'Invalid workspace label'],
  [{ connections: [{ ...connection, outcomeKey: 'failed' }] }, 'Workflow outcome is invalid'],
])('%o is refused in a workflow template', (change, message) => {
  expect(() => parseWorkflowTemplateEditorView({ ...editor, ...change })).toThrow(message);
});

test('a local draft may lack its titles, but not the version that it began from', () => {
  const draft = { ...editor, title: '', nodes: [{ ...node, title: '' }] };
  // Zero is a valid recovery revision, the lowest one tried here; 1.5 is refused below.
  const kept = { base: editor, draft, recoveryRevision: 0 };
  // A `requiresSaveRetry` of false is not carried into the result: `kept` has no such key, and
  // `toEqual` treats an undefined one as absent.
  expect(parseWorkflowTemplateLocalDraft({ ...kept, requiresSaveRetry: false })).toEqual(kept);
  // Null comes back as null instead of being refused.
  expect(parseWorkflowTemplateLocalDraft(null)).toBeNull();
  // The same object without titles passes as the draft but not as the base, which is held to the
  // full rules. The first row moves the draft to revision 4 while its base stays at 3.
  const refused: [unknown, string][] = [
    [{ ...kept, draft: { ...draft, revision: 4 } }, 'does not match its base'],
    [{ ...kept, base: draft }, 'template node title is invalid'],
    [{ ...kept, recoveryRevision: 1.5 }, 'Invalid recovery revision.'],
    [{ ...kept, requiresSaveRetry: 1 }, 'Invalid recovery save status.'],
  ];
  for (const [value, message] of refused) {
    expect(() => parseWorkflowTemplateLocalDraft(value)).toThrow(message);
  }
});

test('the edit of a long template travels both ways', async () => {
  // Seventy nodes of 131,072 characters make 9,175,040 characters of instructions. The state holds
  // them twice, as base and as draft, so about 18.3 million have to get through in one request.
  const instructions = 'x'.repeat(131_072);
  // Ids must differ, because a template with repeated node ids is refused.
  const nodes = Array.from({ length: 70 }, (_, index) => ({ ...node, id: `n${index}`, instructions }));
  const draft = parseWorkflowTemplateEditorView({ ...editor, nodes });
  const ask = (action: string, payload: object) =>
    parseDesktopProductRequest({
      schemaVersion: 1,
      operation: `library.workflowTemplate.${action}`,
      payload: { ...payload, expectedScope: 'a:b' },
    });
  const state = { base: draft, draft };
  expect(ask('localSave', { state }).payload).toMatchObject({ state: { draft: { title: draft.title } } });
  const application = { loadWorkflowTemplateLocalDraft: () => Promise.resolve(productOk(state)) };
  const request = ask('localLoad', { branchId: editor.branchId });
  const answer = await dispatchDesktopProductRequest(application, request, new AbortController().signal);
  // Checking `ok` is enough here: the point is that an answer of this size is not refused.
  expect(answer).toMatchObject({ ok: true });
});

const source = { templateId: 't', branchId: 'b', expectedRevision: 1, expectedContentHash: contentHash };
/**
 * `projectId` is left out on purpose. It may be absent or an id, but a case below shows that null
 * is refused.
 */
const taskInput = {
  ...source,
  targetWorkflowId: null,
  ownerId: 'ann',
  reviewerId: null,
  title: 'Close March',
  scheduledFor: null,
  dueOn: '2026-03-31',
};
/**
 * The blank workspace label passes here unchanged, although the editor view above refuses the same
 * settings.
 */
const workflowInput = {
  ...source,
  title: 'March',
  description: '',
  settings: { unified_workspace: { label: ' ' } },
  assignments: [{ nodeId: 'collect', ownerId: 'ann', reviewerId: null }],
};

test('a template becomes a task or a workflow with what the member gave', () => {
  const variableValues = { client_name: 'Acme' };
  for (const [parse, input] of [
    [parseTaskTemplateMaterializationInput, taskInput],
    [parseTaskTemplateMaterializationInput, { ...taskInput, projectId: ids.task, variableValues }],
    [parseWorkflowTemplateMaterializationInput, workflowInput],
    [
      parseTemplateMaterializationContext,
      { currentUser: person, organizationMembers: [person], targetWorkflows: [] },
    ],
  ] as const) {
    expect(parse(input)).toEqual(input);
  }
  // Drops the key itself: a null target passes, as `taskInput` shows, but a missing one does not.
  const { targetWorkflowId: _, ...incomplete } = taskInput;
  const [assignment] = workflowInput.assignments;
  // The calls are wrapped in functions so that they throw inside `expect`; run while the table is
  // built, the first would end the test.
  const refused: [() => unknown, string][] = [
    [() => parseTaskTemplateMaterializationInput(incomplete), 'Missing field: targetWorkflowId'],
    [() => parseTaskTemplateMaterializationInput({ ...taskInput, projectId: null }), 'projectId is invalid'],
    [
      () => parseWorkflowTemplateMaterializationInput({ ...workflowInput, assignments: [] }),
      'Workflow template assignments are required',
    ],
    [
      () =>
        parseWorkflowTemplateMaterializationInput({
          ...workflowInput,
          assignments: [assignment, assignment],
        }),
      'Workflow template assignments must be unique',
    ],
  ];
  for (const [read, message] of refused) expect(read).toThrow(message);
});

test('two spellings of one variable share a value', () => {
  // Both spellings become `client_name`, and equal texts do not conflict, so three given keys
  // leave two entries. `constructor` passes because the values have no prototype; otherwise the
  // inherited function would look like an earlier, different value.
  const values = parseTemplateVariableValues({
    'client name': 'Acme',
    client_name: 'Acme',
    constructor: 'c',
  });
  expect(Object.entries(values)).toEqual([
    ['client_name', 'Acme'],
    ['constructor', 'c'],
  ]);
  // A variable may have the name of something that every object inherits.
  expect(parseTemplateVariableValues(JSON.parse('{"__proto__":"p"}'))['__proto__']).toBe('p');
  // A variable that nobody gave must read as undefined, not as the function that ordinary objects
  // inherit.
  expect(parseTemplateVariableValues({})['constructor']).toBeUndefined();
});

// The last two rows meet different limits with one message: 201 values exceed the 200 allowed,
// while five of 30,000 characters each stay under the 32,768 for a single value but together pass
// 131,072. The id of 241 characters is one too long. Titles show the row's index, as the values
// would flood the output.
test.each<[Record<string, unknown>, string]>([
  [{ 'client name': 'Acme', client_name: 'Beta' }, 'Conflicting values for the same template variable'],
  [{ a: '   ' }, 'Variable value is required'],
  [{ ' a': 'x' }, 'Invalid template variable ID'],
  [{ 'a  b': 'x' }, 'Invalid template variable ID'],
  [{ ['a'.repeat(241)]: 'x' }, 'Invalid template variable ID'],
  [
    Object.fromEntries(Array.from({ length: 201 }, (_, index) => [`v${index}`, 'x'])),
    'Too many template variable values',
  ],
  [
    Object.fromEntries(Array.from({ length: 5 }, (_, index) => [`v${index}`, 'x'.repeat(30_000)])),
    'Too many template variable values',
  ],
])('variable values are refused: %#', (values, message) => {
  expect(() => parseTemplateVariableValues(values)).toThrow(message);
});

test('variables are found by their braces and labelled for people', () => {
  // Inner spaces, a hyphen and empty braces do not match. In the triple braces the match begins at
  // the second one, giving the same `{{name}}` as the last token, so one entry remains.
  expect(templateVariableTokens('{{ name }} {{na-me}} {{}} {{{name}}} {{name}}')).toEqual([
    { id: 'name', text: '{{name}}' },
  ]);
  const text = 'Dear {{client name}}, see {{client_name}} and {{Due_date}}';
  expect(templateVariables(text, null)).toEqual([
    { id: 'client_name', label: 'Client name' },
    { id: 'Due_date', label: 'Due date' },
  ]);
  // Ids keep their case, so `Due_date` and `due_date` are two variables. Both would be labelled
  // "Due date", hence each falls back to its id. The slice skips `client_name`, whose label stays
  // unique.
  expect(templateVariables(text, '{{due_date}}').slice(1)).toEqual([
    { id: 'Due_date', label: 'Due_date' },
    { id: 'due_date', label: 'due_date' },
  ]);
});

test('the connectors of a template are those of its agents, each once', () => {
  // Empty strings, other types, repeats and ids of 201 characters are dropped silently, not
  // refused.
  expect(libraryConnectorIds(['a', '', 7, 'a', 'b', 'x'.repeat(201)])).toEqual(['a', 'b']);
  expect(libraryConnectorIds('a')).toEqual([]);
  const agent = (...connectors: string[]) => ({
    agent_configuration: { connector_server_ids: connectors },
  });
  // Three entries and 197 nulls fill exactly 200 places, so the agent added next is the 201st and
  // its connector must not appear. Tasks without an agent are passed over.
  const tasks = [agent('mail', 'drive'), {}, agent('mail'), ...Array.from({ length: 197 }, () => null)];
  const definition = { tasks: [...tasks, agent('beyond the last task')] };
  expect(templateConnectorIds('workflow_template', null, definition)).toEqual(['mail', 'drive']);
  // The kind decides the source: a task template reads its own configuration, a workflow template
  // its tasks, and a skill neither, even when both are given.
  expect(templateConnectorIds('task_template', agent('mail').agent_configuration, null)).toEqual(['mail']);
  expect(templateConnectorIds('skill', agent('mail').agent_configuration, definition)).toEqual([]);
});
