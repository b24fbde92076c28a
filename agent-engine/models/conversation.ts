// Stored messages as the model reads them.
import { fileURLToPath } from 'node:url';
import type {
  LanguageModelV4FilePart,
  LanguageModelV4Message,
  LanguageModelV4TextPart,
  LanguageModelV4ToolResultOutput,
  SharedV4ProviderOptions,
} from '@ai-sdk/provider';
import type {
  EngineAssistantMessage,
  EngineFilePart,
  EngineMessage,
  EngineModel,
  EnginePart,
  EngineToolState,
} from '../../main/contracts/engine/parts.ts';
import { nativeMediaType } from '../../main/support/native-media.ts';

type UserContent = LanguageModelV4TextPart | LanguageModelV4FilePart;
type AssistantContent = Extract<LanguageModelV4Message, { role: 'assistant' }>['content'];

/**
 * `maxImageBase64Bytes` is held against the length of the base64 text, not of the decoded picture.
 * Base64 adds a third, so a picture of 3 MB counts as 4 MB.
 */
export interface Reader {
  readonly model: EngineModel;
  readonly maxImageBase64Bytes: number;
}

const SUMMARY_OPENING = 'The earlier part of this conversation was replaced by this summary:';
const CARRY_ON = 'Carry on with the request above from where the summary leaves off.';

const say = (text: string): LanguageModelV4TextPart => ({ type: 'text', text });

/**
 * Once a provider has refused files, those in messages before the latest such answer are replaced
 * by a note, while later ones still go out. With a refusal at index 1, the picture in message 0 is
 * left out and one in message 2 is sent. Without a refusal the index is -1 and nothing is
 * replaced. The last filter drops messages with no content, which answer and toMessages freely
 * produce.
 */
export function toConversation(messages: readonly EngineMessage[], reader: Reader): LanguageModelV4Message[] {
  const refusal = messages.findLastIndex(({ info }) => info.role === 'assistant' && info.filesRefused);
  return messages
    .flatMap((message, index) => {
      const said = toMessages(message, reader);
      return index < refusal ? withoutFiles(said) : said;
    })
    .filter(({ content }) => content.length > 0);
}

function toMessages({ info, parts }: EngineMessage, reader: Reader): LanguageModelV4Message[] {
  if (info.role === 'user') {
    // The time stamp comes first, then the parts in their stored order.
    const content = [...sentAt(info, parts), ...parts.flatMap((part) => userContent(part, reader))];
    return [{ role: 'user', content }];
  }
  // A failed answer may break off anywhere. One that the member stopped is still part of what was said.
  if (info.error && (info.summary || info.error.name !== 'MessageAbortedError')) return [];
  // A summary stands in the conversation as a user message, so it skips the pairing of calls and
  // results that answer does.
  return info.summary ? [summary(parts)] : answer(info, parts, reader);
}

/**
 * Looking at user messages is enough, because answer moves the files of tool results into a user
 * message too.
 */
export function holdsFiles(conversation: readonly LanguageModelV4Message[]): boolean {
  return conversation.some(
    ({ role, content }) => role === 'user' && content.some(({ type }) => type === 'file'),
  );
}

/** Says in the place of each picture or document that it is left out. */
export function withoutFiles(conversation: readonly LanguageModelV4Message[]): LanguageModelV4Message[] {
  // Builds new messages and leaves the given ones as they are. The note takes the exact position
  // of the file, so the text around it still makes sense.
  return conversation.map((message) =>
    message.role === 'user'
      ? { ...message, content: message.content.map((part) => (part.type === 'file' ? leftOut(part) : part)) }
      : message,
  );
}

/**
 * JSON.stringify puts the name in quotes and escapes quotes and line breaks in it, so it cannot
 * run into the sentence around it.
 */
function leftOut({ filename = 'file' }: LanguageModelV4FilePart): LanguageModelV4TextPart {
  return say(
    `(${JSON.stringify(filename)} is left out: the provider refused it, or another file up to here. If it matters, tell the user, or open a smaller or converted copy.)`,
  );
}

export function textOf(parts: readonly EnginePart[]): string {
  return parts.flatMap((part) => (part.type === 'text' && !part.ignored ? [part.text] : [])).join('\n');
}

/**
 * Each state yields some text, because each tool call in the conversation needs a result: empty
 * output becomes "(no output)", and a call that neither completed nor failed reads as interrupted.
 */
export function toolResultText(state: EngineToolState): string {
  if (state.status === 'completed') return state.output || '(no output)';
  return state.status === 'error' ? state.error : 'The call was interrupted.';
}

function summary(parts: readonly EnginePart[]): LanguageModelV4Message {
  // An automatic compaction can fall in the middle of a turn, so the model is then told to go on
  // with the request. After any other compaction it gets the summary alone.
  const inMidTurn = parts.some((part) => part.type === 'compaction' && part.auto);
  return {
    role: 'user',
    content: [say([SUMMARY_OPENING, textOf(parts), ...(inMidTurn ? [CARRY_ON] : [])].join('\n\n'))],
  };
}

/** In the conversation, where it never changes: a clock in the system message would cost the prompt cache. */
function sentAt({ time }: EngineMessage['info'], parts: readonly EnginePart[]): UserContent[] {
  // Only text that is neither synthetic nor ignored counts as typed, so a message made up of
  // generated text or files alone gets no stamp.
  const isTyped = parts.some((part) => part.type === 'text' && !part.synthetic && !part.ignored);
  // The first 21 characters hold weekday, month, day, year, hours and minutes in the local time of
  // the process. Seconds and time zone are cut off.
  return isTyped ? [say(`(Sent ${new Date(time.created).toString().slice(0, 21)})`)] : [];
}

