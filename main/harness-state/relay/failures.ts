/*
 * Turns whatever was thrown on the way to an answer into the failure a member may see. An error is
 * recognised by its name and code rather than by its class, and the two are joined into a key for
 * one table. The lookup goes from the exact key to the bare name and then to a general harness
 * failure, so any thrown value gets an answer. Messages about a local obstacle are laid over the
 * result at the end.
 */
import type { OpenCodeHarnessError, OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import type { ChatErrorName } from '../../contracts/ipc/error-names.ts';
import { ipcFailure, type IpcFailure } from '../../contracts/ipc/envelope.ts';
import { harnessFailure, type RelayedHarnessCode } from '../../contracts/ipc/harness-failures.ts';
import { OBSTACLE_MESSAGES } from '../../contracts/product/local-obstacles.ts';
import { USAGE_LIMIT_MESSAGE } from '../../contracts/usage/blocking.ts';
import { localObstacle } from '../../local-data/runtime.ts';
import type { ProjectChatError } from '../../projects/chats.ts';
import type { DesktopPrivateHarnessApplicationError } from '../private/failures.ts';

/**
 * Thrown by the relay itself, outside the engine's own errors. The code is part of the message
 * too, so it also shows where only the text is kept.
 */
export class ProductWindowHarnessRelayError extends Error {
  override readonly name = 'ProductWindowHarnessRelayError';
  readonly code: 'not-ready' | 'rate-limited';

  constructor(code: ProductWindowHarnessRelayError['code']) {
    super(`Main harness connection failed: ${code}`);
    this.code = code;
  }
}

/**
 * Used for a prompt the engine did not admit and, in the dispatcher, for a retried operation that
 * met a rotation twice.
 */
export const NOT_SENT = ipcFailure('prompt-not-admitted', 'Your message was not sent. Please try again.');

type EngineError = OpenCodeHarnessError | OpenCodeTransportError;
/**
 * Both classes share the prefix "engine" in the table, so a code means the same whichever of the
 * two carries it.
 */
const ENGINE_ERRORS = ['OpenCodeHarnessError', 'OpenCodeTransportError'] as const satisfies ChatErrorName[];

/**
 * These codes pass to the window under their own name. Engine codes that need other wording have
 * their own table entry, and a code found in neither place falls to the general failure.
 */
const RELAYED_CODES: readonly RelayedHarnessCode[] = [
  'connector_not_ready',
  'model_not_ready',
  'skill_not_ready',
  'engine_locked',
  'plan_unavailable',
  'plan_unsupported',
  'project_folder_missing',
  'cancel_failed',
  'conflict',
  'not_found',
  'permission_denied',
  'runtime_rotated',
  'runtime_incompatible',
  'invalid_boundary_data',
];

/**
 * Lets the type checker refuse a misspelt name or code in the table. The map itself is read by
 * plain strings, since a caught error can have any name.
 */
type FailureKey =
  | Exclude<ChatErrorName, (typeof ENGINE_ERRORS)[number]>
  | `ProjectChatError ${ProjectChatError['code']}`
  | `DesktopPrivateHarnessApplicationError ${DesktopPrivateHarnessApplicationError['code']}`
  | `engine ${EngineError['code']}`;

const ROTATION: FailureKey = 'engine runtime_rotated';
const WORKSPACE_UNAVAILABLE: FailureKey = 'ProjectChatError workspace_unavailable';

/** By the error's name and code, else by its name. The classes belong to many subsystems, some above this one. */
const FAILURES: ReadonlyMap<string, IpcFailure> = new Map<FailureKey, IpcFailure>([
  [
    'QuotaUnavailableError',
    ipcFailure('prompt-not-admitted', "Usage couldn't be checked. Refresh usage and try again."),
  ],
  ['QuotaAdmissionError', ipcFailure('prompt-not-admitted', USAGE_LIMIT_MESSAGE)],
  [
    'PrivateBootstrapContractError',
    ipcFailure('invalid-response', 'The local harness bootstrap was invalid.'),
  ],
  ['ProjectChatError not_member', ipcFailure('not-authorized', "You're not a member of this project.")],
  [
    WORKSPACE_UNAVAILABLE,
    ipcFailure('not-found', "This project's workspace isn't linked on this desktop yet."),
  ],
  ['ProjectChatError project_folder_missing', harnessFailure('project_folder_missing')],
  [
    'ProjectChatError workspace_mismatch',
    ipcFailure('invalid-request', "Project chats use the project's workspace."),
  ],
  ['ProjectChatError', ipcFailure('not-ready', 'Projects are still loading. Try again shortly.')],
  ['DesktopPrivateHarnessApplicationError not_authorized', harnessFailure('permission_denied')],
  ['DesktopPrivateHarnessApplicationError conflict', harnessFailure('conflict')],
  ['DesktopPrivateHarnessApplicationError not_found', harnessFailure('not_found')],
  [
    'DesktopPrivateHarnessApplicationError not_ready',
    ipcFailure('not-ready', 'The local AI harness is not ready.'),
  ],
  ['engine prompt_not_admitted', NOT_SENT],
  ['engine storage_full', ipcFailure('harness-unavailable', OBSTACLE_MESSAGES.storage_full)],
  [
    'engine session_creation_pending',
    ipcFailure('conflict', 'This chat is still being created. Please try again shortly.'),
  ],
  ...RELAYED_CODES.map((code) => [`engine ${code}`, harnessFailure(code)] as const),
]);

function identify(error: unknown): { readonly kind: string; readonly key: string } {
  // The code is read without trusting its type. A thrown value that is not an Error gets an empty
  // name and the key " undefined", which matches no entry.
  const { name = '', code } = error instanceof Error ? (error as Error & { code?: unknown }) : {};
  // Example: an OpenCodeTransportError with code "conflict" has the kind "engine" and the key
  // "engine conflict", while a QuotaAdmissionError without a code has the key "QuotaAdmissionError
  // undefined" and is found by its kind.
  const kind = ENGINE_ERRORS.some((known) => known === name) ? 'engine' : name;
  return { kind, key: `${kind} ${String(code)}` };
}

/**
 * True for either engine error class, but not for a look-alike code on another error. The
 * dispatcher bases its single retry on this.
 */
export function isRotation(error: unknown): boolean {
  return identify(error).key === ROTATION;
}

/**
 * No text of an error reaches the member, but for a product failure's own, which is written for them.
 * A full disk and data of a newer version are named, since only the member can do something about them.
 */
export function mapHarnessFailure(error: unknown): IpcFailure {
  const { kind, key } = identify(error);
  // False for every other key, and the instanceof check below also drops a cause that is not an
  // Error. A match returns at once, so its text comes before an obstacle message.
  const cause = key === WORKSPACE_UNAVAILABLE && (error as Error).cause;
  if (cause instanceof Error) return ipcFailure('not-found', cause.message);
  // The second lookup serves entries without a code. A ProjectChatError whose code is not listed
  // ends at the "still loading" entry this way.
  const failure = FAILURES.get(key) ?? FAILURES.get(kind) ?? harnessFailure('harness_unavailable');
  const obstacle = localObstacle(error);
  // An obstacle replaces the text only. The code still comes from the table, so a window that acts
  // on codes behaves the same with or without the obstacle.
  return obstacle ? ipcFailure(failure.error.code, OBSTACLE_MESSAGES[obstacle]) : failure;
}
