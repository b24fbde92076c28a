/*
 * Defines the template tools and forwards their calls to an HTTP endpoint. Each call goes through
 * the same path: check the call id, parse the arguments, add an idempotency key if the command
 * takes one, post it and validate the answer. Whatever goes wrong on that path comes back as a
 * result object, which is turned into JSON text for the model. A separate hook replaces the
 * schemas shown to the model with shorter ones and remembers them per tool.
 */
import { z } from 'zod';
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { ToolContext } from '../../contracts/engine/tool.ts';
import { TEMPLATE_FOLDER_GUIDANCE } from '../../contracts/templates/folder-setting.ts';
import {
  templateFailure,
  templateInputFailure,
  TemplateResultSchema,
  type TemplateResult,
} from '../../contracts/templates/results.ts';
import {
  TEMPLATE_AGENT_TOOL_SCHEMAS,
  TEMPLATE_COMMAND_TOOL_SCHEMAS,
  TEMPLATE_TOOL_NAMES,
  withTemplateArgumentAliases,
  type TemplateInvocation,
  type TemplateToolName,
} from '../../contracts/templates/tools.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { invocationKey } from '../../support/invocation-key.ts';
import { postJson, type Endpoint } from '../bridge/post.ts';
import type { PluginContext } from '../entry/context.ts';
import type { PluginTool } from '../tools/adapt.ts';
import { withSharedDefinitions } from '../tools/shared-schemas.ts';

/**
 * Covers the post and the reading of its body, since both depend on the same signal.
 */
const DEADLINE_MS = 60_000;

/** The other tools are described by their schemas. */
const DESCRIPTIONS: Partial<Record<TemplateToolName, string>> = {
  ostrel_templates_search:
    'Search the task and workflow templates that the user can read. Copy the returned target ids, and use get to inspect an exact version.',
  ostrel_templates_get:
    'Read an exact template version, with its source_version and current values. Do this before editing or forking.',
  ostrel_templates_task_create: `Create a task template, or add a task to an editable workflow template. New resources need no before values. Follow the loaded authoring guide. ${TEMPLATE_FOLDER_GUIDANCE}`,
  ostrel_templates_task_update:
    'Edit fields of a task template. Each changed field is a {before, after} pair with before copied from get, or {edits:[{find, replace}]} for long instructions or descriptions. Omitted fields stay, and any conflict rejects the whole batch. When instructions, guide, schedule, retry or feedback change, also send execution_type as an equal pair.',
  ostrel_templates_workflow_create: `Create a workflow template with its entity, states, nodes and connections. Follow the loaded authoring guide and validate first. ${TEMPLATE_FOLDER_GUIDANCE}`,
  ostrel_templates_workflow_update:
    'Edit a workflow template through before/after pairs, task_operations and board_operations (or a whole workflow_board pair). Additions need no before, task text may use edits, and removing a task needs only its title in before. Operations apply in order, and any conflict rejects the whole batch. Validate first.',
};

/** Offered in place of the real schema, which would repeat the two largest ones in every model request. */
const { $schema: _, ...PROPOSAL_OUTLINE } = z.toJSONSchema(
  z.strictObject({
    proposal: z.strictObject({
      action: z.enum(['create', 'update']),
      arguments: z
        .looseObject({})
        .describe(
          'Exactly the arguments of ostrel_templates_workflow_create (without project_id) or of ostrel_templates_workflow_update.',
        ),
    }),
  }),
);

const UNCONFIRMED = 'The template response could not be confirmed.';
/**
 * Used for commands without an idempotency key. They change nothing, so the model is told to
 * retry.
 */
const READ_UNCONFIRMED = templateFailure(
  'unavailable',
  UNCONFIRMED,
  'This is a connection problem. Retry this read request.',
);
/**
 * Used when a command that takes an idempotency key gets no usable answer. The request may have
 * arrived before the failure, so the advice is to report the doubt and not to create again.
 */
const CHANGE_UNCONFIRMED = templateFailure(
  'unavailable',
  UNCONFIRMED,
  'This is a connection or timeout problem, not a before/after conflict; keep your before values. The change may already be saved. Report the uncertainty; do not submit a fresh create. The harness retains the original call identity for redelivery.',
  '',
  'unknown',
);
/**
 * Returned before anything is sent, because the idempotency key is derived from the call id.
 */
