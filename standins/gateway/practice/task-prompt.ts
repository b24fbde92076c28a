import { PRODUCT_TOOLS } from '../../../main/contracts/agents/product-tools.ts';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { fieldsOf } from '../../../main/contracts/values/records.ts';
import type { ModelRequest } from '../exchange.ts';
import type { PracticeCommand } from './command.ts';
import { product, productCommand, type Script } from './product-command.ts';

const ORIGIN = /\n\n\*This chat was started from task ([0-9a-f-]{36})/;
const WAKE_UP = /^\[Task woke up\].*\n.*\n\n/;
const CONTINUATION = '*This computer went to sleep or shut down';
/** How the answer arrives when the engine has restarted since it asked. */
const LATE_ANSWER = 'Answers to your questions:';
const WAIT = /^check again in (\d+) minutes:\s*(.+)\n?/im;
const CHECK_ITEMS = /^\{.*"checkItems":.*\}$/m;

interface TaskPrompt {
  /** The task's own words. */
  readonly instructions: string;
  /** What follows them: finishing the task, or pausing it. */
  readonly ending: PracticeCommand;
}

const script = (run: () => Script) => productCommand('', '', run);

/** Null for a prompt that no task run has sent. After an interruption, work that was not handed in yet begins again. */
export function readTaskPrompt({ entries }: ModelRequest, newest: string): TaskPrompt | null {
  const earlier = entries.findLast((entry) => entry.kind === 'user' && ORIGIN.test(entry.text));
  const isAnswer = newest.startsWith(LATE_ANSWER);
  const text =
    (isAnswer || newest.startsWith(CONTINUATION)) && earlier?.kind === 'user' ? earlier.text : newest;
  const origin = ORIGIN.exec(text);
  if (!origin) return null;
  const [, taskId] = origin;
  const instructions = text.slice(0, origin.index).replace(WAKE_UP, '');
  const [, minutes, reason] = (!WAKE_UP.test(text) && WAIT.exec(instructions)) || [];
  if (reason) {
    const ending = script(function* () {
      yield product('tasks.retry_later', { task_id: taskId, delay_seconds: Number(minutes) * 60, reason });
      return `I will look again in ${minutes} minutes.`;
    });
    return { instructions: '', ending };
  }
  // What a check found comes from outside: it is counted, and none of it is taken for a command.
  const found = fieldsOf(parseJson(CHECK_ITEMS.exec(instructions)?.[0] ?? ''))['checkItems'];
  const isHandedIn =
    newest.startsWith(CONTINUATION) &&
    entries.some(
      (entry) => entry.kind === 'call' && entry.name === PRODUCT_TOOLS['tasks.finish'].runtimeName,
    );
  const ending = script(function* () {
    const summary = Array.isArray(found)
      ? `The check found ${found.length} new. The practice model only counts them.`
      : 'Followed the commands in the instructions, as the practice model does.';
    const isAsked = text.includes('`handoff`');
    const input = { task_id: taskId, ...(isAsked && { handoff: { summary } }) };
    if (!isHandedIn) yield product('tasks.finish', input);
    return 'The task is done.';
  });
  return { instructions: isAnswer || isHandedIn || found ? '' : instructions.replace(WAIT, ''), ending };
}
