import type { IpcErrorCode } from '../../../../main/contracts/ipc/envelope.ts';
import type { LocalObstacle } from '../../../../main/contracts/product/local-obstacles.ts';
import type { PlainTextKey } from '../../../i18n/texts.ts';

export type ChatFault = IpcErrorCode | LocalObstacle | 'folder-gone' | 'whole-drive';

/** The relay's own messages are English and written for logs; the member reads these. */
const FAILURE_TEXTS: Partial<Readonly<Record<ChatFault, PlainTextKey>>> = {
  storage_full: 'common.faults.storage_full',
  update_required: 'common.faults.update_required',
  'prompt-not-admitted': 'chats.failures.notSent',
  'connector-not-ready': 'chats.failures.connectorNotReady',
  'model-not-ready': 'chats.failures.modelNotReady',
  'skill-not-ready': 'chats.failures.skillNotReady',
  'engine-locked': 'chats.failures.engineLocked',
  'plan-unavailable': 'chats.failures.planUnavailable',
  'plan-unsupported': 'chats.failures.planUnsupported',
  'project-folder-missing': 'chats.failures.folderMissing',
  'folder-gone': 'chats.failures.folderGone',
  'whole-drive': 'chats.failures.wholeDrive',
  'cancel-failed': 'chats.failures.stopFailed',
  conflict: 'chats.failures.changed',
  'not-found': 'chats.failures.gone',
  'not-authorized': 'chats.failures.notAllowed',
  'runtime-rotated': 'chats.failures.restarted',
  'runtime-incompatible': 'chats.failures.incompatible',
  'harness-unavailable': 'chats.failures.unavailable',
  'not-ready': 'chats.failures.unavailable',
};

export function failureKey(code: ChatFault): PlainTextKey {
  return FAILURE_TEXTS[code] ?? 'chats.failures.unknown';
}

/** The runtime's codes for a refused message don't tell a file from a text, nor a project's folder from another one. */
export function refusalKey(code: ChatFault, hasFiles: boolean, isOfProject: boolean): PlainTextKey {
  if (code === 'prompt-not-admitted' && hasFiles) return 'chats.failures.notSentWithFiles';
  return failureKey(code === 'project-folder-missing' && !isOfProject ? 'folder-gone' : code);
}

/** After any other failure the prompt may have reached the engine. */
const NOT_SENT: ReadonlySet<ChatFault> = new Set([
  'prompt-not-admitted',
  'connector-not-ready',
  'model-not-ready',
  'skill-not-ready',
  'engine-locked',
  'plan-unavailable',
  'project-folder-missing',
  'invalid-request',
]);

export function wasNotSent(code: ChatFault): boolean {
  return NOT_SENT.has(code);
}
