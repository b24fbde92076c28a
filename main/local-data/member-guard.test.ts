/*
 * Pins down which changes of the open local data make a guard refuse work that began earlier, for
 * `guardAccess` and `guardScope` side by side. Each case begins work, changes the access while a
 * step is pending, and compares how three waits end.
 */
import { expect, test } from 'vitest';
import type { DeviceAccess } from './device-records.ts';
import { guardAccess, guardScope } from './member-guard.ts';

const MARA = '0b8b5f3a-6d1c-4f0e-9a51-00000000000a';
const TOMAS = '0b8b5f3a-6d1c-4f0e-9a51-00000000000b';
const ACME = '0b8b5f3a-6d1c-4f0e-9a51-0000000000ac';
const OTHER = '0b8b5f3a-6d1c-4f0e-9a51-0000000000ff';

/**
 * Each call makes a new `deviceState` object. `guardAccess` compares that object by identity, so
 * equal identifiers alone don't make the same access.
 */
function open(accountId: string, organizationId: string): DeviceAccess {
  return { scope: { accountId, organizationId }, deviceState: {} as DeviceAccess['deviceState'] };
}

// The last case tells the guards apart: the account returns in upper case with a new device state,
// so the scope still matches and the access doesn't.
test.for<readonly [change: string, after: DeviceAccess | null | 'same', access: boolean, scope: boolean]>([
  ['nobody else comes', 'same', true, true],
  ['the member signs out', null, false, false],
  ['a colleague signs in', open(TOMAS, ACME), false, false],
  ['the member opens another organization', open(MARA, OTHER), false, false],
  ['the member leaves and comes back', open(MARA.toUpperCase(), ACME), false, true],
])('work that waited while %s', async ([, after, keepsAccess, keepsScope]) => {
  const began = open(MARA, ACME);
  const localData: { access: DeviceAccess | null } = { access: began };
  const refusal = () => new Error('Somebody else works here now.');
  const access = guardAccess(localData, began, refusal);
  const scope = guardScope(began.scope, () => localData.access?.scope ?? null, refusal);
  const step = Promise.withResolvers<string>();
  // Collected before the step ends, so that refusals become values to compare and not unhandled
  // rejections.
  const answers = Promise.allSettled([
    access.after(step.promise),
    scope.after(step.promise),
    access.after(step.promise.then(() => Promise.reject(new Error('The step failed.')))),
  ]);
  access.check();
  // The guards look only once the step has settled, and so they meet this access and not the
  // first.
  if (after !== 'same') localData.access = after;
  step.resolve('saved');

  const saved = { status: 'fulfilled', value: 'saved' };
  const refused = { status: 'rejected', reason: refusal() };
  expect(await answers).toEqual([
    keepsAccess ? saved : refused,
    keepsScope ? saved : refused,
    // Whoever comes next learns nothing of how the step of another member ended.
    keepsAccess ? { status: 'rejected', reason: new Error('The step failed.') } : refused,
  ]);
});
