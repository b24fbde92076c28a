import { z } from 'zod';
import { trimmedText } from '../values/trimmed-text.ts';

/** This computer has no sandbox for commands, or its system forbids it. */
export const SandboxGapSchema = z.enum(['missing', 'forbidden']);
export type SandboxGap = z.infer<typeof SandboxGapSchema>;

/** A family of commands: a program's name, or "shell" for all commands. */
export const CommandPermissionSchema = z.string().regex(/^[a-z\d][a-z\d._+-]{0,119}$/);
export const MAX_JOINED_PERMISSIONS = 16;
/** One for each program of joined commands. */
export const JoinedPermissionsSchema = z.array(CommandPermissionSchema).min(1).max(MAX_JOINED_PERMISSIONS);

const shortText = trimmedText(160);
const longText = trimmedText(1024);
const cellText = z.string().max(1024);
/** The producer left something out to stay within the bounds. */
const truncated = z.boolean();

/** Which tool asks, what kind of action it is and where it goes. */
export const ApprovalDisplaySchema = z.strictObject({
  category: z.enum(['shell', 'connector', 'unredacted_file', 'tool']),
  toolName: trimmedText(200),
  /** The places that a shell action touches. */
  targets: z.array(longText).max(64).exactOptional(),
  connectorId: z
    .string()
    .regex(/^[A-Za-z\d_-]{1,128}$/)
    .nullable(),
});
export type ApprovalDisplay = z.infer<typeof ApprovalDisplaySchema>;

export const ApprovalShellActionSchema = z.enum([
  'append_file',
  'change_group',
  'change_owner',
  'change_permissions',
  'copy',
  'copy_folder',
  'create_archive',
  'create_directory',
  'delete',
  'delete_folder',
  'display_message',
  'download',
  'extract_archive',
  'git_clean',
  'git_push',
  'git_reset_hard',
  'git_switch',
  'install',
  'list_files',
  'make_executable',
  'move',
  'open',
  'read_file',
  'stop_process',
  'symlink',
  'touch',
  'wait',
  'write_file',
]);
export type ApprovalShellAction = z.infer<typeof ApprovalShellActionSchema>;

export const ApprovalShellEntryLabelSchema = z.enum([
  'branch',
  'duration',
  'from',
  'group',
  'link',
  'message',
  'mode',
  'owner',
  'process',
  'remote',
  'revision',
  'target',
  'to',
  'url',
]);
export type ApprovalShellEntryLabel = z.infer<typeof ApprovalShellEntryLabelSchema>;

export const ApprovalShellEntrySchema = z.strictObject({
  label: ApprovalShellEntryLabelSchema.nullable(),
  /** The last name of a path, for display. */
  name: shortText.nullable(),
  value: longText,
  format: z.enum(['path', 'text', 'url']),
});
export type ApprovalShellEntry = z.infer<typeof ApprovalShellEntrySchema>;

export const ApprovalShellItemSchema = z.strictObject({
  command: longText,
  /** Null for a command that is none of the known actions: it is shown as it stands. */
  action: ApprovalShellActionSchema.nullable(),
  entries: z.array(ApprovalShellEntrySchema).max(16),
});

const detail = { group: trimmedText(320).nullable(), label: shortText };

export const ApprovalSemanticDetailSchema = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('field'),
    ...detail,
    value: z.string().max(2048),
    format: z.enum(['boolean', 'date', 'email', 'empty', 'long_text', 'money', 'number', 'text', 'url']),
  }),
  z.strictObject({ type: z.literal('list'), ...detail, values: z.array(cellText).max(16) }),
  z.strictObject({
    type: z.literal('table'),
    ...detail,
    columns: z.array(shortText).min(1).max(8),
    rows: z.array(z.array(cellText).max(8)).max(16),
  }),
]);
export type ApprovalSemanticDetail = z.infer<typeof ApprovalSemanticDetailSchema>;

export const MAX_FILE_CHANGE_LENGTH = 30_000;
const fileText = z.string().max(MAX_FILE_CHANGE_LENGTH);

/** What a file tool would write, already redacted. */
export const ApprovalFileChangeSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.enum(['write', 'patch']), text: fileText, truncated }),
  z.strictObject({
    type: z.literal('edit'),
    before: fileText,
    after: fileText,
    everywhere: z.boolean(),
    truncated,
  }),
]);
export type ApprovalFileChange = z.infer<typeof ApprovalFileChangeSchema>;

/** The names behind the ids of a call that skips a task. */
export const TaskApprovalFactsSchema = z.strictObject({
  title: trimmedText(512),
  /** The workflow item that the task belongs to. */
  item: trimmedText(512).nullable(),
  /** The way on which the item would continue, for a step that has several. */
  output: trimmedText(240).nullable(),
});
export type TaskApprovalFacts = z.infer<typeof TaskApprovalFactsSchema>;

/** What exactly would happen, already redacted; the card shows this and interprets nothing else. */
export const ApprovalPresentationSchema = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('unredacted_file'),
    filename: trimmedText(256),
    mime: shortText,
    target: longText.nullable(),
    truncated,
  }),
  z.strictObject({
    type: z.literal('shell'),
    items: z.array(ApprovalShellItemSchema).min(1).max(16),
    truncated,
  }),
  z.strictObject({
    type: z.literal('external_directory'),
    targets: z.array(longText).min(1).max(64),
    truncated,
  }),
  z.strictObject({
    type: z.literal('structured'),
    title: shortText,
    details: z.array(ApprovalSemanticDetailSchema).max(48),
    truncated,
  }),
]);
export type ApprovalPresentation = z.infer<typeof ApprovalPresentationSchema>;
