/*
 * Gives repository tests two ways to get answers: a real transport signed in to a local backend,
 * and a scripted one that needs no backend. The scripted one hands out its replies strictly in the
 * order given, whichever method asks, so a test must list them in the order of the calls.
 */
import type { Backend } from '../../../standins/backend/main.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { FetchCloudTransport, type CloudTransport, type SelectRequest } from '../../cloud/transport.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

/** The real transport, for a seeded member of the local backend. */
export async function signedInTransport(backend: Backend, member = 0) {
  const email = backend.members[member]?.email ?? '';
  const desktop = await Desktop.signedIn(backend, email.split('@')[0] ?? '');
  const { body: user } = await desktop.call('GET', '/auth/v1/user');
  const transport = new FetchCloudTransport({
    supabaseUrl: backend.origin,
    publishableKey: backend.publishableKey,
    // Reads the token on each request, so a token that the desktop replaces later is picked up.
    getAccessToken: async () => desktop.token ?? null,
  });
  return { transport, desktop, userId: String(user.id), organizationId: await desktop.organizationId() };
}

type Reply = unknown;

/** Answers from a list of replies and keeps what it was asked. A reply that is an error is thrown. */
export class TableTransport implements CloudTransport {
  readonly calls: { readonly name: string; readonly input: any }[] = [];
  readonly #replies: Reply[];

  constructor(...replies: readonly Reply[]) {
    // Copied because answering removes replies from the front of the list.
    this.#replies = [...replies];
  }

  async select(request: SelectRequest): Promise<readonly PlainRecord[]> {
    return this.#answer(request.table, request) as readonly PlainRecord[];
  }

  async rpc(procedure: string, input: PlainRecord): Promise<unknown> {
    // The round trip through JSON records the input as it would travel: keys with undefined
    // disappear, and later changes by the caller do not reach the record.
    return this.#answer(procedure, JSON.parse(JSON.stringify(input)));
  }

  async auth(): Promise<never> {
    throw new Error('Repositories do not sign in.');
  }

  #answer(name: string, input: unknown): unknown {
    // Recorded before the reply is chosen, so a call that ends in an error still shows up in
    // `calls`.
    this.calls.push({ name, input });
    if (this.#replies.length === 0) throw new Error(`No reply is left for ${name}.`);
    const reply = this.#replies.shift();
    if (reply instanceof Error) throw reply;
    return reply;
  }
}
