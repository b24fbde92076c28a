import type { AutomationCheckDefinition } from '../../contracts/automations/check.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';

const MAX_CHATS = 256;
const MAX_SCRIPTS_PER_CHAT = 16;

type Tools = AutomationCheckDefinition['tools'];

/** The check scripts that passed their test in each chat, with the tools they used. Only these can be saved. */
export class AutomationCheckTests {
  readonly #chats = new RecentMap<RecentMap<Tools>>(MAX_CHATS);

  record(sessionId: string, script: string, tools: Tools): void {
    const scripts = this.#chats.get(sessionId) ?? new RecentMap(MAX_SCRIPTS_PER_CHAT);
    this.#chats.touch(sessionId, scripts);
    scripts.touch(
      script.trim(),
      tools.map(({ name, connectorId, toolName }) => ({ name, connectorId, toolName })),
    );
  }

  find(sessionId: string, script: string): Tools | undefined {
    return this.#chats.get(sessionId)?.get(script.trim());
  }
}
