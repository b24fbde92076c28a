/*
 * Builds the check that a tool's executable comes from the expected signer; it resolves on a match
 * and throws otherwise. On `darwin-arm64` codesign runs twice, once to verify the file and once to
 * print the details that are compared with the team. Other platforms go to the Windows verifier,
 * which answers with a problem or null. Development signatures have a separate check that reads
 * the executable as text.
 */
import { readFile } from 'node:fs/promises';
import {
  developmentSignatureLine,
  type PlanCliPlatform,
  type PlanCliSigner,
} from '../../contracts/plans/releases.ts';
import { runProcess } from '../../support/child-process.ts';
import { createWindowsSignatureVerifier } from '../../updates/windows-signature.ts';

const CODESIGN_TIMEOUT_MS = 600_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

/** Resolves when the executable is signed by the signer. */
export type PlanCliSignatureVerifier = (
  executable: string,
  signer: PlanCliSigner,
  platform: PlanCliPlatform,
  signal: AbortSignal,
) => Promise<void>;

export function createPlanCliSignatureVerifier({
  codesign = runCodesign,
  windows = createWindowsSignatureVerifier(),
} = {}): PlanCliSignatureVerifier {
  return async (executable, signer, platform, signal) => {
    if (platform === 'darwin-arm64') {
      // This has to come first: the second call merely displays the signature, so its details can
      // name the right team for a file that was altered.
      await codesign(['--verify', '--strict', executable], signal);
      return assertDeveloperId(
        await codesign(['-dv', '--verbose=2', executable], signal),
        signer.appleTeamId,
      );
    }
    const problem = await windows([signer.windowsSubject], executable);
    if (problem !== null) throw new Error(problem);
  };
}

export const verifyDevelopmentSignature: PlanCliSignatureVerifier = async (executable, signer) => {
  const script = await readFile(executable, 'utf8');
  // The signer's line must be the very end of the file; finding it somewhere inside is not enough.
  if (!script.endsWith(developmentSignatureLine(signer))) throw new Error('Unexpected development signer');
};

function assertDeveloperId(details: string, expectedTeam: string): void {
  const lines = details.split(/\r?\n/);
  // Takes the first match. `Authority=` is printed once per certificate in the chain, starting
  // with the signer's own, so the root's line is not looked at.
  const field = (prefix: string) => lines.find((line) => line.startsWith(prefix))?.slice(prefix.length);
  const team = field('TeamIdentifier=');
  if (team !== expectedTeam) throw new Error(`Unexpected signing team: ${team ?? 'none'}`);
  const authority = field('Authority=');
  // For team `TEAM000001` the authority must read `Developer ID Application: … (TEAM000001)`; a
  // development certificate of the same team is refused.
  if (!authority?.startsWith('Developer ID Application:') || !authority.endsWith(`(${team})`)) {
    throw new Error('Binary is not signed with a Developer ID');
  }
}

/** Returns both output streams: codesign writes its details to standard error. */
async function runCodesign(words: readonly string[], signal: AbortSignal): Promise<string> {
  const { code, stopped, stdout, stderr } = await runProcess('/usr/bin/codesign', words, {
    env: {},
    signal,
    timeoutMs: CODESIGN_TIMEOUT_MS,
    maxOutputBytes: MAX_OUTPUT_BYTES,
  });
  if (code !== 0 || stopped) throw new Error(`codesign failed: ${stderr.toString().trim()}`);
  return `${stdout.toString()}\n${stderr.toString()}`;
}
