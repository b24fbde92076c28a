import { z } from 'zod';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { CAPABILITY_MEMORY_MAX_LENGTH, CapabilityProjectContextSchema } from '../../governance/records.ts';
import { firstVersionCodec, OrganizationRecords, type DeviceData } from '../../local-data/device-records.ts';
import { storeIfRoom } from '../../local-data/sqlite.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { MAX_AVAILABLE_LENGTH } from './catalogue-index.ts';
import { activeAccess, chatKey } from './chats.ts';
import type { ChatCapabilityPorts } from './ports.ts';

/** By then the provider's cache has usually expired, so a changed system message costs nothing more. */
const PROMPT_CONTEXT_IDLE_MS = 600_000;
/** Each write waits for the disk, and an agent asks before every step. */
const USE_TIME_RESOLUTION_MS = 5000;

const PromptContextSchema = z.strictObject({
  /** The chat's latest compaction when this was taken. */
  epoch: z.string().max(256),
  project: CapabilityProjectContextSchema.nullable(),
  memory: z.string().min(1).max(CAPABILITY_MEMORY_MAX_LENGTH).nullable(),
  available: z.string().max(MAX_AVAILABLE_LENGTH).default(''),
});
type PromptContext = Omit<z.infer<typeof PromptContextSchema>, 'epoch'>;

const contexts = new OrganizationRecords(
  'harness-prompt-context',
  firstVersionCodec(PromptContextSchema, 'Unsupported chat prompt context.'),
);
const uses = new OrganizationRecords(
  'harness-prompt-context-use',
  firstVersionCodec(z.strictObject({ usedAt: z.int().min(0) }), 'Unsupported chat prompt context use.'),
);

/** Keeps the project brief, the memory and the names of capabilities that a chat started with, so that its system message stays cached. */
export class PromptContexts {
  readonly #localData: DeviceData;
  readonly #ports: () => ChatCapabilityPorts;
  readonly #now: Clock;

  constructor(localData: DeviceData, ports: () => ChatCapabilityPorts, now: Clock) {
    this.#localData = localData;
    this.#ports = ports;
    this.#now = now;
  }

  /** Only a request with an epoch precedes a model call; one without keeps nothing. */
  async read(
    scope: LocalDataScope,
    sessionId: string,
    epoch: string | undefined,
    available: () => Promise<string>,
  ): Promise<PromptContext> {
    const access = activeAccess(this.#localData, scope);
    const key = chatKey(sessionId);
    const kept = contexts.find(access, key);
    if (epoch === undefined) return kept ?? this.#readAfresh(scope, sessionId, available);
    const usedAt = this.#now();
    const idle = usedAt - (uses.find(access, key)?.usedAt ?? -Infinity);
    if (Math.abs(idle) >= USE_TIME_RESOLUTION_MS)
      storeIfRoom(() => uses.set(access, key, { usedAt }, timestamp(this.#now)));
    if (kept?.epoch === epoch && idle < PROMPT_CONTEXT_IDLE_MS) return kept;
    const fresh = await this.#readAfresh(scope, sessionId, available);
    const current = activeAccess(this.#localData, scope);
    storeIfRoom(() => contexts.set(current, key, { epoch, ...fresh }, timestamp(this.#now)));
    return fresh;
  }

  /** Lets a subagent open with its parent's system message, which the provider has cached. */
  inherit(scope: LocalDataScope, parentSessionId: string, childSessionId: string): void {
    const access = activeAccess(this.#localData, scope);
    const kept = contexts.find(access, chatKey(parentSessionId));
    const use = uses.find(access, chatKey(parentSessionId));
    if (!kept || !use) return;
    contexts.set(access, chatKey(childSessionId), { ...kept, epoch: '' }, timestamp(this.#now));
    uses.set(access, chatKey(childSessionId), use, timestamp(this.#now));
  }

  delete(scope: LocalDataScope, sessionId: string): void {
    const access = activeAccess(this.#localData, scope);
    contexts.delete(access, chatKey(sessionId));
    uses.delete(access, chatKey(sessionId));
  }

  async #readAfresh(
    scope: LocalDataScope,
    sessionId: string,
    available: () => Promise<string>,
  ): Promise<PromptContext> {
    const { projectContext, projectMemory } = this.#ports();
    const [project, memory, names] = await Promise.all([
      projectContext(scope, sessionId),
      Promise.try(() => projectMemory(scope, sessionId)).catch(() => null),
      available(),
    ]);
    return {
      project: project ?? null,
      memory: memory ? cutWhole(memory, CAPABILITY_MEMORY_MAX_LENGTH) : null,
      available: names,
    };
  }
}
