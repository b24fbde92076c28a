/*
 * Turns the schema errors of a tool call into one invalid_argument error that tells the agent how
 * to correct its input. Each issue is located with describeArgumentPath and then worded according
 * to its kind, while hints for a few top-level arguments go into the details.
 */
import type { z } from 'zod';
import {
  quotedJsonGuidance,
  toolArgumentIssues,
  type ToolArgumentIssue,
} from '../../contracts/agents/tool-input.ts';
import { liveTaskTemplateFieldIssue } from '../../contracts/templates/live-task.ts';
import { MAX_ISSUES } from '../envelope.ts';
import { ProductMcpApplicationError, type FieldIssue } from '../errors.ts';
import { describeArgumentPath } from './argument-paths.ts';

const HINTS = {
  expected_revision: 'Must be a positive integer JSON number, not a string.',
  idempotency_key:
    'The harness could not supply mutation identity. Report the runtime failure; do not generate a key.',
  task_id: 'Must be a task UUID.',
};

/**
 * Names the argument under which each tool takes a live task; template-only fields are looked for
 * directly under it.
 */
const LIVE_TASK_ROOTS: ReadonlyMap<string, string> = new Map([
  ['tasks.create', 'definition'],
  ['tasks.update', 'patch'],
]);

export function argumentFailure(
  toolName: string,
  schema: z.ZodType,
  error: z.ZodError,
  input: unknown,
): ProductMcpApplicationError {
  // Only the first path element is compared, so a nested task_id brings no hint.
  const hints = Object.entries(HINTS).filter(([key]) => error.issues.some(({ path }) => path[0] === key));
  const issues = toolArgumentIssues(error.issues, input)
    .slice(0, MAX_ISSUES)
    .flatMap((record) => fieldIssues(toolName, schema, record, input));
  return new ProductMcpApplicationError('invalid_argument', { details: Object.fromEntries(hints), issues });
}

function fieldIssues(
  toolName: string,
  schema: z.ZodType,
  { issue, message, quotedJson }: ToolArgumentIssue,
  input: unknown,
): FieldIssue[] {
  const { field, allowed } = describeArgumentPath(schema, issue.path, input);
  // Unknown keys need other advice than wrong values: the latter keep their message, with guidance
  // added when JSON was sent as a quoted string.
  if (issue.code !== 'unrecognized_keys') {
    return [
      { field, message: quotedJson === undefined ? message : `${message} ${quotedJsonGuidance(quotedJson)}` },
    ];
  }
  const templateOnly =
    field === LIVE_TASK_ROOTS.get(toolName)
      ? issue.keys.flatMap((key) => liveTaskTemplateFieldIssue(`/${field}/${key}`) ?? [])
      : [];
  // If each unknown key has its own template explanation, the general advice would add nothing.
  // With two keys and one explanation, both are returned.
  if (templateOnly.length === issue.keys.length) return templateOnly;
  // The key belongs to the runtime: a model that read of it would start to invent one.
  const names = allowed.filter((name) => name !== 'idempotency_key').slice(0, 20);
  const remove = `Remove fields not present in the advertised schema. Allowed here: ${names.join(', ') || 'none'}.`;
  return [...templateOnly, { field, message: remove }];
}
