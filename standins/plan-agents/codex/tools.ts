// The agent's tools: each call is an item of its thread, and whatever changes something is approved first.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { z } from 'zod';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { fieldsOf, type PlainRecord } from '../../../main/contracts/values/records.ts';
import type { ToolCall } from '../../gateway/exchange.ts';
import { BUILT_INS, editPath, readPath, runCommand, writePath, type BuiltInInput } from '../built-ins.ts';
import { resultText, type ProductTools } from '../product-tools.ts';
import type { Settings } from './settings.ts';

const REJECTED = 'rejected by user';
/**
 * Strict in both directions: an answer other than these two throws, so it never counts as
 * approval.
 */
const DecisionSchema = z.strictObject({ decision: z.enum(['accept', 'decline']) });
const AnswersSchema = z.strictObject({
  answers: z.record(z.string(), z.strictObject({ answers: z.array(z.string()) })),
});

/** The agent's own command tool, once the product offers its "bash". It is always there. */
export const OWN_SHELL = 'shell';

export interface ToolScope {
  readonly cwd: string;
  readonly settings: Settings;
  readonly productTools: ProductTools | undefined;
  /** The product's tools include "bash". */
  readonly hostsCommands: boolean;
  readonly signal: AbortSignal;
  /** Both add the ids of the thread and the turn. */
  notify(method: string, params: PlainRecord): void;
  request(method: string, params: PlainRecord): Promise<unknown>;
  delegate(callId: string, prompt: string): Promise<string>;
}

/** What is added to the completed item, and what the model reads. */
type Outcome = readonly [fields: PlainRecord, text: string];

/** Returns what the model reads. */
export async function runTool(scope: ToolScope, { id, name, input: json }: ToolCall): Promise<string> {
  const input = fieldsOf(parseJson(json));
  switch (name) {
    // Accepted whether or not the product offers "bash", since a call by this name can only mean
    // the agent's own command tool.
    case OWN_SHELL:
      return command(scope, id, BUILT_INS.bash.parse(input));
    case 'bash':
      // The flag must come from the same tool list that the model was offered; otherwise the call
      // would run on the wrong side.
      if (scope.hostsCommands) return callProductTool(scope, id, name, input);
      return command(scope, id, BUILT_INS.bash.parse(input));
    case 'read':
      return read(scope, id, path.resolve(scope.cwd, BUILT_INS.read.parse(input).filePath));
    case 'write': {
      const { filePath, content } = BUILT_INS.write.parse(input);
      return change(scope, id, filePath, content, (file) => writePath(file, content));
    }
    case 'edit': {
      const { filePath, oldString, newString } = BUILT_INS.edit.parse(input);
      // The diff is merely the old text and the new one, each with one sign in front: "a" to "b"
      // gives "-a" and "+b", and further lines of a longer text get no sign.
      return change(scope, id, filePath, `-${oldString}\n+${newString}\n`, (file) =>
        editPath(file, oldString, newString),
      );
    }
    case 'todowrite': {
      const plan = BUILT_INS.todowrite.parse(input).todos.map(({ content, status }) => ({
        step: content,
        status: status === 'in_progress' ? 'inProgress' : status,
      }));
      scope.notify('turn/plan/updated', { plan });
      return 'The checklist was updated.';
    }
    case 'question':
      return ask(scope, id, BUILT_INS.question.parse(input));
    case 'subagent':
      // Not wrapped by asItem, because the thread sends the items of a subagent itself.
      return scope.delegate(id, BUILT_INS.subagent.parse(input).prompt);
    default:
      return callProductTool(scope, id, name, input);
  }
}

/**
 * Frames a piece of work with a started and a completed item. The work returns extra fields for
 * the completed item and the text for the model; a failure is turned into both, so the caller gets
 * a text in either case.
 */
async function asItem(scope: ToolScope, item: PlainRecord, work: () => Promise<Outcome>): Promise<string> {
  scope.notify('item/started', { item: { ...item, status: 'inProgress' } });
  const [fields, text] = await work().catch(({ message }: Error): Outcome => {
    // A stop is no failure of the tool: it is passed on, and the item gets no completion.
    scope.signal.throwIfAborted();
    return [{ status: 'failed', aggregatedOutput: message, error: { message } }, message];
  });
  // The fields come last so that they can replace the status: a declined change ends as
  // "declined", and one that returns no fields as "completed".
  scope.notify('item/completed', { item: { ...item, status: 'completed', ...fields } });
  return text;
}

async function isApproved(scope: ToolScope, method: string, params: PlainRecord): Promise<boolean> {
  // Waits for the client's answer. A request that fails throws here, and asItem then reports the
  // item as failed, not as declined.
  return DecisionSchema.parse(await scope.request(method, params)).decision === 'accept';
}

