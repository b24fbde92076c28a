/*
 * Runs the build and picks the script runner out of the written files by the end of its name,
 * throwing if there is none.
 */
import { buildArtifacts } from '../../../tooling/artifacts.ts';
import { OUTPUT } from '../../../tooling/build.ts';
import { AGENT_SCRIPT_NAMES } from '../../engine/artifacts.ts';

/** The runner as the build writes it. */
export async function builtRunnerPath(): Promise<string> {
  const built = (await buildArtifacts(OUTPUT)).find((file) => file.endsWith(AGENT_SCRIPT_NAMES.scriptRunner));
  if (!built) throw new Error('The build wrote no script runner.');
  return built;
}
