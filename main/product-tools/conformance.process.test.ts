import { execFile } from 'node:child_process';
import { mkdtemp } from 'node:fs/promises';
import { request as forward } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { LoopbackServer } from '../support/loopback-server.ts';
import { removeTree } from '../support/remove-tree.ts';
import { startWorld, type World } from './testing/world.ts';

const RUNNER = fileURLToPath(import.meta.resolve('@modelcontextprotocol/conformance/dist/index.js'));

let world: World;
let folder: string;
/** The suite cannot send a bearer, so this adds it and changes nothing else. */
let proxy: LoopbackServer;
beforeAll(async () => {
  [world, folder] = await Promise.all([startWorld(), mkdtemp(path.join(tmpdir(), 'conformance-'))]);
  const { url, bearerToken } = world.agent;
  proxy = await LoopbackServer.start({
    handle({ request, response }) {
      const headers = { ...request.headers, host: new URL(url).host, authorization: `Bearer ${bearerToken}` };
      const onward = forward(url, { method: request.method, headers }, (answer) => {
        answer.pipe(response.writeHead(answer.statusCode ?? 500, answer.headers));
      });
      request.pipe(onward.on('error', () => response.destroy()));
    },
  });
});
afterAll(() => Promise.all([proxy.close(), world.close(), removeTree(folder)]));

// The other scenarios need the suite's own sample tools, resources or prompts, or send an Origin header.
test.each(['server-initialize', 'ping', 'tools-list', 'server-sse-multiple-streams'])(
  'the MCP conformance scenario %s passes',
  async (scenario) => {
    const command = [RUNNER, 'server', '--url', proxy.origin, '--scenario', scenario];
    const { stdout } = await promisify(execFile)(process.execPath, command, { cwd: folder });
    expect(stdout).toMatch(/Passed: ([1-9]\d*)\/\1, 0 failed/);
  },
);
