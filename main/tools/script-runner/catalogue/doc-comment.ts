// The comment above a field of a signature, from its schema's description and constraints.
import { jsonSize } from '../../../contracts/values/text.ts';
import { additionalSchema, type JsonSchema } from './schema.ts';

const LINE_WIDTH = 120;
/** What opens and closes a comment of one line. */
const COMMENT_MARKS = 7;
const BOUNDS = [
  'minimum',
  'maximum',
  'exclusiveMinimum',
  'exclusiveMaximum',
  'multipleOf',
  'minLength',
  'maxLength',
];

/**
 * With an indent of 2, a line of up to 111 characters fits, as 2 + 111 + 7 is 120.
 */
const fits = (width: number, line: string) => width + line.length + COMMENT_MARKS <= LINE_WIDTH;

function docTags(schema: JsonSchema): string[] {
  // A constraint is printed only if its value has the expected type, so a malformed one is left
  // out.
  const tag = (type: string) => (name: string) =>
    typeof schema[name] === type ? [`@${name} ${String(schema[name])}`] : [];
  return [
    ...(schema['deprecated'] === true ? ['@deprecated'] : []),
    ...(jsonSize(schema['default']) < Infinity ? [`@default ${JSON.stringify(schema['default'])}`] : []),
    ...tag('string')('format'),
    ...(schema.type === 'integer' ? ['@integer'] : []),
    ...BOUNDS.flatMap(tag('number')),
    ...tag('string')('pattern'),
    ...['minItems', 'maxItems'].flatMap(tag('number')),
    ...(schema['uniqueItems'] === true ? ['@uniqueItems true'] : []),
  ];
}

function docLines(schema: JsonSchema, width: number): string[] {
  const summary = docTags(schema).join(' ');
  const { description } = schema;
  const all = typeof description === 'string' ? description.split('\n').map((line) => line.trimEnd()) : [];
  // Drops blank lines at both ends and keeps those between. If no line has text, both searches
  // give -1 and the slice from 0 to 0 is empty.
  const lines = all.slice(Math.max(0, all.findIndex(Boolean)), all.findLastIndex(Boolean) + 1);
  if (summary === '') return lines;
  // Ends the description with exactly one full stop before the tags. The text is used only if
  // there is one line, so a missing `lines[0]` does not reach the output.
  const inline = `${lines[0]?.replace(/\.?$/, '.')} ${summary}`;
  return lines.length === 1 && !summary.includes('\n') && fits(width, inline)
    ? [inline]
    : [...lines, ...summary.split('\n')];
}

function labelled(label: string, schema: JsonSchema | undefined, indent: string): string[] {
  // The 2 stands for the colon and space after the label, which share the first line with the
  // text.
  const lines = schema ? docLines(schema, indent.length + label.length + 2) : [];
  // Further lines are indented by two spaces under the label, while blank ones stay empty so that
  // `jsdoc` prints a bare ` *`.
  return lines.map((line, index) => (index === 0 ? `${label}: ${line}` : line && `  ${line}`));
}

/** Empty, or whole lines with their line feeds. */
export function jsdoc(schema: JsonSchema, indent: string): string {
  // `type` may be one name, a list of names or absent; `flat` makes a list of each.
  const types = [schema.type].flat();
  const isObject = types.includes('object') || schema.properties !== undefined;
  const valueLabel = Object.keys(schema.properties ?? {}).length > 0 ? 'Each additional value' : 'Each value';
  const lines = [
    ...docLines(schema, indent.length),
    ...labelled('Each item', types.includes('array') ? schema.items : undefined, indent),
    ...labelled(valueLabel, isObject ? additionalSchema(schema) : undefined, indent),
  ].map((line) => line.replaceAll('*/', '* /'));
  const [first, second] = lines;
  if (first === undefined) return '';
  // A single line that is too wide still becomes a block, and is not wrapped.
  if (second === undefined && fits(indent.length, first)) return `${indent}/** ${first} */\n`;
  return ['/**', ...lines.map((line) => (line ? ` * ${line}` : ' *')), ' */']
    .map((line) => `${indent}${line}\n`)
    .join('');
}
