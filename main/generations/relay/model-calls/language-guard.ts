import { fieldsOf, isPlainRecord, itemsOf } from '../../../contracts/values/records.ts';
import { chatDelta, FrameReader } from './event-frames.ts';
import { ModelRequestBody } from './request-body.ts';

// Now and then a model switches into Chinese although the member never wrote any. Such a reply is asked for again.

const HAN = /\p{Script=Han}/u;
const CHINESE_REPLY_NOTE =
  "<system-reminder>Your reply switched to Chinese, so it was not shown to the user. Write it again in the language of the user's latest message, unless they asked for Chinese. Do not mention this note.</system-reminder>";
const CHINESE_REPLY_CONTINUE_NOTE =
  "<system-reminder>Your reply above switched to Chinese, so the rest was not shown to the user. Continue it from exactly where it stops, in the language of the user's latest message unless they asked for Chinese. Do not repeat what is already written or mention this note.</system-reminder>";

interface RetryHooks {
  /** Returns the new reply's payload, or null when there is none. */
  send(body: Uint8Array): Promise<AsyncIterable<Uint8Array> | null>;
  finished(languageRepeated: boolean): void;
}

/** True for a streamed chat in which the member has written no Han character. */
export function needsLanguageGuard({ fields, messages }: ModelRequestBody): boolean {
  if (fields['stream'] !== true || !messages) return false;
  return messages.every(
    (message) => isPlainRecord(message) && !(message['role'] === 'user' && holdsHan(message['content'])),
  );
}

function holdsHan(content: unknown): boolean {
  const texts = Array.isArray(content) ? content.map((part) => fieldsOf(part)['text']) : [content];
  return texts.some((text) => typeof text === 'string' && HAN.test(text));
}

/** Passes a reply on frame by frame, and replaces its rest once at the first frame with Han text. */
export async function* guardReplyLanguage(
  request: ModelRequestBody,
  payload: AsyncIterable<Uint8Array>,
  hooks: RetryHooks,
): AsyncGenerator<Uint8Array> {
  const reader = new FrameReader();
  let shown = '';
  let checking = true;
  let replacement: AsyncIterable<Uint8Array> | null = null;
  for await (const chunk of payload) {
    let passed = '';
    for (const frame of reader.push(chunk)) {
      const delta: ReturnType<typeof chatDelta> | undefined = checking ? chatDelta(frame) : undefined;
      if (delta && HAN.test(delta.content)) {
        if (passed !== '') yield Buffer.from(passed);
        passed = '';
        checking = false;
        replacement = await hooks.send(retryBody(request, shown));
        if (replacement) break;
      } else if (delta) {
        shown += delta.content;
        // A tool call that was passed on may be running already.
        checking = !delta.callsTool;
      }
      passed += frame;
    }
    if (replacement) break;
    if (passed !== '') yield Buffer.from(passed);
  }
  if (replacement) return yield* relayReplacement(replacement, hooks);
  const rest = reader.finish();
  if (rest !== '') yield Buffer.from(rest);
}

async function* relayReplacement(
  replacement: AsyncIterable<Uint8Array>,
  hooks: RetryHooks,
): AsyncGenerator<Uint8Array> {
  const reader = new FrameReader();
  let repeated = false;
  for await (const chunk of replacement) {
    repeated ||= reader.push(chunk).some((frame) => HAN.test(chatDelta(frame).content));
    yield chunk;
  }
  hooks.finished(repeated);
}

/** Only the end of the request changes, so that the provider's cache still serves the rest. */
function retryBody(request: ModelRequestBody, shown: string): Uint8Array {
  const { fields, messages = [] } = request;
  request.release();
  return ModelRequestBody.of({ ...fields, messages: withReminder(messages, shown) }).bytes;
}

function withReminder(messages: readonly unknown[], shown: string): unknown[] {
  if (shown.trim() !== '') {
    return [
      ...messages,
      { role: 'assistant', content: shown },
      { role: 'user', content: CHINESE_REPLY_CONTINUE_NOTE },
    ];
  }
  const last = fieldsOf(messages.at(-1));
  return last['role'] === 'user' || last['role'] === 'tool'
    ? messages.with(-1, { ...last, content: withNote(last['content']) })
    : [...messages, { role: 'user', content: CHINESE_REPLY_NOTE }];
}

function withNote(content: unknown): unknown {
  if (typeof content === 'string') return `${content}\n\n${CHINESE_REPLY_NOTE}`;
  return Array.isArray(content)
    ? [...itemsOf(content), { type: 'text', text: CHINESE_REPLY_NOTE }]
    : CHINESE_REPLY_NOTE;
}
