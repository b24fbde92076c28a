import { execFile } from 'node:child_process';
import { mkdtemp } from 'node:fs/promises';
import { request as forward } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { stripVTControlCharacters } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { LoopbackServer } from '../support/loopback-server.ts';
import { removeTree } from '../support/remove-tree.ts';
import { startWorld, type World } from './testing/world.ts';

const RUNNER = fileURLToPath(import.meta.resolve('@modelcontextprotocol/conformance/dist/index.js'));

let world: World;
let folder: string;
/** The suite cannot send a bearer, so this adds it. A request that names the proxy names the server. */
let proxy: LoopbackServer;
beforeAll(async () => {
  [world, folder] = await Promise.all([startWorld(), mkdtemp(path.join(tmpdir(), 'conformance-'))]);
  const { url, bearerToken } = world.agent;
  proxy = await LoopbackServer.start({
    handle({ request, response }) {
      const named = request.headers.host;
      const host = named === new URL(proxy.origin).host ? new URL(url).host : named;
      const headers = { ...request.headers, host, authorization: `Bearer ${bearerToken}` };
      const onward = forward(url, { method: request.method, headers }, (answer) => {
        answer.pipe(response.writeHead(answer.statusCode ?? 500, answer.headers));
      });
      request.pipe(onward.on('error', () => response.destroy()));
    },
  });
});
afterAll(() => Promise.all([proxy.close(), world.close(), removeTree(folder)]));

/** Returns the suite's report, also of a scenario that failed. */
function run(scenario: string): Promise<string> {
  const command = [RUNNER, 'server', '--url', proxy.origin, '--scenario', scenario];
  return new Promise((resolve) => {
    execFile(process.execPath, command, { cwd: folder }, (_error, stdout) =>
      resolve(stripVTControlCharacters(stdout)),
    );
  });
}

// The other scenarios need the suite's own sample tools, resources or prompts.
test.each(['server-initialize', 'ping', 'tools-list', 'server-sse-multiple-streams'])(
  'the MCP conformance scenario %s passes',
  async (scenario) => {
    expect(await run(scenario)).toMatch(/Passed: ([1-9]\d*)\/\1, 0 failed/);
  },
);

// The scenario is for servers without authentication and wants local pages let in. This one lets in no page at all.
test('of the DNS rebinding scenario the attack is refused, and so is a local Origin', async () => {
  const report = await run('dns-rebinding-protection');
  expect(report).toMatch(/localhost-host-rebinding-rejected\s*\] SUCCESS/);
  expect(report).toMatch(/localhost-host-valid-accepted\s*\] FAILURE[^]*401/);
});
