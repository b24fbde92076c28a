/*
 * Checks that a launch does not prompt for a member who went away after the claim, and resumes
 * once they return. The hook on the computer's calls makes the change right after the first claim,
 * and the test compares the prompts sent before and after the return.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Computer } from './testing/computer.ts';
import { startOffice, type Office } from './testing/office.ts';

let office: Office;
beforeAll(async () => {
  office = await startOffice();
});
afterAll(() => office.close());

async function signIn({ desktop }: Computer, person: string): Promise<void> {
  const { members, password } = office.backend;
  const email = members.find((member) => member.email.startsWith(person))?.email;
  await desktop.ask('auth.signInWithPassword', { email, password });
  await desktop.ask('auth.selectOrganization', { organizationId: desktop.organizationId });
}

/** Each returns how the member comes back. */
const CHANGES: readonly [string, (computer: Computer) => Promise<() => unknown>][] = [
  [
    'a colleague signs in for the member',
    async (computer) => {
      await signIn(computer, 'tomas');
      return () => signIn(computer, 'mara');
    },
  ],
  [
    "the member's local data close before that is announced",
    async ({ desktop, executor }) => {
      // Only the getter changes, so nothing announces the closing. For the same reason the way
      // back has to wake the executor itself.
      const closed = vi.spyOn(desktop.localData, 'access', 'get').mockReturnValue(null);
      return () => {
        closed.mockRestore();
        executor.wake();
      };
    },
  ],
];

test.each(CHANGES)(
  'when, between claim and prompt, %s, the task is prompted only once they are back',
  async (_change, change) => {
    const computer = await office.computer();
    const left = Promise.withResolvers<() => unknown>();
    let hasLeft = false;
    computer.onCall = async ({ name, when }) => {
      if (hasLeft || name !== 'claimTaskAgent' || when !== 'after') return;
      // Set before the wait, so that another claim during the change does not start a second one.
      hasLeft = true;
      left.resolve(await change(computer));
    };
    const id = await office.dueTask();
    const prompts = () => computer.engine.chatsOf(id).map(({ sends }) => sends.length);
    computer.start();
    await office.pass();
    const comeBack = await left.promise;
    await office.pass();
    expect(prompts()).toEqual([]);
    await comeBack();
    await office.pass();
    // One chat with one send: the return neither opened a second chat nor repeated the prompt.
    expect(prompts()).toEqual([1]);
    computer.kill();
  },
);
