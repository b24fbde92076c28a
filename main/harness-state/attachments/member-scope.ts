import { signedInScope, type DesktopSessionSnapshot, type MemberSession } from '../../cloud/session.ts';
import { DesktopChatProductActionError } from '../../contracts/ipc/native-chat.ts';
import { MemberGuard } from '../../local-data/member-guard.ts';

/** Follows who is signed in where. A member who leaves and comes back counts as another one. */
export class MemberWatch {
  readonly #session: MemberSession;
  readonly #unsubscribe: () => void;
  #identity: string | null;
  #epoch = 0;
  #isDisposed = false;

  constructor(session: MemberSession, onChange?: () => void) {
    this.#session = session;
    this.#identity = identityOf(session.snapshot);
    this.#unsubscribe = session.subscribe((snapshot) => {
      const identity = identityOf(snapshot);
      if (identity === this.#identity) return;
      this.#identity = identity;
      this.#epoch += 1;
      onChange?.();
    });
  }

  /** Refuses unless the member works in the organization, and returns the check that they still do. */
  begin(organizationId?: string): () => void {
    const selected = signedInScope(this.#session.snapshot)?.organizationId;
    if (selected === undefined && !this.#isDisposed)
      throw new DesktopChatProductActionError('not_authenticated');
    const check = this.beginSignedIn();
    if ((organizationId ?? selected) !== selected)
      throw new DesktopChatProductActionError('permission_denied');
    return check;
  }

  /** For what a member may do before they have an organization, when there is neither a scope nor local data to compare. */
  beginSignedIn(): () => void {
    const epoch = this.#epoch;
    const { check } = new MemberGuard(
      () => !this.#isDisposed && this.#identity !== null && this.#epoch === epoch,
      () => this.#refusal(),
    );
    check();
    return check;
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#unsubscribe();
  }

  #refusal(): Error {
    if (this.#isDisposed) return new DesktopChatProductActionError('unavailable');
    return new DesktopChatProductActionError(
      this.#identity === null ? 'not_authenticated' : 'permission_denied',
    );
  }
}

function identityOf({ phase, user, selectedOrganizationId }: DesktopSessionSnapshot): string | null {
  const isSignedIn = phase === 'authenticated' || phase === 'refreshing';
  return isSignedIn && user ? `${user.id}:${selectedOrganizationId}` : null;
}

/** Whatever went wrong below, a caller sees one of the action's own codes. */
export async function asChatAction<Value>(action: () => Promise<Value>): Promise<Value> {
  try {
    return await action();
  } catch (cause) {
    if (cause instanceof DesktopChatProductActionError) throw cause;
    throw new DesktopChatProductActionError('unavailable', { cause });
  }
}
