// npm start [-- ARGUMENT …]: builds the page, starts the local backend and opens the product window.
import { type ChildProcess, spawn } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { RELAUNCH_MESSAGE, RELAUNCHED } from '../../platform/host/life.ts';
import { askInstance } from '../../platform/host/local-socket.ts';
import { readApplicationFacts } from '../../platform/host/system.ts';
import { RUNTIME_FLAGS } from '../../main/support/child-process.ts';
import { BackendFolderInUseError } from '../../standins/backend/folder-lock.ts';
import { type Backend, DEVELOPMENT_PORTS, startBackend } from '../../standins/backend/main.ts';
import { runtimeSettings } from '../../standins/backend/settings.ts';
import {
  readUpstream,
  type Upstream,
  UPSTREAM_VARIABLES,
  UpstreamSettingsError,
} from '../../standins/gateway/upstream.ts';
import { UpdateFeedServer } from '../../standins/update-feed/feed.ts';
import { publishPlanTools } from '../../standins/update-feed/plan-tools.ts';
import { buildDevelopment, MAIN_ENTRY, OUTPUT } from '../build.ts';
import { CommandError, runCommand } from '../command.ts';
import { assertDisplayAnswers } from '../display.ts';
import { dataFolder, TEST_DATA_FOLDER } from '../running.ts';
import { relayAsSentences } from '../runtime-output.ts';
import { ROOT } from '../tool.ts';
import { publishVoiceModel } from '../voice-model.ts';

const PICTURE_PATIENCE_MS = 60_000;

const say = (text: string) => process.stdout.write(`${text}\n`);
const ask = (request: object) => askInstance(dataFolder(), request, 0);

/** As it can be typed from the checkout. */
function shown(file: string): string {
  // A file outside the checkout gives a path that begins with `..` and is shown as it came;
  // `window.png` in the folder `out` of the checkout becomes `out/window.png`.
  const way = path.relative(ROOT, file);
  return way.startsWith('..') ? file : way;
}

/** Takes the settings out of the environment: the model's key is for the gateway alone. */
function takeUpstream(): Upstream | undefined {
  try {
    return readUpstream(process.env);
  } catch (error) {
    throw error instanceof UpstreamSettingsError ? new CommandError(error.message) : error;
  } finally {
    // Runs once the settings are read, whether that succeeded or threw. The runtime is later
    // started with a copy of `process.env`, so a variable left here would reach it; for the same
    // reason this function must be called before that copy is made.
    for (const name of UPSTREAM_VARIABLES) delete process.env[name];
  }
}

/** The backend of a plain start keeps its address, so that links and sessions last; others take what is free. */
async function startLocalBackend(upstream: Upstream | undefined): Promise<Backend> {
  const backend = await startBackend(
    TEST_DATA_FOLDER === undefined
      ? {
          dataFolder: path.join(OUTPUT, 'backend'),
          ports: DEVELOPMENT_PORTS,
          upstream,
          dueWork: true,
          warehouse: true,
          mail: true,
        }
      : { dataFolder: `${TEST_DATA_FOLDER}.backend`, upstream, dueWork: true, warehouse: true, mail: true },
  ).catch((error: unknown) => {
    // Only a folder in use becomes a plain message for the user; other errors pass on unchanged.
    throw error instanceof BackendFolderInUseError ? new CommandError(error.message) : error;
  });
  say(`The local backend answers at ${backend.origin}.`);
  say(`Sign in as ${backend.members.map(({ email }) => email).join(', ')}.`);
  say(`Their password stands in ${shown(backend.passwordFile ?? '')}.`);
  say(`Practice services for connectors, and proposed connectors: ${backend.webOrigin}/connectors`);
  say(
    upstream
      ? `Chats are answered by ${upstream.name} at ${new URL(upstream.url).origin}.`
      : 'Chats are answered by a practice model; set OSTREL_MODEL_URL and OSTREL_MODEL_NAME for a real one.',
  );
  return backend;
}

/** It offers the version that runs, so the runtime finds itself up to date. */
function startLocalFeed(): Promise<UpdateFeedServer> {
  // The folder in which the backend keeps its data, so a test's certificate stays apart from that
  // of a plain start.
  const folder =
    TEST_DATA_FOLDER === undefined ? path.join(OUTPUT, 'backend') : `${TEST_DATA_FOLDER}.backend`;
  return UpdateFeedServer.start(
    readApplicationFacts(ROOT).version,
    path.join(folder, 'feed-certificate.pem'),
  );
}

