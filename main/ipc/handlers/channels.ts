import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import {
  readErrorDetails,
  UNREADABLE_ERROR,
  type ErrorDetails,
} from '../../contracts/diagnostics/error-details.ts';
import { isCancellation } from '../../cloud/operation-failure.ts';
import type { ChannelsPort, Sender } from '../../../platform/ports.ts';
import { mapIpcFailure } from '../failure-map.ts';
import type { IpcResult } from '../records/envelope.ts';
import { assertTrustedSender, sendToTrustedRenderer, type TrustedWindow } from '../trusted-sender.ts';

type Handler = (request: unknown, sender: Sender) => IpcResult<unknown> | Promise<IpcResult<unknown>>;

/** The channels of the product window: who may use them, and how a failure is told and recorded. */
export class WindowChannels {
  readonly #channels: ChannelsPort;
  readonly #window: TrustedWindow;
  readonly #record: RecordDiagnostic;

  constructor(channels: ChannelsPort, window: TrustedWindow, record: RecordDiagnostic) {
    this.#channels = channels;
    this.#window = window;
    this.#record = record;
  }

  /** Serves requests of the window with an envelope, whatever happens. */
  handle(channel: string, handler: Handler): () => void {
    return this.#channels.answer(channel, (sender, request) =>
      this.#answer(async () => {
        assertTrustedSender(sender, this.#window);
        return handler(request, sender);
      }),
    );
  }

  /** Serves a channel whose call itself fails for anybody but the window. */
  handlePlainly(channel: string, handler: (request: unknown) => unknown): () => void {
    return this.#channels.answer(channel, (sender, request) => {
      assertTrustedSender(sender, this.#window);
      return handler(request);
    });
  }

  /** Answers everybody the same, without a look at who asks for what. */
  answerAlways(channel: string, answer: unknown): () => void {
    return this.#channels.answer(channel, () => answer);
  }

  push(channel: string, value: unknown): void {
    sendToTrustedRenderer(this.#window, channel, value);
  }

  /** Pushes what the record accepts. A refused value is dropped: the window could not use it either. */
  pushChecked(channel: string, parse: (value: unknown) => unknown, value: unknown): void {
    let checked: unknown;
    try {
      checked = parse(value);
    } catch {
      this.#record({ level: 'error', component: 'ipc', code: 'invalid-response' });
      return;
    }
    this.push(channel, checked);
  }

  async #answer(operation: () => Promise<IpcResult<unknown>>): Promise<IpcResult<unknown>> {
    try {
      return await operation();
    } catch (error) {
      const failure = mapIpcFailure(error);
      const { code } = failure.error;
      const cancelled = isCancellation(error);
      this.#record({
        level: cancelled ? 'info' : code === 'invalid-request' ? 'warning' : 'error',
        component: 'ipc',
        code,
        attributes: { ...errorDetails(error), ...(cancelled && { reason: 'cancelled' }) },
      });
      return failure;
    }
  }
}

function errorDetails(error: unknown): ErrorDetails {
  try {
    return readErrorDetails(error);
  } catch {
    return UNREADABLE_ERROR;
  }
}
