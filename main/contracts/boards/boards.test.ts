/*
 * Checks the schemas for boards, the Build view, requests and responses, together with the
 * functions that derive ports, routes and looks from a board. One fixture board is parsed as the
 * module loads, and its result feeds the tests of derived values, so a fixture that no longer
 * parses stops the whole file. The cases for refused input start from the raw fixtures instead and
 * change a copy. Nodes and edges refer to one another by small numbers, which makes the fixture's
 * numbering part of the expected results.
 */
import { describe, expect, test } from 'vitest';
import { defaultStageLook, workflowOutputPorts } from './board-rules.ts';
import { buildRoutes, BuildOverviewSchema, BuildStageSchema } from './build-overview.ts';
import { WorkflowPipelineCardSchema } from './cards.ts';
import {
  workflowBoardDefinition,
  WorkflowBoardDefinitionSchema,
  workflowTemplateLinks,
  type WorkflowBoardDefinition,
} from './definition.ts';
import {
  isWorkflowBoardMutation,
  WorkflowBoardRequestSchema,
  type WorkflowBoardRequestInput,
} from './requests.ts';
import { WorkflowBoardResponseSchema } from './responses.ts';

/**
 * Pads the number to the last twelve digits, so the result has the form of a UUID and equal
 * numbers give equal ids: `id(4)` ends in 000000000004.
 */
const id = (number: number) => `0190aaaa-bbbb-7ccc-8ddd-${String(number).padStart(12, '0')}`;
/**
 * `rest` comes last and so overrides the defaults. These make a required text field, which may be
 * an identity field, and a hidden one, which does not count towards the limit on cards.
 */
const field = (number: number, rest: object = {}) => ({
  id: id(number),
  name: `Field ${number}`,
  type: 'text',
  required: true,
  visible: false,
  ...rest,
});
const [todo, check, done] = [id(1), id(2), id(3)];
const entity = { name: 'Offer', icon: 'box', fields: [field(4)] };
const move = (number: number, stateId: string, targetStateId: string) => ({
  kind: 'change_state',
  id: id(number),
  stateId,
  targetStateId,
});
/**
 * An edge without an `outputId` stands for a way out under its own id.
 */
const edge = (number: number, from: number, to: number, rest: object = {}) => ({
  id: id(number),
  from: id(from),
  to: id(to),
  ...rest,
});
/**
 * Has no `outcome`, so that the default can be seen to be filled in.
 */
const approve = { id: id(30), name: 'Approve' };
/**
 * Several entries are there for one case each. The spaces in " Check " must be trimmed. Task 13
 * has no outputs, as on older boards. Edge 41 names an output that no task has, so it gives no
 * label. Moves 21 and 22 join the same two stages, and move 23 leads back to its own stage.
 */
const board = {
  version: 2,
  entity,
  states: [
    { id: todo, name: 'To do', final: false },
    { id: check, name: ' Check ', final: false },
    { id: done, name: 'Done', final: true },
  ],
  nodes: [
    { kind: 'start', id: id(10), stateId: todo },
    { kind: 'task', id: id(11), stateId: todo, decision: 'none' },
    { kind: 'task', id: id(12), stateId: check, decision: 'switch', outputs: [approve] },
    { kind: 'task', id: id(13), stateId: check, decision: 'switch' },
    move(20, todo, check),
    move(21, check, done),
    move(22, check, done),
    move(23, check, check),
    move(24, check, todo),
    { kind: 'end', id: id(25), stateId: done },
  ],
  edges: [
    edge(40, 11, 20),
    edge(41, 11, 21, { outputId: id(99) }),
    edge(42, 12, 22, { outputId: approve.id }),
    edge(43, 13, 24),
    edge(44, 13, 25, { outputId: id(31) }),
  ],
};
const parsed = WorkflowBoardDefinitionSchema.parse(board);

