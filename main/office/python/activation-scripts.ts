/*
 * Turns the "venv" script templates that lie beside the packaged interpreter into activation
 * scripts in a chat's bin folder. Each placeholder gets the environment's own value, quoted by the
 * script's extension. The bin folder must exist already, since nothing here makes it.
 */
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { powershellString } from '../../support/windows-powershell.ts';
import { namesIn } from './files.ts';
import type { EnvironmentPaths } from './paths.ts';

const VENV_PROGRAM = /^(?:python|venv).*\.(?:exe|pdb)$/i;

/** Fills in the templates that come with the packaged interpreter, as its "venv" would. */
export async function writeActivationScripts(chat: EnvironmentPaths, python: string): Promise<void> {
  const values: Readonly<Record<string, string>> = {
    __VENV_DIR__: chat.environment,
    __VENV_NAME__: path.basename(chat.environment),
    __VENV_PROMPT__: path.basename(chat.environment),
    __VENV_BIN_NAME__: 'Scripts',
    __VENV_PYTHON__: chat.interpreter,
  };
  const placeholders = new RegExp(Object.keys(values).join('|'), 'g');
  // A name found in both folders ends up with the "nt" text, because that one is written second.
  for (const kind of ['common', 'nt']) {
    const folder = path.join(path.dirname(python), 'Lib', 'venv', 'scripts', kind);
    for (const name of (await namesIn(folder)).filter((one) => !VENV_PROGRAM.test(one))) {
      const template = await readFile(path.join(folder, name), 'utf8');
      // A function gives the replacement because in a plain string a "$&" within a path would be
      // expanded.
      const script = template.replace(placeholders, (placeholder) => quote(values[placeholder] ?? '', name));
      await writeFile(path.join(chat.bin, name), script);
    }
  }
}

function quote(value: string, scriptName: string): string {
  if (scriptName.endsWith('.ps1')) return powershellString(value);
  if (scriptName.endsWith('.bat') || /^[\w@%+=:,./-]+$/.test(value)) return value;
  // Ends the quotes, adds the apostrophe in double quotes and opens them again: it's becomes
  // 'it'"'"'s'.
  return `'${value.replaceAll("'", `'"'"'`)}'`;
}
