/*
 * Runs the template contracts on small literal inputs and compares the outcomes: which form
 * accepts a value, at what path a fault lies and with what message. Many cases go through
 * `accepts` or `faults`, which wrap `safeParse`, and build their changes with `pair`; others call
 * the text edit, alias and failure helpers directly. Refused inputs often vary one part of a valid
 * value, so a failing case points at the rule concerned. Shared values are spread into new objects
 * and not changed, so the tests need no order.
 */
import { describe, expect, test } from 'vitest';
import { z } from 'zod';
import { WorkflowBoardAuthoringSchema } from './board-authoring.ts';
import { TemplateBoardAgentOperationSchema, TemplateBoardOperationSchema } from './board-operations.ts';
import {
  LiveTaskAgentChangesSchema,
  LiveTaskChangesSchema,
  LiveTaskDefinitionSchema,
  liveTaskTemplateFieldIssue,
} from './live-task.ts';
import {
  parseTemplateInput,
  templateFailure,
  templateInputFailure,
  TemplateResultSchema,
} from './results.ts';
import { TemplateTaskAgentChangesSchema, TemplateTaskChangesSchema } from './task-changes.ts';
import { TemplateTaskFieldsSchema, TemplateTaskPatchSchema } from './task-fields.ts';
import { TemplateTaskAgentOperationSchema, TemplateTaskOperationSchema } from './task-operations.ts';
import { applyTextEdits, isTextEdits, textEditFailure } from './text-edits.ts';
import {
  TEMPLATE_AGENT_TOOL_SCHEMAS,
  TEMPLATE_COMMAND_TOOL_SCHEMAS,
  TEMPLATE_MERGE_TOOL_SCHEMAS,
  TEMPLATE_TOOL_NAMES,
  TemplateInvocationSchema,
  withTemplateArgumentAliases,
} from './tools.ts';

const id = '0190aaaa-bbbb-7ccc-8ddd-eeeeffff0001';
/**
 * With one argument both sides are equal, which states a value without changing it: pair('agent')
 * gives {before: 'agent', after: 'agent'}.
 */
const pair = (before: unknown, after: unknown = before) => ({ before, after });
const accepts = (schema: z.ZodType, value: unknown) => schema.safeParse(value).success;
/**
 * Gives undefined for an accepted value, not an empty list, so expectations use undefined for
 * success. Path parts are joined with dots, and a fault of the whole object has the path ''.
 */
const faults = (schema: z.ZodType, value: unknown) =>
  schema.safeParse(value).error?.issues.map(({ path, message }) => [path.join('.'), message]);

const delay = { days: 1, time: '09:30', time_zone: 'Europe/Madrid' };

// The blank title shows that spaces alone do not count as content, 51 is over the retry limit, and
// '9:30' lacks the leading zero. An unknown key such as workspace is reported on the object that
// holds it, hence the empty path.
test.each([
  [{ title: ' Report ', retry_limit: null, template_delay: delay }, undefined],
  [{ title: '  ' }, 'title'],
  [{ title: 'x', retry_limit: 51 }, 'retry_limit'],
  [{ title: 'x', template_delay: { ...delay, time: '9:30' } }, 'template_delay.time'],
  [{ title: 'x', workspace: null }, ''],
])('the fields of a template task: %j', (fields, path) => {
  expect(faults(TemplateTaskFieldsSchema, fields)?.map(([place]) => place)).toEqual(
    path === undefined ? path : [path],
  );
});

test('an unknown time zone and an empty patch say what to do', () => {
  const fields = { title: 'x', template_delay: { ...delay, time_zone: 'Madrid' } };
  expect(faults(TemplateTaskFieldsSchema, fields)).toEqual([
    ['template_delay.time_zone', 'Use a valid IANA time zone, such as Europe/Madrid.'],
  ]);
  expect(faults(TemplateTaskPatchSchema, {})).toEqual([['', 'Supply at least one editable field.']]);
});

