import type { ModelRequest } from '../exchange.ts';
import type { PracticeCommand } from './command.ts';
import { product, productCommand, type Script } from './product-command.ts';

const ORIGIN = /\n\n\*This chat was started from task ([0-9a-f-]{36})/;
const WAKE_UP = /^\[Task woke up\].*\n.*\n\n/;
const CONTINUATION = '*This computer went to sleep or shut down';
const WAIT = /^check again in (\d+) minutes:\s*(.+)\n?/im;

interface TaskPrompt {
  /** The task's own words. */
  readonly instructions: string;
  /** What follows them: finishing the task, or pausing it. */
  readonly ending: PracticeCommand;
}

const script = (run: () => Script) => productCommand('', '', run);

/** Null for a prompt that no task run has sent. After an interruption the work simply begins again. */
export function readTaskPrompt({ entries }: ModelRequest, newest: string): TaskPrompt | null {
  const earlier = entries.findLast((entry) => entry.kind === 'user' && ORIGIN.test(entry.text));
  const text = newest.startsWith(CONTINUATION) && earlier?.kind === 'user' ? earlier.text : newest;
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
  const ending = script(function* () {
    const summary = 'Followed the commands in the instructions, as the practice model does.';
    yield product('tasks.finish', { task_id: taskId, handoff: { summary } });
    return 'The task is done.';
  });
  return { instructions: instructions.replace(WAIT, ''), ending };
}
