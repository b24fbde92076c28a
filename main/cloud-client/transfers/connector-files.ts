/*
 * Prepares connector tool calls that touch this computer's files: it takes a download folder out
 * of the arguments, or uploads the named local files and puts cloud references in their place. A
 * send keeps a fixed order: find the named files, open and measure them all, then for one file at
 * a time ask permission, hash, upload and compare the reply, and at the end close what was opened.
 * Refusals leave as ConnectorFileFailure with a problem and a recovery text. Smaller helpers tell
 * whether a call names files or a folder, mark temporary downloads and stretch the timeout by the
 * bytes sent.
 */
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  CONNECTOR_SAVE_TO_FOLDER_ARGUMENT,
  ConnectorLocalFileSourceError,
  connectorLocalFileSources,
  connectorLocalFileValues,
  connectorOutgoingFileReferenceSchema,
  connectorSavesToFolder,
  hostedConnectorLocalFileTool,
  positionText,
  replaceConnectorLocalFiles,
  type ConnectorLocalFileRules,
  type ConnectorOutgoingFileReference,
} from '../../contracts/agents/connector-files.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { ConnectorFileFailure, fileProblem } from './connector-file-failure.ts';
import { openStableLocalFile, type ChatFolders, type StableLocalFile } from './stable-local-file.ts';

const CONNECTOR_FILE_CALL_BASE_TIMEOUT_MS = 60_000;
const CONNECTOR_FILE_CALL_MAX_TIMEOUT_MS = 340_000;
const CONNECTOR_FILE_TIMEOUT_PER_MEBIBYTE_MS = 2000;

export const TEMPORARY_DOWNLOAD_NOTE =
  "These files are in this chat's temporary folder, which Outlook, Windows and other apps don't show and which is deleted 7 days after the chat ends. To give them to the user, download them again with save_to_folder set to the folder where they keep them, such as the client's folder.";

/** How a saved file of a chat's own temporary folder reads in a tool's result. */
const TEMPORARY_STORAGE = '"storage":"session_temporary"';

interface ConnectorSaveFolder {
  readonly arguments: PlainRecord;
  /**
   * Left out when the argument is missing, null or blank.
   */
  readonly folder?: string;
}

/** Takes the folder, named by its real path, out of a call that saves downloads; null for a tool that saves none. */
export async function connectorSaveFolder(
  toolName: string,
  input: PlainRecord,
): Promise<ConnectorSaveFolder | null> {
  if (!connectorSavesToFolder(toolName)) return null;
  // The argument is removed even when it is blank, so the arguments handed on do not carry it.
  const { [CONNECTOR_SAVE_TO_FOLDER_ARGUMENT]: named, ...others } = input;
  if (!isNamed(named)) return { arguments: others };
  const shown = JSON.stringify(named);
  // The type test has to come first, because path.isAbsolute throws on anything but a string.
  if (typeof named !== 'string' || !path.isAbsolute(named)) {
    throw new ConnectorFileFailure(
      'invalid_folder',
      `save_to_folder must be the absolute path of a folder on this computer; ${shown} is not.`,
      'Correct it and retry. Nothing was downloaded.',
    );
  }
  // A path that can't be resolved becomes null, which equals no string below, so a missing folder
  // ends in the same refusal as a linked one. The resolve in the comparison drops a trailing
  // slash: "/data/clients/" is compared as "/data/clients".
  const folder = await realpath(named).catch(() => null);
  // The tool policy has judged the path. A link in it has come in since.
  if (folder === path.resolve(named) && (await stat(folder).catch(() => null))?.isDirectory()) {
    return { arguments: others, folder };
  }
  throw new ConnectorFileFailure(
    'folder_not_found',
    `${shown} is not an existing folder on this computer.`,
    'Create the folder first, or choose another one. Nothing was downloaded.',
  );
}

/**
 * A number or an object counts as named, so that connectorSaveFolder refuses it instead of
 * silently dropping it.
 */
function isNamed(folder: unknown): boolean {
  return typeof folder === 'string' ? folder.trim() !== '' : folder !== undefined && folder !== null;
}

/**
 * Shares its test with connectorSaveFolder, so a blank folder counts as none in both.
 */
export function namesConnectorSaveFolder(toolName: string, input: PlainRecord): boolean {
  return connectorSavesToFolder(toolName) && isNamed(input[CONNECTOR_SAVE_TO_FOLDER_ARGUMENT]);
}

