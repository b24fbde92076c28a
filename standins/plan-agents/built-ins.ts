// What the agents' own tools take and do. How a call is shown and approved is each agent's affair.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import type { OfferedTool } from '../gateway/exchange.ts';

const text = z.string();
const delegation = z.object({ description: text.default('Delegated work'), prompt: text });

/**
 * Each schema serves twice: offerBuiltIn turns it into the JSON schema of the offered tool, and
 * BuiltInInput takes its type from the parsed form, in which defaults are filled in.
 */
export const BUILT_INS = {
  bash: z.object({ command: text, description: text.default('') }),
  read: z.object({ filePath: text }),
  write: z.object({ filePath: text, content: text }),
  edit: z.object({ filePath: text, oldString: text.min(1), newString: text }),
  todowrite: z.object({ todos: z.array(z.object({ content: text, status: text })) }),
  question: z.object({
    questions: z.array(
      z.object({
        header: text,
        question: text,
        options: z.array(z.object({ label: text, description: text.default('') })),
        multiple: z.boolean().default(false),
      }),
    ),
  }),
  subagent: delegation,
};
export type BuiltInName = keyof typeof BUILT_INS;
export type BuiltInInput<Name extends BuiltInName> = z.output<(typeof BUILT_INS)[Name]>;

const DESCRIPTIONS: Readonly<Record<BuiltInName, string>> = {
  bash: 'Runs a shell command.',
  read: 'Reads a file or lists a folder.',
  write: 'Writes a file.',
  edit: 'Replaces a text in a file.',
  todowrite: 'Replaces your checklist.',
  question: 'Asks the user.',
  subagent: 'Hands work to a subagent and returns its report.',
};

export function offerBuiltIn(name: BuiltInName): OfferedTool {
  // With io set to input, a field that has a default is optional in the offered schema; the output
  // form would list it as required.
  return { name, description: DESCRIPTIONS[name], schema: z.toJSONSchema(BUILT_INS[name], { io: 'input' }) };
}

export function isBuiltIn(name: string): name is BuiltInName {
  // An own-property check keeps inherited names such as toString from passing as tools.
  return Object.hasOwn(BUILT_INS, name);
}

export async function readPath(file: string): Promise<string> {
  if ((await stat(file)).isDirectory()) return `<entries>\n${(await readdir(file)).join('\n')}\n</entries>`;
  return `<content>\n${await readFile(file, 'utf8')}</content>`;
}

export async function writePath(file: string, content: string): Promise<string> {
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, content);
  return `Wrote ${file}`;
}

export async function editPath(file: string, oldString: string, newString: string): Promise<string> {
  // One occurrence splits the file into exactly two pieces: "a-b" at "-" gives "a" and "b". None
  // leaves after undefined, and a second one fills more. An empty after is valid, as when the text
  // ends the file, hence the test for undefined.
  const [before, after, ...more] = (await readFile(file, 'utf8')).split(oldString);
  if (after === undefined || more.length > 0) throw new Error('The text to replace must occur exactly once.');
  await writeFile(file, before + newString + after);
  return `Edited ${file}`;
}

/** The command stays in the agent's process group, and ends with it. */
export async function runCommand(
  command: string,
  options: { readonly cwd: string; readonly signal: AbortSignal; readonly env?: NodeJS.ProcessEnv },
  onOutput?: (piece: string) => void,
): Promise<{ output: string; exitCode: number }> {
  // Standard input is ignored, so a command that reads it meets the end at once instead of
  // waiting. The signal in options makes Node kill the shell on abort.
  const child = spawn('/bin/sh', ['-c', command], { ...options, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (piece: string) => {
      output += piece;
      onOutput?.(piece);
    });
  }
  // The close event comes after both output streams have ended, so no late output is lost, as it
  // could be with exit. A failed start or an abort emits error, on which once rejects.
  const [code] = (await once(child, 'close')) as [number | null];
  // The code is null when a signal ended the shell, and that counts as failure 1.
  return { output, exitCode: code ?? 1 };
}

export function subagentReport(output: string): string {
  return JSON.stringify({ status: 'completed', output });
}
