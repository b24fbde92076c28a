/*
 * Checks that the variable naming other plan tools counts in development and is ignored in
 * production.
 */
import { expect, test } from 'vitest';
import { DEVELOPMENT_PLAN_TOOLS_VARIABLE } from '../contracts/plans/releases.ts';
import { PLAN_CLI_RELEASES } from '../plans/service.ts';
import { pinnedTools } from './plans.ts';

test.each([
  ['development', true],
  ['production', false],
] as const)(
  'a %s build takes other tools and their signature check from its environment: %s',
  (mode, takes) => {
    const standIns = {
      releases: PLAN_CLI_RELEASES,
      platform: 'darwin-arm64',
      libraryPath: '/x',
      signInPage: 'http://x',
    };
    const tools = pinnedTools({
      mode,
      environment: { [DEVELOPMENT_PLAN_TOOLS_VARIABLE]: JSON.stringify(standIns) },
      artifactPlatform: 'linux-x64',
      harnessResourcePaths: {
        manifestsDirectory: '/',
        artifactsDirectory: '/',
        runtimeRootDirectory: '/',
        programDirectory: '/',
      },
      openExternalUrl: async () => {},
    });
    // The variable is set in both runs. In production the result has no verifySignature key and
    // 'linux-x64' yields no platform, so both are false; in development the platform is the
    // variable's 'darwin-arm64'.
    expect(['verifySignature' in tools, tools.platform !== undefined]).toEqual([takes, takes]);
  },
);
