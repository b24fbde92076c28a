/*
 * Exercises the Office runtimes with real processes: the shared Python base and the chats'
 * environments on top of it, the Excel server that chats share, and the daemon that operates
 * programs. The artifacts are built once while the module loads and removed after all tests. The
 * tests with the real Python use one base root and depend on their order: the first builds the
 * base that the later ones damage, repair or run on.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { afterAll, describe, expect, onTestFinished, test } from 'vitest';
import { McpServers } from '../../agent-engine/instances/mcp.ts';
import type { EngineClient } from '../contracts/engine/plugin.ts';
import { linuxPlaces } from '../engine/policy-roots.ts';
import { enginePythonEnvironment } from '../engine/process/environment.ts';
import { removeSealedTree } from '../support/remove-tree.ts';
import { platform } from '../../tooling/artifacts.ts';
import { bundledCuaDriver } from './computer-driver.ts';
import { extractOfficeText } from './office-text.ts';
import { AppPythonBase } from './python-base.ts';
import { environmentPaths } from './python/paths.ts';
import { buildTestArtifacts, never } from './testing/python.ts';
import { ComputerRuntime, ExcelRuntime, SharedExcelServers } from './toolsets.ts';
import { Preparations, WorkspacePython } from './workspace-python.ts';

const { folder, at, runtime, artifactsDirectory } = await buildTestArtifacts();
afterAll(() => removeSealedTree(folder));

const root = at('bases');
/**
 * The folder name comes from `AppPythonBase` itself, so the tests look at the very folder in which
 * it builds.
 */
const base = environmentPaths(path.join(root, new AppPythonBase({ root }).folderName(runtime)), {
  ...runtime,
  system: 'darwin',
  uvBin: '',
});

/** One start of the application; returns what it did to the base. */
async function startApplication() {
  const events: object[] = [];
  // A new instance remembers nothing of earlier runs, so the outcome depends on what lies on disk.
  // Without `engines` there is no cleanup, and the first event is the one for the finished base.
  await new AppPythonBase({ root, onDiagnostic: ({ attributes }) => events.push(attributes) }).ready(runtime);
  return events[0];
}

function chatPython(name: string) {
  const variables = {
    PATH: process.env['PATH'],
    ...enginePythonEnvironment(runtime, base.environment, at('engine')),
  };
  // A chat does not build the base here; it insists that an earlier test has done so.
  const prepareAppBase = async () => expect(existsSync(base.interpreter)).toBe(true);
  return new WorkspacePython({
    directory: at(name),
    variables,
    preparations: new Preparations(),
    prepareAppBase,
  });
}

/** The engine's own MCP side for one folder. */
function engineFolder(name: string) {
  const directory = at(name);
  const servers = new McpServers(new Map(), directory);
  onTestFinished(() => servers.close());
  const configs: Record<string, unknown>[] = [];
  // Covers just the two client methods used here and passes them on to real MCP servers. Each
  // added configuration is recorded, so a test can tell how often a server was registered and with
  // what.
  const mcp = {
    status: async () => ({ data: await servers.statuses() }),
    async add({ body }: Parameters<EngineClient['mcp']['add']>[0]) {
      configs.push(body.config);
      await servers.add(body.name, body.config);
    },
  } as unknown as EngineClient['mcp'];
  const call = async (name: string, args = {}) => {
    const registry = await servers.connected();
    // Tests use a tool's plain name; the registry knows it under a runtime name, which is looked
    // up for each call because servers come and go.
    const { runtimeName = '' } = registry.tools().find(({ tool }) => tool.name === name) ?? {};
    return registry.call(runtimeName, args, never);
  };
  return { directory, client: { mcp }, externalPrefixes: [], configs, call };
}

