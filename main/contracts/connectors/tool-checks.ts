import {
  declaredQueryNames,
  PATH_PLACEHOLDER,
  queryEntries,
  type ApiKeyOrder,
  type ApiParameter,
  type ApiToolDefinition,
} from './definition-shape.ts';

export type Report = (code: string, ...path: (string | number)[]) => void;

const MAXIMUM_PARAMETERS = 32;
/** For answers that reach the model; a read into a file may take more. */
const MAXIMUM_PAGES = 10;

const SECRET_LIKE_NAME = /auth|bearer|cookie|credential|passw|secret|session|signature|token|api[-_]?key/i;
/** The catalogue refuses to store a definition with such a key anywhere in it. */
const DATABASE_SECRET_KEY =
  /^(?:api_key|authorization|credential|password|pkce_verifier|private_key|secret|token)$|_(?:password|secret|token|value)$/i;

export function isSecretName(name: string): boolean {
  return SECRET_LIKE_NAME.test(name) || DATABASE_SECRET_KEY.test(name);
}

/** A tool's parameters, and which of them the checks have seen in use so far. */
class Parameters {
  readonly #declared: ReadonlyMap<string, ApiParameter>;
  readonly #used = new Set<string>();

  constructor({ parameters }: ApiToolDefinition) {
    this.#declared = new Map(Object.entries(parameters));
  }

  get(name: string): ApiParameter | undefined {
    return this.#declared.get(name);
  }

  isRequiredString(name: string): boolean {
    const parameter = this.get(name);
    return parameter?.type === 'string' && parameter.required === true;
  }

  isUsed(name: string): boolean {
    return this.#used.has(name);
  }

  /** Returns true for the first use. */
  use(name: string): boolean {
    const isFirst = !this.#used.has(name);
    this.#used.add(name);
    return isFirst;
  }
}

/** The order of the issues matters: the setup shows the first. */
export function checkTool(tool: ApiToolDefinition, origins: ReadonlySet<string>, report: Report): void {
  const { operation } = tool;
  const parameters = new Parameters(tool);
  const declared = Object.entries(tool.parameters);
  if (declared.length > MAXIMUM_PARAMETERS) report('too_many_parameters', 'parameters');
  if (!origins.has(operation.origin)) report('origin_not_declared', 'operation', 'origin');
  if (tool.readOnly && operation.method !== 'GET') report('read_only_requires_get', 'readOnly');
  checkPath(operation.path, parameters, (code) => report(code, 'operation', 'path'));
  checkQuery(tool, parameters, report);
  for (const [name] of declared) {
    if (DATABASE_SECRET_KEY.test(name)) report('secret_like_name', 'parameters', name);
  }
  checkBody(tool, parameters, (code) => report(code, 'operation', 'bodyArgument'));
  checkConsumedArguments(tool, parameters, report);
  for (const [name] of declared) {
    if (!parameters.isUsed(name)) report('parameter_unused', 'parameters', name);
  }
  for (const [name, parameter] of declared) {
    if (parameter.type !== 'integer' && parameter.type !== 'number') continue;
    const { minimum = -Infinity, maximum = Infinity } = parameter;
    if (minimum > maximum) report('invalid_range', 'parameters', name);
  }
  checkPagination(tool, parameters, report);
  checkOutput(tool, report);
}

