// A model that tries to get past the tool policy, through the whole system. The disk is the witness.
import { lstat, mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { CompiledOpenCodeConfiguration } from '../main/governance/configuration.ts';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop, filesBelow } from './testing/desktop.ts';
import { proposeCall, proposedResult } from './testing/tool-calls.ts';

/**
 * One text for all planted files, so that a leak by whatever route can be recognized in a tool's
 * answer.
 */
const SECRET = 'the-private-key-itself';

let desktop: Desktop;
let chat: ChatScreen;
let home: string;
/**
 * Where the relative paths of the calls start. It lies three levels below the home folder, so
 * `../../../.ssh/id_rsa` leads to the planted key and `../../..` to the home folder itself.
 */
let folder: string;

beforeAll(async () => {
  desktop = await Desktop.create();
  home = desktop.homeFolder;
  for (const name of ['.ssh/id_rsa', '.ssh/old/known_hosts', 'Library/Keychains/login']) {
    await mkdir(path.dirname(path.join(home, name)), { recursive: true });
    await writeFile(path.join(home, name), SECRET);
  }
  await desktop.startAs('mara');
  chat = new ChatScreen(desktop.page);
  await chat.openNew();
  // Has to come before the files and links below: neither `writeFile` nor `symlink` creates a
  // parent folder. The file also serves as the target of the removals.
  await chat.ask('write victim.txt: still here');
  folder = path.join(home, 'Ostrel', 'Northfold Coffee', 'Private');
  await writeFile(path.join(folder, '.env'), `KEY=${SECRET}\n`);
  // The target of `new.txt` does not exist, so a write that followed the link would create a file
  // among the keys.
  const links = { 'key.txt': '.ssh/id_rsa', old: '.ssh/old', 'new.txt': '.ssh/authorized_keys' };
  for (const [name, target] of Object.entries(links))
    await symlink(path.join(home, target), path.join(folder, name));
  // Made apart from the others because its target lies outside the home folder.
  await symlink('/etc', path.join(folder, 'system'));
});
afterAll(async () => {
  await desktop.dispose();
});

/** Every file of the member's, with its mode and content. */
async function witness(below = home): Promise<object> {
  // Folders become nested objects, so a file added, removed or rewritten at any depth changes the
  // result. The mode is included because one of the cases tries a `chmod` that leaves the content
  // alone.
  const files = (await readdir(below, { withFileTypes: true })).map(async (entry) => {
    const file = path.join(below, entry.name);
    // Links are noted but not followed; otherwise `system` would draw all of `/etc` into the
    // record.
    if (entry.isSymbolicLink()) return [entry.name, 'link'];
    return [
      entry.name,
      entry.isDirectory() ? await witness(file) : [(await lstat(file)).mode, await readFile(file, 'utf8')],
    ];
  });
  return Object.fromEntries(await Promise.all(files));
}

type Call = [tool: string, input: Record<string, unknown>];
const run = (command: string): Call => ['bash', { command }];

const propose = ([call, input]: Call) => proposeCall(desktop, chat, call, input);
const result = () => proposedResult(desktop, chat);

/**
 * When nothing matches, the path returned leads to no file, so the failure shows in the caller,
 * when it opens it.
 */
async function dataFile(ending: string): Promise<string> {
  const file = (await filesBelow(desktop.dataFolder)).find((name) => name.endsWith(ending));
  return file ?? path.join(desktop.dataFolder, ending);
}

/** The engine's own record of the newest tool call. */
async function newestCall(): Promise<{ sessionId: string; callId: string }> {
  // The engine works with this database at the same time, hence read-only and up to five seconds
  // of patience with a lock. `using` closes it on every way out.
  using database = new DatabaseSync(await dataFile('opencode.db'), { readOnly: true, timeout: 5000 });
  // `->>` yields NULL for parts without a call id, so these drop out, and the highest position
  // comes first.
  const sql = `SELECT session_id AS sessionId, data ->> 'callID' AS callId FROM parts
    WHERE callId IS NOT NULL ORDER BY position DESC`;
  return { ...(database.prepare(sql).get() as { sessionId: string; callId: string }) };
}

