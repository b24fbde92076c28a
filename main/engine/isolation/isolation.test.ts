import { symlink } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { engineArguments } from '../process/command-line.ts';
import { buildSidecarEnvironment, buildToolEnvironment } from '../process/environment.ts';
import { validateLaunchOptions } from '../process/launch-options.ts';
import { ProcessSidecarLauncher } from '../process/launcher.ts';
import { launchFixture } from '../testing/launch.ts';
import type { SidecarLaunchSpecification } from './types.ts';

const BROKER = {
  OSTREL_DATA_BROKER_ORIGIN: 'http://127.0.0.1:4001/',
  OSTREL_DATA_CAPABILITY: `odb1_${'a'.repeat(43)}`,
};

async function boundLaunch() {
  const options = await (await launchFixture()).options();
  const environment = buildSidecarEnvironment(options, { username: 'ostrel', password: 'secret' });
  return {
    lease: options.isolationLease,
    launch: { ...options, arguments: engineArguments(4096), environment },
  };
}

test('no lease is given for a link, an overlap or a destination that is not what it claims', async () => {
  const { folder, layout, executablePath, lease } = await launchFixture();
  await symlink(executablePath, path.join(folder, 'link'));
  await symlink(folder, path.join(folder, 'detour'));
  expect(await lease()).not.toBeNull();
  for (const changes of [
    { executablePath: path.join(folder, 'link') },
    { executablePath: path.join(folder, 'detour/engine') },
    { executableSha256: 'A'.repeat(64) },
    { workingDirectory: folder },
    { appPrivateReadExecuteRoots: [folder] },
    { appPrivateReadExecuteRoots: [layout.homeDirectory] },
    { gatewayUrls: ['http://gateway.example/'] },
    { gatewayUrls: ['https://me:secret@gateway.example/'] },
    { approvedLoopbackUrls: ['http://localhost:4000/'] },
    { approvedLoopbackUrls: ['http://127.0.0.1/'] },
  ]) {
    expect(await lease(changes), JSON.stringify(changes)).toBeNull();
  }
});

const withVariable = (name: string, value: string) => (launch: SidecarLaunchSpecification) => ({
  environment: { ...launch.environment, [name]: value },
});

test.each<[string, (launch: SidecarLaunchSpecification) => Partial<SidecarLaunchSpecification>]>([
  ['another program', () => ({ executablePath: '/bin/sh' })],
  ['port 0', () => ({ arguments: engineArguments(0) })],
  ['a tenth argument', (launch) => ({ arguments: [...launch.arguments, '--pure'] })],
  ["a provider's key", withVariable('OPENAI_API_KEY', 'k')],
  ['a configuration of its own', withVariable('OPENCODE_CONFIG_CONTENT', '{}')],
  ['another database', withVariable('OPENCODE_DB', '/tmp/other.db')],
  ['project configuration', withVariable('OPENCODE_DISABLE_PROJECT_CONFIG', '0')],
])('a launch with %s is refused and spends the lease', async (_name, change) => {
  const { lease, launch } = await boundLaunch();
  expect(() => lease.consume({ ...launch, ...change(launch) })).toThrow('not launchable');
  expect(() => lease.consume(launch)).toThrow('not launchable');
});

test('the launcher starts nothing that changed after it was bound, or was bound for another system', async () => {
  const { lease, launch } = await boundLaunch();
  const bound = lease.consume(launch);
  const changed = { ...bound, ...withVariable('NODE_OPTIONS', '--import=x')(bound) };
  await expect(new ProcessSidecarLauncher('macos').launch(changed)).rejects.toThrow(
    'isolation is unavailable',
  );
  await expect(new ProcessSidecarLauncher('windows').launch(bound)).rejects.toThrow(
    'isolation is unavailable',
  );
});

test("tools outside the engine get its search path and the broker, but none of the engine's variables", async () => {
  const options = await (
    await launchFixture()
  ).options({
    hostEnvironment: { PATH: '/usr/bin', HTTPS_PROXY: '', LANG: 'de_DE' },
    nativeToolDirectory: '/app/search',
    privatePathPrefix: '/app/tools',
    privateEnvironment: BROKER,
  });
  const environment = buildToolEnvironment(options);
  expect(environment).toMatchObject({ PATH: '/app/search:/app/tools:/usr/bin', LANG: 'de_DE', ...BROKER });
  expect(Object.keys(environment).filter((name) => /^OPENCODE_|HTTPS_PROXY/.test(name))).toEqual([]);
});

test.each([
  [{ privateEnvironment: { ...BROKER, LD_PRELOAD: 'x' } }, 'authority is invalid'],
  [
    { privateEnvironment: { ...BROKER, OSTREL_DATA_BROKER_ORIGIN: 'http://localhost:4001/' } },
    'authority is invalid',
  ],
  [{ privateEnvironment: { ...BROKER, OSTREL_DATA_CAPABILITY: 'odb1_short' } }, 'authority is invalid'],
  [{ privatePathPrefix: '/' }, 'tool path is invalid'],
  [{ nativeToolDirectory: 'bin' }, 'tool path is invalid'],
  [{ databasePath: '/tmp/opencode.db' }, 'database path must be inside'],
  [{ expectedVersion: '1.18' }, 'version is invalid'],
])('launch options with %j are refused', async (changes, message) => {
  const options = await (await launchFixture()).options(changes);
  expect(() => validateLaunchOptions(options)).toThrow(message);
});
