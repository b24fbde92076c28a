import { MAX_TEMPLATE_EDIT_BYTES } from '../../contracts/templates/size.ts';

/** Where unsaved edits of workflow templates lie, and how large they may be. */
export const WORKFLOW_DRAFTS = {
  namespace: 'workflow-template-drafts',
  limits: { maximumBytes: MAX_TEMPLATE_EDIT_BYTES, maximumKeys: 100_000, maximumDepth: 32 },
} as const;
