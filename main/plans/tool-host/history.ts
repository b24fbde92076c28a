import type { EngineMessage, EngineModel } from '../../contracts/engine/parts.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

export const PLAN_AGENT = 'build';
const PROVIDER_ID = 'ostrel-plan';

/** Plan chats have no entry in the engine's model catalogue; prompt hooks only read a model's ids. */
export const PLAN_MODEL = { providerID: PROVIDER_ID, id: 'plan' } as EngineModel;

export interface RecordedCall {
  readonly turn: number;
  readonly tool: string;
  readonly input: PlainRecord;
  readonly output: string;
}

/** As much of a chat's past as the plugin derives state from. */
export interface PlanHistory {
  readonly turns: number;
  readonly calls: readonly RecordedCall[];
}

const idOf = (prefix: string, number: number) => `${prefix}_plan_${String(number).padStart(10, '0')}`;

/** The history in the form of engine messages, which is what the plugin's hooks read. */
export function syntheticHistory(sessionID: string, { turns, calls }: PlanHistory): EngineMessage[] {
  const messages: EngineMessage[] = [];
  const model = { providerID: PROVIDER_ID, modelID: '' };
  for (let turn = 1; turn <= Math.max(1, turns); turn += 1) {
    const common = { sessionID, agent: PLAN_AGENT, time: { created: turn } };
    const promptId = idOf('msg', 2 * turn);
    messages.push({
      info: { ...common, id: promptId, role: 'user', model },
      parts: [{ id: idOf('prt', 2 * turn), sessionID, messageID: promptId, type: 'text', text: '' }],
    });

    const own = calls.filter((call) => call.turn === turn);
    if (own.length === 0) continue;
    const messageID = idOf('msg', 2 * turn + 1);
    const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } };
    messages.push({
      info: { ...common, ...model, id: messageID, role: 'assistant', parentID: promptId, cost: 0, tokens },
      parts: own.map(({ tool, input, output }, index) => ({
        id: idOf('prt', 1000 * turn + index),
        callID: idOf('call', 1000 * turn + index),
        sessionID,
        messageID,
        type: 'tool',
        tool,
        state: {
          status: 'completed',
          input,
          output,
          title: '',
          metadata: {},
          time: { start: turn, end: turn },
        },
      })),
    });
  }
  return messages;
}
