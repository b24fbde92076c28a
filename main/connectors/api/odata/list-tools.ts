/*
 * Builds one read-only GET tool per entity set of a parsed OData model. Each set gets a unique
 * tool name, a fixed group of query arguments and the row and next-link pointers of the service's
 * format. The finished tool then has to pass the shared soundness check, or the set is counted as
 * skipped. Names are handed out in document order, so that order decides which of two similar sets
 * gets a suffix.
 */
import { ODATA_NAME, type ApiToolDefinition } from '../../../contracts/connectors/definition-shape.ts';
import { isSoundTool } from '../../../contracts/connectors/definition.ts';
import type { ODataModel } from './metadata.ts';
import { FORMATS, odataService, systemOptions } from './service.ts';

const MAXIMUM_ROWS = 100;
const MAX_NAME_LENGTH = 64;

/**
 * Adds the chosen name to the caller's set, so calls that share one set cannot return the same
 * name twice.
 */
function listToolName(entitySet: string, used: Set<string>): string {
  // A space goes between a lower-case letter or digit and a capital, so SalesOrders gives list,
  // Sales, Orders. A run of capitals stays one word.
  const words = `list ${entitySet}`.replaceAll(/([a-z\d])(?=[A-Z])/g, '$1 ').match(/[A-Za-z\d]+/g) ?? [];
  const base = words.join('_').toLowerCase();
  let name = base.slice(0, MAX_NAME_LENGTH);
  for (let count = 2; used.has(name); count += 1) {
    // The suffix counts towards the limit: with _2 the base is cut to 62 characters, with _10 to
    // 61.
    name = `${base.slice(0, MAX_NAME_LENGTH - `_${count}`.length)}_${count}`;
  }
  used.add(name);
  return name;
}

/** One list tool for each entity set that can have one, and the number of entity sets and functions that cannot. */
export function importODataMetadata({ entitySets, format, functionImports, serviceRoot }: ODataModel) {
  const { origin, basePath } = odataService(serviceRoot);
  const { rows, nextLink } = FORMATS[format];
  const used = new Set<string>();
  // Keyed by the entity set's own name, not the tool name, because callers pass these keys on as
  // data set choices.
  const candidates = new Map<string, ApiToolDefinition>();
  let skipped = functionImports.length;
  for (const { name } of entitySets) {
    // Two containers may declare the same name, but there is only one address for it.
    if (candidates.has(name)) continue;
    const tool: ApiToolDefinition = {
      name: listToolName(name.slice(0, 128), used),
      description:
        `List ${name} records, up to ${MAXIMUM_ROWS} at a time; use skip for more. ` +
        'Use filter, select and orderby with OData syntax.',
      parameters: {
        top: {
          type: 'integer',
          required: true,
          minimum: 1,
          maximum: MAXIMUM_ROWS,
          description: `Number of records to return (1 to ${MAXIMUM_ROWS}).`,
        },
        skip: { type: 'integer', minimum: 0, description: 'Number of records to skip.' },
        filter: { type: 'string', maxLength: 2048, description: 'OData $filter expression.' },
        select: { type: 'string', maxLength: 2048, description: 'Comma-separated fields to return.' },
        orderby: { type: 'string', maxLength: 512, description: 'OData $orderby expression.' },
      },
      operation: {
        kind: 'http_json',
        origin,
        method: 'GET',
        path: `${basePath}/${name}`,
        query: systemOptions('top', 'skip', 'filter', 'select', 'orderby'),
      },
      readOnly: true,
      risk: 'low',
      response: {
        select: rows,
        maxItems: MAXIMUM_ROWS,
        pagination: { kind: 'next_link', nextLinkPointer: nextLink, maxPages: 5, limitArgument: 'top' },
      },
    };
    // The name goes into the path unescaped, so its form is checked as well as the tool. A set
    // refused here has already used up its tool name, which can leave a gap in the suffixes.
    if (ODATA_NAME.test(name) && isSoundTool(tool, origin)) candidates.set(name, tool);
    else skipped += 1;
  }
  return { origin, candidates, skipped };
}