function userContent(part: EnginePart, reader: Reader): UserContent[] {
  if (part.type === 'file') return [fileContent(part, reader)];
  return part.type === 'text' && !part.ignored && part.text.trim() ? [say(part.text)] : [];
}

/**
 * One stored answer becomes up to three messages in a fixed order: what the assistant said and
 * called, the results of those calls, and the files the results carried. The last two are empty
 * when there is nothing to put in them, and toConversation then removes them.
 */
function answer(
  info: EngineAssistantMessage,
  parts: readonly EnginePart[],
  reader: Reader,
): LanguageModelV4Message[] {
  // Signatures and the like mean something only to the model that wrote them.
  const isOwn =
    info.providerID === reader.model.providerID && info.modelID === reader.model.id && !info.error;
  // Returns an object to spread, empty when the metadata must stay behind, so that
  // `providerOptions` is absent and not undefined.
  const echo = ({ metadata }: { metadata?: object | undefined }) =>
    isOwn && metadata ? { providerOptions: metadata as SharedV4ProviderOptions } : {};
  // Blank or ignored text, reasoning from another model or from a stopped answer, and part types
  // not handled here all vanish. Tool calls stay in each case, but without their metadata unless
  // the answer is the model's own.
  const content = parts.flatMap((part): AssistantContent => {
    if (part.type === 'text') return part.text.trim() && !part.ignored ? [say(part.text)] : [];
    if (part.type === 'reasoning')
      return isOwn ? [{ type: 'reasoning', text: part.text, ...echo(part) }] : [];
    if (part.type !== 'tool') return [];
    return [
      {
        type: 'tool-call',
        toolCallId: part.callID,
        toolName: part.tool,
        input: part.state.input,
        ...echo(part),
      },
    ];
  });
  // This also holds for an empty list. Reasoning with neither text nor a call after it is no
  // answer to send back; an answer with a tool call never ends here.
  if (content.every(({ type }) => type === 'reasoning')) return [];

  // The same parts gave the tool-call entries above, so each call ID has exactly one result.
  const calls = parts.filter((part) => part.type === 'tool');
  // Calls that did not complete and calls without attachments both fall through to the empty list.
  const files = calls.flatMap(({ state }) => (state.status === 'completed' && state.attachments) || []);
  return [
    { role: 'assistant', content },
    {
      role: 'tool',
      content: calls.map(({ callID, tool, state }) => ({
        type: 'tool-result',
        toolCallId: callID,
        toolName: tool,
        output: toolOutput(state),
      })),
    },
    // Not every wire format takes files inside a tool result; all take them from the user.
    {
      role: 'user',
      content:
        files.length > 0
          ? [say('Files from the tool results:'), ...files.map((file) => fileContent(file, reader))]
          : [],
    },
  ];
}

function toolOutput(state: EngineToolState): LanguageModelV4ToolResultOutput {
  // A tool can complete and still report failure through `isError`; the model then sees its output
  // marked as an error.
  const succeeded = state.status === 'completed' && state.metadata['isError'] !== true;
  return { type: succeeded ? 'text' : 'error-text', value: toolResultText(state) };
}

/**
 * Gives a file part only when the content is present, recognised, accepted by the model and small
 * enough. Otherwise it gives text that tells the model what is wrong or where the file is, so the
 * request can still go out.
 */
function fileContent({ url, mime, filename = 'file' }: EngineFilePart, reader: Reader): UserContent {
  const name = JSON.stringify(filename);
  if (url.startsWith('file:')) return say(`The user attached ${name}, which is at ${localPath(url)}`);
  const unreadable = (why: string) =>
    say(`ERROR: Cannot read ${name} (${why}). Open it with read_media if you can, else tell the user.`);
  // Only the header is matched, at most 200 characters between "data:" and ";base64,", so the
  // pattern never runs over the content. For "data:image/png;base64,AAAA" the header has 22
  // characters and the data is "AAAA".
  const header = /^data:[^,]{0,200};base64,/.exec(url)?.[0];
  if (header === undefined) return unreadable('its content is missing');

  const data = url.slice(header.length);
  const declared = modalityOf(mime);
  // Text is put straight into the message before the check of the model's input, so it works with
  // a model that lists no such modality.
  if (declared === 'text') return say(`Attached file ${name}:\n${Buffer.from(data, 'base64').toString()}`);
  const isShown = declared === 'image' || declared === 'pdf';
  // For pictures and PDFs the bytes decide the type, so a JPEG declared as image/png goes out as
  // image/jpeg. Other types keep the declared one.
  const mediaType = isShown ? nativeMediaType(Buffer.from(data, 'base64')) : mime;
  if (!mediaType) return say(`ERROR: ${name} is cut off, damaged or no ${declared}. Tell the user.`);
  // Worked out again because the detected type may differ from the declared one.
  const modality = modalityOf(mediaType);
  if (!reader.model.modalities.input.includes(modality))
    return unreadable(`this model takes no ${modality} input`);
  if (modality === 'image' && data.length > reader.maxImageBase64Bytes)
    return unreadable('the image is too large');
  return { type: 'file', filename, mediaType, data: { type: 'data', data } };
}

/**
 * "image/png" gives "image" and "application/pdf" gives "pdf", the names that a model's modalities
 * use.
 */
function modalityOf(mime: string): string {
  return mime === 'application/pdf' ? 'pdf' : (mime.split('/')[0] ?? mime);
}

/**
 * fileURLToPath throws on a URL it cannot turn into a path on this platform; the model then gets
 * the URL itself.
 */
function localPath(url: string): string {
  try {
    return fileURLToPath(url);
  } catch {
    return url;
  }
}
