/*
 * Runs a script on behalf of a chat, either for real or as a test of an automation check. It first
 * gathers what the script may use: files, loaded connectors, product tools, templates and the
 * computer. These go into one set of options that both modes share. Calls that need the chat's own
 * handling go back through `request`, while product, template and computer calls are made here
 * directly.
 */
import {
  policyScriptFiles,
  runChatScript,
  ScriptComputer,
  scriptDirectory,
  testAutomationCheck,
  withAllToolsConnectors,
  type ChatScriptOptions,
} from '../../automations/scripts.ts';
import { localConnectorBinding, needsChat } from '../../connectors/local.ts';
import { PRODUCT_TOOLS, ProductMcpToolNameSchema } from '../../contracts/agents/product-tools.ts';
import {
  ComputerStartResultSchema,
  SessionTemporaryDirectorySchema,
  type ScriptRunRequest,
  type ScriptRunResult,
} from '../../governance/bridge.ts';
import type { AskApproval } from '../../governance/policy.ts';
import { ToolPolicySchema } from '../../governance/records.ts';
import { addTrustedArguments, observeToolApproval } from '../../plugin/calls.ts';
import { ProductMcpLoopbackClient } from '../../product-tools/client.ts';
import { authorizeExecution } from './connector-calls.ts';
import type { RequestContext } from './context.ts';

/** Runs an agent's script, or tests it as a check. Its calls come back through `request`, like the agent's own. */
export async function runScriptRequest(
  context: RequestContext,
  given: ScriptRunRequest,
  request: (inner: unknown, signal: AbortSignal) => Promise<unknown>,
  signal: AbortSignal,
): Promise<ScriptRunResult> {
  const { services, scope, authority, productTools } = context;
  const { scripts, chatCapabilities, runtime, templateRequest } = services;
  const { sessionId, callId, attachments = [] } = given;
  // Comes first, so a request from an unbound chat fails before a directory or catalogue is read.
  await chatCapabilities.assertBoundSession(scope, sessionId);
  const approve: AskApproval = (approval, waiting) => observeToolApproval(approval, waiting, request);
  const directory = await scriptDirectory(given.directory);
  // A policy that does not parse becomes undefined. The script then still runs, but with `files`
  // set to null, as it does without a directory.
  const policy = ToolPolicySchema.safeParse(given.filePolicy).data;
  // Asked through `request` so that it passes the usual parsing and authority check; the answer is
  // parsed as well.
  const sessionFiles = SessionTemporaryDirectorySchema.parse(
    await request({ action: 'session.files', sessionId }, signal),
  );
  const caller = { sessionId, callId, ask: approve };
  const catalog = await authority.executionCatalog(signal);
  // Taken from the same catalogue that is filtered below, so the loaded ids and the connectors
  // agree.
  const loaded = chatCapabilities.loaded(scope, catalog, sessionId);
  // Of the catalogue's connectors, only those loaded in this chat are offered for expansion, and
  // tool names are listed through the callback.
  const tools = await withAllToolsConnectors(
    given.tools,
    catalog.mcpServers.filter(({ id }) => loaded.connectors.includes(id)),
    (connector) => scripts.toolNames.list(scope, connector, signal),
    signal,
  );

  const options: ChatScriptOptions = {
    runner: scripts.runner,
    request,
    approve,
    files:
      directory !== null && policy
        ? policyScriptFiles({
            policy,
            directory,
            sessionFiles,
            ownAttachments: { has: (_chat, file) => attachments.includes(file), of: () => attachments },
            caller,
            // Puts the scope in front of the arguments, so the file code need not know whose data
            // it reads.
            pdfText: (...file) => scripts.pdfText(scope, ...file),
          })
        : null,
    toolsets: loaded.productCapabilities,
    async productCall(call, calling) {
      // An unknown tool name throws here, before any argument is handled.
      const tool = PRODUCT_TOOLS[ProductMcpToolNameSchema.parse(call.toolName)];
      // A shallow copy, because the next step adds fields to it and the script's own object should
      // stay as it was.
      const input = { ...call.arguments };
      // Uses the id of this inner call, not that of the script, so each product call is prepared
      // under its own id.
      await addTrustedArguments(tool, { sessionId, callId: call.callId }, input, (inner) =>
        request(inner, calling),
      );
      // The loopback is asked for on each call, after the preparation above, which may have
      // renewed the product session.
      const client = new ProductMcpLoopbackClient(productTools.productLoopback());
      const message = {
        schemaVersion: 1,
        operation: 'tools/call',
        name: tool.name,
        arguments: input,
      } as const;
      return (await client.execute(message, calling)).result;
    },
    async templateCall(invocation, calling) {
      // Fetches the catalogue anew with this call's signal; the one from the start may be out of
      // date in a long script.
      return templateRequest(scope, await authority.executionCatalog(calling), invocation, calling);
    },
    computer: new ScriptComputer({
      async start(starting) {
        // The script may have outlived its authority by the time it starts the computer.
        authority.assertCurrent(starting);
        return ComputerStartResultSchema.parse(await runtime.startComputerUse(starting));
      },
      accessibility: () => runtime.computerUseAccess(),
    }),
  };
  // An ordinary run ends here. The options below exist only for testing a check.
  if (!given.checkTest) return runChatScript({ ...given, tools }, options, signal);

  const { cloud, tests } = scripts;
  const { organizationId } = scope;
  return testAutomationCheck(
    { ...given, tools },
    {
      ...options,
      tests,
      now: services.now(),
      // Judged by the catalogue from the start of the run. A connector or tool that is not listed
      // counts as not read-only.
      readOnly: ({ connectorId, toolName }) =>
        catalog.mcpServers.some(
          ({ id, tools: listed }) =>
            id === connectorId && listed.some(({ name, risk }) => name === toolName && risk === 'read'),
        ),
      needsChat({ connectorId, toolName }) {
        const local = localConnectorBinding(catalog, connectorId);
        // A connector without a local binding does not need the chat, whatever its tool.
        return local !== null && needsChat(local, toolName);
      },
      async callTool(tool, input, calling) {
        // Asked before every call, so a tool that is withdrawn or blocked during the test stops at
        // its next use.
        await authorizeExecution(context, tool, calling);
        return scripts.callTool(scope, tool, input, calling);
      },
      preview: (...question) => cloud.previewAutomationCheck(organizationId, ...question),
      async existing(id, reading) {
        const states = await cloud.listAutomationChecks(organizationId, reading);
        // The given id is lowercased before comparing, so `AB12` finds `ab12`; the listed ids are
        // compared as they come. No match gives undefined.
        return states.find(({ automationId }) => automationId === id.toLowerCase())?.check;
      },
      meeting: (...meeting) => scripts.meeting(scope, ...meeting),
    },
    signal,
  );
}
