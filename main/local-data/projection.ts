/** What agents may read of the local data. */
export { createProjectionDocument, projectionDocumentsFromCache } from './projection/documents.ts';
export type {
  ProjectionCollection,
  ProjectionDocument,
  ProjectionDocumentSource,
  ProjectionEntry,
  ProjectionRequest,
} from './projection/documents.ts';
export { createCacheProjectionManifest, parseProjectionManifest } from './projection/manifest.ts';
export type { ProjectionManifest } from './projection/manifest.ts';
