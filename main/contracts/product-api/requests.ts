/*
 * Takes in a product request from outside and hands it on only after its size, fields, version,
 * operation and payload have been checked, in that order. The operation's name selects both the
 * size limit and the payload parser from the same table. A desktop request follows the same path
 * with an optional command id around it.
 */
import { isPlainRecord } from '../values/records.ts';
import {
  DESKTOP_PRODUCT_SCHEMA_VERSION,
  ProductContractError,
  assertJsonBound,
  boundedString,
  exactRecord,
  parseEnum,
  parseSchemaVersion,
} from './primitives/index.ts';
import { productOperations, type ProductOperationName, type ProductOperations } from './operations/index.ts';

const MAX_REQUEST_LENGTH = 2 * 1024 * 1024;
/**
 * The lower bound of 8 is enforced only here; the upper bound of 128 is also applied when the
 * string is read.
 */
const COMMAND_ID_PATTERN = /^[A-Za-z0-9_-]{8,128}$/;
const OPERATION_NAMES = Object.keys(productOperations) as readonly ProductOperationName[];

export type ProductPayload<Name extends ProductOperationName> = ReturnType<
  ProductOperations[Name]['payload']
>;
/** A request whose payload its operation's own parser has built. */
export type ProductOperationRequest = {
  /**
   * Builds one variant per operation and then joins them, so checking the operation narrows the
   * payload to the matching type.
   */
  readonly [Name in ProductOperationName]: {
    readonly schemaVersion: typeof DESKTOP_PRODUCT_SCHEMA_VERSION;
    readonly operation: Name;
    readonly payload: ProductPayload<Name>;
  };
}[ProductOperationName];
export type DesktopProductRequest = ProductOperationRequest & {
  /** The identity of a command: a repeated one is carried out once. */
  readonly commandId?: string;
};

export function parseProductOperation(value: unknown): ProductOperationRequest {
  assertLength(value);
  const request = exactRecord(value, ['schemaVersion', 'operation', 'payload']);
  const schemaVersion = parseSchemaVersion(request.schemaVersion);
  const operation = parseEnum(request.operation, OPERATION_NAMES, 'product operation');
  const payload = productOperations[operation].payload(request.payload);
  // The cast is needed because the compiler does not follow that the payload came from the parser
  // of this very operation.
  return { schemaVersion, operation, payload } as ProductOperationRequest;
}

export function parseDesktopProductRequest(value: unknown): DesktopProductRequest {
  assertLength(value);
  const { commandId, ...request } = exactRecord(value, [
    'schemaVersion',
    'operation',
    'payload',
    'commandId',
  ]);
  // The command id has to be taken out first, since the inner parser's list of fields does not
  // include it. The size was already measured with the id included.
  const parsed = parseProductOperation(request);
  return commandId === undefined ? parsed : { ...parsed, commandId: parseCommandId(commandId) };
}

/**
 * Runs before the shape is known, so it reads the operation's name with care: a value that is no
 * plain record, or an unknown name, falls back to the general limit of 2,097,152. An operation's
 * own limit takes precedence, whether it is lower or higher.
 */
function assertLength(value: unknown): void {
  const name = isPlainRecord(value) ? value.operation : undefined;
  const known = OPERATION_NAMES.find((operation) => operation === name);
  const longest = known && productOperations[known].longest;
  assertJsonBound(value, longest ?? MAX_REQUEST_LENGTH, 'Product request');
}

function parseCommandId(value: unknown): string {
  const id = boundedString(value, 'commandId', 128);
  if (!COMMAND_ID_PATTERN.test(id)) throw new ProductContractError('Invalid command identity');
  return id;
}
