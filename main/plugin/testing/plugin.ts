import { rgPath } from '@vscode/ripgrep';
import { onTestFinished } from 'vitest';
import { openDevice } from '../../chat/testing/device.ts';
import { accessSearchCheckpoint } from '../../chat/usage/search-checkpoints.ts';
import type { PluginToolName } from '../../contracts/agents/tool-names.ts';
import type { EngineClient, Hooks, ToolHookResult } from '../../contracts/engine/plugin.ts';
import {
  CapabilityRequestSchema,
  type CapabilityAction,
  type CapabilityRequest,
  type CapabilityRequestOf,
} from '../../governance/bridge.ts';
import type { CapabilityContext, GatewayPluginOptions } from '../../governance/records.ts';
import { createDisk } from '../../governance/testing/disk.ts';
import { TOKEN } from '../../governance/testing/resources.ts';
import { hasBearer } from '../../support/bearer.ts';
import { LoopbackServer, readRequestBody } from '../../support/loopback-server.ts';
import { server } from '../server.ts';

export const CHAT = 'ses_1';

type Answers = { [Action in CapabilityAction]?: (request: CapabilityRequestOf<Action>) => unknown };

/** A folder, and a main process that checks bearer and request and keeps searches in the real store. */
export async function startBridge(files: Readonly<Record<string, string>> = {}) {
  const disk = await createDisk(files);
  const { access } = openDevice();
  const requests: CapabilityRequest[] = [];
  const context: CapabilityContext = { connectorPrefixes: [], skillNames: [] };
  const answers: Answers = {
    context: () => context,
    'session.files': ({ sessionId }) => ({ root: disk.at('temp'), directory: disk.at(`temp/${sessionId}`) }),
    'local_search.checkpoint': (request) => accessSearchCheckpoint(access, request, 'policy', Date.now()),
    'approval.ensure': () => ({ handle: 'policy_1', state: 'denied' }),
  };
  const bearer = { valid: TOKEN };
  const http = await LoopbackServer.start({
    async handle({ request, response }) {
      if (!hasBearer(request, bearer.valid)) return void response.writeHead(401).end('{}');
      const asked = CapabilityRequestSchema.parse(
        JSON.parse(String(await readRequestBody(request, 2 ** 21))),
      );
      requests.push(asked);
      const answer = answers[asked.action];
      response.end(JSON.stringify(answer ? await answer(asked as never) : {}));
    },
  });
  onTestFinished(async () => {
    await http.close();
    await disk.remove();
  });
  const options = {
    gatewayBaseUrl: http.origin,
    capability: TOKEN,
    routes: [],
    toolPolicy: { protectedRoots: [], readOnlyRoots: [], connectorRules: {}, ripgrepExecutable: rgPath },
    capabilityManagement: {
      url: `${http.origin}/capabilities`,
      token: TOKEN,
      failureContractVersion: 2,
      externalPrefixes: [],
    },
  } satisfies GatewayPluginOptions;
  return { disk, requests, context, answers, bearer, options };
}
export type TestBridge = Awaited<ReturnType<typeof startBridge>>;

let calls = 0;

/** One plugin instance for the folder "work", and tool calls made as the engine makes them. */
export async function loadPlugin(
  { disk, options }: TestBridge,
  changes: object = {},
  client = {} as EngineClient,
) {
  const directory = disk.at('work');
  const hooks: Hooks = await server({ client, directory, worktree: '/' }, { ...options, ...changes });
  onTestFinished(() => hooks.dispose?.());

  /** Returns the arguments that would be executed. */
  async function admit(tool: string, args: object, callID = `call_${(calls += 1)}`) {
    const output = { args: { ...args } as Record<string, unknown> };
    await hooks['tool.execute.before']?.({ tool, sessionID: CHAT, callID }, output);
    return output.args;
  }

  async function call(tool: string, given: object, callID = `call_${(calls += 1)}`) {
    const args = await admit(tool, given, callID);
    const ids = { sessionID: CHAT, messageID: 'msg_1', callID };
    const unused = { agent: 'build', ask: async () => undefined, metadata: () => undefined };
    const result = await hooks.tool?.[tool as PluginToolName]?.execute(args, {
      ...ids,
      ...unused,
      directory,
      abort: new AbortController().signal,
    });
    return (typeof result === 'string' ? { output: result } : result) as ToolHookResult & { output: string };
  }
  return { hooks, admit, call };
}