describe('a board definition', () => {
  test('is copied with its defaults and nothing else', () => {
    expect(parsed.states[1]).toEqual({ id: check, name: 'Check', final: false });
    expect(parsed.nodes[1]).toEqual({ ...board.nodes[1], background: false });
    expect(parsed.nodes[2]).toMatchObject({ outputs: [{ ...approve, outcome: 'completed' }] });
    // The fields must be a new array, so that changing the parsed board leaves the input alone.
    expect(parsed.entity.fields).not.toBe(board.entity.fields);
    expect(workflowBoardDefinition({ workflow_board: board })).toEqual(parsed);
  });

  const withFields = (...fields: object[]) => ({ ...board, entity: { ...entity, fields } });
  const SHOWN = 'Show at most 3 fields on cards';
  const UNIQUE = 'Field IDs and names must be unique';
  const IDENTITY = 'Identity fields are required text, number, date, email or URL fields';
  // Four visible fields, one more than cards may show.
  const shown = [5, 6, 7, 8].map((number) => field(number, { visible: true }));
  // The second case breaks two rules at once and expects both messages in this order; "FIELD 5"
  // clashes with "Field 5" because names are compared without regard to case.
  test.each([
    [withFields(...shown), [SHOWN]],
    [withFields(...shown, field(9, { name: 'FIELD 5' })), [SHOWN, UNIQUE]],
    [withFields(field(5, { identity: true, required: false })), [IDENTITY]],
    [withFields(field(5, { identity: true, type: 'list' })), [IDENTITY]],
    [
      withFields(...[5, 6, 7, 8].map((number) => field(number, { identity: true }))),
      ['Mark at most 3 fields as the identity'],
    ],
  ])('names the fault of its fields: %#', (value, messages) => {
    // If the value were accepted, `issues` would be undefined and the comparison would fail, so a
    // missing fault cannot pass unnoticed.
    const issues = WorkflowBoardDefinitionSchema.safeParse(value).error?.issues;
    expect(issues?.map((issue) => issue.message)).toEqual(messages);
  });

  test.each([
    [{ ...board, version: 3 }],
    [{ ...board, states: [] }],
    [{ ...board, nodes: [] }],
    [{ ...board, nodes: [{ ...move(20, todo, check), limit: 6 }] }],
    [{ ...board, nodes: [{ ...board.nodes[2], outputs: Array.from({ length: 6 }, () => approve) }] }],
    [{ ...board, edges: Array.from({ length: 601 }, () => edge(40, 11, 20)) }],
    [{ ...board, extra: 1 }],
    [null],
  ])('is refused: %#', (value) => {
    // A board that does not parse comes back as null and does not throw.
    expect(workflowBoardDefinition({ workflow_board: value })).toBeNull();
  });

  test('names every way out of a decision, also where an older board saved none', () => {
    // Task 11 decides nothing and has no ports; task 12 returns its saved output. For task 13 they
    // come from its edges: edge 43 has no output id and lends its own, named after the stage that
    // move 24 leads to, while edge 44 keeps output id 31 and is called "Finish" because it reaches
    // the end.
    const ports = (node: number) => workflowOutputPorts(parsed, id(node)).map((port) => [port.id, port.name]);
    expect([ports(11), ports(12), ports(13)]).toEqual([
      [],
      [[approve.id, 'Approve']],
      [
        [id(43), 'To do'],
        [id(31), 'Finish'],
      ],
    ]);
  });

  test('carries its links beside it', () => {
    const link = { taskFamilyId: id(1), taskBranchId: id(2), role: 'move', stateIds: [todo] };
    expect(workflowTemplateLinks({ template_links: [link] })).toEqual([link]);
    // A link with an unknown role is left out without an error.
    expect(workflowTemplateLinks({ template_links: [{ ...link, role: 'own' }] })).toEqual([]);
    expect(workflowTemplateLinks(null)).toEqual([]);
  });
});

describe('the Build view', () => {
  test('draws one route for each pair of stages, with the first label found', () => {
    // Move 21 stores the route from check to done without a label, and move 22 then replaces it
    // with "Approve". Replacing a map entry keeps its place, so the order is that of each pair's
    // first move. Move 23 yields nothing, as it stays in its stage.
    expect(buildRoutes(parsed)).toEqual([
      { from: todo, to: check, label: null },
      { from: check, to: done, label: 'Approve' },
      { from: check, to: todo, label: null },
    ]);
  });

  test('gives stages a look by their place', () => {
    // Only the stages are swapped; the nodes stay, so check is still a deciding stage through
    // tasks 12 and 13.
    const look = (states: WorkflowBoardDefinition['states'], stateId: string) =>
      defaultStageLook({ ...parsed, states }, stateId).icon;
    expect([todo, check, done].map((state) => look(parsed.states, state))).toEqual([
      'circle-dashed',
      'split',
      'badge-check',
    ]);
    // The first place is tested before `final`, so the final stage loses its badge when it leads
    // the list. The old first stage is then neither first nor final, and its only task decides
    // nothing.
    expect(look(parsed.states.toReversed(), done)).toBe('circle-dashed');
    expect(look(parsed.states.toReversed(), todo)).toBe('circle-progress');
  });

  test('bounds its counts and lists', () => {
    // 1000 is exactly the cap, so the next count up must fail.
    const stage = { id: todo, name: 'To do', final: false, icon: 'flag', color: 'red', count: 1000 };
    expect(BuildStageSchema.parse(stage)).toEqual({ ...stage, needsSomeone: 0, failed: 0 });
    expect(BuildStageSchema.safeParse({ ...stage, count: 1001 }).success).toBe(false);
    // Inside `mine` no count has a default, so leaving out `failed` is refused.
    expect(BuildStageSchema.safeParse({ ...stage, mine: { count: 1, needsSomeone: 0 } }).success).toBe(false);

    const task = { familyId: id(1), branchId: id(2), title: 'Send', execution: 'agent', connectorIds: [] };
    const overview = {
      projectId: id(1),
      projectRevision: 1,
      workflows: [],
      automations: [],
      manualTasks: [{ ...task, retryLimit: 50 }],
      links: [],
      unavailable: 0,
    };
    expect(BuildOverviewSchema.parse(overview).savedFamilyIds).toEqual([]);
    // One more than the saved list may hold. The repeated id is no fault in itself, since the
    // schema does not ask for distinct ones.
    const crowded = { ...overview, savedFamilyIds: Array.from({ length: 11 }, () => id(1)) };
    expect(BuildOverviewSchema.safeParse(crowded).success).toBe(false);
  });
});

