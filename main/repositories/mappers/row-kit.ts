import { nullable, nullish } from '../../contracts/values/field-kit.ts';
import type { Field } from '../../contracts/values/record-reader.ts';
import * as values from '../shared/row-values.ts';

/**
 * How one source reads the common kinds of column. Rows come from the cloud or from the local copy and become the same
 * records; the two differ in how they refuse, and in that stored times stay as the backend wrote them.
 */
export interface RowKit {
  readonly text: Field<string>;
  readonly textOrNull: Field<string | null>;
  /** For columns that older backends do not have. */
  readonly textOrAbsent: Field<string | null>;
  readonly textOrEmpty: Field<string>;
  readonly time: Field<string>;
  readonly timeOrNull: Field<string | null>;
  readonly revision: Field<number>;
  readonly revisionOrNull: Field<number | null>;
  readonly hash: Field<string>;
  readonly hashOrNull: Field<string | null>;
  readonly oneOf: <const Choice>(choices: readonly Choice[]) => Field<Choice>;
}

export const CLOUD_ROW: RowKit = {
  text: values.asText,
  textOrNull: values.asTextOrNull,
  textOrAbsent: nullish(values.asText),
  textOrEmpty: values.emptyForNull,
  time: values.asTimestamp,
  timeOrNull: values.asOptionalTimestamp,
  revision: values.asRevision,
  revisionOrNull: nullable(values.asRevision),
  hash: values.asHash,
  hashOrNull: values.asOptionalHash,
  oneOf: values.oneOf,
};
