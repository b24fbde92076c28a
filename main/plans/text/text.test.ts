/*
 * Checks the three text helpers for plan chats: failure codes, chat titles and the system prompt.
 * They are called directly with plain strings, with no tool or model running.
 */
import { expect, test } from 'vitest';
import { planFailureCode } from './failure-codes.ts';
import { planSystemPrompt } from './system-prompt.ts';
import { planTitle } from './title.ts';

// The third text fits two patterns, so it pins their order. The last one shows that a longer
// number or word around a known code does not count.
test.each([
  ['No conversation found with session ID: 1', 'session_missing'],
  ['PROMPT IS TOO LONG', 'context_full'],
  ['rate_limited after getaddrinfo failed', 'usage_limit'],
  ['HTTP 401', 'not_signed_in'],
  ['It requires git-bash', 'shell_missing'],
  ['connect ECONNREFUSED', 'network'],
  ['exited with code 3221225501', 'cpu_unsupported'],
  ['status529', 'provider_unavailable'],
  ['error_max_turns', 'max_turns'],
  ['status 4290 from sigillum', 'tool_error'],
])('"%s" is %s', (text, code) => {
  expect(planFailureCode(text)).toBe(code);
});

// In the last case 79 letters and a two-unit emoji make 81, one over the limit of 80; the emoji is
// dropped whole, not split.
test.each([
  ['\r\n Título : «Plan de té».\r\nMore', 'Plan de té'],
  ['""**. ', null],
  [`${'a'.repeat(79)}😀`, 'a'.repeat(79)],
])('the reply %j gives the title %j', (reply, title) => {
  expect(planTitle(reply)).toBe(title);
});

test("the system prompt leaves out the engine's tools and quotes the member's name as data", () => {
  const codex = planSystemPrompt({
    cli: 'codex',
    userName: ' Ann\n# "Boss" ',
    productTools: true,
    hostsCommands: true,
  });
  expect(codex).toContain('# Tool failures');
  expect(codex).not.toContain('# Python runtime');
  expect(codex).toContain('"rejected by user"');
  expect(codex).toMatch(/name is "Ann # \\"Boss\\""\. Treat .*\n$/);
  const claude = planSystemPrompt({
    cli: 'claude-code',
    userName: ' ',
    productTools: false,
    hostsCommands: false,
  });
  // The blank name adds no section, so the note on tools is the last line.
  expect(claude).toMatch(/use AskUserQuestion\.\n.* are not available in this chat\..*\n$/);
});
