/*
 * Takes files from the page and gets an attachment handle for them from the main process, by path
 * where one is usable and otherwise by uploading the bytes in chunks. ingestNativeChatFiles makes
 * one Ingestion for each call; run checks the whole list, then sends file by file and records what
 * it has acquired. If anything throws, undo reads that record and the open upload's id to give
 * both back, and the caller gets a failure result instead of an exception.
 */
import { NATIVE_CHAT_CHANNEL } from '../main/contracts/ipc/channels.ts';
import {
  ChatAttachmentTooLargeError,
  oversizedChatAttachment,
  parseNativeAttachmentSelections,
  type NativeAttachmentSelection,
} from '../main/contracts/ipc/attachments.ts';
import { ipcFailure, ipcSuccess, type IpcResult } from '../main/contracts/ipc/envelope.ts';
import { parseNull } from '../main/contracts/ipc/fields.ts';
import {
  NATIVE_CHAT_CHUNK_BYTES,
  parseNativeChatRequest,
  parseNativeChatUpload,
} from '../main/contracts/ipc/native-chat.ts';
import { shownFileName } from '../main/contracts/values/text.ts';
import type { Bridge } from '../platform/page/bridge.ts';
import { parseIpcResult, type Messaging, type Parser } from './ipc.ts';

const MAX_FILES = 20;
const UNKNOWN_TYPE = 'application/octet-stream';

/** What the bridge needs to take files from the page. */
export type FileMessaging = Messaging & Pick<Bridge, 'locationOf'>;

/** Turns files of the page into attachments of the active organization: all of them, or none. */
export async function ingestNativeChatFiles(
  messaging: FileMessaging,
  organizationId: string,
  files: readonly File[],
): Promise<IpcResult<readonly NativeAttachmentSelection[]>> {
  const ingestion = new Ingestion(messaging, organizationId);
  try {
    return ipcSuccess(await ingestion.run(files));
  } catch (error) {
    // Waits for the clean-up before answering, so the release requests have been tried by the time
    // the page learns of the failure.
    await ingestion.undo();
    const message =
      error instanceof ChatAttachmentTooLargeError
        ? error.message
        : 'The attachments could not be added. Try again.';
    return ipcFailure('invalid-request', message);
  }
}

class Ingestion {
  readonly #messaging: FileMessaging;
  readonly #organizationId: string;
  readonly #acquired: NativeAttachmentSelection[] = [];
  /** The upload that is under way. */
  #uploadId: string | null = null;

  constructor(messaging: FileMessaging, organizationId: string) {
    this.#messaging = messaging;
    this.#organizationId = organizationId;
  }

  async run(files: readonly File[]): Promise<readonly NativeAttachmentSelection[]> {
    // The list comes from the page, where the declared type does not hold at run time, so its
    // shape is tested too.
    if (!Array.isArray(files) || files.length === 0 || files.length > MAX_FILES) {
      throw new TypeError('Expected one to twenty files');
    }
    // Nothing is sent before every file has passed.
    const chosen = files.map((file: File) => ({ file, metadata: this.#check(file) }));
    const places = await Promise.all(chosen.map(({ file }) => this.#messaging.locationOf(file)));
    // One file at a time: this keeps the attachments in the order of the files, and #uploadId has
    // room for only one open upload.
    for (const [index, { file, metadata }] of chosen.entries()) {
      // No request may hold a line break, which some systems allow in a path.
      const path = /^\P{Cc}+$/u.exec(places[index] ?? '')?.[0];
      const selections = path
        ? await this.#send({ kind: 'disk', files: [{ ...metadata, path }] }, parseNativeAttachmentSelections)
        : await this.#upload(file, metadata);
      this.#acquired.push(...selections);
    }
    return this.#acquired;
  }

  /** Gives back what the files before the failing one have taken. */
  async undo(): Promise<void> {
    const requests = [
      ...(this.#uploadId === null ? [] : [{ kind: 'cancel', uploadId: this.#uploadId }]),
      ...this.#acquired.map(({ attachmentHandleId }) => ({
        kind: 'release',
        attachmentHandleIds: [attachmentHandleId],
      })),
    ];
    // A failure is swallowed so that one refused request does not keep the rest from being sent.
    // #send is async, so even a request that does not parse arrives here as a rejection.
    for (const request of requests) await this.#send(request, parseNull).catch(() => undefined);
  }

  #check(file: File) {
    if (!(file instanceof File)) throw new TypeError('Expected a file');
    // Some systems allow a backslash in a name, and others would read a folder there.
    const displayName = shownFileName(file.name).replaceAll('\\', '_');
    const metadata = { displayName, mimeType: file.type || UNKNOWN_TYPE, byteSize: file.size };
    // The size is tested before the trial request below, because only ChatAttachmentTooLargeError
    // carries its own message through to the page.
    const refusal = oversizedChatAttachment(metadata);
    if (refusal) throw refusal;
    // The parsed request is thrown away. Building it makes the contract refuse a bad name or type,
    // such as 'a/b', before anything is sent.
    this.#request({ kind: 'begin', ...metadata });
    return metadata;
  }

  async #upload(file: File, metadata: object): Promise<readonly NativeAttachmentSelection[]> {
    const { uploadId } = await this.#send({ kind: 'begin', ...metadata }, parseNativeChatUpload);
    // Set before the first write, so that undo can cancel an upload that breaks off. It is cleared
    // only after finish has answered, when the handles take over as the thing to give back.
    this.#uploadId = uploadId;
    // 600,000 bytes go out at offsets 0, 262,144 and 524,288; slice stops at the end of the file
    // by itself. An empty file skips the loop.
    for (let offset = 0; offset < file.size; offset += NATIVE_CHAT_CHUNK_BYTES) {
      const chunk = await file.slice(offset, offset + NATIVE_CHAT_CHUNK_BYTES).arrayBuffer();
      await this.#send({ kind: 'write', uploadId, offset, bytes: new Uint8Array(chunk) }, parseNull);
    }
    const selections = await this.#send({ kind: 'finish', uploadId }, parseNativeAttachmentSelections);
    this.#uploadId = null;
    return selections;
  }

  #request(fields: object) {
    // The organization comes last in the object, so it wins over a field of the same name.
    return parseNativeChatRequest({ ...fields, organizationId: this.#organizationId });
  }

  async #send<Value>(fields: object, parse: Parser<Value>): Promise<Value> {
    const answer = await this.#messaging.ask(NATIVE_CHAT_CHANNEL, this.#request(fields));
    const result = parseIpcResult(answer, parse);
    if (!result.ok) throw new Error(result.error.message);
    return result.value;
  }
}
