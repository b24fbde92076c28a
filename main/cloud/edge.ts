/** Product features whose cloud side is a single procedure or function. */
export { WorkflowBoardsRepository, type WorkflowBoardCall } from './edge/workflow-boards.ts';
export {
  SearchCapabilityEdgeRepository,
  SearchProviderRepositoryError,
  type SearchDiagnosticEvent,
} from './edge/web-search.ts';
export {
  TemplateAuthoringRepository,
  type TemplateCommand,
  type TemplateCommandContext,
} from './edge/template-authoring.ts';
export { AchievementSyncError, AchievementSyncRepository } from './edge/achievements.ts';
export { type AchievementSyncRequest, type AchievementSyncResult } from '../contracts/achievements/sync.ts';
export { DecisionGatewayClient, type DecisionGatewayOptions } from './edge/decision-gateway.ts';
export { callEdgeFunction } from './edge/function-call.ts';
export { assertUnprivilegedSupabaseCredential } from './http/credential.ts';
export { boundedEdgeResponseJson } from './http/edge-json.ts';
export { normalizeBaseUrl } from './http/origin.ts';