export function namesConnectorLocalFiles(toolName: string, input: PlainRecord): boolean {
  const rules = hostedConnectorLocalFileTool(toolName);
  return rules !== undefined && connectorLocalFileValues(input, rules).length > 0;
}

/** Tells the agent that what it just downloaded lies where the member will not find it. */
export function withTemporaryDownloadNote<
  Result extends { readonly isError?: unknown; readonly content?: unknown },
>(result: Result): Result {
  const { isError, content } = result;
  // A failed result, or one whose content is no list, goes back as the same object.
  if (isError === true || !Array.isArray(content)) return result;
  // The search is for exact text, so it finds compact JSON but not JSON with a space after the
  // colon.
  const isTemporary = content.some(
    (block: unknown) =>
      isPlainRecord(block) &&
      block['type'] === 'text' &&
      typeof block['text'] === 'string' &&
      block['text'].includes(TEMPORARY_STORAGE),
  );
  if (!isTemporary) return result;
  return { ...result, content: [...content, { type: 'text', text: TEMPORARY_DOWNLOAD_NOTE }] };
}

/** For connections that go past this runtime: nothing there could read a path of this computer. */
export function assertNoNativeConnectorLocalFiles(toolName: string, input: PlainRecord): void {
  // It throws, so a call that names both a folder and files is refused for the folder alone.
  const refuse = (problem: string, nothing: string) => {
    throw new ConnectorFileFailure(
      'file_sending_unavailable',
      problem,
      `Reopen the chat or restart Ostrel so its connector tools load, then retry. ${nothing}`,
    );
  };
  if (namesConnectorSaveFolder(toolName, input)) {
    refuse(
      "Downloads can't be saved into a folder through this connection to the connector.",
      'Nothing was downloaded.',
    );
  }
  if (namesConnectorLocalFiles(toolName, input)) {
    refuse(
      "Files from this computer can't be sent through this connection to the connector.",
      'Nothing was sent.',
    );
  }
}

export interface ConnectorFileCall {
  readonly toolName: string;
  readonly arguments: PlainRecord;
  /**
   * Without these folders, openStableLocalFile skips its check for files of other chats.
   */
  readonly temporary?: ChatFolders | undefined;
  /** Fails once the chat may not send any more. */
  readonly authorize: () => Promise<void>;
  /**
   * When it is absent, a call that names files is refused before any of them is opened.
   */
  readonly upload?:
    | ((file: StableLocalFile, signal: AbortSignal) => Promise<ConnectorOutgoingFileReference>)
    | undefined;
  readonly signal: AbortSignal;
}

export interface SentConnectorFiles {
  readonly arguments: PlainRecord;
  readonly totalBytes: number;
}

/** Uploads the local files that a call names, and answers the call as the cloud can read it; null when it names none. */
export async function sendConnectorLocalFiles(call: ConnectorFileCall): Promise<SentConnectorFiles | null> {
  const rules = hostedConnectorLocalFileTool(call.toolName);
  if (!rules) return null;
  const sources = sourcesOf(call.arguments, rules);
  if (sources.length === 0) return null;
  const { upload, signal } = call;
  if (!upload) {
    throw new ConnectorFileFailure(
      'file_sending_unavailable',
      "This copy of Ostrel can't send files through connectors right now.",
      'Restart Ostrel and retry. Nothing was sent.',
    );
  }
  // openStableLocalFile compares these with a real path. Unresolved, a temporary folder reached
  // through a link would not match.
  const temporary = call.temporary && (await realFolders(call.temporary));
  const files = new Map<string, StableLocalFile>();
  let totalBytes = 0;
  try {
    // Every file is opened and measured before the first byte leaves.
    for (const { position, source } of sources) {
      signal.throwIfAborted();
      const place = positionText(position);
      const file = await openStableLocalFile(place, source, temporary);
      // Stored before the size check, so that the finally block also closes a file that proves too
      // large.
      files.set(place, file);
      totalBytes += file.size;
      // Checks the running total. With a total limit of 25 MiB and files of 10, 10 and 8 MiB, the
      // third brings it to 28 MiB and is refused, and later files are not opened.
      assertSize(file, totalBytes, rules);
    }
    const sent = await replaceConnectorLocalFiles(call.arguments, rules, async (position) => {
      const file = files.get(positionText(position));
      // The key is the position and not the path, so one path named in two places has two entries.
      if (!file) throw new Error('A file changed position in the request.');
      signal.throwIfAborted();
      // Asked again for each file, since the permission may lapse while an earlier file uploads.
      await call.authorize();
      // Has to precede sendFile, which reads sha256: that getter throws until a hash exists.
      await file.hash(signal);
      return sendFile(file, upload, signal);
    });
    return { arguments: sent, totalBytes };
  } finally {
    for (const file of files.values()) await file.close();
  }
}

