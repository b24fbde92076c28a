import { isPlainRecord } from '../../values/records.ts';
import {
  ProductContractError,
  asRecord,
  exactly,
  named,
  nullable,
  optional,
  parseBoolean,
  record,
  refusedAs,
  whole,
} from '../primitives/index.ts';
import {
  parseIncompleteTemplateChanges,
  parseWorkflowTemplateEditorValue,
  parseWorkflowTemplateEditorView,
  type WorkflowTemplateChanges,
  type WorkflowTemplateEditorView,
} from './editors.ts';

/** A member's unsaved edit of a workflow template, kept on this computer. */
export interface LocalTemplateEdit {
  /** The saved version that the edit began from. */
  readonly base: WorkflowTemplateEditorView;
  readonly draft: WorkflowTemplateEditorView;
  /** Counts the writes of the local copy; the next one must repeat it. */
  readonly recoveryRevision?: number;
  /** A save went to the cloud and was not acknowledged yet. */
  readonly requiresSaveRetry?: true;
}
export type WorkflowTemplateLocalDraft = LocalTemplateEdit | null;
/** The same without the steps that are as in the saved version, which the runtime knows. */
export interface LocalTemplateChanges extends Omit<LocalTemplateEdit, 'base' | 'draft'> {
  readonly changes: WorkflowTemplateChanges;
  /** Sent ahead of the edit itself, which may have to wait, so that a crash or a quit meanwhile takes nothing away. */
  readonly isAhead?: true;
}
/** Stands for a copy that says no more than the saved template. */
export type UntouchedLocalDraft = Required<Pick<LocalTemplateEdit, 'recoveryRevision'>>;

const VERSION_KEYS = ['branchId', 'templateId', 'revision', 'contentHash'] as const;

const standing = {
  requiresSaveRetry: optional(refusedAs('Invalid recovery save status.', parseBoolean)),
  recoveryRevision: optional(refusedAs('Invalid recovery revision.', whole(0))),
};

const readEdit = record({
  base: parseWorkflowTemplateEditorView,
  draft: (value) => parseWorkflowTemplateEditorValue(value, true),
  ...standing,
});

export const parseWorkflowTemplateLocalDraft: (value: unknown) => WorkflowTemplateLocalDraft = nullable(
  (value): LocalTemplateEdit => {
    const { base, draft, requiresSaveRetry = false, recoveryRevision } = readEdit(value);
    if (VERSION_KEYS.some((key) => base[key] !== draft[key])) {
      throw new ProductContractError('Local template draft does not match its base.');
    }
    return {
      base,
      draft,
      ...(recoveryRevision !== undefined && { recoveryRevision }),
      ...(requiresSaveRetry && { requiresSaveRetry }),
    };
  },
);

const readUntouched = record({ recoveryRevision: whole(0) });

export function parseLoadedLocalDraft(value: unknown): WorkflowTemplateLocalDraft | UntouchedLocalDraft {
  const isWhole = value === null || Object.hasOwn(asRecord(value), 'base');
  return isWhole ? parseWorkflowTemplateLocalDraft(value) : readUntouched(value);
}

export function parseKeptLocalDraft(value: unknown): LocalTemplateEdit {
  const edit = parseWorkflowTemplateLocalDraft(value);
  if (edit === null) throw new ProductContractError('Local template draft is required.');
  return edit;
}

const readChanges = record({
  changes: parseIncompleteTemplateChanges,
  isAhead: optional(named('local draft order', exactly(true))),
  ...standing,
});

export function parseLocalTemplateChanges(value: unknown): LocalTemplateChanges {
  const { changes, isAhead, requiresSaveRetry = false, recoveryRevision } = readChanges(value);
  return {
    changes,
    ...(isAhead && { isAhead }),
    ...(recoveryRevision !== undefined && { recoveryRevision }),
    ...(requiresSaveRetry && { requiresSaveRetry }),
  };
}

/** What a window may send to be kept. */
export function parseSentLocalDraft(value: unknown): LocalTemplateEdit | LocalTemplateChanges {
  const isWhole = !isPlainRecord(value) || !Object.hasOwn(value, 'changes');
  return isWhole ? parseKeptLocalDraft(value) : parseLocalTemplateChanges(value);
}
