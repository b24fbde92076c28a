import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { JsonValueSchema } from '../values/json.ts';
import { isPlainRecord } from '../values/records.ts';
import { cutText, jsonSize } from '../values/text.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { ContentHashTextSchema } from './targets.ts';
import { ExecutionTypeSchema, TaskPrioritySchema } from './task-fields.ts';

const MAX_TEXT_LENGTH = 1000;
const MAX_CODE_LENGTH = 100;
const MAX_PATH_LENGTH = 500;
const MAX_ISSUES = 50;
const MAX_KEYS = 30;

const text = z.string().max(MAX_TEXT_LENGTH);
const code = z.string().max(MAX_CODE_LENGTH);

const TemplateIssueSchema = z.strictObject({
  /** What the caller expected, what is saved and what was asked for. */
  before: JsonValueSchema.exactOptional(),
  current: JsonValueSchema.exactOptional(),
  after: JsonValueSchema.exactOptional(),
  code,
  /** Slash-separated, into the arguments. */
  path: z.string().max(MAX_PATH_LENGTH),
  message: text,
  hint: text,
});
export type TemplateIssue = z.infer<typeof TemplateIssueSchema>;

export const TemplateResultSchema = z.discriminatedUnion('ok', [
  z.strictObject({
    ok: z.literal(true),
    data: JsonValueSchema,
    /** Null when the call saved nothing. */
    receipt: z
      .strictObject({
        idempotency_key: UuidSchema,
        /** The key was seen before, and this is what it saved then. */
        replayed: z.boolean(),
        revision: z.int().positive(),
        content_hash: ContentHashTextSchema,
        audit_event_id: UuidSchema,
      })
      .nullable(),
    warnings: z.array(text).max(10).exactOptional(),
  }),
  z.strictObject({
    ok: z.literal(false),
    error: z.strictObject({
      code,
      message: text,
      retryable: z.boolean(),
      /** "unknown": the change may have been saved. */
      commit_state: z.enum(['not_committed', 'unknown']),
      issues: z.array(TemplateIssueSchema).max(MAX_ISSUES),
      issues_truncated: z.boolean().exactOptional(),
      /** Sending the same call again under this key tells what became of it. */
      idempotency_key: UuidSchema.exactOptional(),
      diagnostics: z
        .strictObject({
          /** The boundary that refused the input. */
          origin: z.enum(['plugin', 'native', 'cloud_adapter']),
          stage: z.literal('input_validation'),
          received_keys: z.array(z.string().max(100)).max(MAX_KEYS),
          payload_bytes: z.int().min(0),
        })
        .exactOptional(),
    }),
  }),
]);
export type TemplateResult = z.infer<typeof TemplateResultSchema>;
export type TemplateFailure = Extract<TemplateResult, { ok: false }>;
type TemplateCommitState = TemplateFailure['error']['commit_state'];
type TemplateInputOrigin = NonNullable<TemplateFailure['error']['diagnostics']>['origin'];

/** The part of an older workflow template, from before boards, that tells how its tasks depend on each other. */
export const TemplateWorkflowGraphSnapshotSchema = z.object({
  kind: z.literal('workflow_template'),
  nodes: z
    .array(z.object({ node_id: z.string(), dependencies: z.array(z.object({ from_node_id: z.string() })) }))
    .max(200),
});
export type TemplateWorkflowGraphSnapshot = z.infer<typeof TemplateWorkflowGraphSnapshotSchema>;

/** The card that a saved template leaves in the chat. */
export const TemplateNavigationCardSchema = z.strictObject({
  kind: z.enum(['task_template', 'workflow_template']),
  templateId: UuidSchema,
  branchId: UuidSchema,
  title: trimmedText(240),
  /** Older cards have none. */
  outcome: z.enum(['created', 'updated']).exactOptional(),
  description: z.string().max(280).exactOptional(),
  /** A workflow's first tasks in board order. */
  steps: z
    .array(z.strictObject({ title: trimmedText(160), execution: ExecutionTypeSchema }))
    .max(6)
    .exactOptional(),
  stepCount: z.int().min(0).max(1000).exactOptional(),
  /** Shown in place of the tasks when there are several. */
  states: z
    .array(z.strictObject({ name: trimmedText(120), final: z.boolean() }))
    .max(30)
    .exactOptional(),
  execution: ExecutionTypeSchema.exactOptional(),
  priority: TaskPrioritySchema.exactOptional(),
});
export type TemplateNavigationCard = z.infer<typeof TemplateNavigationCardSchema>;

