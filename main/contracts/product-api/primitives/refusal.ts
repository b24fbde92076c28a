import { sharedFields, type Contract } from '../../values/record-reader.ts';
import { isOptionalProductField } from './optional-fields.ts';

/** Raised at the first value that breaks the product contract. Its message is for the log, never for the window. */
export class ProductContractError extends Error {
  override readonly name = 'ProductContractError';
}

export const product: Contract = { Refusal: ProductContractError, mayLack: isOptionalProductField };

export const { parseEnum, parseId, possiblyEmptyString } = sharedFields(product);
