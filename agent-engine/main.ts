// The agent engine as a program: started by the runtime, reached over loopback HTTP.
import path from 'node:path';
import process from 'node:process';
import { setFlagsFromString } from 'node:v8';
import { basicAuthorization } from '../main/support/bearer.ts';
import { LOOPBACK_HOST } from '../main/support/loopback-server.ts';
import { readConfiguration } from './configuration.ts';
import { Engine } from './engine.ts';
import { serveEngine } from './http/server.ts';
import { logFailure } from './log.ts';
import { readModelCatalogue } from './models/catalogue.ts';

const USAGE = `Usage: serve --hostname ${LOOPBACK_HOST} --port PORT --log-level ERROR --cors ORIGIN`;
const PARENT_CHECK_MS = 1_000;

function fail(message: string, code: number): never {
  process.stderr.write(`${message}\n`);
  process.exit(code);
}

function readArguments(words: readonly string[]): { port: number; corsOrigin: string } {
  const [port = '', corsOrigin = ''] = [words[4], words[8]];
  const expected = ['serve', '--hostname', LOOPBACK_HOST, '--port', port, '--log-level', 'ERROR', '--cors'];
  const isPort = /^[1-9]\d{0,4}$/.test(port) && Number(port) <= 65_535;
  if (words.length !== 9 || !isPort || expected.some((word, index) => word !== words[index])) fail(USAGE, 2);
  return { port: Number(port), corsOrigin };
}

function required(name: string): string {
  return process.env[name] || fail(`${name} is not set.`, 2);
}

async function start(): Promise<void> {
  const parent = process.ppid;
  const address = readArguments(process.argv.slice(2));
  const authorization = basicAuthorization(
    required('OPENCODE_SERVER_USERNAME'),
    required('OPENCODE_SERVER_PASSWORD'),
  );
  // Plugins start programs too, and those must not inherit it.
  delete process.env['OPENCODE_SERVER_PASSWORD'];

  const engine = new Engine({
    configuration: await readConfiguration(required('OPENCODE_CONFIG_DIR')),
    catalogue: await readModelCatalogue(process.env['OPENCODE_MODELS_PATH']),
    databasePath: required('OPENCODE_DB'),
    dataFolder: path.join(required('XDG_DATA_HOME'), 'opencode'),
    homeFolder: process.cwd(),
    webSearch: Boolean(process.env['OPENCODE_ENABLE_EXA']),
  });
  const server = await serveEngine(engine, { ...address, authorization });

  let stopping: Promise<never> | undefined;
  const stop = () => {
    stopping ??= engine
      .close()
      .catch((error: unknown) => logFailure('shutdown', error))
      .then(() => process.exit(0));
  };
  process.on('SIGTERM', stop).on('SIGINT', stop);
  // A runtime that was killed cannot ask its engine to end.
  setInterval(() => hasEnded(parent) && stop(), PARENT_CHECK_MS);
  // Nobody reads this if it was killed before its id was noted above.
  process.stdout.write(`opencode server listening on ${server.origin}\n`, (error) => error && stop());
}

function hasEnded(parent: number): boolean {
  try {
    // Windows keeps the parent's id after its death.
    return process.ppid !== parent || !process.kill(parent, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH';
  }
}

// Every model request leaves a copy of its chat as garbage, for which V8 would grow the heap by hundreds of megabytes.
setFlagsFromString('--semi-space-growth-factor=1');
setFlagsFromString('--heap-growing-percent=20');

// A plugin's forgotten promise, or a closed pipe, must not end every running chat.
process.on('unhandledRejection', (error) => logFailure('unhandled rejection', error));
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined);

start().catch((error: unknown) => {
  logFailure('start', error);
  process.exit(1);
});
