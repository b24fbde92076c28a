/*
 * Offers the template tools as three versions of one procedure, which differ in the fields they
 * take and share templateCommand. From there, answer checks the caller, the membership and the
 * arguments, runs the operation and turns expected failures into results that the agent can read.
 * Input with an idempotency key goes through runOnce, other input runs directly. Retry settings
 * are taken out last, from the finished answer.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { templateFailure, templateValidationFailure } from '../../../main/contracts/templates/results.ts';
import {
  TEMPLATE_MERGE_TOOL_SCHEMAS,
  TEMPLATE_TOOL_NAMES,
  type TemplateToolName,
} from '../../../main/contracts/templates/tools.ts';
import { fieldsOf } from '../../../main/contracts/values/records.ts';
import { Refusal, refuse } from '../http/errors.ts';
import { assertMember, command, procedure, uuid, type Context } from '../procedures/procedure.ts';
import { OPERATIONS, type Input, type Place } from './operations.ts';
import { Rejection } from './rejection.ts';

const v2 = {
  expected_actor_user_id: uuid,
  target_organization_id: uuid,
  operation: z.enum(TEMPLATE_TOOL_NAMES),
  arguments: z.unknown(),
};
const v3 = { ...v2, retry_settings_visible: z.boolean() };
const v4 = { ...v3, target_project_id: uuid };
/**
 * The fields added after v2 are optional here, because calls of the older versions arrive without
 * them.
 */
type Call = z.output<z.ZodObject<typeof v2>> & Partial<z.output<z.ZodObject<typeof v4>>>;

/**
 * Keyed by the code in a refusal's body. A refusal with another code, or none, is thrown on by
 * answer.
 */
const FAILURES_BY_CODE = new Map<unknown, ReturnType<typeof templateFailure>>([
  [
    '22023',
    templateFailure('idempotency_conflict', 'This key was used for another change.', 'Use a new tool call.'),
  ],
  [
    '42501',
    templateFailure(
      'permission_denied',
      'The user may not change this template, or save one in this project.',
      'Fork it to get an editable copy.',
    ),
  ],
  [
    'P0002',
    templateFailure(
      'not_found',
      'No readable template has this id.',
      'Search again and copy the returned target.',
    ),
  ],
]);

/**
 * The cast relies on answer having parsed the input with the schema of this same tool.
 */
function run<Tool extends TemplateToolName>(place: Place, tool: Tool, input: unknown): object {
  return OPERATIONS[tool](place, input as Input<Tool>);
}

/** A change is stored with its key, which all versions of the procedure share. A failed one is not. */
function runOnce(place: Place, operation: TemplateToolName, input: unknown, key: string) {
  const once = command(
    'key',
    { key: uuid, request: z.unknown() },
    () => {
      const data = fieldsOf(run(place, operation, input));
      const { revision, content_hash } = data;
      const receipt = {
        idempotency_key: key,
        replayed: false,
        revision,
        content_hash,
        audit_event_id: randomUUID(),
      };
      return { ok: true, data, receipt };
    },
    (reply) => ({ ...reply, receipt: { ...reply.receipt, replayed: true } }),
  );
  // The operation is part of the request, so equal input for another tool is a different request.
  // A replayed reply keeps its first audit_event_id and changes just the replayed flag.
  return once.run(place, 'agent_template_command', { key, request: [operation, input] });
}

function answer(context: Context, call: Call): unknown {
  const { target_organization_id: organizationId, target_project_id: projectId, operation } = call;
  // This check and the next stand outside the try, so their refusals are not turned into template
  // results.
  if (call.expected_actor_user_id !== context.caller.id) throw refuse.notAllowed('actor_mismatch');
  assertMember(context, organizationId);
  const { data: input, error } = TEMPLATE_MERGE_TOOL_SCHEMAS[operation].safeParse(call.arguments);
  if (error) return templateValidationFailure(error);
  const place = { ...context, organizationId, projectId };
  try {
    // The parsed input decides: a tool whose schema has an idempotency key is run once per key,
    // another runs each time with a null receipt.
    if ('idempotency_key' in input) return runOnce(place, operation, input, input.idempotency_key);
    return { ok: true, data: run(place, operation, input), receipt: null };
  } catch (failure) {
    if (failure instanceof Rejection) return failure.result;
    // Gives false for other errors and undefined for unlisted codes; both are thrown on.
    const result = failure instanceof Refusal && FAILURES_BY_CODE.get(failure.body['code']);
    if (!result) throw failure;
    return result;
  }
}

function templateCommand(context: Context, call: Call): unknown {
  const result = answer(context, call);
  // Only an explicit false hides the settings, so a v2 call, which cannot send the field, gets the
  // full answer. As this happens after runOnce, the stored reply keeps retry_limit.
  if (call.retry_settings_visible !== false) return result;
  // A replacer that returns undefined drops the property, at whatever depth the key occurs.
  return JSON.parse(
    JSON.stringify(result, (key, value: unknown) => (key === 'retry_limit' ? undefined : value)),
  );
}

export const AGENT_TEMPLATE_PROCEDURES = {
  agent_template_command_v2: procedure(v2, templateCommand),
  agent_template_command_v3: procedure(v3, templateCommand),
  agent_template_command_v4: procedure(v4, templateCommand),
};