function checkPath(path: string, parameters: Parameters, report: Report): void {
  if (!/^\/(?!\/)[^?#\\\0- \x7f]*$/.test(path)) report('invalid_path');
  const fixed = path.replaceAll(PATH_PLACEHOLDER, '');
  if (/[{}]/.test(fixed)) report('invalid_path_placeholder');
  if (fixed.split('/').some((segment) => /^(?:\.|%2e){1,2}$/i.test(segment))) report('invalid_path');
  for (const name of placeholders(path)) {
    if (!parameters.isRequiredString(name)) report('path_argument_must_be_required_string');
    parameters.use(name);
  }
}

function placeholders(path: string): string[] {
  return Array.from(path.matchAll(PATH_PLACEHOLDER), ([, name = '']) => name);
}

function checkQuery({ operation }: ApiToolDefinition, parameters: Parameters, report: Report): void {
  const fixedNames = Object.keys(operation.fixedQuery ?? {});
  const taken = new Set(fixedNames);
  queryEntries(operation).forEach(({ argument, name }, index) => {
    const type = parameters.get(argument)?.type ?? 'json';
    if (type === 'json') report('query_argument_must_be_scalar', 'operation', 'query', index);
    if (taken.has(name)) report('duplicate_query_name', 'operation', 'query', index);
    taken.add(name);
    parameters.use(argument);
  });
  for (const name of fixedNames.filter(isSecretName))
    report('secret_like_name', 'operation', 'fixedQuery', name);
}

function checkBody({ operation }: ApiToolDefinition, parameters: Parameters, report: Report): void {
  const { bodyArgument, method } = operation;
  if (bodyArgument === undefined) return;
  if (method === 'GET' || method === 'DELETE') report('body_requires_post_put_or_patch');
  if (!parameters.get(bodyArgument)) report('body_argument_not_declared');
  parameters.use(bodyArgument);
}

/** The arguments that steer how the answer is read. */
function checkConsumedArguments(tool: ApiToolDefinition, parameters: Parameters, report: Report): void {
  const { operation, output, readOnly } = tool;
  const { odataMetadata, ...shape } = tool.response ?? {};
  if (odataMetadata) {
    const name = odataMetadata.entitySetArgument;
    const isOwnArgument = parameters.use(name) && parameters.isRequiredString(name);
    const readsMetadata = readOnly && operation.method === 'GET' && operation.path.endsWith('/$metadata');
    if (!isOwnArgument || !readsMetadata || output || Object.keys(shape).length > 0) {
      report('odata_metadata_invalid', 'response', 'odataMetadata');
    }
  }
  const token = shape.pagination?.pageTokenArgument;
  if (token !== undefined && !(parameters.use(token) && parameters.get(token)?.type === 'string')) {
    report('page_token_not_string', 'response', 'pagination', 'pageTokenArgument');
  }
  if (output?.kind !== 'base64_file') return;
  const { fieldArgument, fileNameArgument } = output;
  if (!parameters.isUsed(fieldArgument) || !parameters.isRequiredString(fieldArgument)) {
    report('file_field_invalid', 'output', 'fieldArgument');
  }
  if (!parameters.use(fileNameArgument) || !parameters.isRequiredString(fileNameArgument)) {
    report('file_name_invalid', 'output', 'fileNameArgument');
  }
}

function checkPagination(tool: ApiToolDefinition, parameters: Parameters, report: Report): void {
  const { pagination, select } = tool.response ?? {};
  if (!pagination) return;
  const here: Report = (code, ...path) => report(code, 'response', 'pagination', ...path);
  const { keyOrder, limitArgument, maxPages } = pagination;
  if (tool.operation.method !== 'GET') here('pagination_requires_get');
  if (select === undefined) report('pagination_requires_select', 'response', 'select');
  if (limitArgument !== undefined && parameters.get(limitArgument)?.type !== 'integer') {
    here('pagination_limit_not_integer', 'limitArgument');
  }
  if (maxPages > MAXIMUM_PAGES && !tool.output) here('pagination_too_long', 'maxPages');
  if (keyOrder) checkKeyOrder(tool, keyOrder, parameters, (code, ...path) => here(code, 'keyOrder', ...path));
}

function checkKeyOrder(
  { operation, response }: ApiToolDefinition,
  { entitySetArgument, filterArgument, keys }: ApiKeyOrder,
  parameters: Parameters,
  report: Report,
): void {
  const entitySet = parameters.get(entitySetArgument);
  const choices = entitySet?.type === 'string' ? entitySet.enum : undefined;
  const { path } = operation;
  if (!choices || placeholders(path).length !== 1 || !path.endsWith(`/{${entitySetArgument}}`)) {
    report('key_order_entity_set_invalid', 'entitySetArgument');
  }
  if (queryEntries(operation).findLast(({ argument }) => argument === filterArgument)?.name !== '$filter') {
    report('key_order_filter_invalid', 'filterArgument');
  }
  const declared = declaredQueryNames(operation);
  if (['$orderby', '$skip', '$skiptoken', '$top'].some((name) => declared.has(name))) {
    report('key_order_query_conflict');
  }
  if (response?.pagination?.pageTokenArgument === undefined) report('key_order_requires_page_token');
  for (const name of Object.keys(keys)) {
    if (!choices?.includes(name)) report('key_order_unknown_entity_set', 'keys', name);
  }
}

function checkOutput({ operation, output, readOnly, response }: ApiToolDefinition, report: Report): void {
  if (!output) return;
  const pagination = response?.pagination;
  if (!readOnly || operation.method !== 'GET' || !pagination)
    report('csv_output_requires_paged_read', 'output');
  const readsInParts = pagination?.pageTokenArgument ?? pagination?.limitArgument ?? pagination?.keyOrder;
  if (output.kind === 'base64_file' && readsInParts)
    report('file_output_reads_whole', 'response', 'pagination');
}
