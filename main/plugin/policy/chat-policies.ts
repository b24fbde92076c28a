import { isDeepStrictEqual } from 'node:util';
import { SessionTemporaryDirectorySchema, type SessionTemporaryDirectory } from '../../governance/bridge.ts';
import { OstrelToolPolicy, type ToolPolicyOptions } from '../../governance/policy.ts';
import type { RequestCapability } from '../bridge/client.ts';

/** The tool policy of one folder, and for each chat in it one that knows the chat's temporary folder. */
export class ChatPolicies {
  readonly base: OstrelToolPolicy;
  readonly #options: ToolPolicyOptions;
  readonly #request: RequestCapability | undefined;
  readonly #chats = new Map<string, { sessionFiles: SessionTemporaryDirectory; policy: OstrelToolPolicy }>();

  /** Without `request` no chat has a temporary folder. */
  constructor(options: ToolPolicyOptions, request: RequestCapability | undefined) {
    this.base = new OstrelToolPolicy(options);
    this.#options = options;
    this.#request = request;
  }

  /** Asks the main process every time, so a chat that has lost its access touches no more files. */
  async of(sessionId: string): Promise<OstrelToolPolicy> {
    if (!this.#request) return this.base;
    const sessionFiles = SessionTemporaryDirectorySchema.parse(
      await this.#request({ action: 'session.files', sessionId }),
    );
    const known = this.#chats.get(sessionId);
    if (known && isDeepStrictEqual(known.sessionFiles, sessionFiles)) return known.policy;
    known?.policy.clearSession();
    const policy = new OstrelToolPolicy({ ...this.#options, sessionFiles });
    this.#chats.set(sessionId, { sessionFiles, policy });
    return policy;
  }

  /** Cancels what one chat, or every chat, is waiting for. */
  clear(sessionId?: string): void {
    this.base.clearSession(sessionId);
    for (const [id, { policy }] of this.#chats) {
      if (sessionId !== undefined && id !== sessionId) continue;
      policy.clearSession();
      this.#chats.delete(id);
    }
  }
}
