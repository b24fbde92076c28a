/*
 * Turns stored templates into the views that the editors work with. Whether a view is editable is
 * decided by the caller and passed through.
 */
import type {
  TaskTemplateEditorView,
  WorkflowTemplateEditorView,
} from '../../contracts/product-api/templates/editors.ts';
import type { StoredWorkflowTemplate } from '../../local-data/records.ts';
import type { TaskTemplate } from '../../repositories/library.ts';
import { workflowTemplateEditorParts } from './definition.ts';

/**
 * Copies the fields one by one, with `libraryBranchId` becoming `branchId` and `executionType`
 * becoming `execution`.
 */
export function taskTemplateView(template: TaskTemplate, editable: boolean): TaskTemplateEditorView {
  return {
    templateId: template.id,
    branchId: template.libraryBranchId,
    title: template.title,
    description: template.description,
    instructions: template.instructions,
    execution: template.executionType,
    priority: template.priority,
    agentConfiguration: template.agentConfiguration,
    guideStorageReference: template.guideStorageReference,
    revision: template.revision,
    contentHash: template.contentHash,
    editable,
  };
}

export function workflowTemplateView(
  template: StoredWorkflowTemplate,
  editable: boolean,
): WorkflowTemplateEditorView {
  const { id: templateId, libraryBranchId: branchId, title, description, revision, contentHash } = template;
  // The stored definition is taken apart into the fields that the editor works on.
  const parts = workflowTemplateEditorParts(template.definition);
  // Revision, hash and `editable` come after the parts, so a part of the same name could not
  // replace them.
  return { templateId, branchId, title, description, ...parts, revision, contentHash, editable };
}
