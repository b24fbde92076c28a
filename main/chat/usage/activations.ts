/*
 * Turns one use of a skill into a validated usage fact and hands it to a writer. The recorder
 * notifies its listener, stamps the time and waits for the chat's project before it builds the
 * fact. A failed project lookup costs the fact its project and nothing more, while a fact that
 * breaks the schema or a writer that rejects fails the whole call.
 */
import { LibraryUsageEventSchema, type LibraryUsageEvent } from '../../contracts/agents/library-usage.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { ResolvedSkill } from '../../governance/catalogue.ts';
import type { EffectiveUserConfiguration } from '../../governance/records.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { sha256 } from '../../support/digest.ts';
import { attributeUsage, type UsageLookup } from './attribution.ts';

interface RecorderOptions {
  readonly writer: { enqueueUsageFacts(facts: readonly LibraryUsageEvent[]): Promise<unknown> };
  readonly chatProject: UsageLookup;
  readonly record: RecordDiagnostic;
  readonly onActivation: (sessionId: string) => void;
  readonly now?: Clock;
}

interface SkillActivation {
  readonly configuration: EffectiveUserConfiguration;
  readonly sessionId: string;
  readonly callId: string;
  readonly skill: ResolvedSkill;
}

/** Tells the organization's Library how often each version of a skill is used. */
export class DesktopLibraryUsageActivationRecorder {
  readonly #options: RecorderOptions;

  constructor(options: RecorderOptions) {
    this.#options = options;
  }

  async recordSkillActivation(activation: SkillActivation): Promise<void> {
    const { writer, chatProject, record, now } = this.#options;
    const { configuration, sessionId, skill } = activation;
    const { organizationId, userId } = configuration;
    // Runs before the first await, so the listener hears of the activation even if the write fails
    // later.
    this.#options.onActivation(sessionId);
    // Taken before the lookup, so that a slow answer does not move the time of use.
    const occurredAt = timestamp(now);
    const lookup = chatProject({ accountId: userId, organizationId }, sessionId);
    const projectId = await attributeUsage(lookup, 'project', 'library-usage', record);
    // An unknown project leaves projectId out altogether, unlike the task and workflow fields,
    // which are sent as null.
    const fact = LibraryUsageEventSchema.parse({
      schemaVersion: 1,
      eventKind: 'library.usage',
      eventType: 'activated',
      componentType: 'skill',
      runtimeEventId: skillRuntimeEventId(activation),
      organizationId,
      userId,
      libraryBranchId: skill.id,
      lineageRootId: skill.lineageRootId,
      branchRevision: skill.revision,
      contentHash: skill.contentHash,
      managedConfigurationRevision: configuration.revision,
      effectivePolicyGroupIds: configuration.sourcePolicyGroupIds,
      occurredAt,
      taskId: null,
      workflowId: null,
      containerNodeId: null,
      executionMode: null,
      ...(projectId !== null && { projectId }),
    });
    await writer.enqueueUsageFacts([fact]);
  }
}

/** The same for a tool call that is delivered again, so that the outbox counts it once. */
function skillRuntimeEventId({ configuration, sessionId, callId, skill }: SkillActivation): string {
  const { organizationId, userId } = configuration;
  // Shapes the digest as a UUID with version digit 5 and variant digit a: these replace the 13th
  // and 17th characters, and whatever follows the 32nd is dropped. Neither the time nor the
  // skill's revision is hashed, so neither changes the id.
  return sha256(
    JSON.stringify(['ostrel.skill-use.v1', organizationId, userId, sessionId, callId, skill.id]),
  ).replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, '$1-$2-5$3-a$4-$5');
}
