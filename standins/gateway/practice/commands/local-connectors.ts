/*
 * Queries and exports records and handles stock through connectors that are known only by name.
 * Every command goes through one generator, which searches for the connector, loads it, calls a
 * single tool and lets the command word the answer. Failed calls end it early, through the shared
 * script wrapper.
 */
import { fieldsOf, recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import type { PracticeCommand } from '../command.ts';
import { list } from '../product-command.ts';
import { savedFiles, scriptCommand, type Script } from './connectors.ts';

/** An organization names its own connectors, so this finds one by its name, loads it, and calls one tool. */
function* callConnector(
  name: string,
  tool: string,
  input: PlainRecord,
  report: (answer: PlainRecord) => string,
): Script {
  const { capabilities } = yield { tool: 'search_capabilities', input: { query: name } };
  // The search can return other capabilities and similar names, so only a connector with exactly
  // this name counts, whatever the case.
  const found = recordsOf(capabilities).find(
    (entry) => entry['type'] === 'connector' && String(entry['name']).toLowerCase() === name.toLowerCase(),
  );
  if (!found) return `I found no connector called “${name}”.`;
  // The id comes from the search, and the connector's tool is called only once this load has
  // succeeded.
  yield { tool: 'load_capabilities', input: { ids: [found['id']] } };
  // The tool's prefix is built from the name: “Green Coffee” and `query_records` give
  // `green-coffee_query_records`.
  return report(yield { tool: `${name.toLowerCase().replaceAll(' ', '-')}_${tool}`, input });
}

/**
 * Optional; without it no filter is sent. The group before it is lazy, so the connector's name
 * ends where ` where ` begins.
 */
const WHERE = String.raw`(?:\s+where\s+(.+?))?`;
/**
 * Empty values, zero and false are left out of the line.
 */
const line = (row: PlainRecord) => Object.values(row).filter(Boolean).map(String).join(', ');
/**
 * Both the stock question and the reservation end with this sentence, so both read `article` and
 * `inStock` from the answer.
 */
const stock = ({ article, inStock }: PlainRecord) =>
  `There are ${String(inStock)} of ${String(article)} in stock.`;

export const LOCAL_CONNECTOR_COMMANDS: readonly PracticeCommand[] = [
  scriptCommand(
    'query DATASET in CONNECTOR where FILTER',
    String.raw`query (\w+) in (.+?)${WHERE}`,
    (dataSet = '', name = '', filter = '') =>
      callConnector(name, 'query_records', { dataSet, top: 5, ...(filter && { filter }) }, ({ items }) =>
        list(recordsOf(items).map(line), 'No record matches.'),
      ),
  ),
  scriptCommand(
    'export DATASET from CONNECTOR where FILTER',
    String.raw`export (\w+) from (.+?)${WHERE}`,
    (dataSet = '', name = '', filter = '') =>
      callConnector(name, 'export_records', { dataSet, ...(filter && { filter }) }, (answer) => {
        // An export can stop short of all records, and the sentence then says “the first”.
        const { complete, rows } = fieldsOf(answer['export']);
        return `I exported ${complete ? 'all' : 'the first'} ${String(rows)} records.${savedFiles(answer)}`;
      }),
  ),
  scriptCommand('stock of ARTICLE', String.raw`stock of (.+?)`, (article = '') =>
    callConnector('Warehouse', 'stock_level', { article }, stock),
  ),
  scriptCommand('reserve COUNT ARTICLE', String.raw`reserve (\d+) (.+?)`, (count = '', article = '') =>
    callConnector('Warehouse', 'reserve_stock', { article, count: Number(count) }, stock),
  ),
];