describe('a board request', () => {
  const hash = 'a'.repeat(64);
  // A valid request; the refused cases below spread it and spoil one value.
  const launch = {
    action: 'launch',
    templateId: id(1),
    expectedRevision: 1,
    expectedContentHash: hash,
    data: {},
  } as const;
  // Each row holds a request, the defaults that parsing must add to it, and whether it counts as a
  // mutation.
  test.each<[WorkflowBoardRequestInput, object, boolean]>([
    [
      { action: 'pipeline.page', branchId: id(1) },
      { lifecycle: 'active', query: '', after: null, limit: 20 },
      false,
    ],
    [{ action: 'context' }, { workflowId: null, taskId: null }, false],
    [launch, { variables: {} }, true],
    [
      {
        action: 'move',
        workflowId: id(1),
        before: { revision: 1, stateId: id(2), data: {} },
        stateId: id(3),
      },
      { takeover: false },
      true,
    ],
  ])('%j leaves with its defaults', (request, defaults, isMutation) => {
    const full = WorkflowBoardRequestSchema.parse(request);
    expect(full).toEqual({ ...request, ...defaults });
    expect(isWorkflowBoardMutation(full)).toBe(isMutation);
  });

  // Makes a patch of the given number of distinct fields, to try both ends of the permitted range,
  // 1 to 50.
  const patch = (pairs: number) => ({
    action: 'entity.patch',
    workflowId: id(1),
    before: { stateId: id(2) },
    patch: Object.fromEntries(
      Array.from({ length: pairs }, (_, index) => [id(index), { before: null, after: 'x' }]),
    ),
  });
  // The hash in capitals is accepted here, whereas `launch` refuses it.
  const migrate = {
    action: 'template.migrate',
    branchId: id(1),
    expectedRevision: 1,
    expectedContentHash: hash.toUpperCase(),
  };
  // "constructor" is a name that plain objects inherit, so it must be refused both as a data key
  // and as an action. The same `after` text is accepted for `catalogue` and refused for `cards`.
  test.each([
    [patch(50), true],
    [patch(0), false],
    [patch(51), false],
    [migrate, true],
    [{ ...launch, expectedContentHash: hash.toUpperCase() }, false],
    [{ ...launch, data: { constructor: 'x' } }, false],
    [{ ...launch, data: { [id(1)]: Infinity } }, false],
    [{ action: 'catalogue' }, false],
    [{ action: 'catalogue', lifecycle: 'viewer', after: 'any text' }, true],
    [{ action: 'cards', branchId: id(1), stateId: id(2), after: 'any text' }, false],
    [{ action: 'summaries', workflowIds: Array.from({ length: 101 }, () => id(1)) }, false],
    [{ action: 'access', branchId: id(1), extra: 1 }, false],
    [{ action: 'constructor' }, false],
  ])('%# is accepted: %s', (request, accepted) => {
    expect(WorkflowBoardRequestSchema.safeParse(request).success).toBe(accepted);
  });
});

describe('a board response', () => {
  const card = {
    workflowId: id(1),
    title: 'Harbour',
    revision: 1,
    data: { [id(4)]: ['a'] },
    completed: false,
    owners: [],
    attention: { taskId: id(2), title: 'Check', status: 'needs_review' },
    footerTask: { taskId: id(2), title: 'Check', status: 'waiting', execution: 'agent', runStatus: 'paused' },
  };

  test('says that somebody must act, and nothing of a run status it does not know', () => {
    // Both statuses are replaced, not refused, so a card with a status unknown to this schema can
    // still be shown.
    expect(WorkflowPipelineCardSchema.parse(card)).toEqual({
      ...card,
      attention: { ...card.attention, status: 'needs_attention' },
      footerTask: { ...card.footerTask, runStatus: null },
    });
    // Takes the key out altogether: a run status that was never sent must not turn into null.
    const { runStatus: _, ...footerTask } = card.footerTask;
    expect(WorkflowPipelineCardSchema.parse({ ...card, footerTask }).footerTask).toEqual(footerTask);
  });

  test('is empty by default and bounded', () => {
    expect(WorkflowBoardResponseSchema.parse({})).toEqual({ context: null, items: [], nextCursor: null });
    const cards = Array.from({ length: 51 }, () => card);
    expect(WorkflowBoardResponseSchema.safeParse({ cards }).success).toBe(false);
  });
});