const UNTRUSTED_CALL = templateFailure(
  'unsupported_runtime',
  'The runtime did not provide trusted tool-call identity.',
  'Update or restart the governed runtime before authoring templates.',
);

/** Failures are returned, never thrown, so that the model always learns whether a change may have been saved. */
export function createTemplateHooks({ options: { templateCommands: bridge } }: PluginContext): Hooks {
  if (!bridge) return {};
  // With its own validation, a tool gets the arguments as given, and runCommand can accept aliases
  // and answer bad input with a template failure.
  const define = (name: TemplateToolName): PluginTool => ({
    description: DESCRIPTIONS[name] ?? TEMPLATE_AGENT_TOOL_SCHEMAS[name].description ?? '',
    args: TEMPLATE_AGENT_TOOL_SCHEMAS[name].shape,
    validation: 'own',
    execute: async (args, context) => JSON.stringify(await runCommand(bridge, name, args, context)),
  });
  const tool = Object.fromEntries(TEMPLATE_TOOL_NAMES.map((name) => [name, define(name)]));
  // Starts with the outline for the validate tool, so that tool's real schema is never shown. The
  // other tools are added the first time their definition is requested.
  const offered = new Map<string, PlainRecord>([['ostrel_templates_workflow_validate', PROPOSAL_OUTLINE]]);
  return {
    tool,
    'tool.definition'({ toolID }, output) {
      // The hook is also called with ids of tools defined elsewhere, and those keep their schema.
      // The own-property check also stops inherited names such as toString from matching.
      if (!Object.hasOwn(tool, toolID)) return;
      // The first request for a tool computes the shared form and the next line stores it; later
      // requests get that same object without repeating the work.
      output.jsonSchema = offered.get(toolID) ?? withSharedDefinitions(output.jsonSchema);
      offered.set(toolID, output.jsonSchema);
    },
  };
}

async function runCommand(
  bridge: Endpoint,
  tool: TemplateToolName,
  given: unknown,
  { sessionID: sessionId, callID: callId, abort }: ToolContext,
): Promise<TemplateResult> {
  if (!ToolCallIdSchema.safeParse(callId).success) return UNTRUSTED_CALL;
  // Aliases are resolved before parsing, so the schema needs to know only the main argument names.
  const parsed = TEMPLATE_AGENT_TOOL_SCHEMAS[tool].safeParse(withTemplateArgumentAliases(tool, given));
  if (!parsed.success) return templateInputFailure(parsed.error, given, 'plugin');
  // Whether a command changes data is read from its schema: having an idempotency_key field marks
  // it as a change. A new command without that field would be reported as a read that can be
  // retried.
  const changes = 'idempotency_key' in TEMPLATE_COMMAND_TOOL_SCHEMAS[tool].shape;
  // Built from the session, call and tool, not from the arguments or the time, so it identifies
  // the call itself. It is spread last below and wins over a key in the parsed data.
  const key = changes ? { idempotency_key: invocationKey(sessionId, callId, tool) } : {};
  // The catch covers a failed connection, the deadline, a cancelled call, a body that isn't JSON
  // and an answer that doesn't fit the schema. In none of these cases is the outcome known.
  const result = await send(
    bridge,
    { sessionId, callId, tool, arguments: { ...parsed.data, ...key } },
    abort,
  ).catch(() => (changes ? CHANGE_UNCONFIRMED : READ_UNCONFIRMED));
  // Only an unknown outcome gets the key added to its error, so that the call can be identified
  // later. For a read the key object is empty and adds nothing.
  if (result.ok || result.error.commit_state !== 'unknown') return result;
  return { ...result, error: { ...result.error, ...key } };
}

async function send(bridge: Endpoint, invocation: TemplateInvocation, signal: AbortSignal) {
  const response = await postJson(bridge, invocation, deadlineSignal(DEADLINE_MS, [signal]));
  // Parsed before the status is checked, because a refusal with status 413 has a body worth
  // returning. Other error statuses throw even when their body is valid JSON.
  const body: unknown = await response.json();
  // A request that is too large is refused with a template failure of its own.
  if (!response.ok && response.status !== 413) throw new Error('Template command transport unavailable.');
  return TemplateResultSchema.parse(body);
}