describe('a board written by an agent', () => {
  const field = { id: 'customer', name: 'Customer', type: 'text', required: true, visible: true };
  const task = { kind: 'task', id: 'write', stateId: 'todo', decision: 'none', background: false };
  const board = {
    version: 2,
    entity: { name: 'Offer', icon: 'box', fields: [field] },
    states: [{ id: 'todo', name: 'To do', final: false }],
    nodes: [task],
    edges: [],
  };
  const { background: _, ...foreground } = task;
  // Each refused row differs from `board` in one respect. 'Customer' and 'CUSTOMER' have different
  // ids, so it is the names that clash, compared without regard to case.
  test.each([
    ['names of its own', board, true],
    ['version 1', { ...board, version: 1 }, false],
    ['a task without background', { ...board, nodes: [foreground] }, false],
    ['a dot in a name', { ...board, nodes: [{ ...task, id: 'a.b' }] }, false],
    [
      'two fields of one name',
      { ...board, entity: { ...board.entity, fields: [field, { ...field, id: 'x', name: 'CUSTOMER' }] } },
      false,
    ],
  ])('with %s', (_name, value, accepted) => {
    expect(accepts(WorkflowBoardAuthoringSchema, value)).toBe(accepted);
  });

  test('changes one element at a time', () => {
    const addition = { kind: 'state.add', value: board.states[0] };
    // Runs one operation through both forms, server first and agent second, so [false, true] means
    // that only the agent form takes it.
    const both = (operation: object) =>
      [TemplateBoardOperationSchema, TemplateBoardAgentOperationSchema].map((form) =>
        accepts(form, operation),
      );
    // An addition has no earlier value. The server form wants that said as before: null, while
    // agents may omit it.
    expect(both(addition)).toEqual([false, true]);
    expect(both({ ...addition, before: null })).toEqual([true, true]);
    expect(both({ kind: 'field.update', id, patch: { identity: pair(null, true) } })).toEqual([true, true]);
    expect(both({ kind: 'flow_node.update', id, ...pair(task) })).toEqual([true, true]);
    expect(faults(TemplateBoardOperationSchema, { kind: 'state.update', id, patch: {} })).toEqual([
      ['patch', 'Supply at least one field change.'],
    ]);
  });
});

const also = (field: string, guarded: string) => [
  field,
  `Also include ${field} as {before, after}. Use the same value for both to keep it unchanged; it guards ${guarded}.`,
];
describe('changes that belong together', () => {
  const setting = 'this related setting';
  const context = 'the execution context';
  const newType = { execution_type: pair('user', 'agent') };
  // Changing retry_limit calls for execution_type, and changing execution_type calls for
  // instructions plus template_delay, or plus scheduled_for in a live task. Restating the same
  // type calls for nothing. The 512-character title stands on the before side, where a value that
  // was saved earlier must stay acceptable.
  test.each<[string, z.ZodType, object, unknown]>([
    ['none', TemplateTaskChangesSchema, {}, [['', 'Supply at least one before/after field change.']]],
    [
      'wake-ups',
      TemplateTaskChangesSchema,
      { retry_limit: pair(null, 3) },
      [also('execution_type', setting)],
    ],
    [
      'a new execution type',
      TemplateTaskChangesSchema,
      newType,
      [also('instructions', setting), also('template_delay', setting)],
    ],
    ['the same execution type', TemplateTaskChangesSchema, { execution_type: pair('user') }, undefined],
    ['an older title', TemplateTaskChangesSchema, { title: pair('x'.repeat(512), 'New') }, undefined],
    [
      'live instructions',
      LiveTaskChangesSchema,
      { instructions: pair('a', 'b') },
      [also('execution_type', context)],
    ],
    [
      'a new live execution type',
      LiveTaskChangesSchema,
      newType,
      [also('instructions', context), also('scheduled_for', context)],
    ],
    ['a live due date', LiveTaskChangesSchema, { due_on: pair(null, '2026-03-01') }, undefined],
  ])('%s', (_name, schema, changes, expected) => {
    expect(faults(schema, changes)).toEqual(expected);
  });

  test('are judged only once each is valid', () => {
    // The new text is one character over 50,000 and execution_type is missing as well. One fault,
    // not two, shows that the related-field rule waits until the single fields are valid.
    expect(faults(LiveTaskChangesSchema, { instructions: pair('a', 'x'.repeat(50_001)) })).toHaveLength(1);
  });
});

test('only agents edit texts in part', () => {
  const edits = (count: number) => ({
    instructions: { edits: Array.from({ length: count }, () => ({ find: 'a', replace: '' })) },
    execution_type: pair('agent'),
  });
  // 50 edits are the most that one text takes, so 51 fails by count. The server form refuses even
  // one, since there instructions must be a before/after pair.
  expect(accepts(TemplateTaskAgentChangesSchema, edits(50))).toBe(true);
  expect(accepts(LiveTaskAgentChangesSchema, edits(50))).toBe(true);
  expect(accepts(TemplateTaskAgentChangesSchema, edits(51))).toBe(false);
  expect(accepts(TemplateTaskChangesSchema, edits(1))).toBe(false);
  expect([edits(1).instructions, pair('a')].map(isTextEdits)).toEqual([true, false]);
});

