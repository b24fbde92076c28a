import { z } from 'zod';
import { isPlainRecord, type PlainRecord } from '../values/records.ts';
import { cutWhole } from '../values/text.ts';
import type { TaskRecord } from './records.ts';

export const TASK_HANDOFF_SUMMARY_LIMIT = 1500;
export const TASK_HANDOFF_FILE_LIMIT = 10;
export const TASK_HANDOFF_FILE_LENGTH_LIMIT = 1024;
export const TASK_HANDOFF_RESULT_DATA_KEY = 'handoff';

/** What an agent may send along when it finishes a task; `normalizeTaskHandoff` applies the limits. */
export const TaskHandoffInputSchema = z.strictObject({
  summary: z.string().exactOptional(),
  files: z.array(z.string()).exactOptional(),
});
type TaskHandoffInput = z.infer<typeof TaskHandoffInputSchema>;

/** The note that a finished workflow task leaves for later tasks on the item and for the people who follow it. */
export interface TaskHandoff {
  readonly summary: string | null;
  readonly files: readonly string[];
}

export interface NormalizedTaskHandoff extends TaskHandoff {
  readonly summaryShortened: boolean;
  /** What was refused or did not fit, as the agent wrote it. */
  readonly droppedFiles: readonly string[];
}

/** Cuts at the last white space unless that would lose much more than the limit asks for. */
export function shortenAtWord(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const kept = cutWhole(text, Math.max(0, limit - 1));
  const earliest = 0.6 * limit;
  let end = kept.length;
  for (let index = kept.length - 1; index >= earliest; index -= 1) {
    if (/\s/.test(kept.charAt(index))) {
      end = index;
      break;
    }
  }
  return `${kept.slice(0, end).trimEnd()}…`;
}

/** An https link as written, or a path below the project folder with "/" separators; null for anything else. */
export function normalizeTaskHandoffFile(entry: string): string | null {
  const text = entry.trim();
  if (text === '' || text.length > TASK_HANDOFF_FILE_LENGTH_LIMIT || hasControlCharacter(text)) return null;
  if (/^https:/i.test(text)) return isHttpsLink(text) ? text : null;
  const path = text.replaceAll('\\', '/');
  if (/^(?:[/~]|[a-z][a-z0-9+.-]*:)/i.test(path)) return null;
  const segments = path.split('/').filter((segment) => segment !== '' && segment !== '.');
  if (segments.length === 0 || segments.some((segment) => segment.trim() === '..')) return null;
  return segments.join('/');
}

export function normalizeTaskHandoff(handoff: TaskHandoffInput = {}): NormalizedTaskHandoff {
  const trimmed = handoff.summary?.trim() ?? '';
  const summary = trimmed === '' ? null : shortenAtWord(trimmed, TASK_HANDOFF_SUMMARY_LIMIT);
  const files: string[] = [];
  const droppedFiles: string[] = [];
  for (const entry of handoff.files ?? []) {
    const file = normalizeTaskHandoffFile(entry);
    if (file !== null && files.includes(file)) continue;
    if (file !== null && files.length < TASK_HANDOFF_FILE_LIMIT) files.push(file);
    else if (entry.trim() !== '') droppedFiles.push(entry);
  }
  return { summary, files, summaryShortened: summary !== null && summary !== trimmed, droppedFiles };
}

/** The handoff that a finished task holds, or null when it left none. */
export function taskHandoff(task: Pick<TaskRecord, 'resultText' | 'resultData'>): TaskHandoff | null {
  const summary = task.resultText?.trim() || null;
  const files = storedFiles(task.resultData);
  return summary === null && files.length === 0 ? null : { summary, files };
}

function storedFiles(resultData: PlainRecord | null): string[] {
  const stored = resultData?.[TASK_HANDOFF_RESULT_DATA_KEY];
  const files = isPlainRecord(stored) ? stored['files'] : undefined;
  if (!Array.isArray(files)) return [];
  return files
    .filter((file): file is string => typeof file === 'string' && file.trim() !== '')
    .slice(0, TASK_HANDOFF_FILE_LIMIT);
}

function isHttpsLink(text: string): boolean {
  if (!/^https:\/\/\S+$/i.test(text) || !URL.canParse(text)) return false;
  const { protocol, hostname } = new URL(text);
  return protocol === 'https:' && hostname !== '';
}

function hasControlCharacter(text: string): boolean {
  return /[^ -~\u0080-\uffff]/.test(text);
}
