/*
 * Starts a local backend with a signed-in member on it and returns the handles a test needs to
 * act, to look behind the scenes and to let time pass. The first background work is awaited before
 * anything is returned, so a test begins from a quiet state.
 */
import { onTestFinished } from 'vitest';
import { BackendControl } from '../../../standins/backend/control/listener.ts';
import { startBackend } from '../../../standins/backend/main.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { mailMember } from './member.ts';

export const GATEWAY = '/functions/v1/mcp-gateway/*';

/** Mara has Google's mail and calendar, Jonas Microsoft's. */
export async function mailDesk(person: 'mara' | 'jonas') {
  const folder = testFolder();
  const backend = await startBackend({ control: true, mail: true });
  const scheduler = new ManualScheduler();
  const member = await mailMember(backend, folder, person, scheduler);
  // The member closes before the backend, since its host may still be calling it.
  onTestFinished(async () => {
    await member.close();
    await backend.close();
  });
  /** The same member at another computer. */
  const elsewhere = async () => {
    // It has a folder and a scheduler of its own, so the two computers share only what the backend
    // holds.
    const other = await mailMember(backend, testFolder(), person, new ManualScheduler());
    onTestFinished(other.close);
    await other.ask('refresh', { scope: 'mail' });
    return other;
  };
  const control = new BackendControl(backend.control!);
  const idle = async () => (await member.host.service()).idle();
  await idle();
  /** The arguments with which the tool was called so far. */
  const inputsOf = async (name: string) =>
    (await control.calls()).flatMap(({ tool }) => (tool?.name === name ? [tool.input] : []));
  return { ...member, control, scheduler, idle, inputsOf, elsewhere, address: `${person}@northfold.example` };
}
