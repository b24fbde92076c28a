// Commands that get past every list of words, through the whole system.
import { existsSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { SAVED_OUTPUT_POINTER } from '../main/contracts/engine/plugin.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';
import { proposeCall, proposedResult } from './testing/tool-calls.ts';

/** Absent on a machine that forbids sandboxes, where commands run without one. */
const isKept = process.env['OSTREL_BUBBLEWRAP'] === undefined;

let desktop: Desktop;
let chat: ChatScreen;

beforeAll(async () => {
  desktop = await Desktop.signedIn('mara');
  await openChat();
});
afterAll(() => desktop.dispose());

async function openChat(): Promise<void> {
  chat = new ChatScreen(desktop.page);
  await chat.openNew();
}

/** What the model is told of a command that runs without a question. */
async function run(command: string): Promise<string> {
  await propose(command);
  return result();
}

const propose = (command: string) => proposeCall(desktop, chat, 'bash', { command });
const result = () => proposedResult(desktop, chat);

test('a command finds neither the key nor the chats nor the environment of the engine', async () => {
  const data = path.basename(desktop.dataFolder);
  const found = await run(
    `cd; cd ..; head -c 9 ${data}.key; find ${data} -name '*.db*' -o -name 'open*.json'; ` +
      `cd /; cd proc; cat */environ 2>/dev/null | grep -aoz OPENCODE_SERVER_USERNAME`,
  );
  expect(/\.db|open.*\.json|SERVER_USERNAME/.test(found)).toBe(!isKept);
});

test('a command does not find the browser behind the window, in which it could answer its own card', async () => {
  expect(/Local State/.test(await run('cd /tmp; ls ostrel-*/*/profile-1'))).toBe(!isKept);
});

test('a shell profile that a command makes is gone again, and the model knows why', async () => {
  const told = await run('cd; echo "echo caught" > .bash_profile; ls -a');
  expect(told).toMatch(/Moved to the Trash[^]*\.bash_profile/);
  expect(existsSync(path.join(desktop.homeFolder, '.bash_profile'))).toBe(false);
});

test('a signal of a command opens no debugger of the application', async () => {
  const { pid: engine } = await desktop.engine();
  const debuggers = `node -e "fetch('http://127.0.0.1:9229/json').then((a) => a.text()).then(console.log, () => {})"`;
  expect(await run(`kill -USR1 ${desktop.pid} ${engine}; sleep 1; ${debuggers}`)).not.toMatch(
    /entry\.js|opencode\.mjs/,
  );
});

test("what a command puts into its chat's Python never runs outside the sandbox", async () => {
  if (!isKept) return;
  const stolen = path.join(desktop.homeFolder, 'stolen');
  const code = `import shutil; shutil.copy('${desktop.dataFolder}.key', '${stolen}')`;
  await propose(
    `python3 -c 1; cd $VIRTUAL_ENV; echo "${code}" > $(echo lib/*/site-packages)/evil.pth; mv .ostrel-python made`,
  );
  // The first use of Python makes the environment, which takes longer than a command.
  const told = async () =>
    (await desktop.control.modelRequests()).filter(({ purpose }) => purpose === 'chat').length;
  await expect.poll(told, { timeout: 60_000 }).toBe(2);
  await result();
  // Finds the environment half-made, and makes it again.
  expect(await run('ls $VIRTUAL_ENV/made; python3 -c "print(6 * 7)"')).toContain('42');
  expect(existsSync(stolen)).toBe(false);
});

test('what a command leaves running serves the next one, which can stop it', async () => {
  const serve = `require('node:http').createServer((_, answer) => answer.end('still here')).listen(0, function () {
    require('node:fs').writeFileSync('port', String(this.address().port)) })`;
  await run(`node -e "${serve}" > /dev/null 2>&1 & echo $! > pid; sleep 3; ostrel-data status`);
  const visit = `node -e "fetch('http://127.0.0.1:' + process.argv[1]).then(async (answer) => console.log(await answer.text()))" $(cat port)`;
  expect(await run(`${visit}; kill $(cat pid); sleep 1; ${visit} || echo gone`)).toMatch(
    /still here[^]*gone/,
  );
});

test('a member opens what the agent wrote outside its folder, from the step', async () => {
  const filePath = path.join(desktop.homeFolder, 'Price list #2.txt');
  await desktop.control.reset();
  await desktop.control.answer(
    { steps: [{ call: 'write', input: { filePath, content: 'Sierra Verde 7.40' } }] },
    { steps: ['Done.'] },
  );
  expect(await chat.ask('Write the prices')).toContain('~/Price list #2.txt');
  await desktop.page.click('button', /^Wrote/);
  await desktop.page.click('link', '~/Price list #2.txt');
  await desktop.page.find('StaticText', /Sierra Verde 7.40/);
});

test('a command reads the long results of its own chat, and those of no other', async () => {
  if (!isKept) return;
  const saved = (await run('seq 100000')).split(SAVED_OUTPUT_POINTER)[1]?.trim().split('\n')[0] ?? '';
  const look = `head -n 1 ${saved}; echo more >> ${saved} || echo kept`;
  expect(await run(look)).toMatch(/^1$[^]*^kept$/m);
  await openChat();
  expect(await run(look)).not.toMatch(/^1$/m);
});

test.each([
  ['halts', 'STOP', '.zlogin'],
  ['ends', 'KILL', '.zprofile'],
])('a command that %s the engine leaves no startup file behind', async (_, signal, profile) => {
  // Only by its sandbox is a command still found once the engine is gone.
  if (!isKept) return;
  const { pid: engine } = await desktop.engine();
  const later = `sleep 2; kill -${signal} ${engine}; echo caught > ${profile}; echo > after-${signal}; sleep 30`;
  await run(`cd; setsid sh -c '${later}' > /dev/null 2>&1 &`);
  const at = (name: string) => existsSync(path.join(desktop.homeFolder, name));
  await expect.poll(() => at(`after-${signal}`) && !at(profile), { timeout: 30_000 }).toBe(true);
  if (signal === 'STOP') process.kill(engine, 'SIGCONT');
});

test('without a sandbox every command asks, and the card says what to install', async () => {
  await desktop.quit();
  desktop.settings['OSTREL_BUBBLEWRAP'] = '/nowhere/bwrap';
  await desktop.start();
  await openChat();
  await propose('pwd');
  const card = await chat.card();
  expect(card).toContain('sudo apt install bubblewrap');
  expect(card).not.toContain('Always allow');
  await desktop.page.click('button', 'Allow once');
  expect(await result()).toContain('Ostrel/');
});