function sourcesOf(input: PlainRecord, rules: ConnectorLocalFileRules) {
  try {
    return connectorLocalFileSources(input, rules);
  } catch (error) {
    // Only errors about the input are translated for the agent; others pass through as they are.
    if (!(error instanceof ConnectorLocalFileSourceError)) throw error;
    throw new ConnectorFileFailure(error.code, error.problem, error.recovery);
  }
}

async function realFolders({ root, directory }: ChatFolders): Promise<ChatFolders> {
  // A folder that can't be resolved, for instance because it does not exist yet, keeps its given
  // path.
  const real = (folder: string) => realpath(folder).catch(() => folder);
  return { root: await real(root), directory: await real(directory) };
}

function assertSize(file: StableLocalFile, totalBytes: number, rules: ConnectorLocalFileRules): void {
  const { maxBytesPerFile, maxTotalBytes } = rules;
  // A file of exactly the limit passes. The single file is judged before the sum, so its message
  // names the file at fault.
  if (file.size > maxBytesPerFile) {
    throw new ConnectorFileFailure(
      'file_too_large',
      `${file.shown} is ${megabytes(file.size)}; this tool sends files up to ${megabytes(maxBytesPerFile)}.`,
      'Send a smaller file, or share a link to it instead. Nothing was sent.',
    );
  }
  if (totalBytes > maxTotalBytes) {
    throw new ConnectorFileFailure(
      'file_too_large',
      `These files add up to more than ${megabytes(maxTotalBytes)}, the most this tool sends in one call.`,
      'Send fewer or smaller files, or share links to them instead. Nothing was sent.',
    );
  }
}

/**
 * Counts in units of 2^20 bytes: 1,572,864 bytes read as "1.5 MB".
 */
const megabytes = (bytes: number) => `${(bytes / 2 ** 20).toFixed(1)} MB`;

async function sendFile(
  file: StableLocalFile,
  upload: NonNullable<ConnectorFileCall['upload']>,
  signal: AbortSignal,
): Promise<ConnectorOutgoingFileReference> {
  const reference = await upload(file, signal).catch((cause: unknown) => {
    // A cancelled upload rejects too. Without this line it would be reported as a connection
    // problem.
    signal.throwIfAborted();
    if (cause instanceof ConnectorFileFailure) throw cause;
    throw fileProblem.notUploaded(file.shown, 'Check the internet connection and retry.', cause);
  });
  // Runs after the upload, because the file may change while its bytes are being read; the
  // reference is then dropped.
  await file.assertUnchanged();
  const { name, mimeType, size, sha256 } = file;
  // The reply must describe the very file that was hashed. The fileId has nothing local to be
  // compared with, so only the schema judges it.
  const isThisFile =
    connectorOutgoingFileReferenceSchema.safeParse(reference).success &&
    reference.name === name &&
    reference.mimeType === mimeType &&
    reference.size === size &&
    reference.sha256 === sha256;
  if (!isThisFile) throw fileProblem.notUploaded(file.shown, 'Retry.');
  return reference;
}

/** How long a call may take that carries files, which the connector still has to fetch and send on. */
export function connectorFileCallTimeoutMs(baseMs: number, totalBytes: number): number {
  // 10 MiB add 20,000 ms; a single byte rounds up to 1 ms.
  const transfer = Math.ceil((CONNECTOR_FILE_TIMEOUT_PER_MEBIBYTE_MS * totalBytes) / 2 ** 20);
  const needed = Math.max(baseMs, CONNECTOR_FILE_CALL_BASE_TIMEOUT_MS) + transfer;
  // With a baseMs of 30,000 and 10 MiB the result is 60,000 + 20,000 = 80,000. 200 MiB would need
  // 460,000 and are cut to 340,000. The outer maximum keeps the cap from shortening a longer base:
  // 400,000 stays 400,000.
  return Math.max(baseMs, Math.min(needed, CONNECTOR_FILE_CALL_MAX_TIMEOUT_MS));
}
