/*
 * Loads the plugin against a fake bridge and runs the script tool once with valid input and twice
 * with invalid input. It then checks which tools the bridge was offered and how each one asks for
 * approval.
 */
import { expect, test } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import { loadPlugin, startBridge } from './testing/plugin.ts';

test('a script is offered the tools that are not blocked, each asking as a direct call does', async () => {
  const bridge = await startBridge();
  bridge.answers['script.run'] = () => ({ ok: true, value: 1, toolCalls: ['a', 'b', 'a'] });
  const names = ['read', 'write', 'erase', 'blocked', 'unruled', 'gmail_send_email'];
  const tools = names.map((name, index) => ({ id: uuid(index + 2), name }));
  // The rules cover each outcome: "unruled" has none and "blocked" is denied, so neither is
  // offered. The Gmail tool is missing from the expected list as well, although its rule allows
  // it.
  const connectorRules = {
    mail_read: 'allow',
    mail_write: 'ask',
    mail_erase: 'allow',
    mail_blocked: 'deny',
    mail_gmail_send_email: 'allow',
    ostrel_tasks_create: 'allow',
    ostrel_tasks_skip: 'ask',
    ostrel_automations_update: 'allow',
    ostrel_projects_create: 'ask',
  };
  const { call } = await loadPlugin(bridge, {
    toolPolicy: { ...bridge.options.toolPolicy, connectorRules, connectorAlwaysAsk: ['mail_erase'] },
    capabilityManagement: {
      ...bridge.options.capabilityManagement,
      connectors: [{ id: uuid(1), serverName: 'mail', hosted: true, tools }],
    },
  });
  // Extra fields are spread last, so they can replace the valid code.
  const run = (more: object) => call('execute_code', { description: 'Counting', code: 'return 1', ...more });

  // The bridge lists calls by name in order, and the tool's output counts them: a, b, a becomes 2
  // and 1.
  expect(JSON.parse((await run({})).output)).toEqual({ ok: true, value: 1, toolCalls: { a: 2, b: 1 } });
  await expect(run({ code: ' ' })).rejects.toThrow('code');
  await expect(run({ check_test: { start_from: '2026-01-01' } })).rejects.toThrow('start_from');
  // Gathers the tools of every script request, so the exact list below also proves that the two
  // rejected runs sent none.
  const offered = bridge.requests.flatMap((request) =>
    request.action === 'script.run' ? [...request.tools, ...(request.productTools ?? [])] : [],
  );
  // A missing approval is shown as "runs". The always-ask list turns the allowed mail_erase into
  // every_time, and product tools set to ask become every_time where a connector tool stays at
  // ask.
  expect(offered.map(({ name, approval = 'runs' }) => `${name} ${approval}`)).toEqual([
    'mail_read runs',
    'mail_write ask',
    'mail_erase every_time',
    'ostrel_tasks_skip every_time',
    'ostrel_tasks_create runs',
    'ostrel_automations_update every_time',
    'ostrel_projects_create every_time',
  ]);
});