type TemplateInput<Value> =
  | { readonly success: true; readonly data: Value }
  | { readonly success: false; readonly error: z.ZodError };

export function parseTemplateInput<Form extends z.ZodType>(
  form: Form,
  input: unknown,
): TemplateInput<z.output<Form>> {
  const { success, data, error } = form.safeParse(input);
  return success ? { success, data } : { success, error };
}

export function templateFailure(
  failureCode: string,
  message: string,
  hint: string,
  path = '',
  commitState: TemplateCommitState = 'not_committed',
): TemplateFailure {
  return {
    ok: false,
    error: {
      code: failureCode,
      message,
      // Repeating a call that may have been saved could save it twice.
      retryable: failureCode === 'unavailable' && commitState === 'not_committed',
      commit_state: commitState,
      issues: [templateIssue(failureCode, path, message, hint)],
    },
  };
}

/** The refusal of arguments that do not fit their form, with what tells apart a cut-off call from a wrong one. */
export function templateInputFailure(
  error: z.ZodError,
  input: unknown,
  origin: TemplateInputOrigin,
): TemplateFailure {
  const refusal = templateValidationFailure(error);
  const size = jsonSize(input);
  const keys = isPlainRecord(input) ? Object.keys(input) : [];
  const diagnostics = {
    origin,
    stage: 'input_validation',
    received_keys: keys.slice(0, MAX_KEYS).map((key) => cutText(key, MAX_CODE_LENGTH)),
    payload_bytes: Number.isFinite(size) ? size : 0,
  } as const;
  return { ok: false, error: { ...refusal.error, diagnostics } };
}

export function templateValidationFailure(error: z.ZodError): TemplateFailure {
  const issues: TemplateIssue[] = [];
  for (const issue of flatIssues(error.issues, [])) {
    issues.push(issue);
    if (issues.length > MAX_ISSUES) break;
  }
  return {
    ok: false,
    error: {
      code: 'invalid_argument',
      message: 'The arguments do not fit this tool. Nothing was saved.',
      retryable: false,
      commit_state: 'not_committed',
      issues: issues.slice(0, MAX_ISSUES),
      ...(issues.length > MAX_ISSUES ? { issues_truncated: true } : {}),
    },
  };
}

type Path = readonly PropertyKey[];

function* flatIssues(issues: readonly z.core.$ZodIssue[], parent: Path): Generator<TemplateIssue> {
  for (const issue of issues) {
    const path = [...parent, ...issue.path];
    if (issue.code === 'unrecognized_keys') {
      for (const key of issue.keys)
        yield inputIssue(issue.code, [...path, key], 'This field is not accepted here.');
      continue;
    }
    // Of the forms that a value may take, the one with the fewest faults is the one that was meant.
    const meant =
      issue.code === 'invalid_union'
        ? issue.errors.toSorted((left, right) => left.length - right.length)[0]
        : undefined;
    if (meant === undefined) yield inputIssue(issue.code, path, issue.message);
    else yield* flatIssues(meant, path);
  }
}

function inputIssue(issueCode: string, path: Path, message: string): TemplateIssue {
  const place = path.map((key) => `/${String(key)}`).join('');
  return templateIssue(issueCode, place, message, 'Correct this field and call the tool again.');
}

function templateIssue(issueCode: string, path: string, message: string, hint: string): TemplateIssue {
  return {
    code: cutText(issueCode, MAX_CODE_LENGTH),
    path: cutText(path, MAX_PATH_LENGTH),
    message: cutText(message, MAX_TEXT_LENGTH),
    hint: cutText(hint, MAX_TEXT_LENGTH),
  };
}
