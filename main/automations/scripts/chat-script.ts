/*
 * Prepares one script of an agent for the runner and fits the outcome to the limits of the bridge.
 * runChatScript gathers the tools that the run is granted and the globals for decisions, files and
 * fetching, runs the code, passes the result through withinBridgeBounds and closes the computer
 * last. Long messages and surplus warnings are shortened on the way, but the record of tool calls
 * is kept.
 */
import type { JsonValue } from '../../contracts/values/json.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import {
  DecisionAskResultSchema,
  type ScriptRunRequest,
  type ScriptRunResult,
} from '../../governance/bridge.ts';
import type { ScriptLimits, ScriptResult } from '../../scripts/protocol.ts';
import type { ScriptGrant, ScriptRunner } from '../../scripts/script-runner.ts';
import { ChatScriptTools, type ChatToolPorts } from './chat-tools.ts';
import { scriptFetchGlobal } from './fetch.ts';
import { scriptFileGlobals, type ScriptFileAccess } from './files.ts';
import { decideGlobal, type Decide } from './globals.ts';

const CHAT_SCRIPT_LIMITS = { timeoutMs: 60_000, maxToolCalls: 200, maxOutputBytes: 100_000 };
const MAX_MESSAGE_LENGTH = 4000;
const MAX_WARNINGS = 100;

export interface ChatScriptOptions extends ChatToolPorts {
  readonly runner: Pick<ScriptRunner, 'run'>;
  readonly files: ScriptFileAccess | null;
  readonly input?: JsonValue;
  readonly globals?: readonly ScriptGrant[];
  readonly limits?: ScriptLimits;
}

/** Runs an agent's script with the chat's own tools. */
export async function runChatScript(
  run: ScriptRunRequest,
  options: ChatScriptOptions,
  signal: AbortSignal,
): Promise<ScriptRunResult> {
  const { runner, files, input = null, globals = [], limits = CHAT_SCRIPT_LIMITS } = options;
  // The answer is parsed before the script gets it, so one of the wrong shape throws here.
  const decide: Decide = async (question, ended) =>
    DecisionAskResultSchema.parse(
      await options.request({ action: 'decision.ask', sessionId: run.sessionId, ...question }, ended),
    );
  const request = {
    code: run.code,
    input,
    limits,
    tools: new ChatScriptTools(run, options).grants(),
    globals: [
      ...globals,
      decideGlobal(decide, files),
      ...scriptFileGlobals(files, "Scripts can't read files here."),
      scriptFetchGlobal(),
    ],
  };
  try {
    return withinBridgeBounds(await runner.run(request, signal));
  } finally {
    // Also when the run throws or is cancelled, so the computer does not outlive its script.
    await options.computer.close();
  }
}

/** The bridge drops a whole answer for one text that is too long, and the agent would not learn what has run. */
function withinBridgeBounds({ logs, truncated, toolCalls, ...result }: ScriptResult): ScriptRunResult {
  // Goes with a failure too: calls made before the error may have had their effect, and the agent
  // has to know of them.
  const trace = {
    ...(logs && { logs: [...logs] }),
    ...(truncated && { truncated }),
    toolCalls: [...toolCalls],
  };
  const cut = (text: string) => cutWhole(text, MAX_MESSAGE_LENGTH);
  if (!result.ok)
    return { ok: false, error: { ...result.error, message: cut(result.error.message) }, ...trace };
  const { value, warnings: all = [] } = result;
  // At most 100 entries, the notice included: of 150 warnings the first 99 stay, and the notice
  // speaks of 51.
  const warnings =
    all.length > MAX_WARNINGS
      ? [...all.slice(0, MAX_WARNINGS - 1), `${all.length - MAX_WARNINGS + 1} more warnings are left out.`]
      : all;
  return { ok: true, value, ...(warnings.length > 0 && { warnings: warnings.map(cut) }), ...trace };
}
