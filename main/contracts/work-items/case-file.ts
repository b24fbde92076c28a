/*
 * Renders what an agent is told about a workflow item as one block of prompt text: a heading, an
 * optional rerun notice, the item's fields and the results of earlier tasks. Text from outside
 * goes through caseLine, which puts it on one line and caps it, while character budgets decide how
 * many lines get in. The opening is built first, because its length is charged against the room
 * left for tasks. A section without lines loses its header as well.
 */
import { shortenAtWord, TASK_HANDOFF_SUMMARY_LIMIT, type TaskHandoff } from './handoff.ts';

export const TASK_CASE_FILE_LIMIT = 6000;
export const TASK_CASE_FILE_TASK_LIMIT = 8;
const CASE_FILE_FIELDS_LIMIT = 1000;
const CASE_FILE_FIELD_NAME_LIMIT = 60;
const CASE_FILE_FIELD_VALUE_LIMIT = 200;
const CASE_FILE_TITLE_LIMIT = 120;
const CASE_FILE_FILES_LIMIT = 400;

const CASE_FILE_FIELDS_HEADER = 'Fields:';
const CASE_FILE_TASKS_HEADER = 'Earlier finished tasks, newest first:';
const CASE_FILE_OUTDATED = {
  earlier_run: '(earlier run of a stage that ran again; may be out of date)',
  before_going_back: '(written before the item went back; may be out of date)',
} as const;

export interface FinishedTask {
  readonly title: string;
  readonly handoff: TaskHandoff;
  readonly outdated?: keyof typeof CASE_FILE_OUTDATED;
}

/** What an agent is told about the workflow item that its task belongs to. */
export interface TaskCaseFile {
  readonly itemName: string | null;
  readonly fields: readonly { readonly name: string; readonly value: string }[];
  /** Newest first. */
  readonly finishedTasks: readonly FinishedTask[];
  /** Present when the task runs again because the item went back. */
  readonly rerun?: { readonly fromStage: string | null };
}

/** The section of the launch prompt, or null when there is nothing to tell. */
export function taskCaseFileSection(caseFile: TaskCaseFile | undefined): string | null {
  if (caseFile === undefined) return null;
  const itemName = caseLine(caseFile.itemName ?? '', CASE_FILE_FIELD_NAME_LIMIT);
  const heading = `*About this item${itemName === '' ? '' : ` (${itemName})`}, from this workflow run:*`;
  const before = [heading, ...rerunLines(caseFile)];
  const fields = withHeader(CASE_FILE_FIELDS_HEADER, fieldLines(caseFile));
  const opening = [...before, ...fields];
  const tasks = withHeader(CASE_FILE_TASKS_HEADER, taskLines(caseFile, opening.join('\n').length));
  const lines = [...opening, ...tasks];
  // A length of 1 means that only the heading is there: an item name alone is not worth a section,
  // but a rerun notice alone is.
  return lines.length === 1 ? null : lines.join('\n');
}

function rerunLines({ rerun }: TaskCaseFile): string[] {
  if (rerun === undefined) return [];
  const stage = caseLine(rerun.fromStage ?? '', CASE_FILE_TITLE_LIMIT);
  const place = stage === '' ? 'to this stage' : `from ${stage}`;
  return [
    `- This task runs again: the item went back ${place}. Results marked as possibly out of date came before that; check them against the item now.`,
  ];
}

function fieldLines({ fields }: TaskCaseFile): string[] {
  const lines: string[] = [];
  let total = 0;
  for (const field of fields) {
    const name = caseLine(field.name, CASE_FILE_FIELD_NAME_LIMIT);
    const value = caseLine(field.value, CASE_FILE_FIELD_VALUE_LIMIT);
    if (name === '' || value === '') continue;
    const line = `- ${name}: ${value}`;
    // The 1 pays for the line break. The first line over the budget ends the list, even if a later
    // one would fit: at full size a line costs 265, so three take 795 and the fourth is left out.
    total += line.length + 1;
    if (total > CASE_FILE_FIELDS_LIMIT) break;
    lines.push(line);
  }
  return lines;
}

function taskLines({ finishedTasks }: TaskCaseFile, openingLength: number): string[] {
  const lines: string[] = [];
  // Counts the joined text exactly, line breaks included, so that the task lines never push the
  // whole section past its limit.
  let total = openingLength + CASE_FILE_TASKS_HEADER.length + 1;
  for (const task of finishedTasks) {
    // Counts kept lines, so a task with neither summary nor files uses up no place.
    if (lines.length === TASK_CASE_FILE_TASK_LIMIT) break;
    const line = taskLine(task);
    if (line === null) continue;
    total += line.length + 1;
    if (total > TASK_CASE_FILE_LIMIT) break;
    lines.push(line);
  }
  return lines;
}

function taskLine({ title, handoff, outdated }: FinishedTask): string | null {
  const files = filesText(handoff.files);
  const parts = [
    caseLine(handoff.summary ?? '', TASK_HANDOFF_SUMMARY_LIMIT),
    files === '' ? '' : `Files: ${files}`,
  ].filter((part) => part !== '');
  if (parts.length === 0) return null;
  const name = caseLine(title, CASE_FILE_TITLE_LIMIT) || 'Task';
  const mark = outdated === undefined ? '' : ` ${CASE_FILE_OUTDATED[outdated]}`;
  return `- ${name}${mark}: ${parts.join(' ')}`;
}

/** The first file always stands; whatever no longer fits is counted. */
function filesText(files: readonly string[]): string {
  let text = '';
  for (const [index, file] of files.entries()) {
    const line = caseLine(file, CASE_FILE_FILES_LIMIT);
    const longer = index === 0 ? line : `${text}, ${line}`;
    // Three names of 150 characters give 150, then 302, then 454, which is over 400, so the text
    // ends in "and 1 more". That ending itself is not counted.
    if (index > 0 && longer.length > CASE_FILE_FILES_LIMIT) return `${text} and ${files.length - index} more`;
    text = longer;
  }
  return text;
}

function withHeader(header: string, lines: readonly string[]): readonly string[] {
  return lines.length === 0 ? lines : [header, ...lines];
}

function caseLine(text: string, limit: number): string {
  // White space is collapsed before the cut, so that a line break inside a value cannot start a
  // list entry of its own and the limit counts only what is shown.
  return shortenAtWord(text.replace(/\s+/g, ' ').trim(), limit);
}
