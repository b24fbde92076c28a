/*
 * Lists, uses, creates and extends skills. The `calls` functions build their list from the results
 * so far, reading ids, folders and branches out of them, so the next step appears once the step
 * before has given what it needs. The positions in the results match the positions in the list,
 * and a call put in between would shift them. A step that fails adds nothing further, and the
 * reports then explain the last result.
 */
import { parseJson } from '../../../../main/contracts/values/json.ts';
import { fieldsOf, recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import type { PracticeCall, PracticeCommand } from '../command.ts';
import { list } from '../product-command.ts';

/**
 * The slash stands outside the group, so "/tasting-notes" and "tasting-notes" both capture
 * "tasting-notes".
 */
const NAME = String.raw`\/?([a-z0-9-]+)`;

/** Skills are named in one word, such as "tasting-notes". */
const nameOf = (title: string) => (title.toLowerCase().match(/[a-z0-9]+/g) ?? ['skill']).join('-');

/**
 * The source must match the whole prompt. The `s` flag lets a dot cross line breaks, so
 * instructions can run over several lines.
 */
const pattern = (source: string) => new RegExp(`^${source}$`, 'is');
const answer = (result = '') => fieldsOf(parseJson(result));
const load = (id: unknown): PracticeCall => ({ tool: 'load_capabilities', input: { ids: [id] } });
const search = (query: string): PracticeCall => ({ tool: 'search_capabilities', input: { query } });
const loadCreator = load('skill:skill-creator');

/**
 * The search can return capabilities of other types too, so they are filtered out before a name is
 * compared.
 */
function skillsIn(result: string | undefined): PlainRecord[] {
  return recordsOf(answer(result)['capabilities']).filter(({ type }) => type === 'skill');
}

function idOf(name: string, result: string | undefined): unknown {
  return skillsIn(result).find((skill) => skill['mention'] === `/${name}` || skill['name'] === name)?.['id'];
}

/**
 * One id is loaded at a time, so the first result is the one that counts. Missing instructions
 * become an empty string, which callers can search or test directly.
 */
function instructionsIn(result: string | undefined): string {
  const { instructions } = recordsOf(answer(result)['results'])[0] ?? {};
  return typeof instructions === 'string' ? instructions : '';
}

/**
 * Anything but `ok: true` is a failure. The reason is the first diagnostic's message, or else the
 * error's own message, or else the raw result.
 */
function savedText(done: string, result = ''): string {
  const { ok, error } = answer(result);
  const { message = result, diagnostics } = fieldsOf(error);
  return ok === true
    ? done
    : `That did not work. ${String(recordsOf(diagnostics)[0]?.['message'] ?? message)}`;
}

export const SKILL_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'list skills',
    pattern: pattern(String.raw`(?:list|show) (?:the |my )?skills\.?`),
    calls: () => [search('')],
    report: (_words, [found]) =>
      list(
        skillsIn(found).map(({ name, description }) => `**${String(name)}**: ${String(description)}`),
        'I found no skills.',
      ),
  },
  {
    usage: 'use skill NAME FILE',
    pattern: pattern(String.raw`(?:use skill\s+|use\s+(?=\/)|(?=\/))${NAME}(?:\s+(\S+))?`),
    // Without the word "skill" the name needs its slash: "use /tasting-notes" or just
    // "/tasting-notes". The list grows from the search to the load and then to the read, because
    // the file's folder is known only from the "Base directory:" line of the loaded instructions.
    calls([name = '', file], [found, loaded]) {
      const id = idOf(name, found);
      const folder = /^Base directory: (.+)$/m.exec(instructionsIn(loaded))?.[1];
      const read = file && folder ? [{ tool: 'read', input: { filePath: `${folder}/${file}` } }] : [];
      return [search(name), ...(id ? [load(id), ...read] : [])];
    },
    report([name], [, loaded, read]) {
      // A file that was read comes first. Otherwise the instructions are shown without their front
      // matter and what stands before it; text with no such block stays whole.
      const text = read ?? instructionsIn(loaded).replace(/^.*?\n---\n.*?\n---\n/s, '');
      return text
        ? `I loaded the skill ${name}. It says:\n\n${text}`
        : `I could not load a skill named ${name}.`;
    },
  },
  {
    usage: 'create skill NAME: INSTRUCTIONS',
    pattern: pattern(String.raw`create (?:a )?skill\s+([^:\n]+):\s*(.+)`),
    calls([title = '', instructions = ''], [, written = '']) {
      const name = nameOf(title);
      // JSON quoting escapes quotes and line breaks, so the first 200 characters fit on one line
      // of front matter.
      const description = JSON.stringify(instructions.slice(0, 200));
      const content = `---\nname: ${name}\ndescription: ${description}\n---\n\n${instructions}\n`;
      // The skill's folder is taken from the write's own answer: "Wrote /a/tea/SKILL.md" gives
      // "/a/tea". If the write failed there is no match, so nothing is created and the report
      // shows the write's message.
      const directory = /^Wrote (.+)\/SKILL\.md/.exec(written)?.[1];
      return [
        loadCreator,
        { tool: 'write', input: { filePath: `${name}/SKILL.md`, content } },
        ...(directory ? [{ tool: 'ostrel_skills_create', input: { directory } }] : []),
      ];
    },
    report: ([title = ''], results) =>
      savedText(`I saved the skill ${nameOf(title)} in your Library.`, results.at(-1)),
  },
  {
    usage: 'add to skill NAME FILE: TEXT',
    pattern: pattern(String.raw`add to (?:the )?skill\s+${NAME}\s+([^\s:]+):\s*(.+)`),
    // The branch to update comes from the answer to `ostrel_skills_get`, which itself needs the id
    // from the search. The update is therefore the fourth call.
    calls([name = '', path, text], [, found, copy]) {
      const id = idOf(name, found);
      const { branch_id: branch } = fieldsOf(answer(copy)['data']);
      const files = [{ path, before: null, after: { text: `${text}\n` } }];
      return [
        loadCreator,
        search(name),
        ...(id ? [{ tool: 'ostrel_skills_get', input: { id } }] : []),
        ...(branch ? [{ tool: 'ostrel_skills_update', input: { branch_id: branch, files } }] : []),
      ];
    },
    // Two results mean that the search gave no id, since a found skill adds a third call.
    report: ([name, path], results) =>
      results.length > 2
        ? savedText(`I added \`${path}\` to the skill ${name}.`, results.at(-1))
        : `I found no skill named ${name}.`,
  },
];
