/*
 * Turns the model's calls, which use the shared built-in names and fields, into this agent's own
 * tool names and fields, and runs calls that are already in that form. toolUse parses the JSON
 * input, chooses between an own tool and a prefixed product tool, and has ownInput rename the
 * fields. runOwnTool reads the fields under their new names, so a name changed on one side must
 * change on the other.
 */
import path from 'node:path';
import process from 'node:process';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { fieldsOf, type PlainRecord } from '../../../main/contracts/values/records.ts';
import type { ToolCall } from '../../gateway/exchange.ts';
import {
  BUILT_INS,
  editPath,
  isBuiltIn,
  readPath,
  runCommand,
  writePath,
  type BuiltInName,
} from '../built-ins.ts';

export const PRODUCT_PREFIX = 'mcp__ostrel__';

export const OWN_NAMES: Readonly<Record<BuiltInName, string>> = {
  bash: 'Bash',
  read: 'Read',
  write: 'Write',
  edit: 'Edit',
  todowrite: 'TodoWrite',
  question: 'AskUserQuestion',
  subagent: 'Agent',
};

export interface ToolUse {
  readonly type: 'tool_use';
  readonly id: string;
  readonly name: string;
  readonly input: PlainRecord;
}

/** The model's call in this agent's own terms. `own` holds the built-in tools that are switched on. */
export function toolUse({ id, name, input: json }: ToolCall, own: readonly string[]): ToolUse {
  const input = fieldsOf(parseJson(json));
  // A built-in that is switched off counts as a product tool: "bash" without "Bash" in `own`
  // becomes "mcp__ostrel__bash".
  if (!isBuiltIn(name) || !own.includes(OWN_NAMES[name])) {
    return { type: 'tool_use', id, name: PRODUCT_PREFIX + name, input };
  }
  const isValid = BUILT_INS[name].safeParse(input).success;
  // Invalid input is replaced by an empty record. Running such a Read then fails with the missing
  // "file_path", not with a schema error.
  return { type: 'tool_use', id, name: OWN_NAMES[name], input: isValid ? ownInput(name, input) : {} };
}

function ownInput(name: BuiltInName, input: PlainRecord): PlainRecord {
  // Relative paths are resolved against the folder of this process, so the input holds an absolute
  // path before anyone approves it.
  const file = () => ({ file_path: path.resolve(String(input['filePath'])) });
  switch (name) {
    case 'read':
      return file();
    case 'write':
      return { ...file(), content: input['content'] };
    case 'edit':
      return { ...file(), old_string: input['oldString'], new_string: input['newString'] };
    case 'question': {
      const { questions } = BUILT_INS.question.parse(input);
      return {
        questions: questions.map(({ multiple, ...others }) => ({ ...others, multiSelect: multiple })),
      };
    }
    case 'subagent':
      return { ...BUILT_INS.subagent.parse(input), subagent_type: 'general-purpose' };
    default:
      return BUILT_INS[name].parse(input);
  }
}

/** Runs with the input as it was approved. Throws the text of an error result. */
export async function runOwnTool(name: string, input: PlainRecord, signal: AbortSignal): Promise<string> {
  // "filePath" is the shared name that ownInput replaces, so its presence shows that the input was
  // not translated.
  if ('filePath' in input) throw new Error('Unexpected parameter "filePath".');
  const textOf = (field: string) => {
    const value = input[field];
    if (typeof value !== 'string') throw new Error(`The parameter "${field}" is missing.`);
    return value;
  };
  switch (name) {
    case 'Read':
      return readPath(textOf('file_path'));
    case 'Write':
      return writePath(textOf('file_path'), textOf('content'));
    case 'Edit':
      return editPath(textOf('file_path'), textOf('old_string'), textOf('new_string'));
    case 'Bash': {
      const { output, exitCode } = await runCommand(textOf('command'), { cwd: process.cwd(), signal });
      // The message carries the output as well, since a thrown error is all that the caller gets
      // from a failed command.
      if (exitCode !== 0) throw new Error(`Exit code ${exitCode}\n${output}`);
      return output;
    }
    case 'AskUserQuestion': {
      const answers = Object.entries(fieldsOf(input['answers']));
      return `The user answered: ${answers.map(([question, answer]) => `"${question}"="${String(answer)}"`).join(', ')}`;
    }
    default:
      return 'The checklist was updated.';
  }
}
