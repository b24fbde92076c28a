// The gateway's client against MCP servers that others wrote.
import { mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { allocateLoopbackPort } from '../../engine/process/port.ts';
import { runProcess, SupervisedProcess } from '../../support/child-process.ts';
import { signature } from '../files/types.ts';
import { discoverConnectorTools, executeConnectorTool } from './operations.ts';

/**
 * The package resolves to a file URL, while a child process needs a path as its argument.
 */
const program = (name: string) =>
  fileURLToPath(import.meta.resolve(`@modelcontextprotocol/${name}/dist/index.js`));

async function scratchFolder(): Promise<string> {
  // The temporary directory may be a symbolic link, so the real path is taken before files are
  // saved and read under it.
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'connector-peers-')));
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

/**
 * Each call starts its own server on a free loopback port and stops it when the test finishes.
 */
async function startEverything(): Promise<string> {
  const port = await allocateLoopbackPort();
  const words = [program('server-everything'), 'streamableHttp'];
  const server = await SupervisedProcess.start(process.execPath, words, { env: { PORT: String(port) } });
  onTestFinished(() => server.stop());
  // Nobody reads stdout, so it is drained. Otherwise a full pipe could block the server.
  server.child.stdout.resume();
  // The server counts as ready once stderr names its port. A request sent earlier could find
  // nothing listening.
  await new Promise<void>((resolve) => {
    server.child.stderr.on('data', (text) => String(text).includes(`port ${port}`) && resolve());
  });
  return `http://127.0.0.1:${port}/mcp`;
}

test('lists and calls the tools of server-everything, and saves its picture and linked resources', async () => {
  const url = await startEverything();
  const session = {
    baseUrl: '',
    route: '',
    token: 'none',
    // Ignores the address the session builds from the empty base and route, and sends each request
    // to the local server instead.
    fetch: (_: string, init: RequestInit) => fetch(url, init),
  };
  const attachments = {
    directory: await scratchFolder(),
    platform: 'linux',
    scopeKey: '',
    sessionId: '',
    callId: '',
    signal: new AbortController().signal,
    authorize: async () => undefined,
  };
  const call = (toolName: string, input = {}): Promise<any> =>
    executeConnectorTool({ ...session, toolName, arguments: input, attachments });
  // Calls a tool and reads back the files saved from its result. Text that starts with a brace is
  // parsed as JSON for its attachments, and other text contributes no file.
  const savedBy = async (toolName: string, input = {}) => {
    const { content, isError } = await call(toolName, input);
    expect(isError).toBeUndefined();
    const files = content.flatMap(({ text }: any) =>
      text.startsWith('{') ? JSON.parse(text).attachments : [],
    );
    return Promise.all<Buffer>(files.map((file: any) => readFile(file.path)));
  };

  expect(await discoverConnectorTools(session)).toContainEqual(expect.objectContaining({ name: 'get-sum' }));
  expect((await call('echo', { message: 'grüß 😀' })).content[0].text).toContain('grüß 😀');
  // This server reports an unknown tool inside a normal result. A JSON-RPC error would have made
  // the call reject.
  expect((await call('no-such-tool')).isError).toBe(true);
  // Judges the picture by the bytes read back from disk, not by a declared type.
  expect((await savedBy('get-tiny-image')).map(signature)).toEqual(['image/png']);
  expect((await savedBy('get-resource-links', { count: 2 })).map(String)).toEqual([
    expect.stringContaining('Resource 1'),
    expect.stringContaining('Resource 2'),
  ]);
});

test('passes the conformance scenario "tools_call"', async () => {
  const cwd = await scratchFolder();
  const client = path.join(cwd, 'client.mjs');
  // The script lies in a temporary folder, so it imports the operations by absolute URL. It takes
  // the server's address from its last argument, where the conformance runner puts it.
  await writeFile(
    client,
    `import { executeConnectorTool } from '${import.meta.resolve('./operations.ts')}';
     await executeConnectorTool({ baseUrl: '', route: '', token: 'none', toolName: 'add_numbers', arguments: { a: 2, b: 3 },
       fetch: (_, init) => fetch(process.argv.at(-1), init) });`,
  );
  const words = ['client', '--command', `${process.execPath} ${client}`, '--scenario', 'tools_call'];
  // The environment is cut down to the search path and a switch that keeps colour codes out of the
  // text compared below.
  const { code, stdout, stderr } = await runProcess(process.execPath, [program('conformance'), ...words], {
    cwd,
    env: { PATH: process.env['PATH'], NO_COLOR: '1' },
    timeoutMs: 50_000,
  });
  // Checked before the exit code, so a failed run shows the runner's own report.
  expect(String(stdout) + String(stderr)).toContain('Passed: 1/1, 0 failed');
  expect(code).toBe(0);
});
