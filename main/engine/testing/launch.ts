/*
 * Builds what a test needs to launch an engine process: a real private runtime, a stub executable
 * and factories for a lease and for launch options. Both factories draw on the same paths, so the
 * lease matches the launch unless a test overrides a value.
 */
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { OpenCodeIsolationRequest } from '../isolation/types.ts';
import { UserModeOpenCodeHostIsolation } from '../isolation/user-mode.ts';
import type { SidecarLaunchOptions } from '../process/launch-options.ts';
import { never, sealedRuntime } from './folders.ts';

/** A launch that passes every check, of a program that does nothing. */
export async function launchFixture() {
  const { folder, layout, configuration } = await sealedRuntime();
  const executablePath = path.join(folder, 'engine');
  await writeFile(executablePath, '#!/bin/sh\n', { mode: 0o700 });
  const shared = {
    executablePath,
    workingDirectory: layout.homeDirectory,
    databasePath: layout.databasePath,
  };
  // Changes are spread last, so a test can replace any single default, the shared paths included.
  const lease = (changes: Partial<OpenCodeIsolationRequest> = {}) =>
    new UserModeOpenCodeHostIsolation('macos').prepare({
      ...shared,
      organizationId: null,
      executableSha256: 'a'.repeat(64),
      runtimeDirectory: layout.runtimeDirectory,
      configurationDirectory: configuration.directory,
      configurationFilePath: configuration.filePath,
      appPrivateReadExecuteRoots: [],
      gatewayUrls: ['https://gateway.example/'],
      approvedLoopbackUrls: ['http://127.0.0.1:4000/mcp'],
      signal: never,
      ...changes,
    });
  const options = async (changes: Partial<SidecarLaunchOptions> = {}): Promise<SidecarLaunchOptions> => {
    // The lease is prepared from the defaults alone. A change passed to options does not reach it,
    // so a test that needs a different lease must pass its own as isolationLease.
    const isolationLease = await lease();
    if (!isolationLease) throw new Error('The fixture got no lease.');
    return {
      ...shared,
      privateRuntimeDirectory: layout.runtimeDirectory,
      configuration,
      hostEnvironment: {},
      privateEnvironment: {},
      privatePathPrefix: layout.homeDirectory,
      expectedVersion: '1.18.23',
      maxRestarts: 1,
      isolationLease,
      ...changes,
    };
  };
  return { folder, layout, executablePath, lease, options };
}
