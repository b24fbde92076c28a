// A packed copy outside the repository, used with real keys and mouse and no switch that members' builds lack.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, cpSync, globSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect } from 'node:net';
import path from 'node:path';
import process from 'node:process';
import { pipeline } from 'node:stream';
import { createServer } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { pdfOf } from '../main/media/testing/documents.ts';
import { testFolder } from '../main/support/testing/folder.ts';
import { startDisplay } from '../platform/testing/display.ts';
import { BackendControl } from '../standins/backend/control/listener.ts';
import { type Backend, startBackend } from '../standins/backend/main.ts';
import { createLoopbackCertificate } from '../standins/update-feed/certificate.ts';
import { buildPacked, RESOURCES } from '../tooling/build.ts';
import { memberEnvironment } from '../tooling/packed-run.ts';
import { Screen } from './testing/screen.ts';

/** A packed build speaks only HTTPS. Returns the backend's address there. */
async function behindTls(backend: Backend, certificateFile: string): Promise<string> {
  // Node reads NODE_EXTRA_CA_CERTS once, when a process starts, and takes a path. So the
  // certificate has to be on disk before the runtime is spawned.
  const certificate = createLoopbackCertificate();
  writeFileSync(certificateFile, certificate.cert);
  const port = Number(new URL(backend.origin).port);
  // TLS ends here. What the client sends is piped on to the backend's plain port, and the reply is
  // piped back into the same socket. The empty callback takes the error of a dropped connection,
  // which would otherwise surface outside the test.
  const server = createServer(certificate, (socket) =>
    pipeline(socket, connect(port, '127.0.0.1'), socket, () => undefined),
  );
  // Port 0 lets the system choose a free port, so the address can be read only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test(
  'a member signs in, and an agent writes a file, runs a script and converts a document',
  { timeout: 600_000 },
  async () => {
    await buildPacked();
    const home = testFolder();
    const backend = await startBackend({ control: true });
    const control = new BackendControl(backend.control!);
    const certificateFile = path.join(home, 'certificate.pem');
    const address = await behindTls(backend, certificateFile);

    const installation = path.join(home, 'Ostrel.app');
    const executable = path.join(installation, 'ostrel');
    cpSync(RESOURCES, installation, { recursive: true });
    // The installation gets a copy of the Node binary that runs this test, and that copy is what
    // starts entry.js below.
    copyFileSync(process.execPath, executable);
    const configuration = {
      SUPABASE_URL: address,
      SUPABASE_PUBLISHABLE_KEY: backend.publishableKey,
      OSTREL_INFERENCE_GATEWAY_URL: address,
      OSTREL_DESKTOP_BUILD_FLAVOR: 'release',
    };
    // This is written after the copy, so it wins over a file of the same name among the resources.
    // Both addresses lead to the one TLS front.
    writeFileSync(path.join(installation, 'app/public-configuration.json'), JSON.stringify(configuration));

    const display = (await startDisplay())!;
    const screen = await Screen.open(display.name);
    const { desk } = screen;
    // The fixed variables come after the spread and so override it. HOME and XDG_CONFIG_HOME keep
    // the member's data inside the test folder, where the log is read at the end.
    const runtime = spawn(executable, [path.join(installation, 'app/out/main/entry.js')], {
      cwd: home,
      stdio: 'ignore',
      env: {
        ...memberEnvironment(),
        HOME: home,
        XDG_CONFIG_HOME: path.join(home, 'data'),
        DISPLAY: display.name,
        NODE_EXTRA_CA_CERTS: certificateFile,
        OSTREL_DEVELOPMENT_MICROPHONE_FILE: path.join(home, 'planted.wav'),
      },
    });
    // Listening starts at once, so an early exit is not missed. The cleanup and the final check
    // await this same promise.
    const ended = once(runtime, 'exit');
    // The process has to be gone before its display stops. After a normal quit the promise is
    // already settled, and the kill does nothing.
    onTestFinished(async () => {
      runtime.kill();
      await ended;
      display.stop();
      await Promise.all([screen.close(), backend.close()]);
    });

    await screen.find(/^Password$/);
    // Only direct children of the runtime are listed, and -ww keeps ps from cutting long command
    // lines, which could hide an argument. The microphone file was set in the environment above,
    // and its absence here shows that the packed build did not pass it on.
    const commands = execFileSync('ps', ['-ww', '-o', 'args=', '--ppid', String(runtime.pid)]).toString();
    expect(commands).toContain('--remote-debugging-pipe');
    expect(commands).not.toContain('planted.wav');
    await desk.type('tomas@northfold.example\t');
    await desk.type(`${backend.password}\n`);
    await screen.click(/Northfold/);
    await screen.find(/Welcome to Ostrel/);
    await desk.press('Escape');
    // The message box lies above the choice of model; its own words are too pale to be read.
    const [x, y] = await screen.find(/Practice model/);
    await desk.click([x, y - 40]);

    /** Has the agent make one tool call, and returns what the tool told it. */
    async function agentCalls(call: string, input: Record<string, unknown>, answer: string): Promise<string> {
      // The first answer makes the call and the second is the closing text. Once that text is on
      // screen, the latest chat request already carries the tool's result. Requests with another
      // purpose are skipped.
      await control.answer({ steps: [{ call, input }] }, { steps: [answer] });
      await desk.type(`Please use ${call}\n`);
      await screen.find(new RegExp(answer));
      const { entries = [] } =
        (await control.modelRequests()).findLast(({ purpose }) => purpose === 'chat') ?? {};
      return entries.findLast((entry) => entry.kind === 'result')?.text ?? '';
    }

    await agentCalls('write', { filePath: 'notes.txt', content: 'Forty bags' }, 'The note is written');
    // The test does not know the chat's working folder, so it finds the written note and plants
    // the later documents beside it.
    const [note] = globSync('Ostrel/**/notes.txt', { cwd: home });
    const folder = path.dirname(path.join(home, note!));
    expect(readFileSync(path.join(folder, 'notes.txt'), 'utf8')).toBe('Forty bags');

    const script = { description: 'Count', code: 'return [40, 2].reduce((sum, bags) => sum + bags)' };
    expect(await agentCalls('execute_code', script, 'The script has run')).toContain('42');

    writeFileSync(path.join(folder, 'scan.pdf'), pdfOf({ scan: 'Signed on Monday' }));
    expect(await agentCalls('read_media', { filePath: 'scan.pdf' }, 'The scan is read')).toContain(
      'Signed on Monday',
    );

    writeFileSync(
      path.join(folder, 'offer.pdf'),
      pdfOf('Forty bags from Huila', { scan: 'Signed in Bogota' }),
    );
    const reading = { description: 'Read', code: "return (await readFile({ path: 'offer.pdf' })).text" };
    // The s flag lets the dot cross line breaks, so the plain text and the scan may stand on
    // different lines, but in this order.
    expect(await agentCalls('execute_code', reading, 'The offer is read')).toMatch(/from Huila.*in Bogota/s);

    await desk.press('ctrl+q');
    // Code 0 with a null signal means that the application ended by itself after ctrl+q and was
    // not killed. The log is read only now, so that it includes what was written while quitting.
    expect(await ended).toEqual([0, null]);
    expect(readFileSync(path.join(home, 'data/Ostrel Runtime/logs/failures.jsonl'), 'utf8')).not.toContain(
      '"level":"error"',
    );
  },
);
