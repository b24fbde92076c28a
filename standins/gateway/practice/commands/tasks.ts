/*
 * Creates, finds and changes tasks by the words in their titles. Commands that change a task go
 * through `withTask`, which searches, settles on one task and hands it to an action. The action
 * usually ends in `change`, which yields a single call and returns a sentence prepared beforehand.
 * The id, and the revision or old title where a call needs it, come from that same search.
 */
import { fieldsOf, recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import { capitalized } from '../../../../main/contracts/values/text.ts';
import type { PracticeCall, PracticeCommand } from '../command.ts';
import { list, product, productCommand, unquote, type Script } from '../product-command.ts';

const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
/**
 * This has no group of its own, so a pattern that uses it must put it in one, or the alternatives
 * would split the whole pattern.
 */
const DAY = String.raw`today|tomorrow|${WEEKDAYS.join('|')}|\d{4}-\d{2}-\d{2}`;

/** A weekday means the next one, today included. The gateway runs on the member's computer, so its day is theirs. */
function dueDate(word: string): string {
  // A word that starts with a digit is already a date in the form YYYY-MM-DD.
  if (/^\d/.test(word)) return word;
  const date = new Date();
  const weekday = WEEKDAYS.indexOf(word);
  // Without a weekday, "tomorrow" counts 1 and "today" 0. On a Wednesday (3), Friday gives (5 - 3
  // + 7) % 7 = 2, Monday gives (1 - 3 + 7) % 7 = 5, and Wednesday gives 0.
  const days = weekday === -1 ? Number(word === 'tomorrow') : (weekday - date.getDay() + 7) % 7;
  // The local year, month and day are placed in UTC, because `toISOString` prints UTC and could
  // otherwise show the neighbouring day. A day past the end of the month rolls over into the next.
  return new Date(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate() + days))
    .toISOString()
    .slice(0, 10);
}

const titleOf = (task: PlainRecord) => `“${String(task['title'])}”`;

/** Goes on with the one task that has these words in its title. */
function* withTask(words: string, act: (task: PlainRecord) => Script): Script {
  const query = unquote(words);
  const found = recordsOf((yield product('tasks.search', { query }))['tasks']);
  // A single hit is taken even if its title has more words. Among several, the title must equal
  // the query exactly, capitals included; otherwise the reply lists them and nothing is changed.
  const task = found.length === 1 ? found[0] : found.find(({ title }) => title === query);
  if (task) return yield* act(task);
  return found.length === 0
    ? `No task here has “${query}” in its title.`
    : `Which one do you mean?\n\n${list(found.map(titleOf), '')}`;
}

function* listTasks(query: string, none: string): Script {
  const { tasks } = yield product('tasks.search', { query });
  // Brackets and backslashes in a title are escaped so that they cannot end the link text early. A
  // status such as "in_progress" is shown as "in progress".
  const lines = recordsOf(tasks).map(
    ({ title, task_id: id, status }) =>
      `[${String(title).replace(/[[\]\\]/g, String.raw`\$&`)}](ostrel:task/${String(id)}): ${String(status).replaceAll('_', ' ')}`,
  );
  return list(lines, none);
}

/**
 * The report is put into words before the call is made, so a rename is reported under the old
 * title.
 */
function* change(call: PracticeCall, report: string): Script {
  yield call;
  return report;
}

export const TASK_COMMANDS: readonly PracticeCommand[] = [
  productCommand(
    'create a task to DO SOMETHING, due DAY',
    String.raw`(?:create|add|make) (?:a )?task(?: to|:)?\s+(.+?)(?:,?\s+due (?:on )?(${DAY}))?`,
    function* (words = '', day = ''): Script {
      // A due part is split off only if it names a day that `DAY` knows. In "call Ana due soon"
      // the whole text stays in the title.
      const text = unquote(words);
      const title = capitalized(text);
      // With no day the empty string spreads to nothing, so `due_on` is left out. The day is
      // lowered because `dueDate` compares lower-case words.
      const definition = { title, ...(day && { due_on: dueDate(day.toLowerCase()) }) };
      const { task } = yield product('tasks.create', { definition });
      return `I created the task ${titleOf(fieldsOf(task))}.`;
    },
  ),
  productCommand(
    'find tasks TEXT',
    String.raw`(?:find|list|show) (?:my |the )?tasks(?:\s+(.+?))?`,
    (words = '') => listTasks(unquote(words), 'I found no such task here.'),
  ),
  productCommand('write my daily brief', 'write my daily brief', () =>
    listTasks('', 'You have no tasks here.'),
  ),
  productCommand(
    'start task TITLE (or: cancel)',
    String.raw`(start|cancel) (?:the )?task\s+(.+?)`,
    (verb = '', words = '') =>
      withTask(words, (task) => {
        const starts = verb.toLowerCase() === 'start';
        // The revision is the one the search returned, so the call states which version of the
        // task it was meant for.
        const input = { task_id: task['task_id'], expected_revision: task['revision'] };
        const report = `I ${starts ? 'started' : 'cancelled'} ${titleOf(task)}.`;
        return change(product(starts ? 'tasks.start' : 'tasks.cancel', input), report);
      }),
  ),
  productCommand(
    'skip task TITLE: REASON',
    String.raw`skip (?:the )?task\s+(.+?):\s*(.+)`,
    (words = '', reason) =>
      withTask(words, (task) => {
        const input = { task_id: task['task_id'], expected_revision: task['revision'], reason };
        return change(product('tasks.skip', input), `I skipped ${titleOf(task)}.`);
      }),
  ),
  productCommand(
    'rename task TITLE -> NEW',
    String.raw`rename (?:the )?task\s+(.+?)\s*->\s*(.+?)`,
    (words = '', after = '') =>
      withTask(words, (task) => {
        // The patch carries the title as it was found beside the new one.
        const patch = { title: { before: task['title'], after: unquote(after) } };
        return change(
          product('tasks.update', { task_id: task['task_id'], patch }),
          `I renamed ${titleOf(task)}.`,
        );
      }),
  ),
  productCommand(
    'comment on task TITLE: TEXT',
    String.raw`comment on (?:the )?task\s+(.+?):\s*(.+)`,
    (words = '', body) =>
      withTask(words, (task) =>
        change(
          product('tasks.comments.add', { task_id: task['task_id'], body }),
          `I commented on ${titleOf(task)}.`,
        ),
      ),
  ),
];
