/*
 * Carries product requests from a window to the product and pushes the product's own news back. A
 * request is parsed, tied to an abort controller that ends with its page or with closing, and
 * dispatched inside diagnostics and sign-in recovery. People requests are also registered by page
 * and request id, so that a later cancel can find them and their number stays bounded. Closing
 * aborts what is pending but leaves each call to settle and clean up by itself.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { ProductApplication } from '../../contracts/product-api/application.ts';
import {
  MAX_MISSED_COPY_NOTICES,
  parseProjectCopyNotice,
  type ProjectCopyNotice,
} from '../../contracts/workspaces/project-copy-notice.ts';
import { parseWorkspaceRecoverySnapshot } from '../../contracts/workspaces/recovery.ts';
import { productCancelled, productOk } from '../../contracts/product/result.ts';
import { diagnoseProductRequest } from '../../support/request-diagnostics.ts';
import type { Page, Sender } from '../../../platform/ports.ts';
import { InvalidProductResponseError } from '../failure-map.ts';
import { dispatchDesktopProductRequest } from '../../contracts/product-api/dispatch.ts';
import {
  parseAchievementUnlockedEvent,
  ProductContractError,
} from '../../contracts/product-api/primitives/index.ts';
import { parseProjectMoveProgress } from '../../contracts/product-api/projects/moves.ts';
import {
  parseDesktopProductRequest,
  type DesktopProductRequest,
} from '../../contracts/product-api/requests.ts';
import { parseRuntimeHealth } from '../../contracts/product-api/system/runtime-health.ts';
import { parseUpdaterView } from '../../contracts/product-api/system/updater.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import { ipcSuccess } from '../../contracts/ipc/envelope.ts';
import { parseGetBootstrapRequest } from '../../contracts/ipc/desktop-requests.ts';
import { parseTaskLaunchNotice } from '../../contracts/ipc/task-launch-notice.ts';
import type { WindowChannels } from './channels.ts';
import { onDocumentEnd } from './documents.ts';

/**
 * Counts the searches and resolves of all pages together, not of each page.
 */
const MAX_PEOPLE_REQUESTS = 32;

/** Holds the cloud calls of a member's action while their sign-in is being renewed. */
export interface SignInRecovery {
  withInteractiveAuthRecovery<Result>(operation: () => Promise<Result>): Promise<Result>;
  subscribeInteractiveAuthRecovery(listener: (recovering: boolean) => void): () => void;
  cancelInteractiveAuthRecovery(): void;
}

interface ProductHandlerOptions {
  readonly product: ProductApplication;
  readonly recovery: SignInRecovery;
  readonly record: RecordDiagnostic;
}

/** No later pass names the same files again, so those of which no window was told wait for the next one. */
function serveCopyNotices(channels: WindowChannels, product: ProductApplication): void {
  const missed: ProjectCopyNotice[] = [];
  // Bound because the method is taken off its object and would otherwise be called without its
  // receiver.
  const source = product.subscribeProjectCopyNotices.bind(product);
  channels.followChecked(CHANNELS.productProjectCopyNotice, parseProjectCopyNotice, source, (notice) => {
    missed.push(notice);
    // Drops the oldest notices beyond the limit. With a limit of 3, a length of 4 removes one; a
    // length of 2 gives -1, which splice treats as zero, so nothing goes.
    missed.splice(0, missed.length - MAX_MISSED_COPY_NOTICES);
  });
  // Emptying the list and answering with what it held is one step, so each missed notice is handed
  // out once and a second request finds only newer ones.
  channels.serve(CHANNELS.productMissedCopyNotices, parseGetBootstrapRequest, () => missed.splice(0));
}

/** What the product tells the window unasked. */
const PUSHES = [
  [CHANNELS.productRuntimeChanged, 'subscribeRuntime', parseRuntimeHealth],
  [CHANNELS.productUpdaterChanged, 'subscribeUpdater', parseUpdaterView],
  [CHANNELS.workspaceRecoveryChanged, 'subscribeWorkspaceRecovery', parseWorkspaceRecoverySnapshot],
  [CHANNELS.productTaskLaunchNotice, 'subscribeTaskLaunchNotices', parseTaskLaunchNotice],
  [CHANNELS.productProjectMoveProgress, 'subscribeProjectMoveProgress', parseProjectMoveProgress],
  [CHANNELS.productAchievementUnlocked, 'subscribeAchievementUnlocked', parseAchievementUnlockedEvent],
  [CHANNELS.productAchievementsChanged, 'subscribeAchievements', null],
] as const;

/**
 * The road of every product operation. A request ends with the page that sent it, and once the channel has closed,
 * whatever was not saved is answered as cancelled.
 */
