import { firstCodePoints } from '../../contracts/values/text.ts';
import { LinkFreeFolder } from './folder.ts';

const FOLDER_RULES_MAX_LENGTH = 12_000;
const MAX_BYTES_PER_CHARACTER = 4;

export const UNREAD_FOLDER_RULES = `# Folder rules

The project folder may have an AGENTS.md at its root with rules for working in this
project, but it couldn't be read in time when this chat started (the folder may still
be downloading it from the cloud). Read it before working in the project, and follow
it unless the user says otherwise in this chat.`;

/** The members' rules for agents in a project's folder; null when there are no usable ones. Never fails. */
export async function readProjectRules(workspace: string): Promise<string | null> {
  const file = await new LinkFreeFolder(workspace)
    .read('AGENTS.md', FOLDER_RULES_MAX_LENGTH * MAX_BYTES_PER_CHARACTER)
    .catch(() => null);
  if (file === null) return null;
  // The byte limit may have cut a character in two.
  const text = (file.isWhole ? file.text : file.text.replace(/\uFFFD$/, '')).trim();
  if (text === '') return null;
  const rules = firstCodePoints(text, FOLDER_RULES_MAX_LENGTH);
  return file.isWhole && rules === text
    ? rules
    : `${rules}\n\n(The file continues; read AGENTS.md for the rest.)`;
}

/** The rules as a section of a chat's system message. */
export async function readFolderRules(workspace: string): Promise<string | null> {
  const rules = await readProjectRules(workspace);
  if (rules === null) return null;
  return `# Folder rules

The project folder has an AGENTS.md at its root with rules for working in this
project. Follow them unless the user says otherwise in this chat. An AGENTS.md in
a subfolder is shown to you when you read a file in that subfolder.

${rules}`;
}
