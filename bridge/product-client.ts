import { MAIL_CALENDAR_METHODS } from '../main/contracts/mail/methods.ts';
import { MEETING_METHODS } from '../main/contracts/meetings/methods.ts';
import type { ProductFailure, ProductResult } from '../main/contracts/product/result.ts';
import type { MethodTable } from '../main/contracts/values/method-tables.ts';
import { RecentMap } from '../main/contracts/values/recent-map.ts';
import { DESKTOP_PRODUCT_SCHEMA_VERSION } from '../main/contracts/product-api/primitives/index.ts';
import { parseProductResult } from '../main/contracts/product-api/envelopes.ts';
import {
  productOperations,
  type ProductOperationName,
  type ProductOperations,
} from '../main/contracts/product-api/operations/index.ts';
import {
  parseDesktopProductRequest,
  type DesktopProductRequest,
  type ProductPayload,
} from '../main/contracts/product-api/requests.ts';
import { DESKTOP_IPC_CHANNELS } from '../main/contracts/ipc/channels.ts';
import { ipcFailure, ipcSuccess, type IpcResult } from '../main/contracts/ipc/envelope.ts';
import { committedRead } from './committed-read.ts';
import { invokeAndValidate, type Messaging, type Parser } from './ipc.ts';

const MAX_COMMANDS = 1_000;
const DIRECTORY_PAGE = 100;
const SELECTOR_ACCOUNT_CHANGED = 'The active account changed. Reload the selector.';

type WireOf<Name extends ProductOperationName> = ReturnType<ProductOperations[Name]['serialize']>;
type ResultOf<Name extends ProductOperationName> = ProductResult<
  ReturnType<ProductOperations[Name]['value']>
>;
/** What the page gets: the result around the value, or the plain value of a "bare" operation. */
export type ProductAnswer<Name extends ProductOperationName> = [ResultOf<Name>] extends [
  ReturnType<ProductOperations[Name]['unserved']>,
]
  ? ProductResult<WireOf<Name>>
  : WireOf<Name>;
export type ProductReply<Name extends ProductOperationName> = Promise<IpcResult<ProductAnswer<Name>>>;

/** The operations that carry calls to a service whose every method has an answer of its own. */
const SERVICE_METHODS = {
  'mailCalendar.invoke': MAIL_CALENDAR_METHODS,
  'meetings.invoke': MEETING_METHODS,
} as const;
type ServiceMethods = typeof SERVICE_METHODS;
type MethodReply<Table extends MethodTable, Method extends keyof Table> = Promise<
  IpcResult<ProductResult<ReturnType<Table[Method]['result']>>>
>;

interface DirectoryItem {
  readonly id: string;
  readonly label: string;
}

/**
 * Sends the page's product requests. A command keeps its identity until it is settled, so that sending it again never
 * does it twice, and no answer for an account that the member has left reaches the page.
 */
export class ProductClient {
  readonly #messaging: Messaging;
  readonly #pending = new RecentMap<string>(MAX_COMMANDS);
  readonly #committed = new RecentMap<ProductFailure>(MAX_COMMANDS);
  /** Their answers came: whoever asks for the same again means it anew. */
  readonly #settled = new RecentMap<true>(MAX_COMMANDS);
  #generation = 0;
  #lastDeparture: Promise<unknown> = Promise.resolve();

  constructor(messaging: Messaging) {
    this.#messaging = messaging;
  }

