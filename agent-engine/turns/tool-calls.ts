import { isDeepStrictEqual } from 'node:util';
import { ContentBlockSchema, type ContentBlock } from '@modelcontextprotocol/sdk/types.js';
import type { EngineFilePart, EngineToolPart, EngineToolState } from '../../main/contracts/engine/parts.ts';
import type { ToolHookResult } from '../../main/contracts/engine/plugin.ts';
import type { ToolAttachment, ToolContext } from '../../main/contracts/engine/tool.ts';
import { messageOf } from '../../main/contracts/values/errors.ts';
import { isPlainRecord } from '../../main/contracts/values/records.ts';
import { raceSignal } from '../../main/support/wait.ts';
import type { Agent } from '../agents.ts';
import { createId } from '../identifiers.ts';
import { logFailure } from '../log.ts';
import { decide } from '../permissions/rules.ts';
import type { OfferedTool } from '../tools/toolbox.ts';
import type { RequestedCall } from './answer.ts';
import type { Turn } from './turn.ts';

const INVALID_TOOL = 'invalid';
const SUSPICIOUS_REPEATS = 2;
/** Otherwise the model would write the same long file again, and be cut at the same place. */
const CUT_CALL =
  'Your answer reached its length limit in the middle of this call. Send less at once: write a long file as a first part, and add the others with further calls.';

type Arguments = Record<string, unknown>;
type Running = Extract<EngineToolState, { status: 'running' }>;

export interface Step {
  readonly turn: Turn;
  readonly agent: Agent;
  readonly tools: ReadonlyMap<string, OfferedTool>;
  /** The calls made since the prompt, oldest first. */
  readonly earlier: readonly { readonly tool: string; readonly input: Arguments | string }[];
}

/** Runs the calls of one answer side by side. A stop leaves those that had not ended as "running". */
export async function runToolCalls(step: Step, requested: readonly RequestedCall[]): Promise<void> {
  const made = [...step.earlier];
  const results = await Promise.allSettled(
    requested.map((request) => {
      const { part, json } = request;
      const { tool, input } = understand(step.tools, request);
      const sent = `${part.tool} ${json}`;
      if (!tool) step.turn.misunderstood.set(part.callID, sent);
      const call = { tool: tool?.name ?? INVALID_TOOL, input: tool ? input : sent };
      const repeats = made
        .slice(-SUSPICIOUS_REPEATS)
        .filter((other) => isDeepStrictEqual(other, call)).length;
      made.push(call);
      part.tool = call.tool;
      return runToolCall(step, part, tool, input, repeats === SUSPICIOUS_REPEATS);
    }),
  );
  step.turn.signal.throwIfAborted();
  for (const result of results) if (result.status === 'rejected') throw result.reason;
}

function understand(
  tools: Step['tools'],
  { part: { tool: name }, json, mayBeCut }: RequestedCall,
): { tool?: OfferedTool; input: Arguments } {
  const invalid = (error: string) => ({ input: { tool: name, error } });
  const tool = tools.get(name);
  if (!tool) return invalid(`Model tried to call unavailable tool '${name}'.`);
  let input: unknown;
  try {
    input = JSON.parse(json.trim() || '{}');
  } catch {
    return invalid(mayBeCut ? CUT_CALL : 'The arguments are not complete JSON.');
  }
  if (!isPlainRecord(input)) return invalid('The arguments must be an object.');
  const objection = tool.objection(input);
  if (objection === undefined) return { tool, input };
  return invalid(mayBeCut ? CUT_CALL : `Invalid arguments for '${name}':\n${objection}`);
}

