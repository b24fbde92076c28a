/*
 * Takes a tool call from its raw name and arguments to a success or failure envelope. Checks on
 * the name, the capability, availability and the input come first and refuse directly. Then the
 * ports authorize the call and resolve its session, and the tool executes. One operation record is
 * shared along the way: the write callback updates its commit state, and both the success path and
 * #failed report it, so the agent learns whether a change may have been saved.
 */
import { z } from 'zod';
import {
  PRODUCT_CALL_CONTEXT_FIELD,
  PRODUCT_MCP_TOOL_NAMES,
  ProductMcpToolNameSchema,
  TASK_COMPLETION_CONTEXT_FIELD,
  type ProductMcpToolName,
} from '../../contracts/agents/product-tools.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import {
  nextAction,
  ProductMcpSuccessEnvelopeSchema,
  type Operation,
  type ProductToolEnvelope,
  type SuccessEnvelope,
} from '../envelope.ts';
import {
  ProductMcpApplicationError,
  ProductMcpAuthorizationBoundaryError,
  ProductMcpOutputBoundaryError,
} from '../errors.ts';
import type { ProductToolPorts } from '../ports.ts';
import type { CapabilityContext } from '../server/capabilities.ts';
import type { ToolDescriptor } from '../server/loopback-protocol.ts';
import { registeredTool } from '../tools/registry.ts';
import { presentTask, ProductMcpTaskViewSchema } from '../tools/tasks/view.ts';
import type { ToolResult } from '../tools/tool.ts';
import { argumentFailure } from './argument-failure.ts';
import { failureEnvelope, type Failure } from './failures.ts';
import { responseValidationDetails } from './result-issues.ts';

const TOOL_UNAVAILABLE: Failure = {
  code: 'unsupported_schema_version',
  details: {
    reason: 'tool_contract_incompatible',
    recovery: 'Continue with other tools or update the desktop app before using this tool.',
  },
};

const AFTER_READ = nextAction(
  'none',
  'none',
  'Use the returned state and completeness information to plan the next action.',
);
const AFTER_WRITE = nextAction(
  'agent',
  'tasks.get',
  'The operation was saved. Read current state before another change; the returned result may describe an older state. Use the task guidance to determine whether execution or review is still pending.',
);

export interface DispatcherOptions {
  readonly ports: ProductToolPorts;
  readonly nowEpochSeconds: () => number;
  /** Hears why a call ended as "internal"; the agent never does. */
  readonly onInternalFailure?: ((toolName: ProductMcpToolName, error: unknown) => void) | undefined;
}

/** Turns each call into exactly one envelope. It throws only the reason of an aborted signal. */
export class ProductMcpDispatcher {
  readonly #options: DispatcherOptions;

  constructor(options: DispatcherOptions) {
    this.#options = options;
  }