// In 'one, aa, a' the first row turns 'one' into a literal '$&', which the second edit then finds,
// giving 'two, aa, a'; String.replace would have expanded it. In the second row 'a, ' occurs once,
// at 6, so the first edit works and the one at index 1 fails. In the third, 'a' is at 5 and again
// at 6.
test.each([
  [
    [
      { find: 'one', replace: '$&' },
      { find: '$&', replace: 'two' },
    ],
    { ok: true, value: 'two, aa, a' },
  ],
  [
    [
      { find: 'a, ', replace: '' },
      { find: 'gone', replace: '' },
    ],
    { ok: false, index: 1, reason: 'missing' },
  ],
  [[{ find: 'a', replace: 'b' }], { ok: false, index: 0, reason: 'repeated' }],
])('text edits %j', (edits, outcome) => {
  expect(applyTextEdits('one, aa, a', edits)).toEqual(outcome);
  expect(textEditFailure(1, 'missing').message).toContain('edit 2');
});

test('removing a task confirms which one, without its place on the canvas', () => {
  const removal = (before: object) => ({ kind: 'node.remove', node_id: id, before });
  const faultsOf = (before: object) => faults(TemplateTaskAgentOperationSchema, removal(before));
  expect(faultsOf({ title: 'Send' })).toBeUndefined();
  expect(faultsOf({})).toEqual([['before', "Include at least the task's title."]]);
  expect(faultsOf({ title: 'Send', position: [0, 0] })).toEqual([
    ['before.position', 'Workflow layout is automatic; omit coordinates from node.remove before.'],
  ]);
  expect(accepts(TemplateTaskOperationSchema, removal({}))).toBe(true);
  // A dependency can be made required but not relaxed, so an after of false is refused.
  const stricter = { kind: 'dependency.update', connection_id: 'x', required: pair(true, false) };
  expect(accepts(TemplateTaskOperationSchema, stricter)).toBe(false);
});

describe('the template tools', () => {
  const hash = 'a'.repeat(64);
  const library = { target: { kind: 'task_template', task_template_id: id } };
  const version = { revision: 1, content_hash: hash };
  const fork = { ...library, source_version: version };
  const update = { workflow_template_id: id, task_operations: [] };
  const backendUpdate = { workflow_template_id: id, operations: [] };
  const FORK = 'ostrel_templates_fork';
  const UPDATE = 'ostrel_templates_workflow_update';

  test('have one form for each boundary', () => {
    const forms = [TEMPLATE_AGENT_TOOL_SCHEMAS, TEMPLATE_COMMAND_TOOL_SCHEMAS, TEMPLATE_MERGE_TOOL_SCHEMAS];
    const accepting = (tool: typeof FORK | typeof UPDATE, input: object) =>
      forms.map((form) => accepts(form[tool], input));
    const key = { idempotency_key: id };
    // Each triple is in the order agent, command, merge. Strict objects keep the forms apart: the
    // agent form refuses the idempotency key, the other two demand it, and only the merge form
    // knows before in place of source_version.
    expect(accepting(FORK, fork)).toEqual([true, false, false]);
    expect(accepting(FORK, { ...fork, ...key })).toEqual([false, true, false]);
    expect(accepting(FORK, { ...library, before: version, ...key })).toEqual([false, false, true]);
    expect(accepting(UPDATE, { ...update, ...key })).toEqual([false, true, false]);
    expect(accepting(UPDATE, { ...backendUpdate, ...key })).toEqual([false, false, true]);
    expect(accepting(UPDATE, { ...update, ...key, expected_revision: 1 })).toEqual([false, false, false]);
  });

  test('can each be described to an agent', () => {
    // `toJSONSchema` throws by default on a type that JSON Schema cannot express, so the loop
    // finds such a field in whichever tool has it. With io 'input', a field with a default counts
    // as optional.
    for (const tool of TEMPLATE_TOOL_NAMES) {
      expect(z.toJSONSchema(TEMPLATE_AGENT_TOOL_SCHEMAS[tool], { io: 'input' })).toMatchObject({
        type: 'object',
      });
    }
  });

  test('understand the names that the backend uses', () => {
    expect(withTemplateArgumentAliases(FORK, { ...library, before: version })).toEqual(fork);
    // With both names present nothing is renamed, since one value would overwrite the other; the
    // input keeps both keys for the strict form to refuse.
    expect(withTemplateArgumentAliases(UPDATE, { ...update, operations: [1] })).toEqual({
      ...update,
      operations: [1],
    });
    const proposal = (input: object) => ({ proposal: { action: 'update', arguments: input } });
    expect(
      withTemplateArgumentAliases('ostrel_templates_workflow_validate', proposal(backendUpdate)),
    ).toEqual(proposal(update));
    expect(withTemplateArgumentAliases(FORK, null)).toBeNull();
  });

  test('take one call at a time, with any arguments', () => {
    const call = { sessionId: 'chat', callId: 'call', tool: FORK, arguments: null };
    expect(accepts(TemplateInvocationSchema, call)).toBe(true);
    expect(accepts(TemplateInvocationSchema, { ...call, tool: 'ostrel_templates_workspaces_list' })).toBe(
      false,
    );
    expect(accepts(TemplateInvocationSchema, { ...call, extra: 1 })).toBe(false);
  });
});

