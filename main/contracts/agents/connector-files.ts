import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { isPlainRecord, type PlainRecord } from '../values/records.ts';
import { ContentHashSchema } from '../values/text-forms.ts';

const MiB = 1024 * 1024;

export const CONNECTOR_OUTGOING_FILE_MAX_BYTES = 150 * MiB;
export const CONNECTOR_OUTGOING_FILES_MAX_PER_CALL = 20;
export const CONNECTOR_SAVE_TO_FOLDER_ARGUMENT = 'save_to_folder';

/** A name alone: nothing in it may be read as a way to another folder, or end a header. */
export const connectorOutgoingFileNameSchema = z
  .string()
  .min(1)
  .max(255)
  .regex(/^[^/\\\p{Cc}]+$/u)
  .refine((name) => name !== '.' && name !== '..');

export const connectorOutgoingMimeTypeSchema = z
  .string()
  .regex(/^[A-Za-z0-9][\w.+-]{0,126}\/[A-Za-z0-9][\w.+-]{0,126}$/);

/** What stands in a tool's arguments in place of a local file once its bytes are in the cloud. */
export const connectorOutgoingFileReferenceSchema = z.strictObject({
  fileId: UuidSchema,
  name: connectorOutgoingFileNameSchema,
  mimeType: connectorOutgoingMimeTypeSchema,
  size: z.int().min(0).max(CONNECTOR_OUTGOING_FILE_MAX_BYTES),
  sha256: ContentHashSchema,
});
/** As it is made, before its digest has passed. */
export type ConnectorOutgoingFileReference = z.input<typeof connectorOutgoingFileReferenceSchema>;

/** How an agent names a file of this computer. */
export const connectorLocalFileSourceSchema = z.strictObject({
  path: z
    .string()
    .max(4096)
    .regex(/^(?:\/|[A-Za-z]:[\\/]|\\\\)[^\0]*$/)
    .describe('Absolute path of a file on this computer'),
  name: connectorOutgoingFileNameSchema.exactOptional().describe('Its name for the recipient, if another'),
});
export type ConnectorLocalFileSource = z.infer<typeof connectorLocalFileSourceSchema>;

export interface ConnectorLocalFileRules {
  /** The argument that holds the files. */
  readonly argument: string;
  /** It holds one file, not a list. */
  readonly single?: true;
  readonly maxBytesPerFile: number;
  readonly maxTotalBytes: number;
}

function mailFiles(maxBytes: number): ConnectorLocalFileRules {
  return { argument: 'attachments', maxBytesPerFile: maxBytes, maxTotalBytes: maxBytes };
}

const DRIVE_FILE: ConnectorLocalFileRules = {
  ...mailFiles(CONNECTOR_OUTGOING_FILE_MAX_BYTES),
  argument: 'file',
  single: true,
};

/** As much as each service takes in one call. */
const LOCAL_FILE_TOOLS: ReadonlyMap<string, ConnectorLocalFileRules> = new Map([
  ['gmail_send_email', mailFiles(25 * MiB)],
  ['gmail_draft_email', mailFiles(25 * MiB)],
  ['outlook_mail_send_mail', mailFiles(CONNECTOR_OUTGOING_FILE_MAX_BYTES)],
  ['outlook_mail_create_draft', mailFiles(CONNECTOR_OUTGOING_FILE_MAX_BYTES)],
  ['sharepoint_upload_file', DRIVE_FILE],
  ['sharepoint_replace_file', DRIVE_FILE],
  ['google_drive_upload_file', DRIVE_FILE],
  ['google_drive_update_file', DRIVE_FILE],
]);
const SAVING_TOOLS: ReadonlySet<string> = new Set([
  'gmail_get_email_attachments',
  'outlook_mail_get_email_attachments',
]);

/** A hosted tool's own name follows the first dot of the name that agents call. */
const ownName = (toolName: string): string => toolName.slice(toolName.indexOf('.') + 1);

export function hostedConnectorLocalFileTool(toolName: string): ConnectorLocalFileRules | undefined {
  return LOCAL_FILE_TOOLS.get(ownName(toolName));
}

export function connectorSavesToFolder(toolName: string): boolean {
  return SAVING_TOOLS.has(ownName(toolName));
}

/** Where in the arguments a value stands: the keys and list places that lead to it. */
type ArgumentPosition = readonly (string | number)[];

interface ConnectorLocalFileValue {
  readonly position: ArgumentPosition;
  readonly value: unknown;
}

/** What a call gives as local files, right or wrong. Files that are in the cloud already may stand among them. */
export function connectorLocalFileValues(
  input: unknown,
  { argument, single }: ConnectorLocalFileRules,
): readonly ConnectorLocalFileValue[] {
  const given = isPlainRecord(input) ? input[argument] : undefined;
  const list = single ? [given] : given;
  if (!Array.isArray(list)) return [];
  return list.flatMap((value: unknown, index) =>
    typeof value === 'string' || (isPlainRecord(value) && Object.hasOwn(value, 'path'))
      ? [{ position: single ? [argument] : [argument, index], value }]
      : [],
  );
}

export class ConnectorLocalFileSourceError extends Error {
  override readonly name = 'ConnectorLocalFileSourceError';
  readonly code: 'too_many_files' | 'invalid_file_source';
  readonly problem: string;
  readonly recovery: string;

  constructor(code: ConnectorLocalFileSourceError['code'], problem: string, recovery: string) {
    super(`${problem} ${recovery}`);
    this.code = code;
    this.problem = problem;
    this.recovery = recovery;
  }
}

export function connectorLocalFileSources(
  input: unknown,
  rules: ConnectorLocalFileRules,
): readonly { readonly position: ArgumentPosition; readonly source: ConnectorLocalFileSource }[] {
  const values = connectorLocalFileValues(input, rules);
  if (values.length > CONNECTOR_OUTGOING_FILES_MAX_PER_CALL) {
    throw new ConnectorLocalFileSourceError(
      'too_many_files',
      `A call can send at most ${CONNECTOR_OUTGOING_FILES_MAX_PER_CALL} files; this one names ${values.length}.`,
      'Send them in several calls. Nothing was sent.',
    );
  }
  return values.map(({ position, value }) => {
    const { success, data: source } = connectorLocalFileSourceSchema.safeParse(value);
    if (success) return { position, source };
    throw new ConnectorLocalFileSourceError(
      'invalid_file_source',
      `The file at ${positionText(position)} must be { "path": "<absolute path of a file on this computer>" } ` +
        'with an optional "name" (a file name without folders).',
      'Correct it and retry. Nothing was sent.',
    );
  });
}

export function positionText(position: ArgumentPosition): string {
  return `arguments${position.map((part) => (typeof part === 'number' ? `[${part}]` : `.${part}`)).join('')}`;
}

/** The arguments with something else in place of each local file. `replace` is asked for one after the other. */
export async function replaceConnectorLocalFiles(
  input: PlainRecord,
  rules: ConnectorLocalFileRules,
  replace: (position: ArgumentPosition) => Promise<unknown>,
): Promise<PlainRecord> {
  const list = rules.single ? [input[rules.argument]] : input[rules.argument];
  if (!Array.isArray(list)) return input;
  const replaced: unknown[] = [...list];
  for (const { position } of connectorLocalFileValues(input, rules)) {
    replaced[Number(position[1] ?? 0)] = await replace(position);
  }
  return { ...input, [rules.argument]: rules.single ? replaced[0] : replaced };
}
