/*
 * Creates projects and saves facts that the user wants remembered. A project is made by a script
 * that loads the toolset and then yields the create call. A fact is an ordinary file write, whose
 * folder is read out of the system prompt, and the text of the write's result decides the reply.
 */
import { PROJECTS_CAPABILITY_ID } from '../../../../main/contracts/agents/toolsets.ts';
import { cutText } from '../../../../main/contracts/values/text.ts';
import type { PracticeCommand } from '../command.ts';
import { loadToolset, product, productCommand, unquote, type Script } from '../product-command.ts';

const FACT_NAME_WORDS = 4;
const MAX_DESCRIPTION_LENGTH = 160;

/**
 * The name joins the first four runs of a-z and digits, so "The shop opens at 9 daily" gives
 * `the-shop-opens-at.md`. A word over 12 characters counts as two or more runs, and a text with no
 * such run is named "fact".
 */
function factFile(text: string, folder: string) {
  const name = (text.toLowerCase().match(/[a-z\d]{1,12}/g) ?? ['fact']).slice(0, FACT_NAME_WORDS).join('-');
  // The description stands in double quotes on one line of the front matter, so quotes and line
  // breaks become spaces. The full text follows below, unchanged.
  const description = cutText(text.replace(/["\s]+/g, ' ').trim(), MAX_DESCRIPTION_LENGTH);
  const content = `---\nname: ${name}\ndescription: "${description}"\ntype: feedback\n---\n\n${text}\n`;
  return { filePath: `${folder}/${name}.md`, content };
}

export const PROJECT_COMMANDS: readonly PracticeCommand[] = [
  productCommand(
    'create project NAME in FOLDER',
    String.raw`create (?:a )?project\s+(.+?)\s+in\s+("?/.+?)`,
    function* (name = '', folder = ''): Script {
      // The folder must begin with a slash, perhaps after a quote. "create project Tea in Rome in
      // /work/tea" therefore splits at the second "in" and names the project "Tea in Rome".
      yield loadToolset(PROJECTS_CAPABILITY_ID);
      yield product('projects.create', { name: unquote(name), folder: unquote(folder) });
      return `I created the project “${unquote(name)}”.`;
    },
  ),
  {
    usage: 'remember that TEXT',
    pattern: /^remember that\s+(.+)$/is,
    calls([text = ''], _results, system) {
      // Only a chat that may save is told where.
      const folder = /`([^`]+\/facts)\/<name>\.md`\./.exec(system)?.[1];
      // With no folder there is no call, so the report gets no result and says that this chat has
      // no memory.
      return folder ? [{ tool: 'write', input: factFile(text, folder) }] : [];
    },
    report: (_words, [result]) =>
      result?.startsWith('Wrote ')
        ? 'I will remember that.'
        : (result ?? 'This chat has no memory to save that in.'),
  },
];
