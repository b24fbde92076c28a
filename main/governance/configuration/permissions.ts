import {
  LEARNING_GUIDE_TOOL,
  openCodeMcpToolName,
  PDF_READER_AGENT,
  POLICY_PERMISSION,
} from '../../contracts/agents/engine-names.ts';
import { PRODUCT_TOOLS_BY_RUNTIME_NAME } from '../../contracts/agents/product-tools.ts';
import {
  CHAT_TOOL_NAMES,
  type PluginToolName,
  type ServerToolName,
} from '../../contracts/agents/tool-names.ts';
import { COMPUTER_SERVER_NAME, EXCEL_SERVER_NAME } from '../../contracts/agents/toolsets.ts';
import { TEMPLATE_TOOL_NAMES } from '../../contracts/templates/tools.ts';
import { SKILL_AUTHORING_TOOL_NAMES } from '../bridge/skills.ts';
import type { ToolAction } from '../records/servers.ts';
import { exposesAll, type SelectedServer, type SelectedTool, type Selection } from './selection.ts';
import { isProductServer } from './servers.ts';

const FILE_PERMISSIONS = [
  'read',
  'edit',
  'write',
  'apply_patch',
  'patch',
  'glob',
  'grep',
  'external_directory',
] as const;

/** The engine allows what has no permission. A new tool stands here or gets one in `fixedPermissions`. */
type ToolWithoutPermission =
  | (typeof FILE_PERMISSIONS)[number]
  | 'invalid'
  | 'question'
  | 'todowrite'
  | 'search_capabilities'
  | 'read_media'
  // Only known from old chats:
  | 'read_skill_resource'
  | 'run_script'
  | 'check_office_environment'
  | 'ostrel_skills_validate'
  | 'repo_clone'
  | 'repo_overview'
  | 'lsp'
  | 'plan_exit';
/** The tools of a server have theirs under the server's name. */
type ToolWithPermission = Exclude<PluginToolName, ToolWithoutPermission | ServerToolName>;

export interface Features {
  /** The plugin can reach the capability bridge. */
  readonly managed: boolean;
  /** The plugin judges every call, so the engine itself asks nothing. */
  readonly judged: boolean;
  readonly websearch: boolean;
  readonly computerUse: boolean;
}

type Permission = ToolAction | Readonly<Record<string, ToolAction>>;
type Permissions = Readonly<Record<string, Permission>>;

const allowIf = (condition: boolean): ToolAction => (condition ? 'allow' : 'deny');
const each = <Name extends string>(names: readonly Name[], action: ToolAction) =>
  Object.fromEntries(names.map((name) => [name, action])) as Record<Name, ToolAction>;

/** The engine's permission map, in which the last matching key wins, and the tool policy's rules for the same tools. */
export function compilePermissions({ servers, omittedToolNames }: Selection, features: Features) {
  const hasProductServer = servers.some(({ server }) => isProductServer(server));
  const permission = new Map<string, Permission>(
    Object.entries(fixedPermissions(features, hasProductServer)),
  );
  const connectorRules = new Map<string, ToolAction>();
  const connectorAlwaysAsk: string[] = [];
  const setNative = (name: string, action: ToolAction) =>
    permission.set(name, features.judged && action === 'ask' ? 'allow' : action);

  for (const entry of servers) {
    const { server, name, stored } = entry;
    if (!isProductServer(server)) permission.set(`${name}_*`, allowIf(exposesAll(server)));
    const choices = new Map(
      server.type === 'local' ? [] : server.toolPermissions?.map((choice) => [choice.name, choice.action]),
    );
    for (const selected of entry.tools) {
      const action = selected.permitted
        ? nativeAction(entry, selected, choices.get(selected.tool.name))
        : 'deny';
      if (selected.permitted) setNative(selected.name, action);
      connectorRules.set(selected.name, action === 'allow' && !runsUnasked(entry, selected) ? 'ask' : action);
      if (selected.permitted && asksFirst(entry, selected)) connectorAlwaysAsk.push(selected.name);
    }
    for (const [toolName, action] of exposesAll(server) ? choices : []) {
      const engineName = openCodeMcpToolName(name, toolName, stored);
      setNative(engineName, action);
      connectorRules.set(engineName, action);
    }
  }
  for (const name of omittedToolNames) connectorRules.set(name, 'deny');
  if (features.judged) for (const name of FILE_PERMISSIONS) permission.set(name, 'allow');
  return { permission: Object.fromEntries(permission), connectorRules, connectorAlwaysAsk };
}

function productTool({ tool, name }: SelectedTool) {
  const known = PRODUCT_TOOLS_BY_RUNTIME_NAME.get(name);
  return known?.mcpToolId === tool.id ? known : undefined;
}

/** A write of a connector from the builder, which no choice of the member lets run unasked. */
function asksFirst({ server }: SelectedServer, { tool }: SelectedTool): boolean {
  return server.type !== 'local' && server.writesNeedApproval === true && tool.risk !== 'read';
}

function nativeAction(
  entry: SelectedServer,
  selected: SelectedTool,
  choice: ToolAction | undefined,
): ToolAction {
  if (asksFirst(entry, selected)) return choice === 'deny' ? 'deny' : 'ask';
  const asks = isProductServer(entry.server) && PRODUCT_TOOLS_BY_RUNTIME_NAME.get(selected.name)?.asks;
  return choice ?? (asks ? 'ask' : 'allow');
}

/** What runs on this computer asks unless it only reads or is one of the product's own tools. */
function runsUnasked({ server }: SelectedServer, selected: SelectedTool): boolean {
  if (server.type === 'remote' || selected.tool.risk === 'read') return true;
  return server.type === 'local' && productTool(selected) !== undefined;
}

function fixedPermissions(features: Features, hasProductServer: boolean): Permissions {
  const { managed, judged, websearch, computerUse } = features;
  const computerTools = `${COMPUTER_SERVER_NAME}_*`;
  return {
    [POLICY_PERMISSION]: 'ask',
    bash: 'allow',
    shell: 'allow',
    execute: 'deny',
    webfetch: 'allow',
    browser: allowIf(managed),
    doom_loop: 'ask',
    // Repeating a call is normal in a browser or on the screen. Only a wildcard key takes patterns.
    ...(managed && {
      'doom_loop*': { '*': 'ask', browser: 'allow', ...(computerUse && { [computerTools]: 'allow' }) },
    }),
    websearch: allowIf(websearch),
    task: 'deny',
    task_status: 'deny',
    ...each(CHAT_TOOL_NAMES, allowIf(managed)),
    execute_code: allowIf(managed && judged),
    create_new_skill: 'deny',
    subagent: { '*': 'deny', general: 'allow', explore: 'allow', [PDF_READER_AGENT]: 'allow' },
    skill: 'deny',
    load_connectors: 'deny',
    load_capabilities: allowIf(managed),
    [LEARNING_GUIDE_TOOL]: 'deny',
    [`${EXCEL_SERVER_NAME}_*`]: allowIf(managed && judged),
    [computerTools]: allowIf(computerUse),
    ...(hasProductServer && { 'ostrel_*': 'deny', ...each(TEMPLATE_TOOL_NAMES, 'allow') }),
    ...each(SKILL_AUTHORING_TOOL_NAMES, allowIf(managed)),
  } satisfies Permissions & Record<ToolWithPermission, Permission>;
}
