/** Small records of this device, kept across organizations and sign-outs. */
export { SqliteDeviceStateRepository } from './device/state-store.ts';
export type {
  DeviceStateAddress,
  DeviceStateCodec,
  DeviceStateKeyPage,
  DeviceStateRecord,
  DeviceStateScope,
} from './device/state-store.ts';
export type { HarnessSessionCursor, HarnessSessionQuery } from './device/harness-sessions.ts';
export { DeviceStateDecodeError } from './scope/errors.ts';
export { WORKFLOW_DRAFTS, withDraftState } from './device/workflow-drafts.ts';
