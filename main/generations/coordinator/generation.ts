import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { GatewayAuthority } from '../authority/gateway-authority.ts';
import type { OwnedDesktopProductMcpGeneration } from '../product-session.ts';
import type { GatewayRequestRelay } from '../relay/server.ts';
import { assertAuthenticated, readyProjection } from './member.ts';
import type { GenerationServices } from './options.ts';

/** A lease is renewed this long before it ends. */
export const LEASE_SAFETY_WINDOW_MS = 30_000;

/** How the data broker and the product tool server refuse a session that they have forgotten. */
const SESSION_GONE: readonly unknown[] = ['unauthenticated', 'session_inactive'];

interface GenerationParts {
  readonly scope: LocalDataScope;
  /** The engine runtime's number for the activation. */
  readonly number: number;
  readonly fingerprint: string;
  readonly authority: GatewayAuthority;
  readonly relay: GatewayRequestRelay;
  readonly productTools: OwnedDesktopProductMcpGeneration;
  readonly dataSession: { readonly id: string; readonly projectionId: string; readonly expiresAt: number };
  /** Closes all of the above. Never fails. */
  readonly close: () => Promise<void>;
}

/** One run of the engine for one member, with the short-lived sessions that its processes use. */
export class GovernedGeneration {
  readonly scope: LocalDataScope;
  readonly number: number;
  readonly authority: GatewayAuthority;
  readonly relay: GatewayRequestRelay;
  readonly close: () => Promise<void>;
  readonly #services: GenerationServices;
  readonly #fingerprint: string;
  readonly #skillAvailability: number;
  readonly #productTools: OwnedDesktopProductMcpGeneration;
  #dataSession: GenerationParts['dataSession'];
  #leaseLost = false;

  constructor(services: GenerationServices, parts: GenerationParts) {
    this.scope = parts.scope;
    this.number = parts.number;
    this.authority = parts.authority;
    this.relay = parts.relay;
    this.close = parts.close;
    this.#services = services;
    this.#fingerprint = parts.fingerprint;
    this.#skillAvailability = services.catalog.skillAvailabilityRevision(parts.scope);
    this.#productTools = parts.productTools;
    this.#dataSession = parts.dataSession;
  }

  /** False once the engine has stopped or been started again. */
  get isRunning(): boolean {
    const { runtime } = this.#services;
    return runtime.generation === this.number && runtime.snapshot.phase === 'ready';
  }

  /** Milliseconds until the lease is due for renewal. */
  get renewalDueIn(): number {
    const expiry = Math.min(this.#productTools.expiresAtEpochSeconds * 1000, this.#dataSession.expiresAt);
    return expiry - LEASE_SAFETY_WINDOW_MS - this.#services.now();
  }

  get isExpiring(): boolean {
    return this.renewalDueIn <= 0;
  }

  /** A session ran out for good, for instance while the computer slept. Only a new generation gets new ones. */
  get leaseLost(): boolean {
    return this.#leaseLost;
  }

  isStale(fingerprint: string): boolean {
    return (
      this.#leaseLost ||
      fingerprint !== this.#fingerprint ||
      this.#services.catalog.skillAvailabilityRevision(this.scope) !== this.#skillAvailability
    );
  }

  async renewLease(patience: AbortSignal): Promise<void> {
    const { agentData, lifetime: signal } = this.#services;
    const { scope } = this;
    const { id } = this.#dataSession;
    const projection = await readyProjection(this.#services, scope, patience);
    try {
      const expiresAt = await agentData.renewSession({ localSessionId: id, scope, projection, signal });
      this.#dataSession = { id, projectionId: projection.generationId, expiresAt };
      assertAuthenticated(this.#services, scope);
      this.#productTools.renew();
    } catch (error) {
      this.#noteLoss(error);
    }
    assertAuthenticated(this.#services, scope);
  }

  /** Lets agents' commands read the data as it is now. */
  async refreshProjection(): Promise<void> {
    const { agentData, localData, lifetime: signal } = this.#services;
    const { projection } = localData.snapshot;
    const { id, projectionId } = this.#dataSession;
    if (!projection || projection.generationId === projectionId) return;
    try {
      await agentData.refreshSession({ localSessionId: id, scope: this.scope, projection, signal });
      this.#dataSession = { ...this.#dataSession, projectionId: projection.generationId };
    } catch (error) {
      this.#noteLoss(error);
    }
  }

  #noteLoss(error: unknown): void {
    if (!(error instanceof Error && 'code' in error && SESSION_GONE.includes(error.code))) throw error;
    this.#leaseLost = true;
  }
}
