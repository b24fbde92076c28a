import {
  TemplateResultSchema,
  parseTemplateInput,
  templateInputFailure,
  type TemplateResult,
} from '../../contracts/templates/results.ts';
import { TEMPLATE_MERGE_TOOL_SCHEMAS } from '../../contracts/templates/tools.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import type { CloudTransport } from '../transport.ts';

export interface TemplateCommand {
  readonly organizationId: string;
  readonly actorUserId: string;
  readonly operation: keyof typeof TEMPLATE_MERGE_TOOL_SCHEMAS;
  readonly input: unknown;
  readonly context?: TemplateCommandContext | undefined;
}

/** The chat that a command comes from. */
export interface TemplateCommandContext {
  /** Whether the chat may see and change how often tasks try again. */
  readonly retrySettingsVisible: boolean;
  readonly projectId?: string | undefined;
}

/** The agents' commands on templates. */
export class TemplateAuthoringRepository {
  readonly #transport: CloudTransport;

  constructor(transport: CloudTransport) {
    this.#transport = transport;
  }

  /** Arguments that do not fit are answered as a failed result, as the backend would. */
  async execute(command: TemplateCommand, signal?: AbortSignal): Promise<TemplateResult> {
    const { organizationId, actorUserId, operation, context } = command;
    const input = parseTemplateInput(TEMPLATE_MERGE_TOOL_SCHEMAS[operation], command.input);
    if (!input.success) return templateInputFailure(input.error, command.input, 'cloud_adapter');
    const [procedure, surroundings] = versionFor(context);
    const reply = await this.#transport.rpc(
      procedure,
      {
        expected_actor_user_id: actorUserId,
        target_organization_id: organizationId,
        operation,
        arguments: input.data,
        ...surroundings,
      },
      signal,
    );
    return TemplateResultSchema.parse(withoutTemplatePositions(TemplateResultSchema.parse(reply)));
  }
}

function versionFor(context: TemplateCommandContext | undefined): readonly [string, PlainRecord] {
  if (!context) return ['agent_template_command_v2', {}];
  const { retrySettingsVisible, projectId } = context;
  const settings = { retry_settings_visible: retrySettingsVisible };
  return projectId === undefined
    ? ['agent_template_command_v3', settings]
    : ['agent_template_command_v4', { ...settings, target_project_id: projectId }];
}

/** The issue concerns one operation as a whole, whose task is then shown as it was and as it is. */
const WHOLE_OPERATION = /^\/operations\/\d+$/;

/** Agents arrange no canvas: where a task stands there would only take up their attention. */
function withoutTemplatePositions(result: TemplateResult): unknown {
  if (result.ok) return { ...result, data: withoutNodePositions(result.data) };
  const issues = result.error.issues.map((issue) =>
    WHOLE_OPERATION.test(issue.path) ? strippedAt(issue, ['before', 'current', 'after']) : issue,
  );
  return { ...result, error: { ...result.error, issues } };
}

function withoutNodePositions(data: unknown): unknown {
  if (!isPlainRecord(data)) return data;
  const { nodes } = data;
  const stripped = strippedAt(data, ['node']);
  return Array.isArray(nodes) ? { ...stripped, nodes: nodes.map(withoutPosition) } : stripped;
}

function strippedAt(record: PlainRecord, keys: readonly string[]): PlainRecord {
  const present = keys.filter((key) => Object.hasOwn(record, key));
  return { ...record, ...Object.fromEntries(present.map((key) => [key, withoutPosition(record[key])])) };
}

function withoutPosition(task: unknown): unknown {
  if (!isPlainRecord(task) || !Object.hasOwn(task, 'node_id')) return task;
  const { position: _position, canvas_position: _canvasPosition, ...rest } = task;
  return rest;
}
