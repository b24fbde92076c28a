/*
 * Builds the shared query tools for a chosen group of entity sets, and recognises and replaces
 * them in a stored definition. Building checks the choice against the model, then combines common
 * parameters, operations and paging into tool definitions. No separate record of the choice is
 * kept: it is read back from the query tool's data set list and path. The shape produced by the
 * builder and the shape expected by the reader must therefore change together.
 */
import {
  MAXIMUM_EXPORT_PAGES,
  MAXIMUM_FILE_BYTES,
  ODATA_NAME,
  type ApiConnectorDefinition,
  type ApiOperation,
  type ApiPagination,
  type ApiToolDefinition,
} from '../../../contracts/connectors/definition-shape.ts';
import { isSoundTool } from '../../../contracts/connectors/definition.ts';
import { ApiImportError } from '../errors.ts';
import type { ODataModel } from './metadata.ts';
import { ODATA_EXPORT_PAGE_ROWS, ODATA_EXPORT_ROWS, ODATA_QUERY_ROWS, queryTexts } from './query-texts.ts';
import { FORMATS, odataService, systemOptions } from './service.ts';

/**
 * Also the name by which a stored definition is searched for its source, so a new name would leave
 * older definitions unrecognised.
 */
export const QUERY_TOOL = 'query_records';
/**
 * Appended when a tool is built and cut off again when the service root is recovered.
 */
const DATA_SET_PATH = '/{dataSet}';
const ODATA_FILE_PAGES = 50;

const text = (maxLength: number, description: string) =>
  ({ type: 'string', maxLength, description }) as const;

/** Five tools that take the data set as an argument, and so serve hundreds of them. */
export function odataQueryTools(model: ODataModel, chosen: readonly string[]): ApiToolDefinition[] {
  const { origin, basePath } = odataService(model.serviceRoot);
  // Repeated choices collapse into one while the order stays, and that order becomes the enum in
  // each tool.
  const names = new Set(chosen);
  const known = new Set(model.entitySets.map(({ name }) => name));
  // One unknown or badly formed name refuses the whole choice instead of being dropped silently.
  if (![...names].every((name) => known.has(name) && ODATA_NAME.test(name))) {
    throw new ApiImportError('no_operations');
  }

  const format = FORMATS[model.format];
  const texts = queryTexts(model.format);
  const dataSet = {
    type: 'string' as const,
    required: true,
    enum: [...names],
    description: 'The data set (OData entity set) to read.',
  };
  const filter = text(2048, texts.filter);
  const select = text(2048, 'Comma-separated fields to return. Fewer fields make the call faster.');
  const pageToken = text(
    2048,
    'nextPageToken from the previous call, to continue where it stopped. Use each token once.',
  );
  // Later properties win, so the describe tool can replace the path with $metadata while the
  // others keep the data set placeholder.
  const get = (rest: Partial<ApiOperation>): ApiOperation => ({
    kind: 'http_json',
    origin,
    method: 'GET',
    path: basePath + DATA_SET_PATH,
    ...rest,
  });
  // Leaves out the __metadata member, which verbose services add to each record. The extra paging
  // settings come last, so a caller can add a limit, a token argument or a key order.
  const paged = (maxPages: number, rest: Partial<ApiPagination> = {}) => ({
    select: format.rows,
    omit: ['__metadata'],
    pagination: { kind: 'next_link' as const, nextLinkPointer: format.nextLink, maxPages, ...rest },
  });
  const tool = (
    name: Exclude<keyof typeof texts, 'filter'>,
    rest: Pick<ApiToolDefinition, 'operation' | 'output' | 'parameters' | 'response'>,
  ): ApiToolDefinition => ({ name, description: texts[name], readOnly: true, risk: 'low', ...rest });

  // A key whose field has letters outside ASCII cannot stand in a definition; such a set follows next links.
  const keys = model.entitySets.flatMap(({ name, key }) =>
    key && names.has(name) && ODATA_NAME.test(key.field) ? [[name, key] as const] : [],
  );
  // Tells the export how to page by key value: which arguments hold the set and the filter, how to
  // write literals, and which field orders each set. It is attached only when at least one chosen
  // set has a usable key.
  const keyOrder = {
    entitySetArgument: 'dataSet',
    filterArgument: 'filter',
    literals: model.format,
    pageSize: ODATA_EXPORT_PAGE_ROWS,
    keys: Object.fromEntries(keys),
  };

  // The parameter objects are shared between tools, so the download tool copies the filter before
  // making it required. That tool also sends its field argument as $select, which asks the service
  // for that one field and not the whole record.
  const tools = [
    tool('describe_data_set', {
      parameters: { dataSet },
      operation: get({ path: `${basePath}/$metadata` }),
      response: { odataMetadata: { entitySetArgument: 'dataSet' } },
    }),
    tool('count_records', {
      parameters: { dataSet, filter },
      operation: get({ query: systemOptions('filter'), fixedQuery: format.countQuery }),
      response: { select: format.count },
    }),
    tool(QUERY_TOOL, {
      parameters: {
        dataSet,
        filter,
        select,
        orderby: text(512, 'OData $orderby, e.g. Created desc.'),
        top: {
          type: 'integer',
          required: true,
          minimum: 1,
          maximum: ODATA_QUERY_ROWS,
          description: `Number of records to return (1 to ${ODATA_QUERY_ROWS}).`,
        },
        pageToken,
      },
      operation: get({ query: systemOptions('top', 'filter', 'select', 'orderby') }),
      response: {
        ...paged(5, { limitArgument: 'top', pageTokenArgument: 'pageToken' }),
        maxItems: ODATA_QUERY_ROWS,
      },
    }),
    tool('export_records', {
      parameters: { dataSet, filter, select, pageToken },
      operation: get({ query: systemOptions('filter', 'select') }),
      response: paged(MAXIMUM_EXPORT_PAGES, {
        pageTokenArgument: 'pageToken',
        ...(keys.length > 0 && { keyOrder }),
      }),
      output: { kind: 'csv_file', maxRows: ODATA_EXPORT_ROWS },
    }),
    tool('download_file', {
      parameters: {
        dataSet,
        filter: { ...filter, required: true },
        field: {
          ...text(128, "The field whose text holds the file's content, base64-encoded."),
          required: true,
        },
        orderby: text(
          512,
          "OData $orderby that puts the file's parts in order, e.g. Sequence. Leave it out when one record holds " +
            'the whole file.',
        ),
        fileName: {
          ...text(255, 'Name to save the file under, with its extension, e.g. report.pdf.'),
          required: true,
        },
      },
      operation: get({
        query: [
          ...systemOptions('filter'),
          { argument: 'field', name: '$select' },
          ...systemOptions('orderby'),
        ],
      }),
      response: paged(ODATA_FILE_PAGES),
      output: {
        kind: 'base64_file',
        fieldArgument: 'field',
        fileNameArgument: 'fileName',
        maxBytes: MAXIMUM_FILE_BYTES,
      },
    }),
  ];
  // This also bounds the number of data sets.
  if (!tools.every((each) => isSoundTool(each, origin))) throw new ApiImportError('no_operations');
  // The result is the full group or an error, so a definition does not end up with only some of
  // these tools.
  return tools;
}