/** There is no real sandbox: the profile holds for the file tools, but not for commands. */
function command(scope: ToolScope, itemId: string, { command: line, description }: BuiltInInput<'bash'>) {
  const { cwd, signal, settings } = scope;
  const item = {
    type: 'commandExecution',
    id: itemId,
    command: line,
    cwd,
    commandActions: [{ type: 'unknown' }],
  };
  return asItem(scope, item, async () => {
    const asked = { itemId, command: line, cwd, reason: description };
    // Asked within the item's work, so the client has already seen the started item that this
    // request refers to by its id.
    if (!(await isApproved(scope, 'item/commandExecution/requestApproval', asked)))
      return [{ status: 'declined' }, REJECTED];
    // Output reaches the client twice: piece by piece while the command runs, and whole in the
    // completed item.
    const { output, exitCode } = await runCommand(
      line,
      { cwd, signal, env: settings.commandEnvironment },
      (delta) => scope.notify('item/commandExecution/outputDelta', { itemId, delta }),
    );
    const fields = { status: exitCode === 0 ? 'completed' : 'failed', exitCode, aggregatedOutput: output };
    // The model gets no exit code field, so a failure is written into its text: code 2 adds the
    // line "Exit code: 2" after the output.
    return [fields, exitCode === 0 ? output : `${output}\nExit code: ${exitCode}`];
  });
}

/** Reading counts as trivially safe: nobody is asked, and only the profile stands in its way. */
function read(scope: ToolScope, id: string, file: string) {
  const actions = [{ type: 'read', path: file }];
  const item = {
    type: 'commandExecution',
    id,
    command: `cat ${file}`,
    cwd: scope.cwd,
    commandActions: actions,
  };
  return asItem(scope, item, async () => {
    // A path without a rule has undefined access and is read. The error is thrown inside the item,
    // so it shows as failed and the model reads the message.
    if (scope.settings.accessTo(file) === 'none') throw new Error(`${file}: Operation not permitted`);
    const text = await readPath(file);
    return [{ exitCode: 0, aggregatedOutput: text }, text];
  });
}

function change(
  scope: ToolScope,
  itemId: string,
  given: string,
  diff: string,
  apply: (file: string) => Promise<string>,
) {
  const file = path.resolve(scope.cwd, given);
  // Decided before the approval and before anything is written, since afterwards the file would
  // exist in both cases.
  const changes = [{ path: file, kind: { type: existsSync(file) ? 'update' : 'add' }, diff }];
  return asItem(scope, { type: 'fileChange', id: itemId, changes }, async () => {
    // The request names only the item. The path and the diff that the user judges were sent with
    // the started item.
    if (!(await isApproved(scope, 'item/fileChange/requestApproval', { itemId })))
      return [{ status: 'declined' }, REJECTED];
    // An approval does not override the profile: a path with the access "none" stays untouched
    // even after the user accepted.
    if (scope.settings.accessTo(file) === 'none') throw new Error(`${file}: Operation not permitted`);
    return [{}, await apply(file)];
  });
}

async function ask(scope: ToolScope, itemId: string, input: BuiltInInput<'question'>): Promise<string> {
  const questions = input.questions.map(({ header, question, options }, index) => {
    // Answers come back under these ids, so questions with the same wording stay apart. The first
    // is "question-0".
    return { id: `question-${index}`, header, question, options, isOther: true };
  });
  const { answers } = AnswersSchema.parse(
    await scope.request('item/tool/requestUserInput', { itemId, questions }),
  );
  // Several choices are joined within one pair of quotes: the answers A and B to "Which?" give
  // "Which?"="A, B".
  const pairs = questions.map(({ id, question }) => `"${question}"="${answers[id]?.answers.join(', ')}"`);
  return `The user answered: ${pairs.join(', ')}`;
}

function callProductTool(scope: ToolScope, id: string, tool: string, input: PlainRecord) {
  return asItem(scope, { type: 'mcpToolCall', id, server: 'ostrel', tool, arguments: input }, async () => {
    // Also reached by names that no tool has, when there is no connection to the product. Thrown
    // inside the item, it becomes a failed call that the model can read about.
    if (!scope.productTools) throw new Error(`No such tool: ${tool}`);
    const result = await scope.productTools.call(id, tool, input, scope.signal);
    const text = resultText(result);
    // An error result does not throw: the item gets the status "failed" and keeps the result, and
    // the model reads its text as usual. Spreading false adds nothing.
    return [{ result, ...(result.isError && { status: 'failed', error: { message: text } }) }, text];
  });
}
