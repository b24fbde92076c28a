import { RecentMap } from '../../contracts/values/recent-map.ts';
import { CapabilityContextSchema, type CapabilityContext } from '../../governance/records.ts';
import type { RequestCapability } from '../bridge/client.ts';
import { MAX_TRACKED_CHATS } from '../prompts/cache-events.ts';

/** Asks the main process what a chat has loaded, once for each model request. */
export class ChatContexts {
  readonly #request: RequestCapability;
  /** The main process renews a chat's project brief and memory only when its epoch, the latest compaction, changes. */
  readonly #steps = new RecentMap<{ readonly epoch: string; context?: CapabilityContext }>(MAX_TRACKED_CHATS);

  constructor(request: RequestCapability) {
    this.#request = request;
  }

  /** For a new prompt. Leaves what the main process keeps for the chat as it is. */
  beginTurn(sessionId: string): Promise<CapabilityContext> {
    delete this.#steps.get(sessionId)?.context;
    return this.#ask(sessionId, undefined);
  }

  async beginStep(sessionId: string, epoch: string): Promise<CapabilityContext> {
    this.#steps.touch(sessionId, { epoch });
    const context = await this.#ask(sessionId, epoch);
    this.#steps.touch(sessionId, { epoch, context });
    return context;
  }

  /** The context with which the current step began, or else a fresh one. */
  async finishStep(sessionId: string): Promise<CapabilityContext> {
    const step = this.#steps.get(sessionId);
    const kept = step?.context;
    delete step?.context;
    return kept ?? this.#ask(sessionId, step?.epoch);
  }

  read(sessionId: string): Promise<CapabilityContext> {
    return this.#ask(sessionId, this.#steps.get(sessionId)?.epoch);
  }

  async #ask(sessionId: string, epoch: string | undefined): Promise<CapabilityContext> {
    const reply = await this.#request({
      action: 'context',
      sessionId,
      ...(epoch !== undefined && { epoch }),
    });
    return CapabilityContextSchema.parse(reply);
  }
}
