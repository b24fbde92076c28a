/*
 * Issues and checks signed tokens that let one member of one organization use one kind of gateway.
 * Both ways of issuing parse the request and end in the same signing step, which copies the
 * member's current epochs from the store into the claims. A check reads the epochs afresh and
 * compares them, so revoking needs no list of issued tokens.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { searchCapabilityRequestSchema } from '../../main/contracts/agents/web-search.ts';
import type { Clock } from '../backend/clock.ts';
import { refuse } from '../backend/http/errors.ts';
import { uuid } from '../backend/procedures/procedure.ts';
import type { TokenSigner } from '../backend/sign-in/tokens.ts';
import type { RowStore } from '../backend/store/rows.ts';

const LIFETIME_SECONDS = 900;

/**
 * The kind "search" is left out on purpose of this list: asking for it through issue fails, and
 * such a token comes only from issueForSearch, which binds it to a chat.
 */
const kindSchema = z.enum(['llm', 'mcp']);
const requestSchema = z.strictObject({ kind: kindSchema, organizationId: uuid });
const claimsSchema = z.object({
  aud: z.string(),
  exp: z.number(),
  member: uuid,
  organization: uuid,
  epochs: z.string(),
  chat: z.string().optional(),
});

type Kind = z.infer<typeof kindSchema> | 'search';

export interface Member {
  readonly organizationId: string;
  readonly userId: string;
}

const audienceOf = (kind: Kind) => `ostrel:gateway:${kind}`;

/** Short-lived tokens that open one gateway for one member. They name no session, so they open nothing else. */
export class GatewayCapabilities {
  readonly #store: RowStore;
  readonly #signer: TokenSigner;
  readonly #clock: Clock;

  constructor(store: RowStore, signer: TokenSigner, clock: Clock) {
    this.#store = store;
    this.#signer = signer;
    this.#clock = clock;
  }

  issue(userId: string, body: unknown) {
    const asked = requestSchema.safeParse(body).data;
    if (!asked) throw refuse.argument('invalid_capability_request');
    return this.#sign(asked.kind, { organizationId: asked.organizationId, userId });
  }

  /** The right to search holds for one chat. */
  issueForSearch(userId: string, body: unknown): string {
    const asked = searchCapabilityRequestSchema.safeParse(body).data;
    if (!asked) throw refuse.argument('invalid_capability_request');
    // Lower-casing the organization id makes differently written forms of one uuid lead to the
    // same store key and the same claim.
    return this.#sign(
      'search',
      { organizationId: asked.organizationId.toLowerCase(), userId },
      asked.sessionId,
    ).token;
  }

  #sign(kind: Kind, { organizationId, userId }: Member, chat?: string) {
    const epochs = this.#epochs({ organizationId, userId });
    if (epochs === undefined) throw refuse.notAllowed('not_a_member');
    const audience = audienceOf(kind);
    // The clock counts milliseconds and exp counts seconds. A clock at 1,700,000,500 gives
    // 1,700,000 + 900 = 1,700,900.
    const exp = Math.floor(this.#clock.now() / 1000) + LIFETIME_SECONDS;
    const claims = {
      aud: audience,
      exp,
      member: userId,
      organization: organizationId,
      epochs,
      chat,
      jti: randomUUID(),
    };
    return { audience, expiresAtSeconds: exp, token: this.#signer.jwt(claims), tokenType: 'Bearer' };
  }

  /** Nobody for a token that is forged, of the other kind, expired or revoked. */
  holder(token: string | undefined, kind: Kind): (Member & { readonly sessionId?: string }) | undefined {
    const claims = claimsSchema.safeParse(this.#signer.claims(token ?? '')).data;
    // Claims that failed to parse are undefined and stop at the first comparison, so exp is read
    // only from valid ones. A token is already expired at the exact millisecond of exp.
    if (claims?.aud !== audienceOf(kind) || claims.exp * 1000 <= this.#clock.now()) return undefined;
    const member = {
      organizationId: claims.organization,
      userId: claims.member,
      ...(claims.chat && { sessionId: claims.chat }),
    };
    // Somebody who is no longer an active member has undefined epochs, which never equal the
    // string in the claims.
    return this.#epochs(member) === claims.epochs ? member : undefined;
  }

  /** Raising either epoch revokes every capability issued before. None for somebody who is no active member. */
  #epochs({ organizationId, userId }: Member): string | undefined {
    const organization = this.#store.find('organizations', organizationId);
    const membership = this.#store.find('organization_members', `${organizationId}:${userId}`);
    if (!organization || membership?.status !== 'active') return undefined;
    // The dot keeps pairs apart: epochs 1 and 23 give "1.23", while 12 and 3 give "12.3".
    return `${organization.capability_revocation_epoch}.${membership.capability_revocation_epoch}`;
  }
}
