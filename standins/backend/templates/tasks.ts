// A task's fields under the names that agents know, over the columns of a task template or a workflow's step.
import type { TemplateTaskChanges } from '../../../main/contracts/templates/task-changes.ts';
import type { TemplateTaskServerFields } from '../../../main/contracts/templates/task-fields.ts';
import { Refusal } from '../http/errors.ts';
import { findTemplate } from '../library/branches.ts';
import type { Step } from '../library/steps.ts';
import type { Context } from '../procedures/procedure.ts';
import { mergedPatch, reject } from './rejection.ts';

/**
 * The fields that a task template and a workflow step have in common. A null field and an absent
 * one mean the same here.
 */
export type TaskContent = Pick<Step, 'title' | 'execution_type' | 'priority'> & {
  readonly description?: string | null | undefined;
  readonly instructions?: string | null | undefined;
  readonly agent_configuration?: Readonly<Record<string, unknown>> | null | undefined;
  readonly guide_storage_reference?: Readonly<Record<string, unknown>> | null | undefined;
};

/**
 * The start of a new task. The empty title is replaced by the one in the given fields.
 */
const BLANK: TaskContent = { title: '', execution_type: 'human', priority: 'medium' };

/**
 * Turns stored content into the values an agent works with: 'human' becomes 'user' and unset
 * fields get defaults. patchedTask compares before with these values, so for a task without a
 * description the matching before is an empty text, not null.
 */
export function taskValues(task: TaskContent) {
  const settings = task.agent_configuration ?? {};
  return {
    title: task.title,
    description: task.description ?? '',
    instructions: task.instructions ?? '',
    execution_type: task.execution_type === 'human' ? 'user' : task.execution_type,
    priority: task.priority,
    feedback_required: settings['feedback_required'] ?? false,
    template_deadline: settings['template_deadline'] ?? { days: 0, day_kind: 'business' },
    template_delay: settings['template_delay'] ?? null,
    retry_limit: settings['retry_limit'] ?? null,
    guide_source_template_id: task.guide_storage_reference?.['template_id'] ?? null,
  };
}

export function newTask(context: Context, fields: TemplateTaskServerFields, path: string) {
  return withFields(context, BLANK, fields, path);
}

/**
 * mergedPatch returns just the patched fields and throws on a conflict; withFields then keeps the
 * rest of the task.
 */
export function patchedTask(context: Context, task: TaskContent, changes: TemplateTaskChanges, path: string) {
  return withFields(context, task, mergedPatch(taskValues(task), changes, path), path);
}

function withFields(
  context: Context,
  task: TaskContent,
  fields: Partial<TemplateTaskServerFields>,
  path: string,
) {
  // The defaults apply to undefined alone, so an empty description stays empty. Fields not named
  // here end up in settings and are stored in agent_configuration.
  const {
    title = task.title,
    description = task.description ?? null,
    instructions = task.instructions ?? null,
    execution_type: execution = task.execution_type,
    priority = task.priority,
    guide_source_template_id: guideId,
    dependency_mentions: mentions,
    ...settings
  } = fields;
  const named = mentions && { skills: mentions.skills.mentioned, connectors: mentions.connectors.mentioned };
  // The stored configuration comes first, so new settings win and keys not mentioned in the change
  // are kept.
  const configuration: Record<string, unknown> = { ...task.agent_configuration, ...settings };
  if (named) configuration['dependencies'] = named;
  // Both lists must be empty for the entry to go. If the change has no mentions at all, named is
  // undefined and the stored dependencies stay.
  if (named?.skills.length === 0 && named.connectors.length === 0) delete configuration['dependencies'];
  // Naming the same guide again keeps the stored reference without looking up its source, which
  // may no longer be readable. A null id removes a stored guide.
  const keepsGuide = guideId === undefined || guideId === taskValues(task).guide_source_template_id;
  const content = {
    title,
    description,
    instructions,
    execution_type: execution === 'user' ? ('human' as const) : execution,
    priority,
    agent_configuration: Object.keys(configuration).length > 0 ? configuration : null,
    guide_storage_reference: keepsGuide
      ? (task.guide_storage_reference ?? null)
      : guideOf(context, guideId, path),
  };
  // The check sees the merged content. If an agent task has a retry_limit of 3 and a patch changes
  // just the execution type to 'user', the old limit is still there and the patch is rejected; it
  // must set the limit to null as well.
  assertRunnable(content, path);
  return content;
}

function assertRunnable(task: TaskContent, path: string): void {
  const values = taskValues(task);
  if (task.execution_type !== 'human') {
    // Instructions made of blanks alone count as missing.
    if (values.instructions.trim() !== '') return;
    reject('instructions_required', `${path}/instructions`, 'An agent task needs instructions.');
  }
  for (const field of ['retry_limit', 'template_delay'] as const) {
    if (values[field] !== null)
      reject('invalid_argument', `${path}/${field}`, 'Only agent tasks have this setting.');
  }
}

/**
 * Copies the guide reference of another template and sets template_id to that template, whatever
 * the copied reference held.
 */
function guideOf(context: Context, templateId: string | null, path: string) {
  if (templateId === null) return null;
  try {
    const guide = findTemplate(context, 'task_template', templateId).guide_storage_reference;
    if (guide) return { ...guide, template_id: templateId };
  } catch (error) {
    // A refused lookup ends in the same rejection as a template without a guide; other errors are
    // passed on.
    if (!(error instanceof Refusal)) throw error;
  }
  return reject(
    'guide_not_available',
    `${path}/guide_source_template_id`,
    'No readable task template with a guide has this id.',
  );
}
