/*
 * Runs launches against a started backend through signed-in desktops, from the request to the
 * stored rows. The setup makes one template that stays Mara's own and a standardized one derived
 * from it, and the tests share both. Items stay on the boards between tests, so the names given to
 * them must differ where a new item is expected.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
let tomas: Desktop;
let template: { id: string; revision: number; content_hash: string };
let own: typeof template;
beforeAll(async () => {
  backend = await startBackend();
  mara = await Desktop.signedIn(backend, 'mara');
  tomas = await Desktop.signedIn(backend, 'tomas');
  const place = { target_organization_id: await mara.organizationId() };
  const made = await mara.rpc('create_workflow_template', {
    ...place,
    command_key: randomUUID(),
    template_title: 'Growers',
    template_description: '',
    template_definition: { schema_version: 1, settings: { workflow_board: BOARD }, tasks: [] },
  });
  // Kept apart from the standardized template, since one test needs a template that Tomas cannot
  // read at first.
  own = made;
  const standard = await mara.rpc('standardize_library_branch', {
    ...place,
    command_key: randomUUID(),
    source_branch_id: made.library_branch_id,
    expected_source_revision: made.revision,
    expected_source_content_hash: made.content_hash,
  });
  // The row is read for its revision and hash, because a launch is refused unless both agree with
  // the template.
  [template] = (await mara.rows('workflow_templates', {
    select: 'id,revision,content_hash',
    library_branch_id: `eq.${standard.id}`,
  })) as [typeof template];
});
afterAll(() => backend.close());

/**
 * The array has five entries, so the empty defaults do not come into play.
 */
const [NAME = '', ORIGIN = '', STAGE, START, BEGIN] = Array.from({ length: 5 }, () => randomUUID());
const field = { type: 'text', visible: true };
/**
 * There is no task and no end, so an item comes to rest in its only column and stays unfinished.
 * That lets a second launch of the same name find it. The setup hook can use this constant, though
 * it is declared further down, since hooks run after the module has been evaluated.
 */
const BOARD = {
  version: 2,
  entity: {
    name: 'Grower',
    icon: 'building-2',
    fields: [
      { ...field, id: NAME, name: 'Name', required: true, identity: true },
      { ...field, id: ORIGIN, name: 'Origin', required: false },
    ],
  },
  states: [{ id: STAGE, name: 'Known', final: false }],
  nodes: [
    { id: START, kind: 'start', stateId: STAGE },
    { id: BEGIN, kind: 'state_start', stateId: STAGE },
  ],
  edges: [{ id: randomUUID(), from: START, to: BEGIN }],
};

/**
 * `more` is spread last and replaces whole entries: a test that passes `data` gets none of the
 * name and origin given before it. Each call has a new command key and so counts as a command of
 * its own.
 */
const launch = async (desktop: Desktop, name: string, origin: string, more: object = {}) =>
  desktop.rpc('workflow_board_request', {
    target_organization_id: await mara.organizationId(),
    command_key: randomUUID(),
    request: {
      action: 'launch',
      templateId: template.id,
      expectedRevision: template.revision,
      expectedContentHash: template.content_hash,
      data: { [NAME]: name, [ORIGIN]: origin },
      ...more,
    },
  });

test('a thing gets one item, whose values show only to those who see it', async () => {
  const { context } = await launch(mara, 'Fazenda Alta', 'Brazil');
  // Name is the identity field, so the same name matches although the origin differs. "Brazil"
  // stays, and "Peru" is only reported.
  const again = await launch(mara, 'Fazenda Alta', 'Peru');
  const differing = [{ field: 'Origin', existing: 'Brazil', yours: 'Peru' }];
  expect(again.identity).toEqual({ matchedExisting: context.workflowId, filled: [], differing });
  // Tomas does not see the item. He learns its id, but the differing values are held back and the
  // list is named `notFilled`.
  const hidden = await launch(tomas, 'Fazenda Alta', 'Peru');
  expect(hidden.identity).toEqual({ matchedExisting: context.workflowId, notFilled: [], differing: [] });
});

test('a colleague’s board is read and used by everybody who sees an item on it, and changed by its owner', async () => {
  const [project] = await mara.rows('projects', { select: 'id', name: 'eq.Café openings' });
  const start = (desktop: Desktop, name: string) =>
    launch(desktop, name, '', {
      projectId: project.id,
      templateId: own.id,
      expectedRevision: own.revision,
      expectedContentHash: own.content_hash,
    });
  const read = () => tomas.rows('workflow_templates', { select: 'id,title', id: `eq.${own.id}` });
  expect(await read()).toEqual([]);
  // Mara's launch in the shared project is what makes her template readable to Tomas, as the reads
  // before and after it show.
  const first = await start(mara, 'First');
  expect(await read()).toEqual([{ id: own.id, title: 'Growers' }]);
  const second = await start(tomas, 'Second');
  expect(second.context.branchId).toBe(first.context.branchId);
  // Workflow ids begin with the time in hexadecimal, so comparing them as text compares when they
  // were made.
  expect(second.context.workflowId > first.context.workflowId).toBe(true);
  const draft = {
    command_key: randomUUID(),
    target_template_id: own.id,
    expected_template_revision: own.revision,
    expected_template_content_hash: own.content_hash,
    template_title: 'Mine',
    template_description: '',
    template_definition: { schema_version: 1, settings: { workflow_board: BOARD }, tasks: [] },
  };
  // 42501 is PostgreSQL's code for insufficient privilege: reading and using the template does not
  // include changing it.
  await expect(tomas.rpc('save_workflow_template_draft', draft)).rejects.toThrow('42501');
});

test('the steps of a new item are due when their template says, else on its first day', async () => {
  const select = 'id,revision,content_hash,definition';
  const [supplier] = await mara.rows('workflow_templates', { select, title: 'eq.Supplier onboarding' });
  // The two fields are taken by position, so this depends on their order in the template.
  const [origin, bags] = supplier.definition.settings.workflow_board.entity.fields;
  const { context } = await launch(mara, 'Kiambu', '', {
    templateId: supplier.id,
    expectedRevision: supplier.revision,
    expectedContentHash: supplier.content_hash,
    data: { [origin.id]: 'Kenya', [bags.id]: 4 },
  });
  const steps = await mara.rows('tasks', { select: 'due_on', workflow_id: `eq.${context.workflowId}` });
  // The date is cut from an ISO string and is therefore in UTC, the zone in which due dates are
  // worked out at launch.
  const today = new Date().toISOString().slice(0, 10);
  expect(new Set(steps.map(({ due_on: due }) => due))).toEqual(new Set([today]));
});

test('a new item’s work goes only to somebody who works in its project', async () => {
  const [project] = await mara.rows('projects', { select: 'id', name: 'eq.Café openings' });
  const launchFor = (person: string) =>
    launch(mara, person, '', {
      projectId: project.id,
      ownerId: backend.members.find(({ email }) => email.startsWith(`${person}@`))?.id,
    });
  // Mara may give work to others; the refusal concerns the chosen person, who has no working role
  // in the project.
  await expect(launchFor('elif')).rejects.toThrow('does not work in this project');
  expect((await launchFor('tomas')).context).not.toBeNull();
});
