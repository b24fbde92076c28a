/*
 * Checks that going back in a chat undoes the agent's file changes and spares the member's,
 * against a real engine process and a real Git repository. Each test scripts the model's answers
 * through the gateway, sends a prompt, and compares the folder before and after a revert. The
 * tests share one engine but get a fresh repository and chat each, so they must run one after
 * another: `folder` and `chat` are reassigned before every test.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { EngineMessage } from '../main/contracts/engine/parts.ts';
import { outline } from './testing/engine.ts';
import { startSharedEngine } from './testing/shared-engine.ts';

// A member and their agent work in the same Git folder at the same time.

const { gateway, engine } = await startSharedEngine();
let folder: string;
let chat: string;

const at = (name: string) => path.join(folder, name);
const git = (...words: string[]) => execFileSync('git', words, { cwd: folder, encoding: 'utf8' });
/**
 * Maps each name to its text, as in { 'notes.md': 'One\n' }. It reads every entry but .git as a
 * file, so the tests must not create subfolders.
 */
const filesNow = () =>
  Object.fromEntries(
    readdirSync(folder)
      .filter((name) => name !== '.git')
      .map((name) => [name, readFileSync(at(name), 'utf8')]),
  );
const call = (tool: string, input: Record<string, string>) => ({ steps: [{ call: tool, input }] });

beforeEach(async () => {
  folder = mkdtempSync(path.join(engine.root, 'repository-'));
  git('init', '--quiet');
  // Git refuses to commit without an identity, and the machine that runs the tests may have none.
  git('config', 'user.name', 'Ann');
  git('config', 'user.email', 'ann@example.test');
  writeFileSync(at('notes.md'), 'One\n');
  writeFileSync(at('plan.md'), 'One\n');
  git('add', '.');
  git('commit', '--quiet', '--message=First');
  const location = { directory: folder };
  chat = (await engine.transport.createSession({ location, parentSessionId: null, title: 'Git' })).id;
});

/**
 * Queues the tool calls and a closing 'Done.', waits until the chat is idle, and returns the
 * prompt that was sent, not the answer. Its id is what a revert goes back to.
 */
async function ask(...answers: ReturnType<typeof call>[]): Promise<EngineMessage> {
  await gateway.control.answer(...answers, { steps: ['Done.'] });
  const id = await engine.send(chat, 'Go on');
  return (await engine.idle(chat)).find(({ info }) => info.id === id)!;
}

test('going back spares what the member did while the agent worked, and all can be brought back', async () => {
  await ask(call('write', { filePath: 'first.md', content: 'Kept\n' }));
  // Not awaited, so that the member can write while the turn runs. The shell command makes made.md
  // and then sleeps for four seconds.
  const running = ask(
    call('edit', { filePath: 'plan.md', oldString: 'One', newString: 'Agent' }),
    call('bash', { command: 'echo new > made.md; sleep 4; wc -l notes.md' }),
    call('edit', { filePath: 'mine.md', oldString: 'Mine', newString: 'Agent' }),
  );
  // Once made.md shows up, the sleep has begun and the member's writes below fall inside the turn.
  await expect.poll(() => readdirSync(folder), { timeout: 20_000 }).toContain('made.md');
  appendFileSync(at('notes.md'), 'Member\n');
  // Must exist before the sleep ends, because the third tool call replaces its 'Mine'.
  writeFileSync(at('mine.md'), 'Mine\n');
  const second = await running;
  // A further turn commits made.md on a new branch, so the revert has to remove a file that Git
  // tracks by then.
  await ask(call('bash', { command: 'git checkout -qb draft; git add made.md; git commit -qm Made' }));
  const before = filesNow();
  expect(before).toMatchObject({ 'made.md': 'new\n', 'mine.md': 'Agent\n', 'plan.md': 'Agent\n' });

  // Goes back over the second and third turns. The first turn's file and the member's added line
  // stay, plan.md returns to 'One', and made.md is gone. The member's own mine.md is kept with the
  // agent's edit in it.
  await engine.transport.revertSession({ sessionId: chat, messageId: second.info.id, partId: null });
  expect(filesNow()).toEqual({
    'first.md': 'Kept\n',
    'mine.md': 'Agent\n',
    'notes.md': 'One\nMember\n',
    'plan.md': 'One\n',
  });
  await engine.transport.unrevertSession({ sessionId: chat });
  expect(filesNow()).toEqual(before);
  // Neither going back nor returning has touched the commits on the branch; the log lists the
  // newest first.
  expect(git('log', '--format=%s', 'draft')).toBe('Made\nFirst\n');
});

test('a turn that was cut off with the engine can be undone, too', async () => {
  await gateway.control.answer(call('write', { filePath: 'half.md', content: 'Half' }), {
    steps: ['So', { hold: true }],
  });
  const id = await engine.send(chat, 'Begin');
  // The text comes after the tool call, so half.md is already written when the engine is killed.
  await engine.event('message.part.delta', ({ delta }) => delta === 'So');
  // This signal cannot be handled, so `close` does not run and the next launch has to finish the
  // turn.
  await engine.kill('SIGKILL');
  await engine.launch();
  const prompt = async () => (await engine.client.call('session.messages', { sessionID: chat }))[0]?.info;
  // Recovery goes on after the launch, so the test waits for its mark on the prompt before it
  // reverts.
  await expect.poll(prompt, { timeout: 20_000 }).toHaveProperty('steps');
  await engine.transport.revertSession({ sessionId: chat, messageId: id, partId: null });
  expect(filesNow()).toEqual({ 'notes.md': 'One\n', 'plan.md': 'One\n' });
});

test('a prompt that arrives while the files are compared at the end of a turn is answered, and can be undone', async () => {
  // Writes 2000 files of one line each, named from xaaaa on, to give the comparison at the end of
  // the turn plenty to do.
  const files = 'seq 2000 | split --lines=1 --suffix-length=4';
  await gateway.control.answer(
    call('bash', { command: files }),
    { steps: ['Split.'] },
    call('write', { filePath: 'late.md', content: 'Late\n' }),
    { steps: ['Late.'] },
  );
  await engine.send(chat, 'Split');
  // Waits for the finished answer rather than for an idle chat, so that the next prompt arrives
  // while the turn is still being wrapped up.
  await engine.event('message.updated', ({ info }) => info.role === 'assistant' && info.finish === 'stop');
  const late = await engine.send(chat, 'One more thing');
  expect(outline(await engine.idle(chat)).at(-1)).toBe('assistant: Late.');
  await engine.transport.revertSession({ sessionId: chat, messageId: late, partId: null });
  const left = readdirSync(folder);
  // Only the second turn is undone: its late.md is gone, while the first turn's files remain.
  expect([left.includes('late.md'), left.includes('xaaaa')]).toEqual([false, true]);
});
