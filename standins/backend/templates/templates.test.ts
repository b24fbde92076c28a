/*
 * Starts a backend, signs a member in through Desktop and checks two things about template
 * commands: that a refusal carries a code the agent can read, and that an idempotency key stays
 * bound to the arguments first sent with it.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
let organizationId: string;
beforeAll(async () => {
  backend = await startBackend();
  mara = await Desktop.signedIn(backend, 'mara');
  organizationId = await mara.organizationId();
});
afterAll(() => backend.close());

test('agents learn why a template was not changed, and a change sent twice is made once', async () => {
  const command = (operation: string, input: object) =>
    mara.rpc('agent_template_command_v2', {
      expected_actor_user_id: backend.members.find(({ email }) => email.startsWith('mara@'))?.id,
      target_organization_id: organizationId,
      operation: `ostrel_templates_${operation}`,
      arguments: input,
    });
  // The refusal has to arrive in the body of a successful response, since `rpc` throws on a status
  // of 300 or more.
  const missing = await command('get', {
    target: { kind: 'task_template', task_template_id: randomUUID() },
  });
  expect(missing.error.code).toBe('not_found');
  // All three creations share this key. The same arguments return the first answer with `replayed`
  // set to true; another title under the key is a conflict.
  const key = randomUUID();
  const creation = (title: string) => ({
    idempotency_key: key,
    target: { kind: 'library' },
    definition: { title, description: '', instructions: '', execution_type: 'user' },
  });
  const made = await command('task_create', creation('Descale the grinder'));
  const again = await command('task_create', creation('Descale the grinder'));
  expect(again).toEqual({ ...made, receipt: { ...made.receipt, replayed: true } });
  const other = await command('task_create', creation('Clean the grinder'));
  expect(other.error.code).toBe('idempotency_conflict');
});
