// Names and figures that the engine's configuration, its plugin and the harness must agree on.
import { OPENCODE_CLI_VERSION } from '../harness/capabilities.ts';

/** The one version of the engine, of its client library and of its plugin interface. */
export const OPENCODE_PINNED_VERSION = OPENCODE_CLI_VERSION;
export const PINNED_PLUGIN_API_VERSION = 'v2-beta';
export const PINNED_CAPABILITY_CONTRACT_VERSION = '1';

export const OPENCODE_CONFIG_FILE_NAME = 'opencode.json';
export const OSTREL_METADATA_PLUGIN_FILE_NAME = 'ostrel-opencode-metadata-plugin.js';

/** The engine always runs with these. It offers a tool named "websearch", ours included, only with the first. */
export const GOVERNED_ENVIRONMENT = Object.freeze({
  OPENCODE_ENABLE_EXA: '1',
  OPENCODE_DISABLE_AUTOUPDATE: '1',
  OPENCODE_DISABLE_CLAUDE_CODE: '1',
  OPENCODE_DISABLE_EXTERNAL_SKILLS: '1',
  OPENCODE_DISABLE_LSP_DOWNLOAD: '1',
  OPENCODE_DISABLE_MODELS_FETCH: '1',
  OPENCODE_DISABLE_PROJECT_CONFIG: '1',
});

/** The engine permission, and the card action, of an approval that holds for one call. */
export const POLICY_PERMISSION = 'ostrel_action_once';

export const PROJECT_MEMORY_AGENT = 'ostrel-project-memory';
export const LEARNING_GUIDE_AGENT = 'ostrel-learning-guide';
export const PDF_READER_AGENT = 'ostrel-pdf-reader';
export const LEARNING_GUIDE_TOOL = 'read_ostrel_guide';

/** Longer tool output is cut for the model and saved whole in a file. */
export const TOOL_OUTPUT_LIMITS = { maxBytes: 51_200, maxLines: 2000 } as const;

/** Chat images are stored downscaled, so that one request can carry many. */
export const CHAT_IMAGE_EDGE = 1568;
export const CHAT_IMAGE_BASE64_BYTES = 1_572_864;

/** The engine name of a server that was given no readable one. */
export function ostrelMcpServerName(serverId: string): string {
  return `ostrel_${serverId.replaceAll('-', '')}`;
}

/** The name under which the engine offers a server's tool to the model. */
export function openCodeMcpToolName(serverName: string, toolName: string, stored = false): string {
  const name = (stored ? withoutDoubledNamespace(toolName) : toolName).replaceAll(/[^\w-]/g, '_');
  return serverName === 'workflow' || name.startsWith(`${serverName}_`) ? name : `${serverName}_${name}`;
}

/** "gmail.gmail_send_email" becomes "gmail.send_email". */
function withoutDoubledNamespace(toolName: string): string {
  return toolName.replace(/^([^.]+)\.\1_(?=.)/s, '$1.');
}
