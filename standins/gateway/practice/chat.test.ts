/*
 * Checks which tool calls the practice model makes for plain commands and what it says afterwards.
 * `reply` asks for a single answer, while `play` runs a whole turn by feeding each call and a
 * fixed result back until no further call comes. No model or tool is really run.
 */
import { expect, it } from 'vitest';
import type { Entry } from '../exchange.ts';
import { chatReply, type PracticeReply } from './chat.ts';

const TOOLS = ['load_capabilities', 'read', 'write', 'edit', 'grep', 'bash', 'question', 'todowrite'];
/**
 * An older command and its answer. If more than the newest prompt were followed, a call for `rm`
 * would turn up in the results of `play`.
 */
const EARLIER: Entry[] = [
  { kind: 'user', text: 'run rm earlier' },
  { kind: 'assistant', text: 'Done.' },
];

/**
 * The offered tools have empty schemas, so no project ID is added to the calls.
 */
function reply(entries: readonly Entry[], offered = TOOLS): PracticeReply {
  const tools = offered.map((name) => ({ name, description: '', schema: {} }));
  return chatReply({ model: '', stream: true, system: '', maxOutputTokens: undefined, entries, tools });
}

/** Plays a turn in which every call answers `result`. */
function play(text: string, result = 'ok') {
  // The attachment note is a user entry of its own after the prompt. The expected calls show that
  // it must not end up in a command's words.
  const entries: Entry[] = [
    ...EARLIER,
    { kind: 'user', text },
    { kind: 'user', text: '[Attached file: "a.txt"]' },
  ];
  const calls: string[] = [];
  for (;;) {
    const { call, text: said } = reply(entries);
    if (!call) return { calls, said };
    // Writes a call as the tool name and its input values in order, so an edit reads `edit ".env"
    // "A=1" "A=2"`.
    calls.push(
      `${call.tool} ${Object.values(call.input)
        .map((value) => JSON.stringify(value))
        .join(' ')}`,
    );
    // ID and input can stay empty because `chatReply` matches results to calls by position, not by
    // ID.
    entries.push(
      { kind: 'call', id: '', name: call.tool, input: '' },
      { kind: 'result', id: '', text: result },
    );
  }
}

// The third and fourth cases are the delicate ones: "and" or a line break inside a file's text
// must stay there, while the same joint before a real command starts a new one.
it.each([
  ['list', ['read "."']],
  ['Please read "my notes.txt"', ['read "my notes.txt"']],
  [
    'write notes.txt: salt and pepper, then read it back',
    ['write "notes.txt" "salt and pepper\\n"', 'read "notes.txt"'],
  ],
  ['write a.txt: one\ntwo\nsearch for two', ['write "a.txt" "one\\ntwo\\n"', 'grep "two"']],
  ['edit .env: A=1 -> A=2', ['edit ".env" "A=1" "A=2"']],
  ['data grep beans', [expect.stringContaining('bash "ostrel-data grep beans"')]],
  ['ask me Which size? Small, Large', [expect.stringMatching(/^question .+Which size\?.+Small.+Large/)]],
  ['plan Buy, Roast', [expect.stringMatching(/^todowrite .+Buy.+in_progress.+Roast.+pending/)]],
  [
    'create skill Tasting notes: Acidity first',
    [expect.stringContaining('load_capabilities'), expect.stringMatching(/^write "tasting-notes\/SKILL.md"/)],
  ],
  ['How are you?', []],
])('follows %j', (text, calls) => {
  expect(play(text).calls).toEqual(calls);
});

it('reports what a file says, without the wrapping that is meant for a model', () => {
  const result =
    '<path>/work/a.md</path>\n<content>\n1: ```\n2: Hi\n</content>\n\n<system-reminder>Write…</system-reminder>';
  // The file's only special line is a run of three backticks, so the fence around it needs four.
  // The line numbers, tags and reminder are gone.
  expect(play('read a.md', result).said).toBe('The file says:\n\n````\n```\nHi\n````');
});

it('says what it is when it knows no command in a first message, and calls no tool that it was not offered', () => {
  // The long introduction is for a first message; with an earlier answer in the conversation the
  // short reply is expected.
  expect(reply([{ kind: 'user', text: 'Hello' }]).text).toMatch(/^I am a practice model.+`run COMMAND`/s);
  expect(reply([...EARLIER, { kind: 'user', text: 'Hello' }]).text).toMatch(/^That is no command/);
  const prompt: Entry = { kind: 'user', text: 'run ls' };
  expect(reply([prompt])).toMatchObject({ text: '', call: { tool: 'bash' } });
  expect(reply([prompt], [])).toEqual({ text: 'I was not offered the tool `bash` in this chat.' });
});
