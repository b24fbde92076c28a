import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
let tomas: Desktop;
let template: { id: string; revision: number; content_hash: string };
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
  const standard = await mara.rpc('standardize_library_branch', {
    ...place,
    command_key: randomUUID(),
    source_branch_id: made.library_branch_id,
    expected_source_revision: made.revision,
    expected_source_content_hash: made.content_hash,
  });
  [template] = (await mara.rows('workflow_templates', {
    select: 'id,revision,content_hash',
    library_branch_id: `eq.${standard.id}`,
  })) as [typeof template];
});
afterAll(() => backend.close());

const [NAME = '', ORIGIN = '', STAGE, START, BEGIN] = Array.from({ length: 5 }, () => randomUUID());
const field = { type: 'text', visible: true };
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
  const again = await launch(mara, 'Fazenda Alta', 'Peru');
  const differing = [{ field: 'Origin', existing: 'Brazil', yours: 'Peru' }];
  expect(again.identity).toEqual({ matchedExisting: context.workflowId, filled: [], differing });
  const hidden = await launch(tomas, 'Fazenda Alta', 'Peru');
  expect(hidden.identity).toEqual({ matchedExisting: context.workflowId, notFilled: [], differing: [] });
});

test('a new item’s work goes only to somebody who works in its project', async () => {
  const [project] = await mara.rows('projects', { select: 'id', name: 'eq.Café openings' });
  const launchFor = (person: string) =>
    launch(mara, person, '', {
      projectId: project.id,
      ownerId: backend.members.find(({ email }) => email.startsWith(`${person}@`))?.id,
    });
  await expect(launchFor('elif')).rejects.toThrow('does not work in this project');
  expect((await launchFor('tomas')).context).not.toBeNull();
});
