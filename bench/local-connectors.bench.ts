import { odataQueryTools } from '../main/connectors/api/odata/query-tools.ts';
import { practiceRoutes } from '../main/connectors/local/network/routes.ts';
import { readServiceModel, typedLogin } from '../main/connectors/local/setup/service.ts';
import { apiBinding, Computer, newSecret } from '../main/connectors/local/testing/computer.ts';
import { SERVICE_ADDRESSES } from '../standins/services/addresses.ts';
import { startServices } from '../standins/services/services.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

/**
 * One measured run is this many calls, one after another, on both sides.
 */
const CALLS = 20;
const TOP = 50;

async function repeat(call: () => Promise<unknown>): Promise<void> {
  for (let count = 0; count < CALLS; count += 1) await call();
}

/** The whole call, from the encrypted login on disk to the agent's text, against a fetch that parses the same page. */
async function preparePage(address: string): Promise<Prepared> {
  const token = newSecret();
  const services = await startServices(token);
  const computer = new Computer(practiceRoutes(services.port));
  const profile = { kind: 'bearer' } as const;
  // This login serves only to read the service model; the measured calls use the credentials saved
  // further down.
  const login = typedLogin(profile, { ...profile, token });
  const model = await readServiceModel(
    computer.sessions.open('setup'),
    address,
    login,
    new AbortController().signal,
  );
  const sales = apiBinding(odataQueryTools(model, ['Orders']), profile);
  // Saved under the id of the bound server, and before the first query, which needs them.
  await computer.engine.saveCredentials(computer.scope, sales.server.id, { kind: 'token', token });
  const values = { dataSet: 'Orders', top: TOP };
  // Asking once before measuring proves that the tool really returns 50 items; a short or empty
  // page would make the comparison meaningless.
  if ((await computer.ask(sales, 'query_records', values)).items.length !== TOP)
    throw new Error('The page is short.');

  // Only the path of the service address is kept. Host and port become the local server, and
  // `$top=50` asks for as many records as the tool does.
  const bare = `http://127.0.0.1:${services.port}${new URL(address).pathname}/Orders?$top=${TOP}`;
  return {
    plain: () =>
      repeat(async () => (await fetch(bare, { headers: { authorization: `Bearer ${token}` } })).json()),
    ours: () => repeat(() => computer.execute(sales, 'query_records', values)),
    async end() {
      // The computer goes first, while the services it talks to are still up.
      computer[Symbol.dispose]();
      await services.close();
    },
  };
}

export const rows: readonly Row[] = [
  {
    name: 'API connector: a page of OData 2',
    limit: 1.5,
    prepare: () => preparePage(SERVICE_ADDRESSES.odata2),
  },
  {
    name: 'API connector: a page of OData 4',
    limit: 1.5,
    prepare: () => preparePage(SERVICE_ADDRESSES.odata4),
  },
];
