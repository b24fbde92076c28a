/*
 * Checks typed questions, gathers their material and sends both to the organization's decision
 * gateway, turning failures into answer objects. Whether an organization is set up is remembered
 * in memory, from status reads as well as from decisions. A request passes cheap checks first,
 * then file reading, then the size limit, and reaches the gateway last. An abort during file
 * reading or the decision is thrown, not answered.
 */
import type { DecisionGatewayClient } from '../../cloud/edge.ts';
import {
  DECISION_GATEWAY_MAX_BODY_BYTES,
  decisionQuestionsSchema,
  NO_DECISION_MATERIAL,
  type DecisionRequest,
} from '../../contracts/agents/decisions.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { jsonSize } from '../../contracts/values/text.ts';
import type { DecisionAskRequest, DecisionAskResult, DecisionFile } from '../../governance/bridge.ts';
import type { Clock } from '../../support/clock.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { SharedRuns } from '../../support/shared-runs.ts';
import {
  decisionFailure,
  gatewayFailure,
  invalidQuestions,
  NOT_SET_UP,
  requestTooLarge,
  type DecisionFailure,
} from './decision-failures.ts';

const DECISION_STATUS_REUSE_MS = 300_000;
/**
 * Shorter than the reuse of a real status, so that a passing outage is noticed as over sooner.
 */
const DECISION_STATUS_FAILURE_REUSE_MS = 60_000;
const STATUS_TIMEOUT_MS = 5000;
const STATE_TEXT_MAX_LENGTH = 12_000;
const MAX_ORGANIZATIONS = 16;

interface FileText {
  readonly name: string;
  readonly text: string;
  readonly truncated: boolean;
}

interface DeciderOptions {
  readonly gateway: Pick<DecisionGatewayClient, 'decide' | 'status'>;
  readonly now: Clock;
  readonly pdfText: (
    scope: LocalDataScope,
    path: string,
    signal: AbortSignal,
  ) => Promise<Omit<FileText, 'name'>>;
}

/** Puts typed questions to the organization's small decision model. Every failure but an abort is an answer. */
export class DesktopDecider {
  readonly #options: DeciderOptions;
  /**
   * Holds the last known status even when it is old; #recentStatus decides whether it still counts
   * as recent.
   */
  readonly #statuses = new RecentMap<{ readonly ready: boolean; readonly at: number }>(MAX_ORGANIZATIONS);
  readonly #failedAt = new RecentMap<number>(MAX_ORGANIZATIONS);
  /**
   * Lets concurrent callers for one organization wait on the same status read.
   */
  readonly #reads = new SharedRuns<void>();

  constructor(options: DeciderOptions) {
    this.#options = options;
  }

  async available({ organizationId }: LocalDataScope): Promise<boolean> {
    // With no failure on record the difference is Infinity, which passes the check below.
    const sinceFailure = this.#options.now() - (this.#failedAt.get(organizationId) ?? -Infinity);
    if (
      this.#recentStatus(organizationId) === undefined &&
      sinceFailure >= DECISION_STATUS_FAILURE_REUSE_MS
    ) {
      // A status from time 0 is reused until 299,999 and read again from 300,000. If that read
      // fails, the next attempt waits 60,000 more.
      await this.#reads.join(organizationId, () => this.#readStatus(organizationId));
    }
    // Age is not checked here, so after a failed read the last known status still answers; without
    // one the result is false.
    return this.#statuses.get(organizationId)?.ready ?? false;
  }

