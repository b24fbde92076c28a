/*
 * Drives the real supervisor against engines scripted in memory, whose health a loopback server
 * answers over HTTP. Each launch creates one engine with its own server, and a script then decides
 * what that engine says or does. The supervisor's deadlines become callbacks in a set and pass
 * only when expire is called, so no test has to wait for them.
 */
import { PassThrough } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import type { ProcessExit } from '../../support/child-process.ts';
import { LoopbackServer, sendJson } from '../../support/loopback-server.ts';
import { never } from '../testing/folders.ts';
import { launchFixture } from '../testing/launch.ts';
import { OpenCodeSidecarSupervisor, type SidecarEvent } from './supervisor.ts';

const READY = 'opencode server listening on ';

/** An engine that answers health on the port it was given, and otherwise does what the test says. */
class ScriptedEngine {
  readonly child = { pid: 1, stdout: new PassThrough(), stderr: new PassThrough() };
  readonly #exit = Promise.withResolvers<ProcessExit>();
  readonly exited = this.#exit.promise;
  readonly requests: ('polite' | 'forced')[] = [];
  health: unknown = { healthy: true, version: '1.18.23' };
  /**
   * The kinds of request that end the engine; an empty list makes a process that survives its
   * kill.
   */
  obeys: readonly string[] = ['polite', 'forced'];
  origin = '';

  exit(code: number | null, signal: NodeJS.Signals | null = null): void {
    this.#exit.resolve({ code, signal });
  }

  announce(address = this.origin): void {
    this.child.stdout.write(`${READY}${address}\r\n`);
  }

  /**
   * Notes the request and resolves even if the engine does not obey, since a real terminate
   * resolves on telling and not on exit.
   */
  async terminate(force: boolean): Promise<void> {
    const request = force ? 'forced' : 'polite';
    this.requests.push(request);
    if (this.obeys.includes(request)) this.exit(null, force ? 'SIGKILL' : 'SIGTERM');
  }
}

async function setUp(
  script: (engine: ScriptedEngine, expire: () => void) => void = (engine) => engine.announce(),
) {
  const { options } = await launchFixture();
  const engines: ScriptedEngine[] = [];
  const events: SidecarEvent[] = [];
  const timers = new Set<() => void>();
  // Copied first, because a callback may remove timers from the set while it runs.
  const expire = () => Array.from(timers).forEach((callback) => callback());
  const supervisor = new OpenCodeSidecarSupervisor({
    record: (event) => events.push(event),
    scheduler: { schedule: (_delay, callback) => (timers.add(callback), () => void timers.delete(callback)) },
    launcher: {
      async launch({ arguments: words }) {
        const engine = new ScriptedEngine();
        // The fifth engine argument is the port that the supervisor chose, so the health request
        // reaches this server.
        const server = await LoopbackServer.start({
          port: Number(words[4]),
          handle: ({ response }) => sendJson(response, 200, engine.health),
        });
        onTestFinished(() => server.close());
        engine.origin = server.origin;
        engines.push(engine);
        // Runs after the launch has been returned and the supervisor has set its deadline and its
        // readers, so that expire finds a timer to fire.
        setImmediate(script, engine, expire);
        return engine;
      },
    },
  });
  return {
    supervisor,
    engines,
    events,
    expire,
    options,
    start: async (signal = never) => supervisor.start(await options(), signal),
  };
}

const withHealth = (health: unknown) => (engine: ScriptedEngine) => {
  engine.health = health;
  engine.announce();
};

