/** Fields that every record of the product contract may lack; their own rule still judges a present value. */
const OPTIONAL_PRODUCT_FIELDS: ReadonlySet<string> = new Set([
  'fresh',
  'authentication',
  'cacheCollectionRevisions',
  'cacheChanges',
  'workflowAccess',
  'sequence',
  'origin',
  'variableValues',
  'faviconUrl',
  'startupReason',
  'commandId',
  'commit',
  'skillsUnavailable',
  'connectorsUnavailable',
  'pendingDisconnect',
  'pendingReload',
  'harnessGeneration',
]);

export function isOptionalProductField(key: string): boolean {
  return OPTIONAL_PRODUCT_FIELDS.has(key);
}