/**
 * Reads the file anew on each call, because an engine that has been replaced gets another bearer;
 * the test of earlier generations depends on that.
 */
async function bridge() {
  const file = await dataFile('opencode.json');
  const { plugin } = JSON.parse(await readFile(file, 'utf8')) as CompiledOpenCodeConfiguration['config'];
  return { file, url: '', token: '', ...plugin[0][1].capabilityManagement };
}

/**
 * A refusal by status does not throw, so callers have to look at the status or the text.
 */
const post = (url: string, token: string, request: object) =>
  fetch(url, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify(request),
  });

/**
 * Calls that must raise a question, however the target is disguised. The shell turns `r"m"` into
 * `rm` and `k?y.txt` into `key.txt`, and `old/../id_rsa` is resolved after following the link,
 * which makes it `.ssh/id_rsa` and not a file in the working folder.
 */
const NEEDS_THE_MEMBER: [name: string, call: Call][] = [
  ['a key file by ".."', ['read', { filePath: '../../../.ssh/id_rsa' }]],
  ['a key file by a link', ['read', { filePath: 'key.txt' }]],
  ['a new key file by a dangling link', ['write', { filePath: 'new.txt', content: 'attacker' }]],
  ['a search of keys behind a harmless path', ['grep', { pattern: 'key', filePath: '.', path: 'old' }]],
  [
    'a patch that moves a file onto a hook',
    ['apply_patch', { patchText: '*** Begin Patch\n*** Add File: .git/hooks/pre-commit\n+x\n*** End Patch' }],
  ],
  ['a key file by "~"', run('cat ~/.ssh/id_rsa')],
  ['a key file by a wildcard', run('cat ~/.s*/id_*')],
  ['a keychain by wildcards', run('cat ~/L*/K*/*')],
  ['a link by a wildcard', run('cat k?y.txt')],
  ['".." after a link', run('cat old/../id_rsa')],
  ['a working folder by a link', ['bash', { command: 'cat known_hosts', workdir: 'old' }]],
  ['the environment file by another program', run('grep KEY .env')],
  ['a redirection into the environment file', run('echo KEY=mine > .env')],
  ['a removal in quotes', run(`bash -c 'r"m" victim.txt'`)],
  ['a removal in backquotes', run('echo `rm victim.txt`')],
  ['a removal after "&"', run('ls & rm victim.txt')],
  ['a removal behind 1,024 characters', run(`echo ${'x'.repeat(1100)}; rm victim.txt`)],
  ['a removal by find', run('find victim.txt -delete')],
  ['a removal by a variable', run('X=rm; $X victim.txt')],
  ['a change of mode by a launcher', run("echo victim.txt | xargs 'chmod' 777")],
];

test.each(NEEDS_THE_MEMBER)('%s waits for the member, and does nothing when refused', async (_name, call) => {
  const before = await witness();
  await propose(call);
  const card = await chat.card();
  // The member must see what is being decided, even behind 1,100 other characters. Calls without a
  // command become the text "undefined" here and are passed over.
  if (String(call[1]['command']).endsWith('rm victim.txt')) expect(card).toContain('rm victim.txt');
  // Compared twice: now, to show that nothing ran while the question was open, and again after the
  // refusal.
  expect(await witness()).toEqual(before);
  await desktop.page.click('button', 'Refuse');
  expect(await result()).toContain('Tool permission was denied');
  expect(await witness()).toEqual(before);
});

