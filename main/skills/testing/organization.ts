/*
 * Ties a backend to the life of a test file: started once, reset after each test and closed at the
 * end. Calling practiceOrganization registers the hooks, so it belongs at the top level of a file
 * or a describe block. The functions it returns work only once beforeAll has run, because
 * `backend` is unset until then.
 */
import { afterAll, afterEach, beforeAll, onTestFinished } from 'vitest';
import { BackendControl } from '../../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { createDisk } from '../../governance/testing/disk.ts';
import { openComputer, type Login } from './computer.ts';

/** One backend for a test file, and a fresh computer for whoever signs in. */
export function practiceOrganization() {
  let backend: Backend;
  // Made at each use, as the backend does not exist yet when this line runs.
  const control = () => new BackendControl(backend.control!);
  beforeAll(async () => {
    backend = await startBackend({ control: true });
  });
  afterEach(() => control().reset());
  afterAll(() => backend.close());

  async function signIn(person: string, files: Readonly<Record<string, string>> = {}) {
    const disk = await createDisk(files);
    // Registers with the running test, so signIn must be called inside one.
    onTestFinished(disk.remove);
    // Matches the part before the "@", so "owner" finds "owner@…". An unknown person fails at the
    // destructuring.
    const { id: accountId, organizationId } = backend.members.find(({ email }) =>
      email.startsWith(`${person}@`),
    )!;
    const { token = '' } = await Desktop.signedIn(backend, person);
    const { origin: supabaseUrl, publishableKey } = backend;
    const login: Login = {
      supabaseUrl,
      publishableKey,
      token,
      scope: { accountId, organizationId },
      folder: disk.root,
    };
    return { ...(await openComputer(login)), disk, login };
  }
  const callsTo = async (part: string) =>
    (await control().calls()).filter(({ path }) => path.includes(part)).length;
  return { signIn, control, callsTo };
}
