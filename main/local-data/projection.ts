/** What agents may read of the local data. */
export {
  createProjectionDocument,
  projectionDocumentsFromCache,
  projectionLogicalUri,
} from './projection/documents.ts';
export type {
  ProjectionCollection,
  ProjectionDocument,
  ProjectionDocumentSource,
  ProjectionEntry,
  ProjectionRequest,
} from './projection/documents.ts';
export { createCacheProjectionManifest } from './projection/manifest.ts';
export type { ProjectionManifest } from './projection/manifest.ts';
export { DEFAULT_AGENT_DATA_BROKER_LIMITS, assertAgentDataBrokerLimits } from './projection/broker-limits.ts';
export type { AgentDataBrokerLimits } from './projection/broker-limits.ts';