async function runToolCall(
  { turn, agent }: Step,
  part: EngineToolPart,
  tool: OfferedTool | undefined,
  input: Arguments,
  isRepeat: boolean,
): Promise<void> {
  const { chat, instance, signal } = turn;
  const { sessionID, messageID, callID } = part;
  const running: Running = { status: 'running', input, time: { start: Date.now() } };
  const setState = (state: EngineToolState) => chat.savePart(Object.assign(part, { state }));
  const span = () => ({ start: running.time.start, end: Date.now() });
  // Read at each request: an answer to an earlier one may have added a rule.
  const rules = () => [...agent.rules, ...(turn.sessions.get(sessionID).permission ?? [])];
  let isAwaited = true;
  const context: ToolContext = {
    sessionID,
    messageID,
    callID,
    agent: agent.name,
    directory: chat.directory,
    abort: signal,
    ask: (request) => turn.interactions.requirePermission(context, rules(), request),
    metadata(update) {
      if (!isAwaited) return;
      try {
        setState(Object.assign(running, update));
      } catch (failure) {
        // Tools report from timers, where a full disk would otherwise end every running chat.
        logFailure('storing progress', failure);
      }
    },
  };
  const named = tool?.name ?? String(input['tool']);
  const askFor = (permission: string, pattern: string) =>
    context.ask({ permission, patterns: [pattern], always: [pattern], metadata: { tool: named, input } });

  async function carryOut(): Promise<ToolHookResult> {
    if (isRepeat) await askFor('doom_loop', named);
    const about = { tool: part.tool, sessionID, callID };
    // Hooks add capabilities and keys to the arguments; those must reach neither the chat nor the model.
    const { args, files } = await instance.plugins.run('tool.execute.before', about, {
      args: structuredClone(input),
    });
    if (!tool) throw new Error(`${String(input['error'])} No tool was executed.`);
    if (!tool.asksItself && decide(rules(), tool.name, '*') === 'ask') await askFor(tool.name, '*');
    signal.throwIfAborted();

    const result = await tool.execute(args, { ...context, files });
    signal.throwIfAborted();
    // A tool that says whether it cut its output has done so itself.
    if (result.output !== undefined && result.metadata?.['truncated'] === undefined) {
      result.output = await turn.outputs.fit(result.output, tool.name === 'bash' ? 'end' : 'start');
    }
    await instance.plugins.run('tool.execute.after', { ...about, args }, result);
    return result.content ? fromMcp(result, turn) : result;
  }

  setState(running);
  try {
    const { title = '', output = '', metadata = {}, attachments } = await raceSignal(carryOut(), signal);
    const files = (attachments as ToolAttachment[] | undefined)?.map((file): EngineFilePart => ({
      ...file,
      id: createId('prt'),
      sessionID,
      messageID,
    }));
    setState({ status: 'completed', input, title, output, metadata, attachments: files, time: span() });
  } catch (error) {
    if (signal.aborted) return;
    // A plugin's refusal of an invalid call does not say what was wrong with it, and the model needs to know.
    const why = tool ? '' : String(input['error']);
    const failure = withAdvice(error);
    const message = failure.includes(why) ? failure : `${failure}\n${why}`;
    const text = await turn.outputs.fit(message, 'start');
    setState({ status: 'error', input, error: text, metadata: running.metadata, time: span() });
  } finally {
    isAwaited = false;
  }
}

/** A capability's failure says what to do next beside its message. Its class is another one in the plugin's bundle. */
function withAdvice(error: unknown): string {
  const message = messageOf(error);
  const advice = error instanceof Error && 'recovery' in error ? String(error.recovery) : '';
  return message.includes(advice) ? message : `${message} ${advice}`;
}

async function fromMcp(result: ToolHookResult, { outputs }: Turn): Promise<ToolHookResult> {
  const blocks = (result.content ?? [])
    .flatMap((block) => ContentBlockSchema.safeParse(block).data ?? [])
    .map(readBlock);
  const texts = blocks.filter((block) => typeof block === 'string');
  const structured =
    result['structuredContent'] === undefined ? '' : JSON.stringify(result['structuredContent']);
  const text = texts.join('\n\n') || structured;
  // The chat reads the failure out of a JSON result; a failure in plain words would pass for a success.
  if (result.isError && !text.startsWith('{')) throw new Error(text || 'The tool failed.');
  const attachments = blocks.filter((block) => typeof block !== 'string');
  return {
    output: await outputs.fit(text, 'start'),
    metadata: { ...result.metadata, ...(result.isError && { isError: true }) },
    ...(attachments.length > 0 && { attachments }),
  };
}

function readBlock(block: ContentBlock): string | ToolAttachment {
  const file = (mime: string, data: string): ToolAttachment => ({
    type: 'file',
    mime,
    url: `data:${mime};base64,${data}`,
  });
  if (block.type === 'text') return block.text;
  if (block.type === 'resource_link') return `${block.name}: ${block.uri}`;
  if (block.type !== 'resource') return file(block.mimeType, block.data);
  const { resource } = block;
  return 'text' in resource
    ? resource.text
    : file(resource.mimeType ?? 'application/octet-stream', resource.blob);
}
