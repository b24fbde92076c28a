import { expect, vi } from 'vitest';
import type { HarnessEvent } from '../../main/contracts/harness/events.ts';
import type { HarnessMessage, HarnessMessagePart } from '../../main/contracts/harness/messages.ts';
import type { ProductHarnessRelayOperation } from '../../main/contracts/ipc/harness-relay-operations.ts';
import { harnessEventSessionId } from '../../main/harness-state/client/events.ts';
import type { ProductWindowHarnessRelay } from '../../main/harness-state/relay.ts';
import { relayValue } from '../../main/composition/relay-value.ts';

export const PATIENCE = { timeout: 60_000, interval: 20 };

type EventOf<Kind> = Extract<HarnessEvent, { kind: Kind }>;

interface RelayWorld {
  readonly relay: ProductWindowHarnessRelay;
  /** All that the relay has told so far. */
  readonly events: readonly HarnessEvent[];
}

/** One chat, driven as the window drives it. */
export class RelayChat {
  readonly id: string;
  readonly #world: () => RelayWorld;
  readonly #modelId: string;
  readonly #taken = new Set<HarnessEvent>();

  constructor(world: () => RelayWorld, id: string, modelId: string) {
    this.#world = world;
    this.id = id;
    this.#modelId = modelId;
  }

  get events(): HarnessEvent[] {
    return this.#world().events.filter((event) => harnessEventSessionId(event) === this.id);
  }

  /** A fork or a child of this chat. */
  other(id: string): RelayChat {
    return new RelayChat(this.#world, id, this.#modelId);
  }

  ask(operation: ProductHarnessRelayOperation, fields: object = {}): Promise<any> {
    return relayValue(this.#world().relay, operation, { schemaVersion: 1, sessionId: this.id, ...fields });
  }

  send(text: string, fields: object = {}): Promise<HarnessMessage> {
    return this.ask('messages.send', {
      text,
      selectedModelId: this.#modelId,
      selectedAgent: null,
      modelVariant: null,
      attachmentHandleIds: [],
      workspaceReferenceIds: [],
      skillSelections: [],
      connectorServerIds: [],
      ...fields,
    });
  }

  /** Sends a prompt and waits for the end of its turn. */
  async turn(text: string): Promise<HarnessMessage> {
    const prompt = await this.send(text);
    await this.next('execution.finished');
    return prompt;
  }

  /** The first event of this kind that no earlier call has returned. */
  async next<Kind extends HarnessEvent['kind']>(kind: Kind): Promise<EventOf<Kind>> {
    const find = () => this.events.find((event) => event.kind === kind && !this.#taken.has(event));
    const event = await vi.waitUntil(find, PATIENCE).catch(async () => {
      return expect.unreachable(`No ${kind} came. ${JSON.stringify([this.told(), await this.shown()])}`);
    });
    this.#taken.add(event);
    return event as EventOf<Kind>;
  }

  /** The latest text as a window would have built it from the events so far. */
  streamed(): string {
    return this.events.reduce((text, event) => {
      if (event.kind === 'message.delta' && event.channel === 'text') return text + event.delta;
      return event.kind === 'message.part.upserted' && event.part.kind === 'text' ? event.part.text : text;
    }, '');
  }

  messages(): Promise<HarnessMessage[]> {
    return this.ask('messages.list', { limit: 100, beforeMessageId: null });
  }

  /** The conversation, in which the messages that answer one prompt count as one. */
  async shown(): Promise<string[]> {
    const messages = await this.messages();
    return messages.flatMap(({ role, parts, state, error }, index) => {
      const lines = parts.flatMap(describePart);
      if (role === 'user') return lines.map((line) => `> ${line}`);
      const isLast = messages[index + 1]?.role !== 'assistant';
      return isLast && state !== 'complete' ? [...lines, `(${error?.message ?? state})`] : lines;
    });
  }

  /** The events in a line each, without those that only repeat what stands in the messages. */
  told(): string[] {
    return (
      this.events
        .flatMap(describeEvent)
        // A state may be told more than once, the end of a turn never.
        .filter((line, index, lines) => line !== lines[index - 1] || line === 'completed')
    );
  }
}

function describePart(part: HarnessMessagePart): string[] {
  switch (part.kind) {
    case 'text':
      return part.synthetic ? [] : [part.text.trim()];
    case 'tool':
      return [`[${part.displayName}: ${part.state}]`];
    case 'subagent':
      return [`[subagent: ${part.state}]`];
    default:
      return [`[${part.kind}]`];
  }
}

function describeEvent(event: HarnessEvent): string[] {
  switch (event.kind) {
    case 'session.upserted':
      return event.session.state.startsWith('awaiting') ? [event.session.state] : [];
    case 'tool.activity':
      return ['pending', 'running'].includes(event.state) ? [] : [`${event.displayName} ${event.state}`];
    case 'approval.requested':
      return [`approve? ${event.approval.patterns.join()}`];
    case 'approval.resolved':
      return [event.decision];
    case 'question.requested':
      return event.question.questions.map(({ question }) => question);
    case 'question.resolved':
      return [`${event.resolution} ${event.answers.join()}`];
    case 'execution.finished':
      return [event.status];
    case 'compaction.updated':
      return [`compaction ${event.state}`];
    case 'message.removed':
    case 'session.deleted':
    case 'session.invalidated':
    case 'todo.updated':
      return [event.kind];
    default:
      return [];
  }
}
