/*
 * Assembles the before/after patches for task fields, sharing the common ones between template
 * tasks and live tasks. The before side of a text uses loose limits for saved values, while the
 * after side must meet the current field rules. Template tasks then get their own settings, and
 * the backend and agent forms differ in their text changes and in the dependency mentions.
 */
import { z } from 'zod';
import { JsonValueSchema } from '../values/json.ts';
import { changePair, onceValid, requireRelatedChanges, samePair } from './changes.ts';
import { taskFieldValues, TemplateDependencyMentionsSchema } from './task-fields.ts';
import { TemplateTextEditsSchema } from './text-edits.ts';

/** Texts saved before today's limits still have to be named as they are. */
export const savedTitle = z.string().max(512);
/**
 * A saved description of 30,000 characters can thus be quoted as before, although its replacement
 * must fit the 20,000 allowed by taskFieldValues.
 */
export const savedText = z.string().max(131_072);

/** What template tasks and live tasks have in common. */
export const commonTaskChanges = {
  title: changePair(savedTitle, taskFieldValues.title).exactOptional(),
  execution_type: samePair(taskFieldValues.execution_type).exactOptional(),
  priority: samePair(taskFieldValues.priority).exactOptional(),
  guide_source_template_id: changePair(
    JsonValueSchema,
    taskFieldValues.guide_source_template_id,
  ).exactOptional(),
};

const descriptionChange = changePair(savedText, taskFieldValues.description);
const instructionsChange = changePair(savedText, taskFieldValues.instructions);
export const wholeTextChanges = {
  description: descriptionChange.exactOptional(),
  instructions: instructionsChange.exactOptional(),
};
/**
 * An agent may send either partial edits or a full pair for each text, independently of the other
 * text.
 */
export const editableTextChanges = {
  description: z.union([TemplateTextEditsSchema, descriptionChange]).exactOptional(),
  instructions: z.union([TemplateTextEditsSchema, instructionsChange]).exactOptional(),
};

/**
 * These pairs use today's rules on both sides, unlike the title and the long texts.
 */
const templateTaskChanges = {
  ...commonTaskChanges,
  template_delay: samePair(taskFieldValues.template_delay).exactOptional(),
  feedback_required: samePair(taskFieldValues.feedback_required).exactOptional(),
  template_deadline: samePair(taskFieldValues.template_deadline).exactOptional(),
  retry_limit: samePair(taskFieldValues.retry_limit).exactOptional(),
};

/**
 * Changing retry_limit alone also requires an execution_type pair. Changing the type itself
 * requires pairs for instructions and template_delay. Priority and template_deadline are in
 * neither list and can be changed by themselves.
 */
const requireRelatedTaskChanges = onceValid(
  requireRelatedChanges({
    dependent: [
      'instructions',
      'guide_source_template_id',
      'template_delay',
      'retry_limit',
      'feedback_required',
    ],
    context: ['instructions', 'template_delay'],
    guarded: 'this related setting',
  }),
);

/** As the backend takes them. */
export const TemplateTaskChangesSchema = z
  .strictObject({
    ...templateTaskChanges,
    ...wholeTextChanges,
    dependency_mentions: changePair(z.null(), TemplateDependencyMentionsSchema).exactOptional(),
  })
  .superRefine(requireRelatedTaskChanges);
export type TemplateTaskChanges = z.infer<typeof TemplateTaskChangesSchema>;

/** As an agent writes them: long texts may be edited in part. */
export const TemplateTaskAgentChangesSchema = z
  .strictObject({ ...templateTaskChanges, ...editableTextChanges })
  .superRefine(requireRelatedTaskChanges);
