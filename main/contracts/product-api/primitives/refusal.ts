import type { WindowErrorName } from '../../ipc/error-names.ts';
import { channelFields } from '../../values/channel-fields.ts';
import type { Contract } from '../../values/record-reader.ts';
import { isOptionalProductField } from './optional-fields.ts';

/** Raised at the first value that breaks the product contract. Its message is for the log, never for the window. */
export class ProductContractError extends Error {
  override readonly name = 'ProductContractError' satisfies WindowErrorName;
}

export const product: Contract = {
  refusal: (message) => new ProductContractError(message),
  mayLack: isOptionalProductField,
};

export const {
  boolean: parseBoolean,
  choice: parseEnum,
  digest: parseContentHash,
  integer,
  oneOf,
  parseId,
  possiblyEmptyString,
} = channelFields(product);