  /** A form or a click that is repeated on purpose brings an identity of its own. */
  async request<Name extends ProductOperationName>(
    operation: Name,
    payload: ProductPayload<Name>,
    commandId?: string,
  ): ProductReply<Name> {
    const answer = await this.#invoke({
      schemaVersion: DESKTOP_PRODUCT_SCHEMA_VERSION,
      operation,
      payload,
      ...(commandId !== undefined && { commandId }),
    });
    return answer as IpcResult<ProductAnswer<Name>>;
  }

  /** Calls one method of a service; its answer is held to the method's own rules. */
  async callMethod<
    Service extends keyof ServiceMethods,
    Method extends keyof ServiceMethods[Service] & string,
  >(service: Service, method: Method, input: unknown): MethodReply<ServiceMethods[Service], Method> {
    const answer = await this.request(service, { method, input } as never);
    return answer as Awaited<MethodReply<ServiceMethods[Service], Method>>;
  }

  /** Every entry of a directory, page by page, as long as it stays the same account's. */
  async collectDirectory(
    kind: ProductPayload<'directory.list'>['kind'],
  ): Promise<IpcResult<ProductResult<readonly DirectoryItem[]>>> {
    const generation = this.#generation;
    const items: DirectoryItem[] = [];
    const cursors = new Set<string>();
    let scope: string | null = null;
    let cursor: string | null = null;
    do {
      const page: ProductPayload<'directory.list'> = { kind, search: '', cursor, limit: DIRECTORY_PAGE };
      const answer: Awaited<ProductReply<'directory.list'>> = await this.request('directory.list', page);
      if (generation !== this.#generation) {
        return ipcFailure('not-authorized', SELECTOR_ACCOUNT_CHANGED);
      }
      if (!answer.ok) return answer;
      if (!answer.value.ok) return ipcSuccess(answer.value);
      const { organizationId, userId, items: entries, nextCursor } = answer.value.value;
      const pageScope = `${organizationId}:${userId}`;
      if ((scope !== null && scope !== pageScope) || (nextCursor !== null && cursors.has(nextCursor))) {
        return ipcFailure('invalid-response', 'The directory changed. Reload the selector.');
      }
      scope = pageScope;
      items.push(...entries.map(({ id, label }) => ({ id, label })));
      if (nextCursor !== null) cursors.add(nextCursor);
      cursor = nextCursor;
    } while (cursor !== null);
    return ipcSuccess({ ok: true, value: items });
  }

  /** What a member chooses from when a template becomes a task or a workflow. */
  async loadTemplateMaterializationContext(): ProductReply<'library.templates.context'> {
    const generation = this.#generation;
    const context = await this.request('library.templates.context', {});
    if (!context.ok || !context.value.ok) return context;
    const workflows = await this.collectDirectory('workflows');
    if (generation !== this.#generation) return ipcFailure('not-authorized', SELECTOR_ACCOUNT_CHANGED);
    if (!workflows.ok) return workflows;
    if (!workflows.value.ok) return ipcSuccess(workflows.value);
    const { currentUser } = context.value.value;
    return ipcSuccess({
      ok: true,
      value: {
        currentUser,
        organizationMembers: [currentUser],
        targetWorkflows: workflows.value.value.map(({ id, label }) => ({ id, title: label })),
      },
    });
  }

  async #invoke(value: unknown): Promise<IpcResult<unknown>> {
    let request: DesktopProductRequest;
    try {
      request = parseDesktopProductRequest(value);
    } catch {
      return ipcFailure('invalid-request', 'The product request was invalid.');
    }
    if (request.operation.startsWith('auth.') && request.operation !== 'auth.loadState') this.#leaveScope();
    const { isCommand } = productOperations[request.operation];
    const command = (isCommand as (payload: unknown) => boolean)(request.payload);
    const generation = this.#generation;
    const signature = await this.#inCallOrder(command ? digest(JSON.stringify(request)) : null);
    if (generation !== this.#generation) return accountChanged();
    return signature === null ? this.#fenced(this.#send(request)) : this.#command(request, signature);
  }

  /** Digests finish in any order; requests must still leave in the order of their calls. */
  #inCallOrder(signature: Promise<string> | null): Promise<string | null> {
    const departure = this.#lastDeparture.then(() => signature);
    this.#lastDeparture = departure.catch(() => undefined);
    return departure;
  }

  async #command(request: DesktopProductRequest, signature: string): Promise<IpcResult<unknown>> {
    const generation = this.#generation;
    const committed = this.#committed.get(signature);
    if (committed) return this.#readCommitted(request, committed, signature);

    // The page keeps the identity of a draft, also over a restart that has lost the answer.
    const own = this.#settled.get(signature) ? undefined : request.commandId;
    const commandId = this.#pending.get(signature) ?? own ?? crypto.randomUUID();
    this.#pending.touch(signature, commandId);
    const answer = await this.#fenced(this.#send({ ...request, commandId }));
    if (generation !== this.#generation) return answer;
    const result = answer.ok ? (answer.value as ProductResult<unknown>) : null;
    if (result && !result.ok && result.issue === 'saved' && result.commit) {
      this.#committed.touch(signature, result);
    }
    if (result && isSettled(result)) {
      // Another attempt may have begun anew meanwhile: its identity is its own.
      if (this.#pending.get(signature) === commandId) this.#pending.delete(signature);
      if (request.commandId !== undefined) this.#settled.touch(signature, true);
    } else {
      this.#pending.touch(signature, commandId);
    }
    return answer;
  }

  /** The command is done; what is still missing is a look at its item. */
  async #readCommitted(
    request: DesktopProductRequest,
    committed: ProductFailure,
    signature: string,
  ): Promise<IpcResult<unknown>> {
    const read = committed.commit && committedRead(request, committed.commit);
    if (!read) return ipcSuccess(committed);
    const generation = this.#generation;
    const { operation, payload, reduce = (value: unknown) => value } = read;
    const answer = await this.#fenced(
      this.#send(
        parseDesktopProductRequest({ schemaVersion: DESKTOP_PRODUCT_SCHEMA_VERSION, operation, payload }),
        (value) => parseReply(request, reduce(value)),
      ),
    );
    if (generation !== this.#generation) return answer;
    const result = answer.ok ? (answer.value as ProductResult<unknown>) : null;
    if (result?.ok) {
      this.#pending.delete(signature);
      this.#committed.delete(signature);
      return answer;
    }
    const final = result && ['forbidden', 'auth_expired', 'not_found'].includes(result.issue);
    return final ? answer : ipcSuccess(committed);
  }

  #send(request: DesktopProductRequest, parseValue?: Parser<unknown>): Promise<IpcResult<unknown>> {
    const { bare, longest } = productOperations[request.operation];
    const parse = parseValue ?? ((value: unknown) => parseReply(request, value));
    return invokeAndValidate(this.#messaging, DESKTOP_IPC_CHANNELS.productRequest, request, (value) =>
      bare ? parse(value) : parseProductResult(value, parse, longest),
    );
  }

  async #fenced(answer: Promise<IpcResult<unknown>>): Promise<IpcResult<unknown>> {
    const generation = this.#generation;
    const settled = await answer;
    return generation === this.#generation ? settled : accountChanged();
  }

  #leaveScope(): void {
    this.#generation += 1;
    this.#pending.clear();
    this.#settled.clear();
    this.#committed.clear();
  }
}

/** Checks the value of an answer and gives the page its plain form. */
function parseReply(request: DesktopProductRequest, value: unknown): unknown {
  if (request.operation === 'mailCalendar.invoke' || request.operation === 'meetings.invoke') {
    const methods: MethodTable = SERVICE_METHODS[request.operation];
    return methods[request.payload.method]?.result(value);
  }
  const row = productOperations[request.operation];
  return (row.serialize as (value: unknown) => unknown)(row.value(value));
}

function isSettled(result: ProductResult<unknown>): boolean {
  return result.ok || !['offline', 'unavailable', 'saved'].includes(result.issue);
}

function accountChanged(): IpcResult<never> {
  return ipcFailure('not-authorized', 'The active account changed. Reload the item.');
}

async function digest(text: string): Promise<string> {
  const bytes = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return Array.from(new Uint8Array(bytes), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
