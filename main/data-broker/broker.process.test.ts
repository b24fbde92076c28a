/*
 * Tests the data broker through the `ostrel-data` command, with some direct HTTP requests, and
 * then the launcher script. Most tests call setUp with their payloads and read the exit code,
 * stdout and stderr that `run` returns. The `world` object holds the clock and the cache access
 * that the broker uses, so a test changes it to let time pass or to swap the data beneath an open
 * session. One test compares a projection in files with the cache.
 */
import { rgPath } from '@vscode/ripgrep';
import { chmod, readdir, readFile, mkdir, rename, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test } from 'vitest';
import { scratchFolder } from '../engine/testing/folders.ts';
import { AgentProjection } from '../local-data/projection/publisher.ts';
import { CacheFixture, scope } from '../local-data/testing/cache-fixture.ts';
import { runProcess } from '../support/child-process.ts';
import { runOstrelDataCli } from '../tools/ostrel-data/command.ts';
import { materializeDesktopAgentDataTool } from './launcher.ts';
import { DesktopAgentDataRuntime, OSTREL_PROJECTION_COLLECTIONS } from './runtime.ts';
import { never, publish, startBroker, type Payloads } from './testing/broker.ts';

/**
 * The oddities serve the tests: a NUL inside a description, a `-x` that looks like an option, and
 * a comment whose body is blank.
 */
const RECORDS = {
  tasks: [
    { title: 'Order paper', status: 'not_started', description: 'Two\0 boxes\nof A4 -x' },
    { title: 'Call Ann', description: 'About the paper' },
  ],
  task_comments: [{ task_id: 'r0000', body: ' ' }],
};
const task = (number: number) => `ostrel://task/r${String(number).padStart(4, '0')}@revision-1`;
const tasks = (count: number, more: object = {}) => ({
  tasks: Array.from({ length: count }, () => ({ title: 'Same', ...more })),
});
/**
 * Cuts off the empty piece behind the final newline: `a\nb\n` gives `a` and `b`. Text that doesn't
 * end in a newline would lose its last line.
 */
const lines = (text: string) => text.split('\n').slice(0, -1);

/**
 * Registers the stop with the test, so the broker also ends when an expectation fails.
 */
async function setUp(payloads: Payloads = RECORDS) {
  const broker = await startBroker(payloads);
  onTestFinished(() => broker.runtime.stop());
  return broker;
}

test('each match names the record and the line that a read shows, also behind a NUL', async () => {
  const { run } = await setUp();
  const found = await run('grep', 'PAPER', '--ignore-case');
  // Ripgrep treats a file with a NUL as binary by default, so the first record shows that its
  // match still comes out as a numbered line.
  expect(lines(found.stdout)).toEqual([`${task(0)}:1:# Order paper`, `${task(1)}:10:About the paper`]);
  expect(lines((await run('read', task(1))).stdout)[9]).toBe('About the paper');
  // A pattern with a leading dash must arrive as text and not as an option.
  expect(await run('grep', '--fixed-strings', '-x')).toMatchObject({ exitCode: 0 });
  // Exit code 1 means that nothing matched; failures give 2.
  expect(await run('grep', '--type', 'workflow', 'paper')).toMatchObject({ exitCode: 1, stdout: '' });
  expect((await run('status')).stdout).toMatch(
    /^state: complete\nsnapshot_revision: \w{64}\ngeneration: sqlite-\w+\ncreated_at: 2026/,
  );
});

test('a comment without words is listed, and a malformed record costs only itself', async () => {
  const whole = await (await setUp()).run('list');
  expect(lines(whole.stdout)).toEqual(['ostrel://task_comment/r0000@revision-1', task(1), task(0)]);
  expect(whole.stderr).not.toContain('truncated');

  // The blank title spoils the first record. The second is still listed and found, `truncated`
  // tells that the answer is not whole, and only reading the spoiled record itself fails.
  const { run } = await setUp({ tasks: [{ title: ' ' }, { title: 'Sound' }] });
  expect(await run('list')).toMatchObject({
    stdout: `${task(1)}\n`,
    stderr: expect.stringContaining('truncated'),
  });
  expect(await run('grep', 'Sound')).toMatchObject({
    exitCode: 0,
    stderr: expect.stringContaining('truncated'),
  });
  expect((await run('read', task(0))).stderr).toContain('could not complete');
});

test('the records that changed last are listed', async () => {
  const { stdout } = await (await setUp(tasks(201))).run('list');
  // A list holds 200 records, so one of the 201 has to go, and it must be the first.
  expect([stdout.includes(task(200)), stdout.includes(task(0))]).toEqual([true, false]);
});

