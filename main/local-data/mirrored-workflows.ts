/** Reads of workflows and boards over the local copy, which give way to the cloud wherever the copy has a gap. */
export {
  MirrorMiss,
  assertMirrorTenant,
  canonicalId,
  isBoardWorkflow,
  mirrorInteger,
  mirrorNullableString,
  mirrorObject,
  mirrorString,
  mirrorStringList,
  mirroredWorkflowStore,
  mustSurfaceMirrorError,
  outsideWorkflow,
  timestampMicros,
  unlessMissing,
} from './records/mirror.ts';
export type { MirroredWorkflowAccess, MirroredWorkflowStore } from './records/mirror.ts';
export {
  boardDefinitionReader,
  mirroredBoardInstance,
  mirroredBranchWorkflowIds,
  mirroredTaskCoverage,
} from './records/mirrored-board.ts';
export type {
  BoardDefinitionReader,
  MirroredBoardDefinition,
  MirroredBoardInstance,
} from './records/mirrored-board.ts';
