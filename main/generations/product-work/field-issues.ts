/*
 * Adds issues for single fields to an invalid_argument failure of a board request, by checking the
 * submitted values against the board's field definitions. withFieldIssues decides whether to look;
 * fieldIssues reads the definition, from the template for a launch or from the running item for an
 * entity.patch, and passes the values to fieldValueFaults. The lookup only enriches: when it finds
 * nothing, the original failure goes back unchanged.
 */
import { workflowBoardDefinition } from '../../contracts/boards/definition.ts';
import { fieldValueFaults } from '../../contracts/boards/field-values.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { ProductMcpApplicationError, type FieldIssue } from '../../product-tools/errors.ts';
import type { AgentBoardRequest } from '../../product-tools/ports.ts';
import type { ProductWorkContext } from './context.ts';

/** The backend's refusal of an item's values names no argument, so the fields are looked up afterwards. */
export async function withFieldIssues(
  context: ProductWorkContext,
  failure: ProductMcpApplicationError,
  request: AgentBoardRequest,
  signal: AbortSignal,
): Promise<ProductMcpApplicationError> {
  const { code, cause, details } = failure;
  if (code !== 'invalid_argument') return failure;
  // A lookup that fails or is aborted counts as no issues, so it cannot replace the refusal that
  // the caller has to see.
  const issues = await fieldIssues(context, request, signal).catch(() => []);
  return issues.length > 0 ? new ProductMcpApplicationError(code, { cause, details, issues }) : failure;
}

async function fieldIssues(
  { cloud, scope: { organizationId, accountId } }: ProductWorkContext,
  request: AgentBoardRequest,
  signal: AbortSignal,
): Promise<FieldIssue[]> {
  if (request.action === 'launch') {
    const template = await cloud.loadWorkflowTemplate(organizationId, request.templateId, signal);
    const board = workflowBoardDefinition(fieldsOf(template?.definition['settings']));
    const faults = board ? fieldValueFaults(board.entity.fields, request.data) : [];
    return faults.map(({ fieldId, message }) => ({ field: `entity_data.${fieldId}`, message }));
  }
  if (request.action !== 'entity.patch') return [];
  const read = { action: 'context', workflowId: request.workflowId, taskId: null } as const;
  const { context: run } = await cloud.workflowBoard(organizationId, accountId, read, null, signal);
  const changed = Object.fromEntries(Object.entries(request.patch).map(([id, { after }]) => [id, after]));
  // The patch is laid over the stored data, so the values are checked as they would be saved: data
  // {a: 1, b: 2} with b patched to 3 is checked as {a: 1, b: 3}.
  const faults = run ? fieldValueFaults(run.definition.entity.fields, { ...run.data, ...changed }) : [];
  return faults.map(({ fieldId, message }) => ({ field: `fields.${fieldId}.after`, message }));
}