// The columns after the name are the payloads, the command, the number of lines expected and
// whether the answer says it is truncated. The pairs at 200 and 201 fix the limit exactly: a full
// answer is not called truncated. In the last case each `€` is three bytes in UTF-8, so one
// description has 21,000 bytes, and the answer stops at 15 lines although 20 records match.
test.each([
  ['200 records', tasks(200), ['list'], 200, false],
  ['201 records', tasks(201), ['list'], 200, true],
  ['matches in 101 records', tasks(101), ['grep', 'Same'], 100, true],
  ['200 matches', tasks(1, { description: 'hit\n'.repeat(200) }), ['grep', 'hit'], 200, false],
  ['201 matches', tasks(1, { description: 'hit\n'.repeat(201) }), ['grep', 'hit'], 200, true],
  ['long lines', tasks(20, { description: '€'.repeat(7000) }), ['grep', '^€'], 15, true],
])('%s are answered within the bounds', async (_what, payloads, words, count, truncated) => {
  const { stdout, stderr } = await (await setUp(payloads)).run(...words);
  expect([lines(stdout).length, stderr.includes('truncated')]).toEqual([count, truncated]);
  // A cut in the middle of a three-byte `€` would decode to this replacement character.
  expect(stdout).not.toContain('\uFFFD');
});

test('a search that cannot read everything says that a type helps, and not another pattern', async () => {
  // The 140 comments hold 35,000,000 characters together, more than one search reads. With `--type
  // task` they are left out, and the answer is whole again.
  const comment = { task_id: 'r0000', body: 'x'.repeat(250_000) };
  const { run } = await setUp({ ...tasks(1), task_comments: Array.from({ length: 140 }, () => comment) });
  const { stdout, stderr } = await run('grep', 'Same');
  expect(lines(stdout)).toHaveLength(1);
  expect(stderr).toContain('only a part was. Search the rest with --type.');
  expect(stderr).not.toContain('refine');
  expect((await run('grep', '--type', 'task', 'Same')).stderr).not.toContain('part');
});

// Plain strings need only occur in stderr, while the patterns that end in `$` also show that no
// usage text follows. `r%30000` would decode to the existing `r0000`; it is refused, so a record
// has one spelling.
test.each([
  [[], 'is invalid.\nUsage:'],
  [['grep', '--ignore-case', '--ignore-case', 'a'], 'is invalid.\nUsage:'],
  [['grep', 'a', 'b'], 'is invalid.\nUsage:'],
  [['grep', '--pre=sh'], 'is invalid.\nUsage:'],
  [['grep', '('], 'is invalid'],
  [['list', '--type', '../x'], /is invalid.\n$/],
  [['read', 'ostrel://task/r%30000@revision-1'], /is invalid.\n$/],
  [['read', 'ostrel://task/r0000@revision-2'], 'was not found'],
])('ostrel-data %j fails and says why', async (words, message) => {
  const { exitCode, stdout, stderr } = await (await setUp()).run(...words);
  expect([exitCode, stdout]).toEqual([2, '']);
  expect(stderr).toMatch(message);
});

test('a capability reads one snapshot of one scope, for a limited time', async () => {
  const { run, runtime, fixture, world, session } = await setUp();
  const outcome = async () => (await run('list')).stderr;
  // Publishing again doesn't move the open session to the new data: it has to be refreshed before
  // it answers.
  publish(fixture, tasks(1), 'second');
  expect(await outcome()).toContain('Local data changed');
  await runtime.refreshSession(session());
  expect(await outcome()).toContain('(complete)');

  // The clock is in milliseconds, so this is 15 minutes.
  world.time = 900_000;
  expect(await outcome()).toContain('expired');
  // Renewal returns the new end: 900,000 now plus another 900,000.
  expect(await runtime.renewSession(session())).toBe(1_800_000);
  expect(await outcome()).toContain('(complete)');

  const { access } = world;
  // The scope no longer fits the cached data. Listing fails, but `status` still answers and gives
  // the reason.
  world.access = { cache: fixture.cache, scope: { ...scope, organizationId: scope.accountId } };
  expect(await outcome()).toContain('unavailable');
  expect((await run('status')).stdout).toContain('state: stale\nreason: corrupt\n');
  world.access = access;
  // Opening the session again ends the capability that `run` still holds.
  await runtime.openSession(session());
  expect(await outcome()).toContain('revoked');
});

test('a search during which the data changes gives no mixed answer', async () => {
  const { run, fixture, world } = await setUp(tasks(300));
  const { access } = world;
  let asked = 0;
  Object.defineProperty(world, 'access', {
    get() {
      // Counting starts after setup, so the new data arrives at the fourth time that the search
      // asks for access. The number depends on how often the broker asks; if that changes, the
      // publish may no longer fall within the search.
      if (++asked === 4) publish(fixture, tasks(1), 'second');
      return access;
    },
  });
  // The matches from before the change must not be printed, hence the empty stdout.
  expect(await run('grep', 'Same')).toMatchObject({
    stdout: '',
    stderr: expect.stringContaining('Local data changed'),
  });
});