  /**
   * An expired capability sees an empty list, not an error.
   */
  listTools(capability: CapabilityContext): ToolDescriptor[] {
    if (!this.#isValid(capability)) return [];
    return this.#usableTools(capability).map((name) => registeredTool(name).descriptor);
  }

  async dispatch(
    requested: string,
    sent: unknown,
    capability: CapabilityContext,
    signal: AbortSignal,
  ): Promise<ProductToolEnvelope> {
    signal.throwIfAborted();
    const { ports } = this.#options;
    const refuse = (failure: Failure) => failureEnvelope(requested, failure);
    const name = ProductMcpToolNameSchema.safeParse(requested).data;
    if (!name) return refuse({ code: 'invalid_argument', details: { reason: 'unknown_tool' } });
    if (!this.#isValid(capability)) return refuse({ code: 'unauthenticated' });
    if (!capability.allowedTools.includes(name)) {
      return refuse({ code: 'permission_denied', details: { reason: 'tool_not_allowlisted' } });
    }
    if (!ports.isToolAvailable(name)) return refuse(TOOL_UNAVAILABLE);

    const tool = registeredTool(name);
    // The context fields are split off first, so they reach neither the tool's input schema nor
    // its error messages.
    const { publicArguments, callContext, completionContext } = separateContexts(name, sent);
    const normalized = tool.normalize(publicArguments);
    const parsed = tool.input.safeParse(normalized);
    // The failure is described against the normalized input, since that is what the schema judged.
    if (!parsed.success) return refuse(argumentFailure(name, tool.input, parsed.error, normalized));
    const input = inSentOrder(parsed.data, normalized);

    // A mutating call is known by its idempotency key, and nothing has been written yet. The write
    // callback below changes this same object.
    const operation: Operation = {
      operation_id: tool.mutates ? String(input['idempotency_key']) : null,
      commit_state: tool.mutates ? 'not_committed' : 'not_applicable',
      replayed: false,
      snapshot: 'none',
    };
    try {
      await ports.authorizeTool(name, signal);
      signal.throwIfAborted();
      // Authorization may take a while, so the expiry is checked again afterwards; availability is
      // checked again below for the same reason.
      if (!this.#isValid(capability)) return refuse({ code: 'unauthenticated' });
      // Receives the public arguments before normalizing, not the parsed input.
      const sessionId = await ports.callContext.resolve(callContext, name, publicArguments, signal);
      if (!ports.isToolAvailable(name)) return refuse(TOOL_UNAVAILABLE);
      const projectId = input['project_id'];
      const scope = { sessionId, projectId: typeof projectId === 'string' ? projectId : undefined };
      // Needs the scope, so it can only run once the session is resolved; reads skip it.
      if (tool.mutates) await ports.assertMayChange(scope, signal);
      signal.throwIfAborted();
      const result = await tool.execute(input, {
        ports,
        scope,
        signal,
        completionContext,
        organizationId: capability.organizationId,
        actorUserId: capability.actorUserId,
        allowedTools: this.#usableTools(capability),
        async write(send) {
          signal.throwIfAborted();
          // Set before sending: if send rejects, the change may or may not have arrived, and
          // "unknown" is what remains. A cancelled signal is caught one line earlier, while the
          // state is still "not_committed".
          operation.commit_state = 'unknown';
          const saved = await send();
          operation.commit_state = 'committed';
          return saved;
        },
      });
      signal.throwIfAborted();
      // The output is validated inside the try block. If it does not fit after a write, the
      // failure envelope still says "committed", so the agent does not take the change for lost.
      return successEnvelope(name, { ...result, data: tool.output.parse(result.data) }, operation);
    } catch (error) {
      // Cancelling outranks the error at hand, which is often just its consequence; the caller
      // then gets the signal's reason and no envelope.
      signal.throwIfAborted();
      return this.#failed(name, error, operation, capability);
    }
  }

  /** Only its end counts: a clock that was fast when it was issued may have been set right since. */
  #isValid({ expiresAtSeconds }: CapabilityContext): boolean {
    return this.#options.nowEpochSeconds() < expiresAtSeconds;
  }

  /**
   * Follows the order of PRODUCT_MCP_TOOL_NAMES, not that of the capability's list. Tools also
   * receive this list when they execute.
   */
  #usableTools({ allowedTools }: CapabilityContext): ProductMcpToolName[] {
    const { ports } = this.#options;
    return PRODUCT_MCP_TOOL_NAMES.filter(
      (name) => allowedTools.includes(name) && ports.isToolAvailable(name),
    );
  }

  #failed(name: ProductMcpToolName, error: unknown, operation: Operation, capability: CapabilityContext) {
    // Tested before the other kinds, and answered without a reason or the idempotency key.
    if (error instanceof ProductMcpAuthorizationBoundaryError) {
      return failureEnvelope(name, { code: 'permission_denied' }, operation);
    }
    // Returned with the failures below, so that the agent can tie them to its attempt. Reads have
    // no key.
    const key = operation.operation_id === null ? {} : { idempotency_key: operation.operation_id };
    if (error instanceof ProductMcpOutputBoundaryError) {
      const details = { reason: error.reason, ...key };
      return failureEnvelope(name, { code: 'failed_precondition', details }, operation);
    }
    const refusal = error instanceof ProductMcpApplicationError ? error : undefined;
    // Errors that are not a deliberate refusal are reported with themselves as the reason; an
    // "internal" refusal hands over its cause if it has one.
    if (!refusal || refusal.code === 'internal')
      this.#options.onInternalFailure?.(name, refusal?.cause ?? error);
    if (!refusal) {
      // A schema error at this point concerns a response, because the arguments were parsed before
      // the try block.
      const details = { ...key, ...(error instanceof z.ZodError && responseValidationDetails(error)) };
      return failureEnvelope(name, { code: 'internal', details }, operation);
    }
    const { code, details, issues, commitState, currentTask } = refusal;
    const state = operation.commit_state;
    // What the write callback saw to its end outranks the error's own claim. From "unknown", a
    // refusal with commitState "not_committed" settles the matter; from "committed", the same
    // claim is ignored.
    const isSettled = state === 'committed' || state === 'not_applicable';
    // The current task is shown only to its own organization, and only when the revision was
    // stale.
    const showsTask = code === 'stale_revision' && currentTask?.organizationId === capability.organizationId;
    // A task that does not fit the view schema is left out, so that presenting it cannot hide the
    // refusal itself.
    const view =
      showsTask && ProductMcpTaskViewSchema.safeParse(presentTask(currentTask, capability.actorUserId));
    return failureEnvelope(
      name,
      { code, issues, details: { ...details, ...key } },
      { ...operation, commit_state: isSettled ? state : (commitState ?? state) },
      (view && view.data) || null,
    );
  }
}