describe('a refused template call', () => {
  const form = TEMPLATE_AGENT_TOOL_SCHEMAS.ostrel_templates_task_update;
  // Throws when the input is accepted, so a case that stops being refused cannot pass unnoticed.
  // Parsing the failure with the result schema and comparing also proves that the schema fits it
  // and drops no key.
  const refuse = (input: unknown) => {
    const outcome = parseTemplateInput(form, input);
    if (outcome.success) throw new Error('accepted');
    const failure = templateInputFailure(outcome.error, input, 'plugin');
    expect(TemplateResultSchema.parse(failure)).toEqual(failure);
    return failure.error;
  };
  const target = { kind: 'task_template', task_template_id: id };

  test('names each fault by its place', () => {
    const input = {
      target,
      patch: { instructions: { before: 'a' }, ['x'.repeat(2000)]: 1, execution_type: pair('agent') },
    };
    const { issues, diagnostics } = refuse(input);
    // The path is cut at 30 characters for the comparison: '/patch/' takes 7, which leaves 23 of
    // the 2000 x's.
    expect(issues.map(({ path }) => path.slice(0, 30))).toEqual([
      '/patch/instructions/after',
      `/patch/${'x'.repeat(23)}`,
    ]);
    expect(diagnostics).toMatchObject({
      received_keys: ['target', 'patch'],
      payload_bytes: JSON.stringify(input).length,
    });
  });

  test('stays small and whole whatever it was given', () => {
    const keys = Object.fromEntries(Array.from({ length: 5000 }, (_, index) => [`key${index}`, 1]));
    expect(refuse({ target, patch: keys })).toMatchObject({ issues_truncated: true });
    const deep: unknown = JSON.parse(`${'{"a":'.repeat(50_000)}1${'}'.repeat(50_000)}`);
    const patch = { guide_source_template_id: pair(deep, null), execution_type: pair('agent') };
    expect(refuse({ target, patch }).issues).toMatchObject([
      { path: '/patch/guide_source_template_id/before' },
    ]);
    // Some of these are awkward to handle: where toString is 1, turning the object into a string
    // throws, and JSON.parse makes __proto__ an own key where an object literal would set the
    // prototype.
    for (const input of [null, [], 'text', { toString: 1 }, JSON.parse('{"__proto__":{}}')]) refuse(input);
  });

  test('may be repeated only when nothing can have been saved', () => {
    // The first failure says nothing of an unknown outcome and may be retried. 'unknown' leaves
    // open whether a write happened, so a repeat could do it twice; a refused permission is not
    // worth repeating as it stands.
    const failures = [
      templateFailure('unavailable', 'm', 'h'),
      templateFailure('unavailable', 'm', 'h', '/target', 'unknown'),
      templateFailure('permission_denied', 'm', 'h'),
    ];
    expect(failures.map(({ error }) => error.retryable)).toEqual([true, false, false]);
  });
});

describe('a live task', () => {
  const later = '2026-03-01T09:00:00+01:00';
  test.each([
    [{ title: 'x', scheduled_for: null }, undefined],
    [
      { title: 'x', execution_type: 'agent', instructions: ' ' },
      ['instructions', 'Agent tasks require instructions.'],
    ],
    [
      { title: 'x', execution_type: 'user', scheduled_for: later },
      ['scheduled_for', 'Scheduled execution requires agent or agent_review.'],
    ],
    [{ title: 'x', execution_type: 'agent_review', instructions: 'Do', scheduled_for: later }, undefined],
  ])('%j', (definition, fault) => {
    expect(faults(LiveTaskDefinitionSchema, definition)).toEqual(fault && [fault]);
  });

  // Only the exact path of a template field gives advice, so /patch/workspace/id gives none. Plain
  // objects inherit 'constructor', so a lookup that ignored ownership would wrongly find it.
  test.each([
    ['/definition/retry_limit', 'retry_limit is a template-only setting'],
    ['/patch/template_deadline', 'use due_on'],
    ['/patch/workspace', 'Omit workspace. '],
    ['/patch/workspace/id', null],
    ['/definition/title', null],
    ['/definition/constructor', null],
  ])('%s belongs to templates: %s', (path, message) => {
    const issue = liveTaskTemplateFieldIssue(path);
    expect(issue).toEqual(
      message === null ? null : { field: path, message: expect.stringContaining(message) },
    );
  });
});
