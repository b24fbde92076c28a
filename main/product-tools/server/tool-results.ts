/*
 * Turns tool envelopes into MCP tool results, both as text and as structured content, and builds
 * the envelope for a write whose outcome is unknown. Task tools get a trimmed version, while
 * others keep their envelope as structured content.
 */
import { randomUUID } from 'node:crypto';
import { OSTREL_PRODUCT_TOOL_PRESENTATIONS } from '../../contracts/agents/product-tools.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { nextAction, type FailureEnvelope, type ProductToolEnvelope } from '../envelope.ts';

const isTaskTool = (name: string | null) => name?.startsWith('tasks.') === true;

/**
 * Taken from the tool list, so a new mutating `tasks.` tool is covered without a change here.
 */
const TASK_WRITES: ReadonlySet<string | null> = new Set(
  OSTREL_PRODUCT_TOOL_PRESENTATIONS.filter(({ name, mutates }) => mutates && isTaskTool(name)).map(
    ({ name }) => name,
  ),
);

export function mcpToolResult(envelope: ProductToolEnvelope) {
  const result = publicResult(envelope);
  // The text drops a next action that `guidance` repeats, while the structured content keeps it.
  return {
    content: [{ type: 'text', text: JSON.stringify(withoutRepeatedNextAction(result)) }],
    structuredContent: result,
    isError: !envelope.ok,
  };
}

/** Task tools keep keys and audit ids from the model: it only needs to know whether the write was saved. */
function publicResult(envelope: ProductToolEnvelope): PlainRecord {
  if (!isTaskTool(envelope.toolName)) return envelope;
  const { operation, ...result } = envelope;
  const saved = { committed: 'saved', not_committed: 'not_saved', unknown: 'unconfirmed' };
  // For a task write the commit state overrides the envelope's outcome: `not_committed` becomes
  // `not_saved`. Reads and `not_applicable` keep theirs.
  const outcome =
    TASK_WRITES.has(result.toolName) && operation.commit_state !== 'not_applicable'
      ? saved[operation.commit_state]
      : result.outcome;
  if (result.ok) {
    // A missing mutation stays as it is; otherwise only the revision is left.
    const mutation = result.mutation && { authoritative_revision: result.mutation.authoritative_revision };
    return { ...result, outcome, mutation };
  }
  const { idempotency_key: _key, ...details } = result.error.details;
  return { ...result, outcome, error: { ...result.error, details } };
}

function withoutRepeatedNextAction(result: PlainRecord): PlainRecord {
  const { data } = result;
  if (!isPlainRecord(data) || !isPlainRecord(data['guidance'])) return result;
  const { next_action: inner, ...guidance } = data['guidance'];
  // Compared as text, so the same fields in another order count as different and both stay.
  const repeated = JSON.stringify(inner) === JSON.stringify(result['next_action']);
  return repeated ? { ...result, data: { ...data, guidance } } : result;
}

/** For a write that got no answer. A plain error would invite the model to write again under a new key. */
export function unconfirmedWrite(toolName: string, idempotencyKey: string): FailureEnvelope {
  // `mcpToolResult` shows this as `unconfirmed` for task writes and drops `operation`, and with it
  // the key, for every task tool.
  return {
    schemaVersion: 1,
    ok: false,
    toolName,
    outcome: 'outcome_unknown',
    error: {
      code: 'unavailable',
      message: 'The product tool response could not be confirmed.',
      requestId: randomUUID(),
      retryable: false,
      details: {},
    },
    current_task: null,
    operation: { operation_id: idempotencyKey, commit_state: 'unknown', replayed: false, snapshot: 'none' },
    next_action: nextAction(
      'none',
      'none',
      'The write is unconfirmed. Report the uncertainty; a lost response does not mean it was not saved.',
    ),
  };
}
