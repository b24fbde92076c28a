/*
 * Runs a table of updates through `automationApprovalFacts` with fixed ports and compares the
 * facts that each row names. The signed-in member is `me`, and the one saved automation belongs to
 * Jonas, so the rows can tell the member's own runs from those of others.
 */
import { expect, test } from 'vitest';
import { automationApprovalFacts, type ApprovalFactsPorts } from './approval-facts.ts';

const used = (connectorId: string, toolName: string) => ({ connectorId, toolName });
const PORTS: ApprovalFactsPorts = {
  memberId: 'me',
  // `gone` is missing from the catalogue below, so its card has no label and counts as changing
  // data. `mail` counts as changing too, because `send` carries no risk there.
  checkTools: (script) =>
    script === 'tested'
      ? [used('mail', 'read'), used('gone', 'read'), used('wiki', 'read'), used('mail', 'send')]
      : undefined,
  integrationCatalog: async () =>
    ['mail', 'wiki'].map((id) => ({
      id,
      name: id,
      tools: [{ name: 'read', risk: 'read' }, { name: 'send' }],
    })),
  async chatProject(requested) {
    // This rejection has to end as an unknown runner who is asked, not as a failed card.
    if (requested === 'foreign') throw new Error('Not a member.');
    return requested;
  },
  projectAutomations: async () => [
    { id: 'his', runMode: 'one_person', ownerId: 'jonas', ownerName: 'Jonas' },
  ],
  personName: async () => 'Priya',
  // Project runners start at once and named ones are reviewed, which is why the `each_member` row
  // expects `runnerAsked` false and Jonas's row true.
  runnerMode: async (runners) => ('projectId' in runners ? 'immediate' : 'review'),
};
const check = { script: 'untested' };

test.each([
  [{ active: false }, null],
  [{ check }, { runner: { kind: 'you' }, runnerAsked: false, checkConnectors: [] }],
  [
    { check, project_id: 'p', automation_id: 'HIS' },
    { runner: { name: 'Jonas' }, runnerAsked: true },
  ],
  [
    { check, project_id: 'foreign' },
    { runner: null, runnerAsked: true },
  ],
  [
    { check, who_runs: { mode: 'one_person', user_id: 'x' } },
    { runner: { name: 'Priya' }, runnerChange: true, checkConnectors: null },
  ],
  [
    { project_id: 'p', who_runs: { mode: 'each_member' } },
    { runner: { kind: 'each_member' }, runnerAsked: false },
  ],
  [
    { check: { script: 'tested' } },
    {
      checkConnectors: [
        { label: 'mail', changes: true },
        { label: null, changes: true },
        { label: 'wiki', changes: false },
      ],
    },
  ],
])('the card of the update %j', async (update, expected) => {
  const facts = await automationApprovalFacts(PORTS, {
    tool: 'ostrel_automations_update',
    arguments: update,
  });
  // Wrapped in an object because `toMatchObject` needs one, while the first row expects null.
  expect({ facts }).toMatchObject({ facts: expected });
});
