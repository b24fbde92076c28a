/*
 * Feeds user messages to one query as an async sequence, and builds those messages. A push buffers
 * a message and counts it as unanswered; the iterator hands messages out in order and sleeps while
 * there are none. Each reported answer lowers the count, and at zero the queue closes for good. It
 * serves a single reader, since it keeps only one wake callback.
 */
import { cutWhole } from '../../../contracts/values/text.ts';
import type { PlanDocument, PlanImage } from '../runner.ts';
import type { ClaudeUserMessage } from './library.ts';

const PDF_PREFIX = 'data:application/pdf;base64,';
const IMAGE_PREFIX = /^data:(image\/(?:png|jpeg|gif|webp));base64,/;

/** The input of one query. It stays open for steered messages until every message has its result. */
export class PromptQueue implements AsyncIterable<ClaudeUserMessage> {
  readonly #messages: ClaudeUserMessage[] = [];
  #unanswered = 0;
  #closed = false;
  #wake: (() => void) | undefined;

  /** False once the queue is closed. */
  push(message: ClaudeUserMessage): boolean {
    if (this.#closed) return false;
    this.#messages.push(message);
    this.#unanswered += 1;
    this.#wake?.();
    return true;
  }

  answered(): void {
    // After two pushes, the first answer leaves 1 and the queue stays open; the second leaves 0
    // and closes it.
    this.#unanswered = Math.max(0, this.#unanswered - 1);
    if (this.#unanswered === 0) this.close();
  }

  close(): void {
    this.#closed = true;
    this.#wake?.();
  }

  async *[Symbol.asyncIterator](): AsyncIterator<ClaudeUserMessage> {
    // Nothing else can run between these checks and the setting of `#wake`, so no push or close
    // goes unnoticed. Buffered messages go out before the closed flag counts, so closing does not
    // drop them.
    for (;;) {
      const message = this.#messages.shift();
      if (message) yield message;
      else if (this.#closed) return;
      else await new Promise<void>((resolve) => (this.#wake = resolve));
    }
  }
}

/** Attachments of a type that the model does not read are left out. */
export function userMessage(
  text: string,
  images: readonly PlanImage[] = [],
  documents: readonly PlanDocument[] = [],
  uuid?: string,
): ClaudeUserMessage {
  const source = (type: string, data: string) => ({ type: 'base64', media_type: type, data });
  const documentBlocks = documents
    .filter(({ dataUrl }) => dataUrl.startsWith(PDF_PREFIX))
    .map(({ name, dataUrl }) => ({
      type: 'document',
      title: cutWhole(name, 255),
      source: source('application/pdf', dataUrl.slice(PDF_PREFIX.length)),
    }));
  const imageBlocks = images.flatMap(({ dataUrl }) => {
    // No match gives an empty array, which leaves both names undefined and drops the image.
    const [prefix, type] = IMAGE_PREFIX.exec(dataUrl) ?? [];
    if (!prefix || !type || /[\r\n]/.test(dataUrl)) return [];
    return [{ type: 'image', source: source(type, dataUrl.slice(prefix.length)) }];
  });
  return {
    type: 'user',
    message: { role: 'user', content: [...documentBlocks, ...imageBlocks, { type: 'text', text }] },
    parent_tool_use_id: null,
    session_id: '',
    ...(uuid !== undefined && { uuid }),
  };
}
