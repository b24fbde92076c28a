import { afterAll, beforeAll, expect, test } from 'vitest';
import { startWorld, SUPPLIERS, type World } from '../product-tools/testing/world.ts';
import { projectApprovalFacts } from './projects.ts';

let world: World;
// One world serves the whole run and is closed at the end.
beforeAll(async () => {
  world = await startWorld();
});
afterAll(() => world.close());

test('what the project tools refuse names the argument at fault', async () => {
  const chat = await world.agent.chat();
  const { projects } = await chat.data('projects.list');
  const { project_id: own, folder } = projects.find(({ kind }: any) => kind === 'private');
  expect(folder).toMatch(/Private$/);
  const member = { user_id: world.userId('mara'), role: 'viewer' };
  // Promise.all keeps the order of the calls, so each result lines up with its pattern below.
  const results = await Promise.all([
    chat.call('projects.create', { name: 'Harvest', folder: 'harvest' }),
    chat.call('projects.create', { name: 'Harvest', folder: '/nowhere' }),
    chat.call('projects.add_member', { ...member, project_id: own }),
    chat.call('projects.add_member', { ...member, project_id: world.agent.projectId(SUPPLIERS) }),
  ]);
  expect(results.map((result) => JSON.stringify(result))).toEqual(
    [
      /folder.*full path/,
      /folder.*can't be used/,
      /project_id.*no other members/,
      /user_id.*already in this project as/,
    ].map((text) => expect.stringMatching(text)),
  );
});

/**
 * Knows one project, "p", and one person, "ann"; other ids are the not-found cases.
 */
const ports = {
  projectName: (id: string) => (id === 'p' ? 'Harvest' : null),
  personNames: async () => new Map([['ann', 'Ann']]),
};
const create = { name: ' Harvest ', folder: '/harvest' };

// Null means no card: an owner role or an unknown project gives none, whereas an unknown person
// still gets a placeholder name. "ANN" must find "ann".
test.each([
  ['create', create, { name: 'Harvest', members: [] }],
  [
    'create',
    { ...create, members: [{ user_id: 'x', role: 'editor' }] },
    { members: [{ name: 'Someone not found in your organization' }] },
  ],
  ['create', { ...create, members: [{ user_id: 'ann', role: 'owner' }] }, null],
  [
    'add_member',
    { project_id: 'p', user_id: 'ANN', role: 'viewer' },
    { projectName: 'Harvest', personName: 'Ann' },
  ],
  ['add_member', { project_id: 'q', user_id: 'ann', role: 'viewer' }, null],
])('the approval card of %s %j', async (tool, input, facts) => {
  // The array around both sides lets a null card go through the same partial match as an object.
  expect([
    await projectApprovalFacts(ports, { tool: `ostrel_projects_${tool}`, arguments: input }),
  ]).toMatchObject([facts]);
});
