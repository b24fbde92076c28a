/*
 * Passes engine failures to an optional observer and turns engine messages into transport
 * messages. A message on its way to projection is first checked for an assistant error, which goes
 * out through the same reporting call as other failures. A set bounded at 1,000 keys, kept for the
 * life of the instance, stops repeats.
 */
import type { EngineMessage, EngineMessageInfo } from '../../contracts/engine/parts.ts';
import { observeOpenCodeFailure, type FailureObserver } from '../../contracts/harness/failures.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import { projectOpenCodeMessage } from '../projection/engine-records.ts';
import type { TransportMessage } from '../projection/records.ts';

const MAX_REPORTED_MESSAGES = 1_000;

export class FailureReports {
  readonly #observer: FailureObserver | undefined;
  readonly #reportedMessages = new BoundedSet<string>(MAX_REPORTED_MESSAGES);

  constructor(observer: FailureObserver | undefined) {
    this.#observer = observer;
  }

  report(operation: string, error: unknown): void {
    observeOpenCodeFailure(this.#observer, operation, error);
  }

  /** A failed message is seen in events and in every listing, and reported once. */
  observeMessage(info: EngineMessageInfo): void {
    if (info.role !== 'assistant' || !info.error) return;
    // The pair is encoded as JSON so that two ids cannot run together: "a" with "bc" and "ab" with
    // "c" give different keys.
    const key = JSON.stringify([info.sessionID, info.id]);
    if (this.#reportedMessages.has(key)) return;
    this.#reportedMessages.add(key);
    this.report('message.error', info.error);
  }

  observeAndProject({ info, parts }: EngineMessage): TransportMessage {
    this.observeMessage(info);
    return projectOpenCodeMessage(info, parts);
  }
}