function separateContexts(name: ProductMcpToolName, sent: unknown) {
  // Anything but a record goes on unchanged, and the tool's input schema decides about it.
  if (!isPlainRecord(sent)) return { publicArguments: sent };
  const { [PRODUCT_CALL_CONTEXT_FIELD]: callContext, ...rest } = sent;
  // For other tools a completion context stays among the arguments and is judged like any other
  // field.
  if (name !== 'tasks.finish') return { publicArguments: rest, callContext };
  const { [TASK_COMPLETION_CONTEXT_FIELD]: completionContext, ...publicArguments } = rest;
  return { publicArguments, callContext, completionContext };
}

/** Parsing sorts keys by the schema; tools report fields in the order that the agent wrote them. */
function inSentOrder<Value>(parsed: Value, sent: unknown): Value {
  if (!isPlainRecord(parsed) || !isPlainRecord(sent) || parsed === sent) return parsed;
  // Sent keys come first and keys that parsing added come last. If the agent wrote b then a and
  // the schema adds c, the result is b, a, c.
  const keys = new Set([...Object.keys(sent), ...Object.keys(parsed)]);
  // Keys that parsing dropped are filtered out here, so the order is restored without bringing
  // back removed input. Nested records are treated the same way.
  const entries = [...keys]
    .filter((key) => Object.hasOwn(parsed, key))
    .map((key) => [key, inSentOrder(parsed[key], sent[key])]);
  return Object.fromEntries(entries) as Value;
}

function successEnvelope(
  toolName: ProductMcpToolName,
  { data, mutation, outcome = 'read', next_action, warnings = [] }: ToolResult<PlainRecord>,
  operation: Operation,
): SuccessEnvelope {
  // A replayed mutation returns the stored receipt, which the snapshot field tells apart from
  // current state.
  const replayed = mutation?.replayed ?? false;
  // A result that does not fit the envelope throws here, inside dispatch's try block, and so ends
  // as a failure envelope. The tool's own next action wins over the defaults, which depend on
  // whether there was a mutation.
  return ProductMcpSuccessEnvelopeSchema.parse({
    schemaVersion: 1,
    ok: true,
    toolName,
    outcome,
    operation: { ...operation, replayed, snapshot: replayed ? 'receipt' : 'current' },
    next_action: next_action ?? (mutation ? AFTER_WRITE : AFTER_READ),
    data,
    mutation: mutation ?? null,
    ...(warnings.length > 0 && { warnings }),
  });
}