describe('with the real Python', { timeout: 300_000 }, () => {
  test('the base is built once, and a chat runs the Office packages and the helper from an environment of its own', async () => {
    expect(await startApplication()).toMatchObject({ outcome: 'built' });
    const python = chatPython('first');
    // `ls` needs no Python, so no environment is prepared for it. Once `python a.py` has caused
    // that, even `ls` gets the same variables, as the last check of `env` shows.
    expect(await python.shellVariables('ls', {})).not.toHaveProperty('VIRTUAL_ENV');
    const env = await python.shellVariables('python a.py', {});
    // A file with the helper's name in the working folder. `-I` keeps that folder off Python's
    // search path, so the installed helper must answer and not this one.
    writeFileSync(path.join(at('first'), 'ostrel_office.py'), 'print("shadowed")');
    const shell = (line: string) =>
      execFileSync('/bin/sh', ['-c', line], { env, cwd: at('first'), encoding: 'utf8' });
    // The prefix is the chat's own environment while pandas is loaded from the base: the packages
    // are shared, the environment is not.
    expect(shell('python -c "import sys, pandas, docx, PIL.Image; print(sys.prefix, pandas.__file__)"')).toBe(
      `${env['VIRTUAL_ENV']} ${base.sitePackages}/pandas/__init__.py\n`,
    );
    expect(JSON.parse(shell('python -I -B -m ostrel_office check')).modules).toMatchObject({
      openpyxl: true,
    });
    expect(shell('pip --version')).toContain(base.sitePackages);
    expect(await python.shellVariables('ls', {})).toEqual(env);

    const helper = path.join(
      environmentPaths(env['VIRTUAL_ENV']!, { ...runtime, system: 'darwin', uvBin: '' }).sitePackages,
      'ostrel_office.py',
    );
    // The helper in the chat's environment becomes a link to a file in the chat's folder. The next
    // Python command has to notice this and refuse to run.
    rmSync(helper);
    symlinkSync(path.join(at('first'), 'ostrel_office.py'), helper);
    await expect(python.shellVariables('python a.py', {})).rejects.toThrow('Invalid Office helper file.');
  });

  test('a damaged base is repaired where a package owns the file, and otherwise rebuilt', async () => {
    // The first file belongs to a package, the second to none. Python reads `.pth` files in this
    // folder at startup, so a stray one could affect every chat.
    const [owned, added] = ['openpyxl/__init__.py', 'evil.pth'].map((name) =>
      path.join(base.sitePackages, name),
    ) as [string, string];
    const original = readFileSync(owned, 'utf8');
    expect(statSync(owned).mode & 0o777).toBe(0o444);
    writeFileSync(added, '');
    // Removing the stray file does not count as damage, so the outcome is still `checked`.
    expect(await startApplication()).toMatchObject({ outcome: 'checked', damagedFiles: 0 });
    expect(existsSync(added)).toBe(false);
    // The file is sealed as read-only, so its mode must change before it can be overwritten.
    chmodSync(owned, 0o600);
    writeFileSync(owned, 'broken');
    expect(await startApplication()).toMatchObject({ outcome: 'repaired', damagedFiles: 1 });
    expect(readFileSync(owned, 'utf8')).toBe(original);
    // A link, which the record does not hold.
    rmSync(base.interpreter);
    expect(await startApplication()).toMatchObject({ outcome: 'rebuilt', damagedFiles: 0 });
    expect(existsSync(base.interpreter)).toBe(true);
  });

  function excelChat(name: string, servers: SharedExcelServers, generation = 'one') {
    const engine = engineFolder(name);
    const interpreter = () => chatPython(name).officeInterpreter();
    const excel = new ExcelRuntime({ ...engine, servers, interpreter, generation });
    onTestFinished(() => excel.dispose());
    // Takes the latest configuration, so after a revival it gives the new server's address.
    return { ...engine, excel, url: () => String(engine.configs.at(-1)?.['url']) };
  }
  // Any HTTP status means that something is listening; a failed connection becomes `down`.
  const statusOf = (url: string) =>
    fetch(url, { method: 'POST' }).then(
      ({ status }) => status,
      () => 'down',
    );

  test('two chats share one Excel server, which outlives the first, is revived, and ends with the last', async () => {
    const servers = new SharedExcelServers();
    const [one, two, stranger] = [
      excelChat('one', servers),
      excelChat('two', servers),
      excelChat('three', servers, 'other'),
    ];
    // The first chat asks twice at once and must still register a single server. Its configuration
    // equals the second chat's, while the third, with another generation, gets a server of its
    // own.
    await Promise.all([one, one, two, stranger].map(({ excel }) => excel.ensure()));
    expect(one.configs).toEqual([two.configs[0]]);
    expect(stranger.url()).not.toBe(one.url());
    // The server is up, but turns away a request that carries no credentials.
    expect(await statusOf(one.url())).toBe(401);
    one.excel.dispose();

    const file = { path: path.join(two.directory, 'a.xlsx') };
    await two.call('create_workbook', file);
    // C1 is (2 + 3) * 2 = 10 and D1 divides it by zero, which is a result too: `#DIV/0!`.
    // `TODAY()` gets no result, so E1 alone is reported.
    const rows = [[2, 3, '=SUM(A1:B1)*2', '=C1/0', '=TODAY()']];
    expect((await two.call('write_range', { ...file, sheet: 'Sheet1', rows }))['structuredContent']).toEqual({
      written: 'A1:E1',
      formulas_without_results: { 'Sheet1!E1': 'cannot be calculated here' },
    });
    expect(extractOfficeText(readFileSync(file.path), 'spreadsheet')).toContain(
      '| 10 (=SUM(A1:B1)*2) | #DIV/0! (=C1/0) |',
    );

    const dead = two.url();
    // Linux lists the children of this thread here. The command line picks out the shared server,
    // and `SIGKILL` leaves it no chance to end in an orderly way.
    for (const pid of readFileSync('/proc/thread-self/children', 'utf8').match(/\d+/g) ?? [])
      if (readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('ostrel-shared'))
        process.kill(Number(pid), 'SIGKILL');
    // Repeated until the address changes, since a single call may come before the server's death
    // is noticed.
    await expect.poll(() => two.excel.revive().then(two.url), { timeout: 60_000 }).not.toBe(dead);
    // The values were saved in the file, so the new server reads them back, with null for the
    // formula without a result.
    expect((await two.call('read_range', { ...file, sheet: 'Sheet1' }))['structuredContent']).toMatchObject({
      rows: [[2, 3, 10, '#DIV/0!', null]],
      uncalculated: ['E1'],
    });
    two.excel.dispose();
    // The first chat let go earlier, so this was the last holder. The server may take a moment to
    // end, hence the poll.
    await expect.poll(() => statusOf(two.url()), { timeout: 20_000 }).toBe('down');
  });

  test('a chat that is stopped and closed while the Excel server starts leaves it to the one that still waits', async () => {
    const acquired = Promise.withResolvers<void>();
    let holders = 0;
    const servers = new (class extends SharedExcelServers {
      override acquire(interpreter: string, generation: string) {
        // Resolved at the second request. The waiting test continues only after this call has
        // returned, so both chats have asked for the server when the first one is stopped.
        if ((holders += 1) === 2) acquired.resolve();
        return super.acquire(interpreter, generation);
      }
    })();
    const [one, two] = [excelChat('one', servers), excelChat('two', servers)];
    const stop = new AbortController();
    const starts = Promise.allSettled([one.excel.ensure(stop.signal), two.excel.ensure()]);
    await acquired.promise;
    stop.abort('stopped');
    one.excel.dispose();
    // The stopped chat fails with its own abort reason and registers nothing, while the other
    // one's start goes through and its server answers.
    expect(await starts).toMatchObject([{ reason: 'stopped' }, { status: 'fulfilled' }]);
    expect([one.configs, await statusOf(two.url())]).toEqual([[], 401]);
  });
});

