import type { ProductCapabilityId } from '../../contracts/agents/toolsets.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { Clock } from '../../support/clock.ts';
import type { ChatSubagentJournal } from '../subagent-work.ts';
import type { DesktopLibraryUsageActivationRecorder } from '../usage/activations.ts';
import { boundChat, type ChatSources } from './chats.ts';
import type { ChatCapabilityPorts } from './ports.ts';
import type { PromptContexts } from './prompt-context.ts';
import type { ChatSelections } from './selections.ts';

export interface ChatCapabilityOptions extends ChatSources {
  readonly usage: Pick<DesktopLibraryUsageActivationRecorder, 'recordSkillActivation'>;
  /** The toolsets that this computer has the tools for, each with its guide. No other is found or loaded. */
  readonly toolsets: ReadonlyMap<
    ProductCapabilityId,
    { readonly name: string; readonly body: string } | null
  >;
  readonly builtinSkills: readonly {
    readonly id: string;
    readonly name: string;
    readonly description: string;
  }[];
  /** Whether an installed skill has failed its verification since. */
  readonly isSkillDamaged: (directory: string) => boolean;
  readonly now?: Clock;
}

/** One request of a chat's agent, with all that answering it may use. */
export interface ChatCall extends ChatCapabilityOptions {
  readonly now: Clock;
  readonly ports: ChatCapabilityPorts;
  readonly selections: ChatSelections;
  readonly promptContexts: PromptContexts;
  readonly subagentJournal: ChatSubagentJournal;
  readonly scope: LocalDataScope;
  readonly catalog: ResolvedHarnessCatalog;
  readonly sessionId: string;
  readonly signal: AbortSignal;
}

/** None where the store cannot be read: that must not keep an agent from its other connectors. */
export async function savedLogins({ ports, scope, catalog }: ChatCall): Promise<ReadonlySet<string>> {
  return ports.localLogins(scope, catalog).catch(() => new Set<string>());
}

/** Repeated after every wait, so that nothing is done or answered for a chat that has ended meanwhile. */
export async function assertLive(call: ChatCall): Promise<void> {
  await boundChat(call, call.scope, call.sessionId);
  call.signal.throwIfAborted();
}
