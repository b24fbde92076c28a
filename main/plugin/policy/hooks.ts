/*
 * Puts the folder's tool policy between the engine and its tools. Before a call runs, its
 * arguments are normalized, judged and partly rewritten in place, and what a command may reach is
 * kept until the shell start with the same chat and call id collects it. Searches run through
 * tools of this plugin that share the same chat policies and approval path. When a chat ends its
 * waiting approvals are cancelled, and disposal also aborts the searches. Without a tool policy no
 * hooks are installed.
 */
import {
  CONNECTOR_SAVE_TO_FOLDER_ARGUMENT,
  connectorSavesToFolder,
  hostedConnectorLocalFileTool,
} from '../../contracts/agents/connector-files.ts';
import { openCodeMcpToolName } from '../../contracts/agents/engine-names.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import {
  EXCEL_PATH_FIELDS,
  EXCEL_TOOLS,
  namesFiles,
  POLICY_REVISION,
  type AskApproval,
} from '../../governance/policy.ts';
import type { PluginConnector } from '../../governance/records.ts';
import { commandSandbox } from '../../support/command-sandbox.ts';
import { sha256 } from '../../support/digest.ts';
import { observeToolApproval } from '../bridge/approvals.ts';
import { endedChat } from '../entry/compose.ts';
import type { PluginContext } from '../entry/context.ts';
import { isComputerTool } from '../office/hooks.ts';
import { parseContinuation } from '../search/checkpoints.ts';
import { Ripgrep } from '../search/ripgrep.ts';
import { FileSearches } from '../search/searches.ts';
import { createSearchTools } from '../search/tools.ts';
import { AllowedCommands } from './allowed-commands.ts';
import { ChatPolicies } from './chat-policies.ts';

/** Judges every tool call before it runs, and replaces the engine's searches by ones that keep to the same rules. */
export function createToolPolicyHooks({
  options,
  directory,
  request,
  ownAttachments,
  timings,
  searchSlots,
}: PluginContext): Hooks {
  const { toolPolicy: policy, capabilityManagement: bridge } = options;
  if (!policy) return {};
  const sandbox = policy.commandPlaces && commandSandbox(policy.commandPlaces);
  // Without capability management the request function is withheld, so chats fall back to the
  // folder's base policy and get no temporary folder.
  const policies = new ChatPolicies({ policy, directory, ownAttachments, sandbox }, bridge && request);
  const commands = new AllowedCommands(sandbox);
  const hostedTools = hostedToolNames(bridge?.connectors ?? []);
  const lifetime = new AbortController();
  // Approvals go through the timings under their chat and call id, so the wait for an answer is
  // recorded for the call that caused it.
  const ask: AskApproval = (approval, signal) =>
    timings.approval(approval.sessionId, approval.callId, () =>
      observeToolApproval(approval, signal, request),
    );

  // The stamp is a digest of the policy revision and the whole policy, so a change in either gives
  // a different stamp.
  const searches = new FileSearches({
    directory,
    policies,
    ask,
    request: bridge && request,
    stamp: sha256(JSON.stringify([POLICY_REVISION, policy])),
    ripgrep: new Ripgrep(policy.ripgrepExecutable),
    slots: searchSlots,
    lifetime: lifetime.signal,
  });

  return {
    tool: createSearchTools(searches),

    async 'tool.execute.before'({ tool, sessionID: sessionId, callID: callId }, output) {
      const { args } = output;
      // The browser and computer use ask for their own approvals, and a continued search judges its saved query.
      if (tool === 'browser' || isComputerTool(tool)) return;
      if ((tool === 'grep' || tool === 'glob') && 'continuation' in args) {
        parseContinuation(args['continuation']);
        return;
      }
      const caller = { sessionId, callId, ask };
      const hostedName = hostedTools.get(tool) ?? '';
      const fileRules = hostedConnectorLocalFileTool(hostedName);
      const folder = connectorSavesToFolder(hostedName) ? args[CONNECTOR_SAVE_TO_FOLDER_ARGUMENT] : undefined;
      // A missing, non-text or blank folder argument means that nothing is saved locally. For
      // example, "  " trims to an empty string and skips the folder check below.
      const savesFiles = typeof folder === 'string' && folder.trim() !== '';
      // Looking up a chat's policy asks the main process each time, so calls that touch no local
      // files use the base policy and are spared that round trip.
      const judge =
        namesFiles(tool) || fileRules || savesFiles ? await policies.of(sessionId) : policies.base;

      // The arguments are changed in place because the engine's output holds this same object.
      // Normalizing comes first, so the later checks judge the values that the tool will get.
      Object.assign(args, await judge.normalizeWorkspaceNavigation(tool, args));
      if (fileRules) Object.assign(args, await judge.enforceConnectorFiles(caller, tool, args, fileRules));
      if (savesFiles)
        args[CONNECTOR_SAVE_TO_FOLDER_ARGUMENT] = await judge.enforceConnectorFolder(caller, folder);
      // Runs after the connector rewrites, so the general judgement sees the final file and folder
      // arguments. A refusal rejects here, before any files or reach are handed on.
      const { files, targets, reach } = await judge.enforce(caller, tool, args);
      output.files = files;
      // Its server opens the files by itself, and would follow a link that has changed since.
      if (EXCEL_TOOLS.has(tool)) Object.assign(args, excelPaths(args, targets));
      // The shell start takes this entry out by the same chat and call id. With a sandbox and no
      // entry, the launcher throws and the command does not start.
      if (reach) commands.allow(caller, reach);
    },

    async 'shell.start'({ sessionID: sessionId, callID: callId, savedOutputs }, output) {
      output.launcher = await commands.launcher({ sessionId, callId }, savedOutputs);
    },

    async 'shell.end'(_call, output) {
      // Appended, so a note that is already on the output is kept.
      output.note += await commands.noteAfter();
    },

    event({ event }) {
      const sessionId = endedChat(event);
      // The check matters, because clearing without an id cancels the waiting approvals of every
      // chat in the folder.
      if (sessionId !== undefined) policies.clear(sessionId);
    },

    dispose() {
      lifetime.abort(new Error('Search runtime disposed'));
      policies.clear();
    },
  };
}

/**
 * Pairs path fields with judged targets by position among the fields that are present. If just the
 * second path field is given, it takes targets[0], so the targets must come in the order of the
 * field list.
 */
function excelPaths(args: PlainRecord, targets: readonly string[]): PlainRecord {
  const named = EXCEL_PATH_FIELDS.filter((field) => args[field] !== undefined);
  return Object.fromEntries(named.map((field, index) => [field, targets[index]]));
}

/** From the engine's name of each hosted connector tool to its own. Only these are handed local files. */
function hostedToolNames(connectors: readonly PluginConnector[]): ReadonlyMap<string, string> {
  // Tools of connectors that are not hosted are left out, so their lookup gives an empty name in
  // the hook above.
  return new Map(
    connectors
      .filter(({ hosted }) => hosted)
      .flatMap(({ serverName, tools = [] }) =>
        tools.map(({ name }) => [openCodeMcpToolName(serverName, name, true), name] as const),
      ),
  );
}