test('one daemon serves all who ask, sees no secret, and is replaced when its socket has gone', async () => {
  const options = {
    artifactsDirectory,
    userDataPath: at('data'),
    bundleId: 'app.test',
    hostEnvironment: { Path: '/bin', SECRET: 'x' },
  };
  // Where no driver is bundled for a target, the result is `undefined` and not an error.
  expect(bundledCuaDriver({ ...options, target: 'darwin-x64' })).toBeUndefined();
  const driver = bundledCuaDriver({ ...options, target: platform() })!;
  onTestFinished(() => driver.stop());
  // Two starts at the same time must give the same command, and with it the same socket.
  const [first, second] = await Promise.all([driver.start(never), driver.start(never)]);
  expect(second).toEqual(first);
  const socket = first.command[4]!;
  // Whoever connects to it operates the member's programs.
  expect(linuxPlaces(at('home')).session).toContain(path.join(socket, '../..'));
  const pid = readFileSync(path.join(socket, '../driver.pid'), 'utf8');
  // With the `s` flag the lookahead covers the whole environment, so `SECRET` may not occur
  // anywhere in it, while `Path` must arrive in the spelling it was given.
  expect(readFileSync(`/proc/${pid}/environ`, 'utf8')).toMatch(/^(?!.*SECRET).*Path=\/bin/s);

  const engine = engineFolder('computer');
  const computer = new ComputerRuntime(engine, () => driver.start(never));
  await computer.ensure();
  // A second call with a living daemon adds no configuration. That is why the count below is 2
  // after three calls: one for the first daemon and one for its replacement.
  await computer.ensure();
  expect((await engine.call('click'))['structuredContent']).toMatchObject({ effect: 'refused' });
  // The process still runs but can no longer be reached. The next `ensure` has to start another
  // daemon and also clear away the old process and the directory of its socket.
  rmSync(socket);
  await computer.ensure();
  expect(engine.configs).toHaveLength(2);
  expect([`/proc/${pid}`, path.dirname(socket)].filter((place) => existsSync(place))).toEqual([]);
  expect((await engine.call('health_report'))['structuredContent']).toMatchObject({
    can_operate_apps: false,
  });
});
