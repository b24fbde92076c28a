/*
 * Defines the checked form of a library branch, with its files, package diagnostics and published
 * skill data, and of a page of such branches. Field parsers are combined into one record reader;
 * the exported branch parser first applies the rules that tie fields to the component type and
 * then calls that reader. Pages reuse the single-branch functions in both directions, so a branch
 * obeys the same rules alone or in a list.
 */
import { WorkflowEntityIconSchema } from '../../boards/elements.ts';
import {
  LIBRARY_ACTIONS,
  LIBRARY_COMPONENT_TYPES,
  ProductContractError,
  actionSet,
  asRecord,
  assertJsonBound,
  boundedString,
  exactRecord,
  list,
  named,
  nullable,
  nullableId,
  nullableText,
  oneOf,
  openText,
  optional,
  parseBoolean,
  parseContentHash,
  parseId,
  parseLibraryPath,
  parsePage,
  parseRevision,
  parseTemplateJsonObject,
  parseTimestamp,
  record,
  text,
  whole,
  withActionList,
  type Field,
  type JsonObject,
  type Page,
} from '../primitives/index.ts';
import { libraryConnectorIds } from '../templates/connectors.ts';

/**
 * The agent resources use this list too, so a kind added here is also accepted for the skills
 * offered to an agent.
 */
export const LIBRARY_BRANCH_KINDS = [
  'built_in',
  'personal',
  'shared',
  'standard',
  'workflow_scoped',
] as const;

/** The longest text of one file of a skill package. */
export const MAX_LIBRARY_FILE_CONTENT_CHARS = 1024 * 1024;

/**
 * Bounds the files and the diagnostics separately: a branch may carry 500 of each.
 */
const MAX_FILES = 500;
const MAX_MANIFEST_LENGTH = 128 * 1024;

export const parseLibraryFile = record({
  path: parseLibraryPath,
  kind: named('library file kind', oneOf(['asset', 'markdown', 'script', 'yaml'])),
  content: named('file content', nullableText(MAX_LIBRARY_FILE_CONTENT_CHARS)),
  editable: parseBoolean,
});
export type LibraryFile = ReturnType<typeof parseLibraryFile>;

/** What the validation of a skill package found. */
export const parsePackageDiagnostic = record({
  severity: named('diagnostic severity', oneOf(['error', 'warning'])),
  path: nullable(parseLibraryPath),
  message: named('diagnostic message', text(2048)),
});
export type PackageDiagnostic = ReturnType<typeof parsePackageDiagnostic>;

/** Where the package of a published skill is stored. */
export function parsePublishedSkillObjectKey(value: unknown): string {
  const key = boundedString(value, 'skill object key', 1024);
  // Splitting exposes empty parts: "/a" gives "" and "a", and "a//b" has "" in the middle, so
  // leading, trailing and doubled slashes are refused along with "." and "..". A key such as
  // "skills/a/pack" passes. Backslashes and colons are refused anywhere.
  const segments = key.split('/');
  if (/[\\:]/.test(key) || segments.some((segment) => ['', '.', '..'].includes(segment))) {
    throw new ProductContractError('Invalid published skill object key');
  }
  return key;
}

/**
 * Builds a field parser for free-form JSON. The length is checked before the object is walked, and
 * that error carries boundLabel, while other errors use the label handed in by the caller.
 */
function packageFacts(boundLabel: string): Field<JsonObject> {
  return (value, label) => {
    assertJsonBound(value, MAX_MANIFEST_LENGTH, boundLabel);
    return parseTemplateJsonObject(value, label);
  };
}

export const parseLibrarySkillMetadata = record({
  packageManifest: named('skill package manifest', packageFacts('Skill package manifest')),
  compatibility: named('skill compatibility', packageFacts('Skill compatibility')),
  storageObjectPath: parsePublishedSkillObjectKey,
  slug: named('skill slug', text(256)),
  status: named('skill status', text(64)),
  packageHash: named('skill package hash', parseContentHash),
});
export type LibrarySkillMetadata = ReturnType<typeof parseLibrarySkillMetadata>;

/**
 * Checks fields one by one and knows nothing of how they depend on each other. Use
 * parseLibraryBranchView for outside data, since it adds those rules.
 */
const readBranch = record({
  entityIcon: optional(named('entity icon', oneOf(WorkflowEntityIconSchema.options))),
  id: named('library branch id', parseId),
  /** The connectors that its agents are set to use. */
  connectorIds: optional(libraryConnectorIds),
  title: named('library title', text(512)),
  description: named('library description', openText(32_768)),
  componentType: named('component type', oneOf(LIBRARY_COMPONENT_TYPES)),
  branchKind: named('branch kind', oneOf(LIBRARY_BRANCH_KINDS)),
  /** A person, the organization, or the product for what is built in. */
  ownerName: named('owner name', text(256)),
  revision: parseRevision,
  contentHash: parseContentHash,
  /** The first branch of the family. */
  lineageRootId: parseId,
  parentBranchId: nullableId,
  parentRevisionAtFork: nullable(parseRevision),
  createdAt: optional(parseTimestamp),
  updatedAt: parseTimestamp,
  /** Null when not counted. */
  usages: nullable(whole(0)),
  /** Empty, like the diagnostics, unless a skill package is loaded. */
  files: named('library files', list(parseLibraryFile, MAX_FILES)),
  diagnostics: named('package diagnostics', list(parsePackageDiagnostic, MAX_FILES)),
  allowedActions: named('library actions', actionSet(LIBRARY_ACTIONS)),
  skillMetadata: optional(parseLibrarySkillMetadata),
});
export type LibraryBranchView = ReturnType<typeof readBranch>;
export type LibraryPage = Page<LibraryBranchView>;

export function parseLibraryBranchView(value: unknown): LibraryBranchView {
  // These values are still unchecked; they serve only the two comparisons below, and readBranch
  // validates them afterwards.
  const { skillMetadata, entityIcon, componentType } = asRecord(value);
  // Only undefined counts as absent. A workflow template with skillMetadata set to null is
  // therefore refused, and so is a skill with any entityIcon.
  if (skillMetadata !== undefined && componentType !== 'skill') {
    throw new ProductContractError('Only skills contain published skill metadata');
  }
  if (entityIcon !== undefined && componentType !== 'workflow_template') {
    throw new ProductContractError('Only workflow templates contain entity icons');
  }
  return readBranch(value);
}

export function serializeLibraryBranchView(view: LibraryBranchView) {
  return withActionList(view);
}

export function parseLibraryPage(value: unknown): LibraryPage {
  // Items go through the full branch parser rather than readBranch, so the rules on component
  // types hold inside pages as well.
  return parsePage(value, parseLibraryBranchView, 50, 'library page');
}

export function serializeLibraryPage(page: LibraryPage) {
  // The result below is built from the same two names, so a field added to the page has to be
  // added in both places. The cursor is passed on unchanged.
  exactRecord(page, ['items', 'nextCursor']);
  return { items: page.items.map(serializeLibraryBranchView), nextCursor: page.nextCursor };
}