/**
 * Tools made for a single entity set have no such parameter and give undefined here.
 */
function dataSetChoices({ parameters: { dataSet } }: ApiToolDefinition): string[] | undefined {
  return dataSet?.type === 'string' ? dataSet.enum : undefined;
}

/** What a stored definition's shared query tools were built from; undefined when it has none. */
export function odataQuerySource({ tools }: ApiConnectorDefinition) {
  const query = tools.find(({ name }) => name === QUERY_TOOL);
  const dataSets = query && dataSetChoices(query);
  if (!query || !dataSets) return undefined;
  const { origin, path } = query.operation;
  // The name alone proves little, since a tool written by hand could use it. The row pointer must
  // also be that of a known format, and the path must end in the data set placeholder.
  const readsRows = Object.values(FORMATS).some(({ rows }) => rows === query.response?.select);
  if (!readsRows || !path.endsWith(DATA_SET_PATH)) return undefined;
  // With the path /odata/{dataSet} this gives the origin followed by /odata, the root the tools
  // were built from.
  return { serviceRoot: origin + path.slice(0, -DATA_SET_PATH.length), dataSets };
}

/** Tools that somebody wrote by hand stay, unless a new one takes their name. */
export function replaceODataQueryTools(
  definition: ApiConnectorDefinition,
  tools: readonly ApiToolDefinition[],
): ApiConnectorDefinition {
  const current = odataQuerySource(definition)?.dataSets;
  // A tool counts as generated when its data set list equals that of the query tool, in the same
  // order and whatever its name. Without the check for undefined, a definition that has no query
  // tools would lose its hand-written ones, because two missing lists compare as equal.
  const isGenerated = (tool: ApiToolDefinition) =>
    current !== undefined && JSON.stringify(dataSetChoices(tool)) === JSON.stringify(current);
  // A kept tool with the name of a new one would leave two tools under one name.
  const taken = new Set(tools.map(({ name }) => name));
  const kept = definition.tools.filter((tool) => !isGenerated(tool) && !taken.has(tool.name));
  // New tools come first and kept ones follow in their old order. The stored definition itself is
  // not changed, and its other settings, such as authentication, carry over.
  return { ...definition, tools: [...tools, ...kept] };
}
