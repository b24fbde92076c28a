import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { safeErrorDetails } from '../../contracts/diagnostics/error-details.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import { isCancellation } from '../../support/operation-failure.ts';
import type { ChannelsPort, Sender } from '../../../platform/ports.ts';
import { mapIpcFailure } from '../failure-map.ts';
import type { Reader } from '../../contracts/values/record-reader.ts';
import { ipcFailure, ipcSuccess, type IpcErrorCode, type IpcResult } from '../../contracts/ipc/envelope.ts';
import { assertTrustedSender, sendToTrustedRenderer, type TrustedWindow } from '../trusted-sender.ts';

type Handler = (request: unknown, sender: Sender) => IpcResult<unknown> | Promise<IpcResult<unknown>>;

/** A failure that the channel itself has a sentence for. It is expected, so nothing records it. */
export class ChannelRefusal extends Error {
  override readonly name = 'ChannelRefusal';
  readonly code: IpcErrorCode;

  constructor(code: IpcErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** The channels of the product window: who may use them, and how a failure is told and recorded. */
export class WindowChannels {
  readonly #channels: ChannelsPort;
  readonly #window: TrustedWindow;
  readonly #record: RecordDiagnostic;
  readonly #closings: (() => void)[] = [];

  constructor(channels: ChannelsPort, window: TrustedWindow, record: RecordDiagnostic) {
    this.#channels = channels;
    this.#window = window;
    this.#record = record;
  }

  /** Reads the request and answers with what the operation gives. */
  serve<Request>(channel: string, read: Reader<Request>, operation: (request: Request) => unknown): void {
    this.handle(channel, async (request) => ipcSuccess(await operation(read(request))));
  }

  /** Serves requests of the window with an envelope, whatever happens. */
  handle(channel: string, handler: Handler): void {
    this.#open(channel, (sender, request) =>
      this.#answer(async () => {
        this.assertSender(sender);
        return handler(request, sender);
      }),
    );
  }

  /** Serves a channel whose call itself fails for anybody but the window, and for whatever is thrown. */
  handlePlainly(channel: string, handler: (request: unknown, sender: Sender) => unknown): void {
    this.#open(channel, (sender, request) => {
      this.assertSender(sender);
      return handler(request, sender);
    });
  }

  /** Serves a channel that checks its sender and words its failures itself. */
  handleFreely(channel: string, handler: (request: unknown, sender: Sender) => unknown): void {
    this.#open(channel, (sender, request) => handler(request, sender));
  }

  assertSender(sender: Sender): void {
    assertTrustedSender(sender, this.#window);
  }

  /** Returns false while no window is open. */
  push(channel: string, value: unknown): boolean {
    return sendToTrustedRenderer(this.#window, channel, value);
  }

  /** Pushes what a service tells, as long as the channels are open. */
  follow<Value>(channel: string, source: Source<Value>): void {
    this.#closings.push(source((value) => this.push(channel, value)));
  }

  /** Pushes only what the record accepts. A refused value is dropped: the window could not use it either. */
  followChecked<Value>(
    channel: string,
    parse: Reader<Value>,
    source: Source,
    onMissed?: (value: Value) => void,
  ): void {
    const tell = (value: unknown) => {
      let checked: Value;
      try {
        checked = parse(value);
      } catch {
        this.#record({ level: 'error', component: 'ipc', code: 'invalid-response' });
        return;
      }
      if (!this.push(channel, checked)) onMissed?.(checked);
    };
    this.#closings.push(source(tell));
  }

  onClose(closing: () => void): void {
    this.#closings.push(closing);
  }

  /** Ends every channel; the ones named here go on answering everybody the same, without a look at the request. */
  close(lastAnswers: Readonly<Record<string, unknown>>): void {
    for (const closing of this.#closings.splice(0)) closing();
    for (const [channel, answer] of Object.entries(lastAnswers)) this.#channels.answer(channel, () => answer);
  }

  #open(channel: string, handler: (sender: Sender, request: unknown) => unknown): void {
    this.#closings.push(this.#channels.answer(channel, handler));
  }

  async #answer(operation: () => Promise<IpcResult<unknown>>): Promise<IpcResult<unknown>> {
    try {
      return await operation();
    } catch (error) {
      if (error instanceof ChannelRefusal) return ipcFailure(error.code, error.message);
      const failure = mapIpcFailure(error);
      const { code } = failure.error;
      const cancelled = isCancellation(error);
      this.#record({
        level: cancelled ? 'info' : code === 'invalid-request' ? 'warning' : 'error',
        component: 'ipc',
        code,
        attributes: { ...safeErrorDetails(error), ...(cancelled && { reason: 'cancelled' }) },
      });
      return failure;
    }
  }
}
