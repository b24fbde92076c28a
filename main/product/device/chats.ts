import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessApprovalRequest } from '../../contracts/harness/approvals.ts';
import type { ChatCatalog } from '../../contracts/product-api/chat/catalogue.ts';
import { productOk, type ProductResult } from '../../contracts/product/result.ts';
import type { CloudProductContext } from '../context/context.ts';

interface ApprovalTextRequest {
  readonly sessionId: string;
  readonly approvalId: string;
  readonly locale: string;
}

/** What the agents' side knows of a member's chats. */
export interface ChatFacts {
  loadCatalog(scope: LocalDataScope): Promise<ChatCatalog>;
  listPendingApprovals(scope: LocalDataScope, sessionId: string): Promise<readonly HarnessApprovalRequest[]>;
  /** Null when no text could be written; the card then shows the action alone. */
  describeApproval(
    scope: () => Promise<LocalDataScope>,
    request: ApprovalTextRequest,
  ): Promise<string | null>;
}

/** The models, skills and connectors of the member's chats, and the approvals that wait in them. */
export class MemberChatsService {
  readonly #context: CloudProductContext;
  readonly #facts: ChatFacts;

  constructor(context: CloudProductContext, facts: ChatFacts) {
    this.#context = context;
    this.#facts = facts;
  }

  loadChatCatalog(): Promise<ProductResult<ChatCatalog>> {
    return this.#context.run(async () => this.#facts.loadCatalog(await this.#scope()));
  }

  listPendingApprovals(sessionId: string): Promise<ProductResult<readonly HarnessApprovalRequest[]>> {
    return this.#context.run(async () => this.#facts.listPendingApprovals(await this.#scope(), sessionId));
  }

  async describeApproval(request: ApprovalTextRequest): Promise<ProductResult<string | null>> {
    const result = await this.#context.run(() => this.#facts.describeApproval(() => this.#scope(), request));
    return result.ok ? result : productOk(null);
  }

  async #scope(): Promise<LocalDataScope> {
    return (await this.#context.active()).scope;
  }
}