/** Runs the runtime, and the next one when it asks for that. It ends in good order when it is told to. */
async function run(
  words: readonly string[],
  env: NodeJS.ProcessEnv,
  started: (child: ChildProcess) => void,
): Promise<number> {
  // The first child gets the environment as given, each later one also carries `RELAUNCHED`. The
  // loop has no condition of its own: it ends when a child exits without having asked for another,
  // or when one cannot be started.
  for (let more: NodeJS.ProcessEnv = {}; ; more = { [RELAUNCHED]: '1' }) {
    const child = spawn(process.execPath, [...RUNTIME_FLAGS, path.join(ROOT, MAIN_ENTRY), ...words], {
      cwd: ROOT,
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      env: { ...env, ...more },
    });
    if (child.stdout) relayAsSentences(child.stdout, process.stdout);
    if (child.stderr) relayAsSentences(child.stderr, process.stderr);
    started(child);
    let again = false;
    // Once asked for, a relaunch stands: later messages cannot take it back, and the exit code of
    // this child is then ignored. The message arrives over the `ipc` channel opened in `stdio`.
    child.on('message', (message) => (again ||= message === RELAUNCH_MESSAGE));
    const code = await new Promise<number>((resolve, reject) => {
      child.on('error', reject);
      // A child that was ended by a signal has no exit code and counts as 1.
      child.on('exit', (given) => resolve(given ?? 1));
    });
    if (!again) return code;
  }
}

/** Without a display the window can still be looked at. */
async function drawWindow(child: ChildProcess): Promise<void> {
  const file = TEST_DATA_FOLDER === undefined ? path.join(OUTPUT, 'window.png') : `${TEST_DATA_FOLDER}.png`;
  const deadline = performance.now() + PICTURE_PATIENCE_MS;
  // Both fields are needed: a child ended by a signal keeps `exitCode` at null and sets
  // `signalCode` instead.
  while (child.exitCode === null && child.signalCode === null && performance.now() < deadline) {
    await wait(500);
    try {
      const windows = (await ask({ command: 'windows' })) as readonly { visible: boolean }[];
      if (!windows.some(({ visible }) => visible)) continue;
      // A visible window may still be blank, so the picture waits for a button inside `main`.
      // Until there is one, the loop goes round again, half a second later.
      const parameters = { expression: "Boolean(document.querySelector('main button'))" };
      const drawn = await ask({ command: 'page', method: 'Runtime.evaluate', parameters });
      if ((drawn as { result: { value?: boolean } }).result.value !== true) continue;
      const picture = await ask({ command: 'page', method: 'Page.captureScreenshot', parameters: {} });
      await writeFile(file, (picture as { data: string }).data, 'base64');
      say(`A picture of the window is in ${shown(file)}.`);
      return;
    } catch {
      // The runtime or its page is still starting.
    }
  }
}

await runCommand(async (words, { beforeEnd }) => {
  const upstream = takeUpstream();
  // Comes before the build, so that a wrong DISPLAY is reported without waiting for it.
  await assertDisplayAnswers(process.env);
  await buildDevelopment();
  const { env } = process;
  // A question that fails counts as no running instance. It must be asked before `run`, because
  // the runtime started there could answer it as well.
  const runs = await ask({ command: 'life' }).then(Boolean, () => false);
  if (runs) say('Ostrel runs already and comes to the front.');
  const given = Boolean(env['SUPABASE_URL'] && env['SUPABASE_PUBLISHABLE_KEY']);
  // Another backend is started only when no instance runs and the environment does not name one
  // with both variables; one variable alone is not enough. Without a backend there is no feed
  // either, and the runtime gets the environment unchanged.
  const backend = runs || given ? null : await startLocalBackend(upstream);
  const feed = backend && (await startLocalFeed());
  if (feed) publishVoiceModel(feed);

  say(`The log is written to ${shown(path.join(dataFolder(), 'logs'))}.`);

  let current: ChildProcess | null = null;
  const headless = !env['DISPLAY'] && !env['WAYLAND_DISPLAY'];
  // Not awaited yet, because the signal handlers and `beforeEnd` below must be in place while the
  // runtime runs. In the environment the later entries win, so the settings of the local backend
  // and feed replace inherited ones of the same name.
  const ended = run(
    words,
    {
      ...env,
      ...(backend !== null && runtimeSettings(backend)),
      ...feed?.settings,
      ...(backend && feed && publishPlanTools(feed, backend)),
    },
    (child) => {
      // `current` is null only for the first child, so a relaunch neither repeats the message nor
      // starts a second picture. The drawing is not awaited, as it must not hold up the runtime.
      if (current === null && headless && !runs) {
        say('There is no display: Ostrel runs without one.');
        void drawWindow(child);
      }
      current = child;
    },
  );
  // These handlers replace the default, which would end this process at once. The signal goes to
  // the newest child instead, and its exit lets the code below close the backend and the feed.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => current?.kill(signal));
  }
  beforeEnd(() => {
    // The promise handed back settles only when the runtime has ended, not when the signal is
    // sent.
    current?.kill('SIGTERM');
    return ended;
  });
  const code = await ended;
  // Closed only after the last child has exited, so that the runtime still has both while it ends.
  await Promise.all([backend?.close(), feed?.close()]);
  return code;
});
