/*
 * Describes the calls that load, save and materialize task and workflow templates, and those that
 * keep a local draft of a workflow template. Each payload is parsed and unwrapped into arguments,
 * and the answer goes through its own reader. Loading and saving a workflow template or its local
 * draft also sets longest to the template edit limit, which the task template calls do not set.
 * Local draft calls carry an expected scope besides the branch or state, so that the method knows
 * which account and organization the window meant.
 */
import { MAX_TEMPLATE_EDIT_BYTES } from '../../templates/size.ts';
import {
  exactly,
  named,
  optional,
  parseEmptyPayload,
  parseId,
  parseNullProductValue,
  record,
  text,
} from '../primitives/index.ts';
import {
  parseTaskTemplateEditorView,
  parseWorkflowTemplateChanges,
  parseWorkflowTemplateEditorView,
} from '../templates/editors.ts';
import { parseLoadedLocalDraft, parseSentLocalDraft } from '../templates/local-draft.ts';
import {
  parseTaskTemplateMaterializationInput,
  parseTemplateMaterializationContext,
  parseTemplateMaterializationResult,
  parseWorkflowTemplateMaterializationInput,
} from '../templates/materialization.ts';
import { operation } from './operation.ts';

/** The account and organization that the window believes active, joined by a colon. */
const parseExpectedScope = text(73);

export const templateOperations = {
  'library.templates.context': operation(parseEmptyPayload, {
    method: 'loadTemplateMaterializationContext',
    value: parseTemplateMaterializationContext,
  }),
  'library.taskTemplate.load': operation(record({ branchId: parseId }), {
    method: 'loadTaskTemplateEditor',
    // Only the branch id identifies the template; this call has no selection, unlike the workflow
    // one.
    args: ({ branchId }) => [branchId],
    value: parseTaskTemplateEditorView,
  }),
  'library.taskTemplate.save': operation(record({ draft: parseTaskTemplateEditorView }), {
    method: 'saveTaskTemplateEditor',
    // The draft is read with the same reader as the loaded editor view, so a view can be edited
    // and sent back in one shape.
    args: ({ draft }) => [draft],
    value: parseTaskTemplateEditorView,
    command: true,
  }),
  'library.taskTemplate.materialize': operation(record({ input: parseTaskTemplateMaterializationInput }), {
    method: 'materializeTaskTemplate',
    args: ({ input }) => [input],
    value: parseTemplateMaterializationResult,
    command: true,
  }),
  'library.workflowTemplate.load': operation(
    record({
      branchId: parseId,
      selection: optional(named('workflow template selection', exactly('default'))),
    }),
    {
      method: 'loadWorkflowTemplateEditor',
      // An absent selection is left out instead of being passed as undefined, so the argument
      // count differs: branch 'b' alone gives ['b'], and with the selection it gives ['b',
      // 'default'].
      args: ({ branchId, selection }) => (selection === undefined ? [branchId] : [branchId, selection]),
      value: parseWorkflowTemplateEditorView,
      longest: MAX_TEMPLATE_EDIT_BYTES,
    },
  ),
  'library.workflowTemplate.save': operation(record({ draft: parseWorkflowTemplateChanges }), {
    method: 'saveWorkflowTemplateEditor',
    // What is sent and what comes back are both read as changes, not as the editor view that
    // loading returns.
    args: ({ draft }) => [draft],
    value: parseWorkflowTemplateChanges,
    command: true,
    longest: MAX_TEMPLATE_EDIT_BYTES,
  }),
  'library.workflowTemplate.localLoad': operation(
    record({
      branchId: parseId,
      expectedScope: parseExpectedScope,
      selection: optional(named('local draft selection', exactly('unsaved'))),
    }),
    {
      method: 'loadWorkflowTemplateLocalDraft',
      // The scope is required and the selection is not. The shorter list has two entries and the
      // longer adds 'unsaved' as the third; that is the only text the selection reader accepts.
      args: ({ branchId, expectedScope, selection }) =>
        selection === undefined ? [branchId, expectedScope] : [branchId, expectedScope, selection],
      value: parseLoadedLocalDraft,
      longest: MAX_TEMPLATE_EDIT_BYTES,
    },
  ),
  'library.workflowTemplate.localSave': operation(
    record({ state: parseSentLocalDraft, expectedScope: parseExpectedScope }),
    {
      method: 'saveWorkflowTemplateLocalDraft',
      // The state comes before the scope, and success is a bare null, so the caller gets no stored
      // draft back.
      args: ({ state, expectedScope }) => [state, expectedScope],
      value: parseNullProductValue,
      longest: MAX_TEMPLATE_EDIT_BYTES,
    },
  ),
  'library.workflowTemplate.materialize': operation(
    record({ input: parseWorkflowTemplateMaterializationInput }),
    {
      method: 'materializeWorkflowTemplate',
      // The input is unwrapped from the payload; the result shape is the same as for a task
      // template.
      args: ({ input }) => [input],
      value: parseTemplateMaterializationResult,
      command: true,
    },
  ),
};
