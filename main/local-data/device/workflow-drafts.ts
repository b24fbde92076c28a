/** Where unsaved edits of workflow templates lie, and how large they may be. */
export const WORKFLOW_DRAFTS = {
  namespace: 'workflow-template-drafts',
  limits: { maximumBytes: 33_554_432, maximumKeys: 100_000, maximumDepth: 32 },
} as const;