  async ask(
    scope: LocalDataScope,
    input: Pick<DecisionAskRequest, 'questions' | 'context' | 'files'>,
    signal: AbortSignal,
  ): Promise<DecisionAskResult> {
    const { organizationId } = scope;
    // Only a recent no stops here. An unknown or old status lets the request go on, and the
    // gateway's answer settles it.
    if (this.#recentStatus(organizationId) === false) return NOT_SET_UP;
    const { data: questions, error } = decisionQuestionsSchema.safeParse(input.questions);
    if (!questions) return invalidQuestions(error);
    // An empty string is still a context, while an empty file list is no material.
    if (input.context === undefined && !input.files?.length) {
      return decisionFailure('no_material', NO_DECISION_MATERIAL);
    }
    const files: FileText[] = [];
    // Files are read one after another, and the first that fails ends the request with its
    // failure.
    for (const file of input.files ?? []) {
      const read = await this.#readFile(scope, file, signal);
      // Must precede the check of the result: #readFile turns an abort into an ordinary
      // file_unreadable answer, which would otherwise be returned.
      signal.throwIfAborted();
      if ('ok' in read) return read;
      files.push(read);
    }
    const request = { organizationId, state: material(input.context, files), questions };
    // Measures the whole request, so long questions or context count as well as files.
    const size = jsonSize(request);
    return size > DECISION_GATEWAY_MAX_BODY_BYTES
      ? requestTooLarge(size, files)
      : this.#decide(request, files, signal);
  }

  async #decide(
    request: DecisionRequest,
    files: FileText[],
    signal: AbortSignal,
  ): Promise<DecisionAskResult> {
    try {
      const { answers, model, usage } = await this.#options.gateway.decide(request, signal);
      // A successful decision also proves that the organization is set up, which saves a status
      // read.
      this.#remember(request.organizationId, true);
      const sent = files.map(({ name, text, truncated }) => ({ name, characters: text.length, truncated }));
      return { ok: true, answers, model, costUsd: usage.costUsd, ...(sent.length > 0 && { files: sent }) };
    } catch (error) {
      signal.throwIfAborted();
      const failure = gatewayFailure(error);
      // Compares by identity, so gatewayFailure has to return the shared NOT_SET_UP object itself.
      if (failure === NOT_SET_UP) this.#remember(request.organizationId, false);
      return failure;
    }
  }

  async #readFile(
    scope: LocalDataScope,
    file: DecisionFile,
    signal: AbortSignal,
  ): Promise<FileText | DecisionFailure> {
    const { name } = file;
    const { pdfText } = this.#options;
    if (file.kind === 'text') return { name, text: file.text, truncated: false };
    try {
      return { name, ...(await pdfText(scope, file.path, signal)) };
    } catch (error) {
      // The reader's own message is passed on, so it ends up in the answer that the agent sees.
      const why = error instanceof Error && error.message !== '' ? `: ${error.message}` : '';
      return decisionFailure(
        'file_unreadable',
        `${name} could not be read as text${why}. If it is a scan, read it with read_media instead.`,
      );
    }
  }

  /**
   * Returns nothing and handles a failed read itself; joined callers find the result in the maps.
   */
  async #readStatus(organizationId: string): Promise<void> {
    const { gateway, now } = this.#options;
    try {
      this.#remember(organizationId, await gateway.status(organizationId, deadlineSignal(STATUS_TIMEOUT_MS)));
      this.#failedAt.delete(organizationId);
    } catch {
      // Leaves the old status in place, so available can still fall back on it.
      this.#failedAt.touch(organizationId, now());
    }
  }

  /**
   * Undefined means unknown or too old, which callers must keep apart from false.
   */
  #recentStatus(organizationId: string): boolean | undefined {
    const status = this.#statuses.get(organizationId);
    return status && this.#options.now() - status.at < DECISION_STATUS_REUSE_MS ? status.ready : undefined;
  }

  #remember(organizationId: string, ready: boolean): void {
    this.#statuses.touch(organizationId, { ready, at: this.#options.now() });
  }
}

function material(
  context: DecisionAskRequest['context'],
  files: readonly FileText[],
): DecisionRequest['state'] {
  // With files, the context is one key beside them and is left out when undefined. File paths and
  // truncation marks are not sent.
  if (files.length > 0 || context === undefined) {
    return {
      ...(context !== undefined && { context }),
      files: files.map(({ name, text }) => ({ name, text })),
    };
  }
  // A bare string of 12,000 characters goes as it is, and one of 12,001 is wrapped in an object.
  return typeof context === 'string' && context.length > STATE_TEXT_MAX_LENGTH ? { text: context } : context;
}
