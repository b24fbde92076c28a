import { hasDuplicates } from '../../values/distinct.ts';
import { isUuid } from '../../values/identifiers.ts';
import {
  boundedText,
  choice,
  flag,
  invalid,
  listOf,
  strictRecord,
  wholeNumber,
} from '../../values/strict-records.ts';

export const CONNECTOR_TOOL_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,95}$/;

const MAX_TOOLS = 2000;
const WRONG_KEYS = 'connector settings fields';

/** What a member chose for one tool; "default" follows the connector. */
const preference = {
  name: boundedText('tool default', 96, 1, CONNECTOR_TOOL_NAME),
  action: choice('tool default', ['default', 'allow', 'ask', 'block']),
};

export const parseConnectorToolPreference = strictRecord('connector settings', preference, WRONG_KEYS);
export type ConnectorToolPreference = ReturnType<typeof parseConnectorToolPreference>;

const readPreferences = listOf('tool defaults', MAX_TOOLS, parseConnectorToolPreference);

export function parseConnectorPreferences(value: unknown): readonly ConnectorToolPreference[] {
  return withDistinctNames(readPreferences(value), 'Duplicate tool default');
}

function parseConnectorId(value: unknown): string {
  if (!isUuid(value)) throw invalid('connector id');
  return value;
}

const revision = wholeNumber('connector revision');

export const parseSaveConnectorToolsCommand = strictRecord(
  'connector settings',
  {
    integrationId: parseConnectorId,
    expectedRevision: revision,
    /** Only the tools whose choice changed. */
    changes: parseConnectorPreferences,
  },
  WRONG_KEYS,
);
export type SaveConnectorToolsCommand = ReturnType<typeof parseSaveConnectorToolsCommand>;

const DESCRIPTION = 'tool description/default';

const readTool = strictRecord(
  'connector settings',
  {
    ...preference,
    description: boundedText(DESCRIPTION, 4096),
    /** It does more than read, and does so in the member's name. False also where nobody has said. */
    acts: flag(DESCRIPTION),
    /** What the organization set for the tool. */
    defaultAction: choice(DESCRIPTION, ['allow', 'ask']),
  },
  WRONG_KEYS,
);
export type ConnectorTool = ReturnType<typeof readTool>;

function parseTool(value: unknown): ConnectorTool {
  const tool = readTool(value);
  // A member may be stricter than the organization, never laxer.
  if (tool.defaultAction === 'ask' && tool.action === 'allow') throw invalid(DESCRIPTION);
  return tool;
}

const readTools = listOf('connector tools', MAX_TOOLS, parseTool);

export const parseConnectorToolsView = strictRecord(
  'connector settings',
  {
    tools: (value) => withDistinctNames(readTools(value), 'Duplicate tool'),
    integrationId: parseConnectorId,
    /** Counts the member's saves; the next one names it. */
    revision,
  },
  WRONG_KEYS,
);
export type ConnectorToolsView = ReturnType<typeof parseConnectorToolsView>;

function withDistinctNames<Tool extends { readonly name: string }>(
  tools: readonly Tool[],
  message: string,
): readonly Tool[] {
  if (hasDuplicates(tools.map(({ name }) => name))) throw new TypeError(message);
  return tools;
}
