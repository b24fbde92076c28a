import { settlesWithin } from '../../support/wait.ts';
import { isSameMember, type MemberSession } from './member.ts';
import { DesktopSessionControllerError } from './session-errors.ts';

export interface ValidatedSession extends MemberSession {
  waitForAccessToken(signal?: AbortSignal): Promise<string | null>;
}

/** How long calls wait for a repeated confirmation. The token in hand was confirmed before, and serves meanwhile. */
const PATIENCE_MS = 5000;

/** Waits until the backend has confirmed the sign-in, and fails when it could not or when another member is signed in by then. */
export async function awaitDesktopSessionValidation(
  session: ValidatedSession,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  const before = session.snapshot;
  await session.waitForAccessToken(signal);
  if (session.snapshot.validation === 'refreshing') {
    // Counted from its beginning: an operation asks more than once.
    const elapsed = Math.max(0, Date.now() - Date.parse(session.snapshot.changedAt));
    await settlesWithin(untilValidated(session, signal), Math.max(0, PATIENCE_MS - elapsed));
  }
  signal?.throwIfAborted();
  if (!isSameMember(before, session.snapshot)) {
    throw new DesktopSessionControllerError('session_invalid');
  }
  if (session.snapshot.validation === 'unavailable')
    throw new DesktopSessionControllerError('cloud_unavailable');
}

function untilValidated(session: ValidatedSession, signal: AbortSignal | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      end();
      const reason: unknown = signal?.reason;
      reject(reason instanceof Error ? reason : new Error('Session validation aborted', { cause: reason }));
    };
    const unsubscribe = session.subscribe(({ validation }) => {
      if (validation === 'refreshing') return;
      end();
      resolve();
    });
    const end = () => {
      unsubscribe();
      signal?.removeEventListener('abort', stop);
    };
    signal?.addEventListener('abort', stop);
  });
}
