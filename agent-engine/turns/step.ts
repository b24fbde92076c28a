/*
 * Turns a chat's history into a model request, streams the answer and passes the calls it asks for
 * to the tool runner. Plugins may rewrite the messages first and the system texts after them,
 * before the request is put together. The same request serves a second time, without its files, if
 * the provider seems to refuse them. Preparing and waiting for the kept files both race the turn's
 * signal, so a stop need not wait for a slow plugin.
 */
import process from 'node:process';
import type {
  EngineAssistantMessage,
  EngineMessage,
  EngineModel,
  EngineUserMessage,
} from '../../main/contracts/engine/parts.ts';
import { raceSignal } from '../../main/support/wait.ts';
import type { Agent } from '../agents.ts';
import { holdsFiles, toConversation, withoutFiles } from '../models/conversation.ts';
import { mayRefuseFiles, toEngineError } from '../models/failures.ts';
import { streamAnswer, type RequestedCall } from './answer.ts';
import { agentOf, modelOf, type ModelCall } from './model-call.ts';
import { runToolCalls } from './tool-calls.ts';
import type { Turn } from './turn.ts';

/** One model request and the tool calls of its answer, written into the open message. */
export async function runStep(
  turn: Turn,
  info: EngineAssistantMessage,
  prompt: EngineUserMessage,
  history: EngineMessage[],
): Promise<void> {
  const sincePrompt = history.filter((message) => message.info.time.created > prompt.time.created);
  // A call that was not understood is represented by what the model sent, since its stored input
  // only says what was wrong. Two different broken calls with the same error would otherwise look
  // like a repeat.
  const earlier = sincePrompt
    .flatMap(({ parts }) => parts)
    .filter((part) => part.type === 'tool')
    .map(({ tool, callID, state }) => ({ tool, input: turn.misunderstood.get(callID) ?? state.input }));
  const call = await raceSignal(prepareCall(turn, prompt, history), turn.signal);
  const requested = await answerDespiteFiles(turn, info, call);
  if (requested.length > 0) await raceSignal(turn.filesKept(), turn.signal);
  await runToolCalls({ turn, agent: call.agent, tools: call.tools, earlier }, requested);
}

/** One file that the provider does not take would otherwise end this turn and every later one. */
async function answerDespiteFiles(
  turn: Turn,
  info: EngineAssistantMessage,
  call: ModelCall,
): Promise<RequestedCall[]> {
  try {
    return await streamAnswer(turn, info, call);
  } catch (failure) {
    const { conversation } = call;
    // Tried again only when there are files to leave out and the failure may be about them. A
    // second failure goes to the caller.
    if (!holdsFiles(conversation) || !mayRefuseFiles(toEngineError(failure, turn.signal))) throw failure;
    const requested = await streamAnswer(turn, info, { ...call, conversation: withoutFiles(conversation) });
    // Set after the second answer has succeeded, so the message is not marked when leaving out the
    // files did not help.
    info.filesRefused = true;
    return requested;
  }
}

async function prepareCall(turn: Turn, prompt: EngineUserMessage, history: EngineMessage[]) {
  const { chat, instance, maxImageBase64Bytes } = turn;
  const agent = agentOf(turn, prompt.agent);
  const connected = modelOf(turn, prompt.model);
  const { model } = connected;

  const { messages } = await instance.plugins.run(
    'experimental.chat.messages.transform',
    {},
    { messages: history },
  );
  const { system } = await instance.plugins.run(
    'experimental.chat.system.transform',
    { sessionID: chat.id, model },
    { system: await systemTexts(turn, agent, model, prompt) },
  );
  // Taken from the messages as the plugins left them, whereas the toolbox receives the untouched
  // history.
  const mask = messages.map(({ info }) => info).findLast((info) => info.role === 'user')?.tools;
  const rules = [...agent.rules, ...(turn.sessions.get(chat.id).permission ?? [])];
  // A model without tool calls gets an empty map, so a call it writes anyway is answered as one to
  // an unavailable tool.
  return {
    agent,
    connected,
    prompt,
    variant: prompt.model.variant,
    system,
    conversation: toConversation(messages, { model, maxImageBase64Bytes }),
    tools: model.toolCall
      ? await turn.toolbox.offer({ chat, instance, rules, history, mask })
      : new Map<string, never>(),
  } satisfies ModelCall;
}

function timeZone(): string {
  // The date's text holds the offset as "GMT+0530", which becomes "UTC+05:30". It is the offset of
  // this moment, daylight saving included.
  const offset = /GMT([+-]\d\d)(\d\d)/.exec(new Date().toString());
  return `${Intl.DateTimeFormat().resolvedOptions().timeZone} (UTC${offset?.[1]}:${offset?.[2]})`;
}

async function systemTexts(
  { chat, instance }: Turn,
  agent: Agent,
  model: EngineModel,
  prompt: EngineUserMessage,
) {
  const environment = [
    `You are powered by the model named ${model.api.id}. The exact model ID is ${model.providerID}/${model.api.id}`,
    '<env>',
    `  Working directory: ${chat.directory}`,
    `  Platform: ${process.platform}`,
    `  Time zone: ${timeZone()}`,
    `  Today's date: ${new Date().toDateString()}`,
    '</env>',
  ];
  const guides = (await instance.mcp.connected())
    .instructions()
    .map(({ server, text }) => `<server name="${server}">\n${text}\n</server>`);
  if (guides.length > 0) environment.push('<mcp_instructions>', ...guides, '</mcp_instructions>');
  // The prompt's own text comes last, and an empty one is left out just like a missing one.
  return [agent.prompt, environment.join('\n'), ...(prompt.system ? [prompt.system] : [])];
}