// Each case departs from a valid request in the parts it names, and the empty one is the valid
// request. The body of 16,385 bytes is one more than 16 KiB. The 401 case also sends an incomplete
// body, which shows that the capability is judged first.
test.each([
  [404, { path: 'v1/query/' }],
  [400, { headers: { 'content-type': 'text/plain' } }],
  [413, { body: ' '.repeat(16_385) }],
  [401, { headers: { authorization: `Bearer odb1_${'a'.repeat(43)}` }, body: '{}' }],
  [400, { body: '{"schemaVersion":1,"operation":"status","more":1}' }],
  [200, {}],
])(
  'the server answers %i to %j',
  async (status, request: { path?: string; headers?: object; body?: string }) => {
    const { OSTREL_DATA_BROKER_ORIGIN: origin, OSTREL_DATA_CAPABILITY: token } = (await setUp()).environment;
    // The path is appended without a slash, so the origin has to end in one.
    const response = await fetch(origin + (request.path ?? 'v1/query'), {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json', ...request.headers },
      body: request.body ?? '{"schemaVersion":1,"operation":"status"}',
    });
    expect([response.status, await response.json()]).toMatchObject([status, { ok: status === 200 }]);
  },
);

test('the command sends its capability nowhere but to this computer', async () => {
  const { environment } = await setUp();
  // Only the origin differs from a working environment, so the refusal is due to the host.
  const elsewhere = { ...environment, OSTREL_DATA_BROKER_ORIGIN: 'http://evil.example/' };
  expect((await runOstrelDataCli(['status'], elsewhere, never)).stderr).toContain('is invalid');
});

test('a projection in files answers as the cache does, and not at all once it was tampered with', async () => {
  const root = await scratchFolder();
  const fixture = new CacheFixture();
  publish(fixture, RECORDS);
  const files = new AgentProjection({
    root,
    files: OSTREL_PROJECTION_COLLECTIONS,
    createId: () => 'g1',
    now: Date.now,
  });
  const projection = await files.publish(
    { cache: fixture.cache, scope },
    fixture.cache.activeGeneration(scope)!,
    never,
  );
  // The command is called within this process below, so its path is never run.
  const runtime = new DesktopAgentDataRuntime({
    projectionRoot: root,
    ripgrepExecutablePath: rgPath,
    cliCommand: ['/unused'],
  });
  await runtime.start(never);
  onTestFinished(() => runtime.stop());
  const { environment } = await runtime.openSession({ scope, localSessionId: 'engine-1', projection });
  const run = (...words: string[]) => runOstrelDataCli(words, environment, never);
  const cached = await setUp();
  // Both sides are sorted because only the content has to agree, not the order.
  for (const words of [['list'], ['grep', 'paper'], ['read', task(0)]]) {
    expect(lines((await run(...words)).stdout).toSorted()).toEqual(
      lines((await cached.run(...words)).stdout).toSorted(),
    );
  }

  // The entry knows only the end of its path, so the file is looked up by that suffix.
  const { relativePath } = projection.entries.find(({ logicalUri }) => logicalUri === task(0))!;
  const file = path.join(
    root,
    (await readdir(root, { recursive: true })).find((name) => name.endsWith(relativePath))!,
  );
  await chmod(file, 0o600);
  // `Order` and `Erase` are equally long, so the size of the file stays the same and only its
  // content gives the change away.
  await writeFile(file, (await readFile(file, 'utf8')).replace('Order', 'Erase'));
  for (const words of [
    ['grep', 'paper'],
    ['read', task(0)],
  ])
    expect((await run(...words)).stderr).toContain('integrity');
  // The old path still leads to the files, but now through a symbolic link, and `list` has to fail
  // on that.
  await rename(path.join(root, 'accounts'), path.join(root, 'moved'));
  await symlink('moved', path.join(root, 'accounts'));
  expect((await run('list')).stderr).toContain('integrity');
});

test('the launcher passes any argument on, whatever its paths hold', async () => {
  // The quote, dollar sign, spaces and percent sign mean something to a shell or a batch file, and
  // the accented letter is outside ASCII.
  const folder = path.join(await scratchFolder(), `José's $HOME 100%`);
  const entryPath = path.join(folder, 'app', 'entry.js');
  await mkdir(path.dirname(entryPath), { recursive: true });
  await writeFile(entryPath, 'console.log(JSON.stringify(process.argv.slice(2)))');
  const options = {
    shellExecutablePath: process.execPath,
    entryPath,
    rootDirectory: path.join(folder, 'tools'),
    signal: never,
  };

  const {
    command: [launcher = ''],
  } = await materializeDesktopAgentDataTool({ ...options, platform: 'darwin' });
  // The empty word must survive too, which it would not without quotes around the arguments.
  const words = ['a b', `"'`, '$(id)', ''];
  expect(
    JSON.parse((await runProcess(launcher, words, { env: {}, timeoutMs: 60_000 })).stdout.toString()),
  ).toEqual(words);

  const {
    command: [batch = ''],
  } = await materializeDesktopAgentDataTool({ ...options, platform: 'win32' });
  // The batch file is only read, not run. The accented folder makes its path relative: from
  // `tools` to `app/entry.js`.
  expect(await readFile(batch, 'utf8')).toContain('"%~dp0../app/entry.js" %*\r\n');
});
