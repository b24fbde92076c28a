/*
 * Starts the engine as real processes from a copy of the build and checks its life from start to
 * stop, crash and refusal. The build is made once, then setUp gives each test its own copy, data
 * folder and engine. Diagnostic events collect in one array per test, and the process ids are read
 * back from its spawned events. Whether a process lives, and what environment it got, is read from
 * /proc, so these checks need Linux.
 */
import { appendFile, chmod, cp, readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { buildArtifacts } from '../../tooling/artifacts.ts';
import { OUTPUT } from '../../tooling/build.ts';
import { createEngineRuntime } from '../composition/engine.ts';
import type { DiagnosticRequest } from '../contracts/diagnostics/events.ts';
import { resolveOpenCodeArtifactPlatform, resolveOpenCodeDesktopResourcePaths } from './resources.ts';
import { discoverSidecarHostEnvironment } from './supervision.ts';
import { never, scratchFolder } from './testing/folders.ts';

const scope = {
  accountId: '11111111-1111-4111-8111-111111111111',
  organizationId: '22222222-2222-4222-8222-222222222222',
};

let built: readonly string[];
beforeAll(async () => {
  built = await buildArtifacts(OUTPUT);
});

/** The real engine in a copy of the build, with a data folder that lies behind a link. */
async function setUp() {
  const folder = await scratchFolder();
  // Keeps each file's place relative to OUTPUT, so the copy has the layout that packaged path
  // resolution looks for. Tests alter these copies and leave the shared build as it was for the
  // next test.
  const copyOf = (file: string) => path.join(folder, 'resources', path.relative(OUTPUT, file));
  for (const file of built) await cp(file, copyOf(file));
  await symlink(await scratchFolder(), path.join(folder, 'data'));
  const userDataPath = path.join(folder, 'data');
  const resourcesPath = path.join(folder, 'resources');
  const paths = resolveOpenCodeDesktopResourcePaths({
    packaged: true,
    resourcesPath,
    applicationPath: folder,
    userDataPath,
  });
  const events: DiagnosticRequest[] = [];
  const engine = createEngineRuntime(
    {
      appVersion: JSON.parse(await readFile(new URL('../../package.json', import.meta.url), 'utf8')).version,
      artifactPlatform: resolveOpenCodeArtifactPlatform(process.platform, process.arch),
      harnessResourcePaths: paths,
      userDataPath,
      homePath: folder,
      applicationId: 'test',
      accessibilityTrusted: () => false,
      modelCatalogueUrl: undefined,
      // The key is planted here so that the first test can check that it does not reach the
      // engine's own environment.
      hostEnvironment: () =>
        discoverSidecarHostEnvironment(
          { SHELL: '/bin/false', OPENAI_API_KEY: 'of the member' },
          'darwin',
          never,
        ),
      record: (event) => events.push(event),
    },
    never,
  );
  // Registered before any start, so the engine is also stopped when an assertion fails half-way
  // through a test.
  onTestFinished(() => engine.stop(never));
  // Events are appended as they are recorded, so the ids stand in spawn order and the last one is
  // the newest process.
  const pids = () =>
    events.filter(({ code }) => code === 'spawned').map(({ attributes }) => Number(attributes?.['pid']));
  // Waits until the engine itself has noticed the exit. Returning right after the kill would let
  // the next startLocal run while the snapshot still describes the dead process as healthy.
  const crash = async () => {
    process.kill(pids().at(-1)!, 'SIGKILL');
    await vi.waitFor(
      () => expect(engine.snapshot).toMatchObject({ phase: 'degraded', reasonCode: 'sidecar-exited' }),
      20_000,
    );
  };
  const copy = (name: RegExp) => copyOf(built.find((file) => name.test(file))!);
  return { engine, events, pids, crash, copy, root: paths.runtimeRootDirectory };
}

/**
 * A Buffer is truthy even when empty, so a successful read gives true. For a process that is gone
 * the file cannot be opened, and the rejection becomes false.
 */
const isRunning = (pid: number) => readFile(`/proc/${pid}/environ`).then(Boolean, () => false);

test('the engine follows the scope, one process at a time, and leaves nothing behind', async () => {
  const { engine, events, pids, root } = await setUp();
  // A null scope starts the local engine. It reaches ready, yet hands out no main connection,
  // because execution is still waiting for a governed start.
  await engine.startLocal(null, never);
  expect(engine.snapshot).toMatchObject({ phase: 'ready', executionPhase: 'starting' });
  expect(() => engine.getMainConnection()).toThrow(
    expect.objectContaining({ code: 'sidecar-startup-failed' }),
  );
  expect(await readFile(`/proc/${pids()[0]}/environ`, 'utf8')).not.toContain('OPENAI_API_KEY');

  // Two starts for the same scope at once must end in one process. The signed-out engine was
  // generation 1, so a shared start gives 2, whereas two separate ones would go past it.
  await Promise.all([engine.startLocal(scope, never), engine.startLocal(scope, never)]);
  const { generation, endpoint, authorizationHeader } = engine.getMainConnection();
  expect([generation, engine.isReadyForScope(scope), await engine.isReachable(never)]).toEqual([
    2,
    true,
    true,
  ]);
  // Sent without the authorization header, so the engine must refuse even its health route.
  expect((await fetch(`${endpoint}global/health`)).status).toBe(401);
  await engine.reportCompositionFailure('catalog-unavailable');
  expect(engine.snapshot).toMatchObject({ phase: 'ready', executionPhase: 'unavailable' });

  await engine.stop(never);
  // The list checks two things: exactly two processes were spawned in the whole test, and neither
  // outlived the stop.
  expect(await Promise.all(pids().map(isRunning))).toEqual([false, false]);
  // Both scopes have run, so each one's configuration folder must have been emptied, not just that
  // of the last.
  for (const folder of ['signed-out', `${scope.organizationId}/${scope.accountId}`]) {
    expect(await readdir(path.join(root, folder, 'config'))).toEqual([]);
  }
  // A Basic header is the base64 form of user:password, so the part after the first colon is the
  // secret that no diagnostic event may contain.
  const password = Buffer.from(authorizationHeader.slice('Basic '.length), 'base64').toString().split(':')[1];
  expect(JSON.stringify(events)).not.toContain(password);
  await expect(engine.startLocal(scope, never)).rejects.toMatchObject({ code: 'stopped' });
});

test('one crash is recovered from; after the second only a fresh start helps', async () => {
  const { engine, crash } = await setUp();
  await engine.startLocal(scope, never);
  await crash();
  await engine.startLocal(scope, never);
  await crash();
  // The first crash used up the one permitted recovery, so this start is refused. Deactivating
  // clears that count. The three starts that succeed account for generation 3 at the end, and the
  // refused one adds nothing.
  await expect(engine.startLocal(scope, never)).rejects.toMatchObject({
    cause: { code: 'sidecar-restart-budget-exhausted' },
  });
  await engine.deactivate(never);
  await engine.startLocal(scope, never);
  expect(engine.generation).toBe(3);
});

test('a stop in the middle of a start leaves no process', async () => {
  const { engine, pids } = await setUp();
  // The rejection is turned into a value at once. It cannot surface as unhandled while the test
  // waits for the process, and awaiting it later passes however the start ended.
  const starting = engine.startLocal(scope, never).catch((error: unknown) => error);
  // Polls every millisecond to catch the spawn as early as possible, so that the stop lands while
  // the start is still under way.
  await vi.waitFor(() => expect(pids()).toHaveLength(1), { timeout: 20_000, interval: 1 });
  await engine.stop(never);
  await starting;
  expect(engine.snapshot.phase).toBe('stopped');
  await vi.waitFor(async () => expect(await isRunning(pids()[0]!)).toBe(false), 20_000);
});

/**
 * One added newline leaves the program's meaning alone but changes its bytes. The mode is set
 * first so that the append also works on a read-only copy.
 */
const append = (file: string) => chmod(file, 0o700).then(() => appendFile(file, '\n'));
/**
 * Writes valid JSON with the other fields kept, so a refusal comes from the changed field and not
 * from a file that cannot be parsed.
 */
const edit = (changes: object) => async (file: string) =>
  writeFile(file, JSON.stringify({ ...JSON.parse(await readFile(file, 'utf8')), ...changes }));

test.each([
  ['a changed engine', /opencode\.mjs$/, append, 'runtime-incompatible'],
  [
    'an engine of another version of the application',
    /opencode-v.*json$/,
    edit({ desktop_version: '0.0.1' }),
    'runtime-incompatible',
  ],
  [
    'an engine outside the artifacts',
    /opencode-v.*json$/,
    edit({ artifact_relative_path: '../x' }),
    'runtime-incompatible',
  ],
  [
    'an engine from elsewhere',
    /opencode-v.*json$/,
    edit({ source_archive_url: 'https://evil.example/a.zip' }),
    'runtime-incompatible',
  ],
  ['a changed search tool', /\/rg$/, append, 'native-search-unavailable'],
  [
    'a search tool with an unknown manifest',
    /ripgrep-v.*json$/,
    edit({ skip: true }),
    'native-search-unavailable',
  ],
])('%s is never started', async (_what, name, change, code) => {
  const { engine, pids, copy } = await setUp();
  await change(copy(name));
  await expect(engine.startLocal(scope, never)).rejects.toMatchObject({ code });
  expect(engine.snapshot).toMatchObject({
    phase: 'degraded',
    reasonCode: code,
    executionPhase: 'unavailable',
  });
  // No spawned event at all: the refusal has to come before the launch, not from a process that
  // was started and then killed.
  expect(pids()).toEqual([]);
});