export class ProductHandlers {
  readonly #options: ProductHandlerOptions;
  /**
   * Controllers of the requests still under way, whatever their operation, so that closing can
   * reach them.
   */
  readonly #pending = new Set<AbortController>();
  /**
   * The part of the pending requests that a page can cancel by id, under the keys that peopleKey
   * builds.
   */
  readonly #people = new Map<string, AbortController>();
  #closed = false;

  constructor(options: ProductHandlerOptions) {
    this.#options = options;
  }

  open(channels: WindowChannels): void {
    const { product, recovery } = this.#options;
    channels.handle(CHANNELS.productRequest, async (request, sender) =>
      ipcSuccess(await this.#serve(parseDesktopProductRequest(request), sender)),
    );
    channels.handlePlainly(CHANNELS.authRecoveryCancel, () => {
      recovery.cancelInteractiveAuthRecovery();
      return ipcSuccess(null);
    });
    channels.follow<boolean>(CHANNELS.authRecoveryChanged, (listener) =>
      recovery.subscribeInteractiveAuthRecovery(listener),
    );
    for (const [channel, subscription, parse] of PUSHES) {
      const source = product[subscription].bind(product);
      // Rows with a parser go through the checked path; the row with null passes its news on as it
      // comes.
      if (parse) channels.followChecked<unknown>(channel, parse, source);
      else channels.follow(channel, source);
    }
    serveCopyNotices(channels, product);
  }

  /**
   * The flag is set before the aborts, so answers that settle because of them are already judged
   * as coming after closing. Clearing both collections early does no harm, since deleting a
   * missing entry in the later cleanup has no effect.
   */
  close(): void {
    this.#closed = true;
    for (const lifetime of this.#pending) lifetime.abort();
    this.#pending.clear();
    this.#people.clear();
  }

  async #serve(request: DesktopProductRequest, { page }: Sender): Promise<unknown> {
    const key = peopleKey(request, page);
    // A cancel only aborts. The entry stays until the search itself settles, so its id is not free
    // at once. An id that is unknown or already finished is answered with success too.
    if (request.operation === 'people.cancel') {
      if (key !== null) this.#people.get(key)?.abort();
      return productOk(null);
    }
    // Refuses a repeated id as well as a full map. Nothing is registered yet, so a refusal leaves
    // nothing to clean up, and no await lies between this check and the registration, so two
    // requests cannot both take the last place.
    if (key !== null && (this.#people.has(key) || this.#people.size >= MAX_PEOPLE_REQUESTS)) {
      throw new ProductContractError('Too many pending people requests.');
    }
    const lifetime = new AbortController();
    this.#pending.add(lifetime);
    if (key !== null) this.#people.set(key, lifetime);
    const endFollowing = onDocumentEnd(page, () => lifetime.abort());
    try {
      const answer = await this.#dispatch(request, lifetime.signal);
      // Only closing rewrites an answer. After a cancel or the end of a page, the product's own
      // answer is passed on.
      return this.#closed && isUnsavedProductFailure(answer) ? productCancelled() : answer;
    } finally {
      this.#pending.delete(lifetime);
      // The entry goes only if it still belongs to this request; another controller under the same
      // key must stay cancellable.
      if (key !== null && this.#people.get(key) === lifetime) this.#people.delete(key);
      endFollowing();
    }
  }

  #dispatch(request: DesktopProductRequest, signal: AbortSignal): Promise<unknown> {
    const { product, record, recovery } = this.#options;
    // Diagnostics lie outside the recovery, so one request is one diagnosed operation however the
    // recovery runs the inner call.
    return diagnoseProductRequest(request.operation, record, () =>
      recovery.withInteractiveAuthRecovery(async () => {
        try {
          return await dispatchDesktopProductRequest(product, request, signal);
        } catch (error) {
          // The request was read already, so the contract was broken by the answer.
          if (error instanceof ProductContractError) throw new InvalidProductResponseError({ cause: error });
          throw error;
        }
      }),
    );
  }
}

/** A member's search is known by its page and the name that the page gave it. */
function peopleKey({ operation, payload }: DesktopProductRequest, page: Page): string | null {
  switch (operation) {
    case 'people.search':
    case 'people.resolve':
    case 'people.cancel':
      // Request 0 of page 2 becomes 2:0, which does not collide with 1:0 of page 1.
      return `${page.id}:${payload.requestId}`;
    default:
      return null;
  }
}

/**
 * Goes by the shape of the answer, whose type is unknown. An ok of false with the issue 'offline'
 * gives true; the issue 'saved', a success, a failure without an issue and null all give false.
 */
function isUnsavedProductFailure(answer: unknown): boolean {
  if (typeof answer !== 'object' || answer === null) return false;
  const { ok, issue } = answer as { readonly ok?: unknown; readonly issue?: unknown };
  return ok === false && issue !== undefined && issue !== 'saved';
}
