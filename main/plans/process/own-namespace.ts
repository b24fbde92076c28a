import { runProcess } from '../../support/child-process.ts';

const TRIAL_TIMEOUT_MS = 5_000;
const OWN_NAMESPACE = ['/usr/bin/unshare', '--user', '--map-current-user', '--'];
/** What the agent's own sandbox may need. Some systems allow no namespace within another. */
const SANDBOX =
  '/usr/bin/bwrap --unshare-user --unshare-pid --ro-bind / / --dev /dev --proc /proc -- /bin/sh -c :'.split(
    ' ',
  );

/**
 * The words that keep an agent from the memory and environment of every other program. It reads files without asking,
 * and those below /proc are in no list that its own sandbox gets. Empty where that sandbox would not start.
 */
export async function ownNamespace(): Promise<readonly string[]> {
  const [program = '', ...words] = [...OWN_NAMESPACE, ...SANDBOX];
  const trial = await runProcess(program, words, { env: {}, timeoutMs: TRIAL_TIMEOUT_MS }).catch(() => null);
  return trial?.code === 0 ? OWN_NAMESPACE : [];
}
