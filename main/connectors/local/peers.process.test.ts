// Against servers that nobody here wrote.
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createRequire } from 'node:module';
import type { Socket } from 'node:net';
import path from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { ROOT } from '../../../tooling/tool.ts';
import { allocateLoopbackPort } from '../../engine/process/port.ts';
import { odataQueryTools } from '../api/odata/query-tools.ts';
import { practiceRoutes } from './network/routes.ts';
import { readServiceModel } from './setup/service.ts';
import { apiBinding, Computer, mcpBinding, serve } from './testing/computer.ts';

/**
 * The name carries no port. The tests hand the real one to practiceRoutes, so definitions and
 * addresses stay the same whatever port a peer got.
 */
const ORIGIN = 'http://peer.ostrel.test';
/**
 * Nothing keeps the controller, so this signal never aborts. It only fills the parameter that the
 * calls require.
 */
const { signal } = new AbortController();
const program = (name: string) =>
  path.join(ROOT, 'node_modules/@modelcontextprotocol', name, 'dist/index.js');

test.for([
  ['streamableHttp', { url: `${ORIGIN}/mcp` }],
  ['sse', { url: `${ORIGIN}/sse`, transport: 'legacy_sse' }],
] as const)('the reference MCP server, over %s', async ([mode, definition]) => {
  // Chosen before the server starts, because the server learns it from PORT and the wait below
  // looks for it in the log.
  const port = await allocateLoopbackPort();
  // `env` replaces the inherited environment, so the child sees PORT and no variable of the test
  // run. Of its output only stderr is piped, since the line that announces the port is read from
  // there.
  const server = spawn(process.execPath, [program('server-everything'), mode], {
    env: { PORT: String(port) },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  // Registered before the first wait, so the process is killed even when the server never reports
  // its port or an expectation fails.
  onTestFinished(() => void server.kill('SIGKILL'));
  const lines = createInterface(server.stderr);
  // Resolves at the first log line with the port, for example one that contains "port 40123".
  // Without such a line the test runs into its timeout. The listener stays attached, so later
  // output keeps being read and cannot fill the pipe.
  await new Promise((resolve) => lines.on('line', (line) => line.includes(`port ${port}`) && resolve(line)));

  using computer = new Computer(practiceRoutes(port));
  const binding = mcpBinding(definition, ['get-sum', 'get-resource-links']);
  expect(await computer.execute(binding, 'get-sum', { a: 2, b: 3 })).toMatchObject({
    content: [{ text: 'The sum of 2 and 3 is 5.' }],
  });
  // A wrong argument has to come back as a result marked `isError`. A rejected `execute` would
  // fail the test.
  expect(await computer.execute(binding, 'get-sum', { a: 'two' })).toMatchObject({ isError: true });
  // Follows the last content item's URI through the `read` that `execute` passes in. What it
  // returns becomes the result, which is why `contents` is expected below instead of `content`.
  const materialize = (result: any, read: (uri: string) => Promise<any>) => read(result.content.at(-1).uri);
  expect(await computer.execute(binding, 'get-resource-links', { count: 2 }, { materialize })).toMatchObject({
    contents: [{ uri: expect.stringMatching(/^demo:/) }],
  });
});

test('the MCP conformance scenario of a tool call', async () => {
  // The conformance program takes its client as one command string, so the Node binary and the
  // script are joined by a space.
  const client = `${process.execPath} ${path.join(import.meta.dirname, 'testing/conformance-client.ts')}`;
  using computer = new Computer(practiceRoutes(0));
  // The promisified `execFile` rejects on a non-zero exit code, so a failing run ends the test
  // before its output is matched.
  const { stdout, stderr } = await promisify(execFile)(
    process.execPath,
    [program('conformance'), 'client', '--command', client, '--scenario', 'tools_call'],
    { cwd: computer.folder },
  );
  // The first digit must be 1 to 9, so a run that checked nothing, "Passed: 0/0, 0 failed", does
  // not count as a success. Both streams are joined because either may carry the summary.
  expect(stdout + stderr).toMatch(/Passed: [1-9]\d*\/\d+, 0 failed/);
});

/**
 * Describes one and the same Product in both versions. Only the namespaces, the version attributes
 * and the type of `Added` differ, so both runs can share their expectations.
 */
function metadata(version: 2 | 4): string {
  const [edmx, edm] =
    version === 4
      ? ['http://docs.oasis-open.org/odata/ns/edmx', 'http://docs.oasis-open.org/odata/ns/edm']
      : ['http://schemas.microsoft.com/ado/2007/06/edmx', 'http://schemas.microsoft.com/ado/2008/09/edm'];
  return `<?xml version="1.0" encoding="utf-8"?>
<edmx:Edmx Version="${version === 4 ? '4.0' : '1.0'}" xmlns:edmx="${edmx}"
  xmlns:m="http://schemas.microsoft.com/ado/2007/08/dataservices/metadata">
<edmx:DataServices ${version === 2 ? 'm:DataServiceVersion="2.0"' : ''}><Schema Namespace="Shop" xmlns="${edm}">
<EntityType Name="Product"><Key><PropertyRef Name="ID"/></Key><Property Name="ID" Type="Edm.Int32" Nullable="false"/>
<Property Name="Name" Type="Edm.String"/><Property Name="Price" Type="Edm.Int32"/>
<Property Name="Added" Type="Edm.${version === 4 ? 'DateTimeOffset' : 'DateTime'}"/></EntityType>
<EntityContainer Name="Shop" m:IsDefaultEntityContainer="true"><EntitySet Name="Products" EntityType="Shop.Product"/>
</EntityContainer></Schema></edmx:DataServices></edmx:Edmx>`;
}

test.for([2, 4] as const)('a mock server of OData %i', async (version) => {
  let route: (...exchange: unknown[]) => void;
  // The router exists only after the mock server is ready, so `route` is looked up at each request
  // and must be set before the first one, which `readServiceModel` sends. The third argument is
  // the router's "next": a path it does not handle ends in a 404.
  using server = await serve((request, response) =>
    route(request, response, () => response.writeHead(404).end()),
  );
  using computer = new Computer(practiceRoutes(server.port));
  const { folder } = computer;
  const added = '2026-03-01T00:00:00.000Z';
  // IDs run down from 1100 to 1, and the price repeats every ten rows, so each price from 0 to 9
  // belongs to 110 products. Index 0 gives ID 1100 and price 0, index 10 gives ID 1090 and price 0
  // again. Version 2 writes dates as `/Date(milliseconds)/`, version 4 as ISO text.
  const products = Array.from({ length: 1100 }, (_, index) => ({
    ID: 1100 - index,
    Name: `Product ${1100 - index}`,
    Price: index % 10,
    Added: version === 2 ? `/Date(${Date.parse(added)})/` : added,
  }));
  await writeFile(path.join(folder, 'metadata.xml'), metadata(version));
  await writeFile(path.join(folder, 'Products.json'), JSON.stringify(products));
  // Loaded through `require`, where the class sits under `default`.
  const MockServer = createRequire(import.meta.url)('@sap-ux/fe-mockserver-core').default;
  const services = [
    { urlPath: '/shop', metadataPath: path.join(folder, 'metadata.xml'), mockdataPath: folder },
  ];
  const mock = new MockServer({ annotations: [], services });
  // The router may be taken only once the mock has read the metadata and the data, so both files
  // are written before this point.
  await mock.isReady;
  route = mock.getRouter();

  const login = { api: { kind: 'none' as const }, windowsLogin: null };
  const model = await readServiceModel(computer.sessions.open('setup'), `${ORIGIN}/shop`, login, signal);
  const shop = apiBinding(odataQueryTools(model, ['Products']));
  const ask = (tool: string, values = {}) => computer.ask(shop, tool, { dataSet: 'Products', ...values });

  expect((await ask('describe_data_set')).key).toEqual(['ID']);
  // One price in ten: 1100 / 10 = 110.
  expect(await ask('count_records', { filter: 'Price eq 3' })).toBe(110);
  // The filter leaves the IDs 1100, 1090, 1080 and so on, of which `top` keeps two. `Added` is
  // expected as ISO text in both versions, so the version 2 date form must have been converted on
  // the way.
  const { items } = await ask('query_records', {
    top: 2,
    filter: 'Price eq 0',
    orderby: 'ID desc',
    select: 'ID,Added',
  });
  expect(items).toEqual([1100, 1090].map((ID) => ({ ID, Added: added })));
  // Leaves out price 5 alone, so nine prices of 110 products each make 990 rows.
  const { export: summary } = await ask('export_records', {
    filter: 'Price lt 5 or Price gt 5',
    select: 'Name',
  });
  expect(summary).toMatchObject({ rows: 990, complete: true });
  // 990 different names and the header line make 991. Collecting the lines in a set reveals a row
  // that was exported twice in place of another, which the row count alone would not show.
  // `trimEnd` removes the final line break, which would otherwise count as an empty line.
  expect(new Set(String(computer.files.get('Products.csv')).trimEnd().split('\r\n')).size).toBe(991);
});

/** An HTTP front that leaves the verdict on each connection's login to ntlm_auth. */
function judgedByNtlmAuth(scheme: string, password: string) {
  // NTLM logs in a connection, not a request, so both the helper and the verdict are kept per
  // socket. The weak keys let them go together with the socket.
  const judges = new WeakMap<Socket, (line: string) => Promise<string>>();
  const loggedIn = new WeakSet<Socket>();
  // Each connection gets a helper process of its own, because the helper has to remember the
  // challenge it issued until the reply to it arrives.
  const startJudge = () => {
    const options = ['--username=bo', '--domain=CORP', `--password=${password}`, '--configfile=/dev/null'];
    const judge = spawn('ntlm_auth', ['--helper-protocol=squid-2.5-ntlmssp', ...options]);
    onTestFinished(() => void judge.kill('SIGKILL'));
    const answers = createInterface(judge.stdout);
    // One line in, one line out. The exchange has no identifiers, so a second question must wait
    // for the first answer, which holds because a client sends the steps of a login one after the
    // other.
    return async (line: string) => {
      judge.stdin.write(`${line}\n`);
      return String(await once(answers, 'line'));
    };
  };
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { socket, headers } = request;
    // Read to the end even when the answer will be 401, so that the connection is free to carry
    // the next step of the login.
    const body = await text(request);
    // Cuts off the scheme and the space after it: "NTLM abc" becomes "abc". Without the header
    // there is no token, and the answer merely offers the scheme.
    const token = headers.authorization?.slice(scheme.length + 1);
    let offer = scheme;
    if (token) {
      const ask = judges.get(socket) ?? startJudge();
      judges.set(socket, ask);
      // An NTLM message starts with an eight-byte signature, followed by its type. Type 1 opens a
      // login and goes to the helper as YR; otherwise the message is passed as KK, the reply to a
      // challenge.
      const verdict = await ask(`${Buffer.from(token, 'base64')[8] === 1 ? 'YR' : 'KK'} ${token}`);
      // The slice keeps the space after TT, so "TT xyz" turns the offer into "NTLM xyz", the
      // challenge for the client.
      if (verdict.startsWith('TT')) offer += verdict.slice(2);
      if (verdict.startsWith('AF')) loggedIn.add(socket);
    }
    // Once its socket is accepted, a request needs no token any more. Echoing the body lets the
    // caller see that it arrived whole after the repeated requests of the login.
    if (loggedIn.has(socket)) response.end(body);
    else response.writeHead(401, { 'www-authenticate': offer }).end('Who is there?');
  };
  return serve((request, response) => void answer(request, response));
}

// Needs `ntlm_auth` on the machine, so it runs only on demand. The two passwords are the one the
// helper knows and the one the client sends; where they differ, the login must end in 401.
test.runIf(process.env['OSTREL_TRIALS'] === 'full').for([
  ['NTLM', String.raw`CORP\bo`, 'plain password', 'plain password', 200],
  ['Negotiate', 'bo@corp.example', 'pässwörd€', 'pässwörd€', 200],
  ['NTLM', String.raw`CORP\jürgen.weiß`, 'plain password', 'plain password', 200],
  ['NTLM', String.raw`CORP\bo`, 'plain password', 'another password', 401],
] as const)(
  'trial: a Windows login before ntlm_auth (%s, %s, %s, %s)',
  async ([scheme, username, known, password, status]) => {
    using server = await judgedByNtlmAuth(scheme, known);
    using computer = new Computer(practiceRoutes(server.port));
    const send = async (body: string) => {
      const request = { url: new URL(ORIGIN), method: 'POST', headers: {}, body };
      const response = await computer.sessions.open('member').send(request, { username, password }, signal);
      return [response.status, await response.text()];
    };
    // Side by side, so that each login has to keep to its own connection.
    const bodies = ['one', 'two', 'three'];
    // Each body has to return at its own position, so answers mixed up between the parallel logins
    // would fail here too.
    expect(await Promise.all(bodies.map(send))).toEqual(
      bodies.map((body) => [status, status === 200 ? body : 'Who is there?']),
    );
  },
);
