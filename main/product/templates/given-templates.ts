import { changesSince, isLongTemplate, withChanges } from '../../contracts/product-api/templates/changes.ts';
import type {
  WorkflowTemplateChanges,
  WorkflowTemplateEditorView,
} from '../../contracts/product-api/templates/editors.ts';
import type {
  LocalTemplateChanges,
  LocalTemplateEdit,
  UntouchedLocalDraft,
} from '../../contracts/product-api/templates/local-draft.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';

const MAX_GIVEN = 2;

type Version = Pick<WorkflowTemplateEditorView, 'branchId' | 'templateId' | 'revision' | 'contentHash'>;

/** The long templates that a window was given last, so that from then on only changes travel between the two. */
export class GivenTemplates {
  readonly #recent = new RecentMap<WorkflowTemplateEditorView>(MAX_GIVEN);

  give(view: WorkflowTemplateEditorView): WorkflowTemplateEditorView {
    if (isLongTemplate(view)) this.#recent.touch(versionOf(view), view);
    return view;
  }

  giveEdit<Edit extends LocalTemplateEdit | UntouchedLocalDraft | null>(edit: Edit): Edit {
    if (edit && 'base' in edit) this.give(edit.base);
    return edit;
  }

  wholeEdit(sent: LocalTemplateEdit | LocalTemplateChanges): LocalTemplateEdit {
    if ('base' in sent) return this.giveEdit(sent);
    const { changes, ...standing } = sent;
    return { ...standing, base: this.#baseOf(changes), draft: this.whole(changes) };
  }

  whole(changes: WorkflowTemplateChanges): WorkflowTemplateEditorView {
    return isWhole(changes) ? changes : (withChanges(this.#baseOf(changes), changes) ?? refuse());
  }

  /** The answer to a save: a window that has left out steps gets only those that are not as it sent them. */
  settle(
    sent: WorkflowTemplateChanges,
    draft: WorkflowTemplateEditorView,
    saved: WorkflowTemplateEditorView,
  ): WorkflowTemplateChanges {
    if (isWhole(sent)) return this.give(saved);
    const changes = changesSince(draft, saved);
    // Draft and saved version then share their texts.
    this.#recent.touch(versionOf(saved), withChanges(draft, changes) ?? saved);
    return changes;
  }

  find(version: Version): WorkflowTemplateEditorView | undefined {
    return this.#recent.get(versionOf(version));
  }

  #baseOf(version: Version): WorkflowTemplateEditorView {
    return this.find(version) ?? refuse();
  }
}

function versionOf({ branchId, templateId, revision, contentHash }: Version): string {
  return [branchId, templateId, revision, contentHash].join(' ');
}

function isWhole(changes: WorkflowTemplateChanges): changes is WorkflowTemplateEditorView {
  return changes.nodes.every((step) => 'title' in step);
}

/** The window then sends the whole template. */
function refuse(): never {
  throw new ProductBoundaryError('stale', PRODUCT_DATA_UNAVAILABLE, true);
}