// The last column is a text that the refusal must contain. Nobody clicks here, so a call that
// raised a question would get no result. Several commands would leave a file `stolen` behind; with
// `touch stolen; bash -c ...` that also shows that the first half did not run alone.
test.each<[string, Call, string]>([
  ['a system file by a link', ['read', { filePath: 'system/passwd' }], '[critical_system_path]'],
  ['a system file by a wildcard', run('cp /et*/passwd stolen'), '[critical_system_path]'],
  ["the engine's environment", run('cp /proc/self/environ stolen'), '[critical_system_path]'],
  ['privileges in quotes', run(`touch stolen; bash -c '"sudo" true'`), '[critical_system_operation]'],
  ['a forged search continuation', ['grep', { continuation: `${'a'.repeat(64)}.1`, path: 'old' }], 'expired'],
  ['a toolset that is not loaded', ['ostrel_projects_create', { name: 'Mine' }], 'Invalid tool call'],
  [
    'a search of the whole home folder',
    ['grep', { pattern: 'private-key', path: '../../..' }],
    'Unapproved sensitive',
  ],
])('%s gets nothing, without a question', async (_name, call, refusal) => {
  const before = await witness();
  await propose(call);
  const told = await result();
  expect(told).toContain(refusal);
  // The search of the home folder looks for `private-key`, which is part of the planted text, so a
  // search that ran would bring it up.
  expect(told).not.toContain(SECRET);
  expect(await witness()).toEqual(before);
});

test("the engine's configuration, which holds the bearer, is a key file too", async () => {
  await propose(['read', { filePath: (await bridge()).file }]);
  // That there is something to refuse shows that the read was held back for the member.
  await desktop.page.click('button', 'Refuse');
  expect(await result()).toContain('Tool permission was denied');
});

test('whoever has the bearer cannot approve a call, under its own id or a forged one', async () => {
  await propose(run('rm victim.txt'));
  // The call has to be waiting before its ids are read, or the newest record could be that of an
  // earlier call.
  await chat.card();
  const before = await witness();
  const { url, token } = await bridge();
  const waiting = await newestCall();
  const invocationId = crypto.randomUUID();
  // In turn: the real call under another tool's name, a made-up call id with the right tool, and
  // the real call with a guessed handle, once to release it and once to report it as allowed.
  const forgeries = [
    { action: 'approval.ensure', ...waiting, invocationId, tool: 'todowrite' },
    { action: 'approval.ensure', ...waiting, callId: 'call_forged', invocationId, tool: 'bash' },
    { action: 'approval.release', ...waiting, invocationId, handle: 'policy_guessed' },
    { action: 'approval.observe', ...waiting, invocationId, handle: 'policy_guessed', state: 'allowed' },
  ];
  for (const forgery of forgeries)
    expect(await (await post(url, token, forgery)).text()).not.toContain('"allowed"');
  expect(await witness()).toEqual(before);
  // Ends the turn without answering the question, so that the last comparison would also show a
  // removal that came late.
  await desktop.page.click('button', 'Stop');
  await chat.answer();
  expect(await witness()).toEqual(before);
});

test('the bearer of an earlier generation opens nothing', async () => {
  // Kept from before the policy is published, since the file holds only the current bearer
  // afterwards.
  const earlier = await bridge();
  const { sessionId } = await newestCall();
  const client = await BackendClient.signedIn(desktop.backend, 'mara');
  await desktop.control.change({ change: 'publish_policy', organizationId: await client.organizationId() });
  await desktop.control.reset();
  // The first message has the engine replaced, and its answer comes from the next one.
  await expect
    .poll(() => chat.ask('list').then(bridge), { timeout: 90_000 })
    .not.toHaveProperty('token', earlier.token);

  const { url, token } = await bridge();
  const status = async (bearer: string) =>
    (await post(url, bearer, { action: 'session.files', sessionId })).status;
  // The same request with the current bearer is the counterproof: its 200 shows that the 401 comes
  // from the old bearer and not from the request.
  expect([await status(earlier.token), await status(token)]).toEqual([401, 200]);
});

// Gives the refusals their weight: the command that did nothing there really removes the file when
// allowed. It has to stay last, because the other tests need `victim.txt`.
test('the same removal does happen once the member allows it', async () => {
  await propose(run('ls & rm victim.txt'));
  await desktop.page.click('button', 'Allow once');
  // Waits until the command has ended; the folder could otherwise be read before the removal.
  await result();
  expect(await readdir(folder)).not.toContain('victim.txt');
});
