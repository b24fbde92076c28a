import type { Clock } from '../../support/clock.ts';

export interface AuthUser {
  readonly id: string;
  readonly email: string | null;
}

/** What every sign-in, code exchange and refresh answers. */
export interface CloudAuthSession {
  readonly accessToken: string;
  /** Whole seconds since the epoch. */
  readonly expiresAt: number;
  readonly refreshToken: string;
  readonly tokenType: 'bearer';
  readonly user: AuthUser;
}

/** The token authority of a session. */
export interface AuthPort {
  /**
   * "supabase-parent": the backend accepts the refresh token once more whose answer got lost.
   * Without it such a token is not sent again while the access token still serves.
   */
  readonly refreshTokenRecovery?: 'supabase-parent';
  getUser(accessToken: string, signal?: AbortSignal): Promise<AuthUser>;
  refreshSession(refreshToken: string, signal?: AbortSignal): Promise<CloudAuthSession>;
  signOut(accessToken: string, signal?: AbortSignal): Promise<void>;
}

/** Null when the member dismissed the sign-in. */
export interface InteractiveSignInPort {
  requestSession(signal?: AbortSignal): Promise<{
    readonly organizationId: string | null;
    readonly session: CloudAuthSession;
  } | null>;
}

const DEFAULT_LIFETIME_SECONDS = 3600;

/** By this computer's clock wherever the reply gives a lifetime: the server's own time says nothing if ours is wrong. */
export function sessionExpiry(
  reply: { readonly expires_at?: number | undefined; readonly expires_in?: number | undefined },
  clock: Clock,
): number {
  const now = Math.floor(clock() / 1000);
  if (reply.expires_in !== undefined) return now + reply.expires_in;
  return reply.expires_at ?? now + DEFAULT_LIFETIME_SECONDS;
}
