export {
  absentAs,
  optional,
  type Field,
  type Reader,
  type RecordOf,
} from '../../../contracts/values/record-reader.ts';
export * from './answers.ts';
export * from './distinct.ts';
export * from './enumerations.ts';
export * from './fields.ts';
export * from './identifiers.ts';
export * from './json-values.ts';
export * from './lists.ts';
export * from './locations.ts';
export * from './numbers.ts';
export * from './optional-fields.ts';
export * from './pages.ts';
export * from './records.ts';
export * from './refusal.ts';
export * from './text.ts';
export * from './times.ts';
