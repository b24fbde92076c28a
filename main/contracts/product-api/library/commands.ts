/*
 * Turns untyped input into typed library commands, and reads and writes the values that such
 * commands answer with. A command of kind create goes to one of three readers picked by its
 * component type; every other kind goes through one table keyed by kind. The command types are
 * derived from these readers, so editing a field there changes the check and the type together.
 * Answers are told apart as branch or share by a single field, both when read and when written.
 */
import {
  LIBRARY_COMPONENT_TYPES,
  ProductContractError,
  TASK_EXECUTIONS,
  TASK_PRIORITIES,
  asRecord,
  exactly,
  named,
  nullable,
  oneOf,
  openText,
  optional,
  parseContentHash,
  parseEnum,
  parseId,
  parseLibraryPath,
  parsePositiveRevision,
  parseRevision,
  parseTemplateJsonObject,
  parseUuid,
  record,
  text,
  variants,
} from '../primitives/index.ts';
import {
  MAX_LIBRARY_FILE_CONTENT_CHARS,
  parseLibraryBranchView,
  serializeLibraryBranchView,
  type LibraryBranchView,
} from './branches.ts';
import { parseLibraryShareView, type LibraryShareView } from './shares.ts';

const branch = { branchId: parseId };
const share = { shareId: parseId };
const sourceHash = named('contentHash', parseContentHash);

const readChange = variants('library command', {
  /** Answers a share whose recipient already has versions of the same workflow template. */
  resolve_workflow_share: {
    decision: named('share decision', oneOf(['replace', 'keep_both', 'use_existing'])),
    target: optional(record({ ...branch, revision: parsePositiveRevision, contentHash: sourceHash })),
    ...share,
    expectedShareRevision: parsePositiveRevision,
    expectedSourceRevision: parsePositiveRevision,
    expectedSourceContentHash: sourceHash,
  },
  delete: { ...branch, expectedRevision: parsePositiveRevision },
  accept_share: share,
  ignore_share: share,
  revoke_share: { ...share, expectedRevision: parsePositiveRevision },
  fork: { ...branch, projectId: optional(parseUuid) },
  /** Reads the package's files; nothing changes. */
  load_skill_package: branch,
  /** Makes the branch a standard of the organization. */
  standardize: branch,
  share: { ...branch, recipientUserId: parseId },
  update_skill_file: {
    ...branch,
    expectedBranchRevision: parseRevision,
    expectedBranchContentHash: parseContentHash,
    path: parseLibraryPath,
    content: openText(MAX_LIBRARY_FILE_CONTENT_CHARS),
  },
});

/**
 * Spread into each creation reader, so these fields stay the same for all three component types.
 */
const item = {
  kind: exactly('create'),
  idempotencyKey: optional(parseId),
  title: text(512),
  description: optional(openText(32_768)),
};
const instructions = optional(openText(131_072));

/** What a new item may start with depends on its type. */
const creations = {
  skill: record({ ...item, componentType: exactly('skill'), instructions }),
  task_template: record({
    ...item,
    componentType: exactly('task_template'),
    instructions,
    execution: optional(oneOf(TASK_EXECUTIONS)),
    agentConfiguration: optional(nullable(parseTemplateJsonObject)),
    priority: optional(oneOf(TASK_PRIORITIES)),
  }),
  workflow_template: record({
    ...item,
    componentType: exactly('workflow_template'),
    projectId: optional(parseUuid),
  }),
};

export type CreateLibraryItem = ReturnType<(typeof creations)[keyof typeof creations]>;
export type LibraryCommand = ReturnType<typeof readChange> | CreateLibraryItem;

export function parseLibraryCommand(value: unknown): LibraryCommand {
  // Only these two fields are looked at first, to pick a reader; that reader then gets the whole
  // value.
  const { kind, componentType } = asRecord(value);
  if (kind === 'create') {
    // The component type is checked before the other fields, so a folder with an extra field fails
    // on componentType and not on the extra one.
    return creations[parseEnum(componentType, LIBRARY_COMPONENT_TYPES, 'componentType')](value);
  }
  const command = readChange(value);
  if (command.kind === 'resolve_workflow_share') {
    const hasTarget = command.target !== undefined;
    // A target must be present for replace and use_existing and absent for keep_both. With
    // keep_both and a target both sides are true, with replace and no target both are false, and
    // either equality throws.
    if (hasTarget === (command.decision === 'keep_both')) {
      throw new ProductContractError('Invalid share replacement target');
    }
  }
  return command;
}

/** The share when the command made or answered one, else the branch. */
export type LibraryMutationValue = LibraryBranchView | LibraryShareView;

export function parseLibraryMutationValue(value: unknown): LibraryMutationValue {
  // A share view names its field sharedComponentType, so an own componentType marks a branch.
  return Object.hasOwn(asRecord(value), 'componentType')
    ? parseLibraryBranchView(value)
    : parseLibraryShareView(value);
}

export function serializeLibraryMutationValue(value: LibraryMutationValue) {
  // A share goes out as it was parsed; only a branch has a separate wire form.
  return 'componentType' in value ? serializeLibraryBranchView(value) : value;
}