// The last row sends 16,384 letters, which the JSON quotes bring to at least 16,386 bytes, over
// the limit of 16,384. The 70,000 characters likewise exceed the 65,536 that readiness output may
// hold.
test.each<[string, Parameters<typeof setUp>[0]]>([
  ['exited before readiness (exit code 1)', (engine) => engine.exit(1)],
  ['announced an unexpected port', (engine) => engine.announce('http://127.0.0.1:9')],
  ['is not strict loopback', (engine) => engine.announce(engine.origin.replace('127.0.0.1', 'localhost'))],
  ['is not strict loopback', (engine) => engine.announce(`${engine.origin}/path`)],
  ['invalid readiness endpoint', (engine) => engine.announce('soon')],
  ['readiness output exceeded its limit', (engine) => engine.child.stdout.write('x'.repeat(70_000))],
  ['startup timed out', (_engine, expire) => expire()],
  ['compatibility check failed', withHealth({ healthy: true, version: '1.18.24' })],
  ['invalid health response', withHealth({ healthy: true, version: '1.18.23', more: 1 })],
  ['health response exceeded its limit', withHealth('x'.repeat(16_384))],
])('a start that fails with "%s" kills the process and leaves no connection', async (message, script) => {
  const { supervisor, engines, start } = await setUp(script);
  await expect(start()).rejects.toThrow(message);
  expect([supervisor.state, supervisor.connection]).toEqual(['degraded', null]);
  expect(engines[0]?.requests).toContain('forced');
});

test("a cancelled start fails with its caller's reason", async () => {
  const caller = new AbortController();
  // The reason is a plain string, so the test can tell that it comes back as given and not wrapped
  // in a startup error.
  const { start, events } = await setUp(() => caller.abort('signed out'));
  await expect(start(caller.signal)).rejects.toBe('signed out');
  expect(events.find(({ event }) => event === 'startup-failed')?.detail).toMatchObject({
    cancelled: true,
    timedOut: false,
  });
});

test('output is read on after a bad line, and neither it nor the password is recorded', async () => {
  const { start, engines, events } = await setUp();
  const { password } = await start();
  const { stdout, stderr } = engines[0]!.child;
  stderr.write(`EACCES /home/ann ${password}`);
  stdout.write(`${READY}nonsense\n`);
  // A write calls back once the stream has taken it, which stops when nobody reads and the buffers
  // are full. Getting through 50 writes shows that stdout is still drained.
  for (let line = 0; line < 50; line += 1)
    await new Promise((resolve) => stdout.write('y'.repeat(70_000), resolve));
  expect(events.at(-1)?.detail).toMatchObject({ category: 'filesystem-access' });
  expect(JSON.stringify(events)).not.toMatch(new RegExp(`${password}|/home/ann`));
});

test('a crash degrades, the budget allows one restart, and a refused one leaves the running engine alone', async () => {
  const { supervisor, engines, start, options } = await setUp();
  const first = await start();
  engines[0]?.exit(null, 'SIGSEGV');
  await expect.poll(() => supervisor.state).toBe('degraded');
  const second = await supervisor.restart(await options(), never);
  expect(second.password).not.toBe(first.password);
  // Refused before the stop inside restart, so the second engine keeps running.
  await expect(supervisor.restart(await options(), never)).rejects.toThrow('budget is exhausted');
  await expect(start()).rejects.toThrow('Cannot start sidecar while it is ready');
  expect(supervisor.connection).toBe(second);
});

test('a stop during a start wins', async () => {
  const { supervisor, start, engines } = await setUp(() => undefined);
  // Catching at once keeps the rejection handled while the test awaits the stop.
  const starting = start().catch(String);
  await expect.poll(() => engines).toHaveLength(1);
  await supervisor.stop(never, 'scope-deactivated');
  expect(await starting).toContain('exited before readiness (SIGTERM)');
  expect(supervisor.state).toBe('stopped');
});

test('a process that outlives its kill holds up no stop, and is tried again at shutdown', async () => {
  const { supervisor, engines, events, start, expire } = await setUp();
  await start();
  const engine = engines[0]!;
  engine.obeys = [];
  // The aborted signal cuts the polite stage short, so the kill follows without a call to expire.
  const stopping = supervisor.stop(AbortSignal.abort(), 'configuration-rotation');
  await expect.poll(() => engine.requests).toEqual(['polite', 'forced']);
  // Ends the deadline of the kill, the only way out while the engine obeys nothing.
  expire();
  await stopping;
  expect(supervisor.state).toBe('stopped');
  expect(events.find(({ event }) => event === 'stop-abandoned')?.detail).toMatchObject({ stage: 'exit' });
  engine.obeys = ['forced'];
  await supervisor.stop(never, 'shutdown');
  expect(await engine.exited).toMatchObject({ signal: 'SIGKILL' });
});
