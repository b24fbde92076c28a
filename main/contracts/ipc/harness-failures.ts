/*
 * Translates failures between the engine's codes and those sent over IPC, in both directions. One
 * table pairs each engine code with an IPC code and a fixed message. Going out, harnessFailure
 * takes both from the table; coming back, mapDesktopErrorCode uses a reverse map built from the
 * same table when the module loads, so a new row serves both directions.
 */
import {
  CONNECTOR_NOT_READY_MESSAGE,
  ENGINE_LOCKED_MESSAGE,
  MODEL_NOT_READY_MESSAGE,
  PLAN_UNAVAILABLE_MESSAGE,
  PLAN_UNSUPPORTED_MESSAGE,
  PROJECT_FOLDER_MISSING_MESSAGE,
  SKILL_NOT_READY_MESSAGE,
} from './chat-refusals.ts';
import { ipcFailure, type IpcErrorCode, type IpcFailure } from './envelope.ts';

/** What the window is told of each failure of the engine. */
const ANSWERS = {
  prompt_not_admitted: ['prompt-not-admitted', 'The prompt was rejected before native admission.'],
  connector_not_ready: ['connector-not-ready', CONNECTOR_NOT_READY_MESSAGE],
  model_not_ready: ['model-not-ready', MODEL_NOT_READY_MESSAGE],
  skill_not_ready: ['skill-not-ready', SKILL_NOT_READY_MESSAGE],
  engine_locked: ['engine-locked', ENGINE_LOCKED_MESSAGE],
  plan_unavailable: ['plan-unavailable', PLAN_UNAVAILABLE_MESSAGE],
  plan_unsupported: ['plan-unsupported', PLAN_UNSUPPORTED_MESSAGE],
  project_folder_missing: ['project-folder-missing', PROJECT_FOLDER_MISSING_MESSAGE],
  cancel_failed: ['cancel-failed', 'The local execution could not be cancelled.'],
  conflict: ['conflict', 'The local harness state changed.'],
  not_found: ['not-found', 'The local harness item was not found.'],
  permission_denied: ['not-authorized', 'The local harness request was not authorized.'],
  runtime_rotated: ['runtime-rotated', 'The governed local runtime configuration changed.'],
  runtime_incompatible: ['runtime-incompatible', 'The local AI harness is incompatible.'],
  invalid_boundary_data: ['invalid-response', 'The local harness returned invalid boundary data.'],
  harness_unavailable: ['harness-unavailable', 'The local AI harness is unavailable.'],
} as const satisfies Readonly<Record<string, readonly [code: IpcErrorCode, message: string]>>;
export type RelayedHarnessCode = keyof typeof ANSWERS;

/**
 * The IPC codes in the table must stay distinct, since a later Map entry replaces an earlier one
 * with the same key. 'invalid-request' has no row of its own and is added by hand, so it comes
 * back as invalid_boundary_data.
 */
const HARNESS_CODES: ReadonlyMap<IpcErrorCode, RelayedHarnessCode> = new Map([
  ...(Object.keys(ANSWERS) as RelayedHarnessCode[]).map((code) => [ANSWERS[code][0], code] as const),
  ['invalid-request', 'invalid_boundary_data'],
]);

/** The engine's own word for a failure that came through a channel. */
export function mapDesktopErrorCode(code: IpcErrorCode): RelayedHarnessCode {
  // An IPC code without an entry, such as 'not-ready', becomes harness_unavailable instead of
  // raising.
  return HARNESS_CODES.get(code) ?? 'harness_unavailable';
}

export function harnessFailure(code: RelayedHarnessCode): IpcFailure {
  const [answer, message] = ANSWERS[code];
  return ipcFailure(answer, message);
}
