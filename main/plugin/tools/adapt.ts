import { z } from 'zod';
import { toolArgumentError } from '../../contracts/agents/tool-arguments.ts';
import { PRODUCT_TOOLS_BY_RUNTIME_NAME } from '../../contracts/agents/product-tools.ts';
import {
  briefSchema,
  flexibleToolInput,
  toolArgumentIssues,
  withOptionalInputGuidance,
} from '../../contracts/agents/tool-input.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { ToolDefinition } from '../../contracts/engine/tool.ts';
import { fieldsOf, isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { once } from '../../support/once.ts';
import { composeHooks } from '../entry/compose.ts';

type JsonSchema = z.core.JSONSchema.JSONSchema;

const MAX_OBJECTION_LENGTH = 2000;
const REMOVED_TOOLS: ReadonlySet<string> = new Set(['load_connectors', 'skill']);

/** A tool of the plugin, with how much checking it leaves to others. */
export interface PluginTool<Shape extends z.ZodRawShape = z.ZodRawShape> extends ToolDefinition<Shape> {
  /**
   * "strict", the default: nulls for optional fields are dropped and the rest must match `args`.
   * "own": the nulls are dropped, and the tool checks the rest itself. "untouched": it gets what the model sent.
   */
  readonly validation?: 'strict' | 'own' | 'untouched';
}

/** Throws the text from which a model can correct its call. */
export function parseToolArguments<Schema extends z.ZodType>(tool: string, schema: Schema, args: unknown) {
  const parsed = schema.safeParse(args);
  if (parsed.success) return parsed.data;
  const issues = toolArgumentIssues(parsed.error.issues, args);
  throw new Error(
    toolArgumentError(
      tool,
      issues.map(({ issue, message }) => ({ path: issue.path, message })),
    ),
  );
}

/** Lets the set's tools take arguments that are nearly right. Its hooks see them as the tool will. */
export function withTolerantTools(hooks: Hooks): Hooks {
  const tools: [string, PluginTool][] = Object.entries(hooks.tool ?? {});
  const adapted = new Map(
    tools
      .filter(([, tool]) => tool.validation !== 'untouched')
      .map(([name, tool]) => [name, adapt(name, tool)]),
  );
  // Every step offers the same schemas again.
  const brief = new WeakMap<PlainRecord, PlainRecord>();
  const first: Hooks = {
    'tool.definition'({ toolID }, output) {
      // A connector's own schema is shown as it is.
      if (!adapted.has(toolID) && !PRODUCT_TOOLS_BY_RUNTIME_NAME.has(toolID)) return;
      const given = output.jsonSchema;
      output.jsonSchema = adapted.get(toolID)?.shown() ?? brief.get(given) ?? briefSchema(given);
      brief.set(given, output.jsonSchema);
    },
    'tool.execute.before'({ tool }, output) {
      if (tool === 'invalid') throw invalidCall(output.args);
      output.args = adapted.get(tool)?.normalize(output.args) ?? output.args;
      if (!isPlainRecord(output.args)) throw new Error('Invalid tool arguments.');
    },
  };
  const last: Hooks = {
    tool: Object.fromEntries([...adapted].map(([name, { definition }]) => [name, definition])),
    'tool.definition'(_input, output) {
      const { definitions, $defs } = output.jsonSchema;
      // Some providers resolve references only under the newer name.
      if ($defs === undefined && isPlainRecord(definitions)) {
        output.jsonSchema = { ...output.jsonSchema, $defs: definitions };
      }
      output.description = withOptionalInputGuidance(output.description);
    },
  };
  return composeHooks([first, hooks, last]);
}

function adapt(name: string, tool: PluginTool) {
  const canonical = z.object(tool.args);
  const flexible = flexibleToolInput(canonical);
  const normalize = (args: unknown) => flexible.normalize(args) as Record<string, unknown>;
  const definition: ToolDefinition = {
    description: tool.description,
    args:
      tool.validation === 'own' ? uncheckedFields(flexible.inputSchema) : checkedFields(flexible.inputSchema),
    async execute(given, context) {
      const args = normalize(given);
      if (tool.validation !== 'own') parseToolArguments(name, canonical, args);
      return tool.execute(args, context);
    },
  };
  return { definition, normalize, shown: once(() => ({ ...briefSchema(flexible.inputSchema) })) };
}

function checkedFields(schema: JsonSchema): z.ZodRawShape {
  const object = z.fromJSONSchema(schema);
  if (!(object instanceof z.ZodObject)) throw new Error('Tool arguments must be an object');
  return object.shape as z.ZodRawShape;
}

/** The model sees the same schema, but the engine lets any value through to the tool's own, better message. */
function uncheckedFields({ properties = {}, required = [] }: JsonSchema): z.ZodRawShape {
  const fields = Object.entries(properties).map(([name, schema]) => {
    const field = z.unknown().meta(fieldsOf(schema));
    return [name, required.includes(name) ? field : field.optional()] as const;
  });
  return Object.fromEntries(fields);
}

/** The engine puts the tool "invalid" in the place of one that was not offered, or was called against its schema. */
function invalidCall(args: unknown): Error {
  const { tool: attempted, error } = fieldsOf(args);
  const name = typeof attempted === 'string' && /^[\w.-]{1,160}$/.test(attempted) ? attempted : 'unknown';
  const hint = REMOVED_TOOLS.has(name)
    ? 'This tool was removed. Use search_capabilities, then load_capabilities({ids:[...]}) with exact returned IDs. Automations use toolset:ostrel.automations.'
    : 'Use only tools and schemas exposed in the current model request. If a required capability is missing, use search_capabilities and load_capabilities with exact IDs, then use its exposed tools on the next model step.';
  // Without the engine's list of wrong fields the model could only guess.
  const isAboutFields = typeof error === 'string' && error.startsWith('Invalid arguments');
  const fields = isAboutFields ? `\n${cutWhole(error, MAX_OBJECTION_LENGTH)}` : '';
  return new Error(`Invalid tool call: ${name}. No tool was executed. ${hint}${fields}`);
}
