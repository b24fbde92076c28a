// The built-in search tool and its ranking.
import { isPlainRecord, isWholeNumberWithin } from '../../../contracts/values/records.ts';
import { once } from '../../../support/once.ts';
import { jsonSchemaOf, propertyTexts, Validator } from './schema.ts';
import { type Namespace, Tool } from './tools.ts';
import { isIdentifier, typeText } from './type-text.ts';

const DEFAULT_SEARCH_LIMIT = 10;

export interface SearchEntry {
  readonly path: string;
  readonly description: string;
  /**
   * A function, so that the type text is rendered for the entries a search returns and not for the
   * whole index.
   */
  readonly signature: () => string;
  readonly pathWords: readonly string[];
  readonly searchText: string;
}

interface SearchInput {
  readonly query?: string;
  readonly namespace?: string;
  readonly limit?: number;
  readonly offset?: number;
}

export function toolExpression(path: string): string {
  // 'mail.send-all' becomes tools.mail["send-all"], which is valid program text.
  const members = path
    .split('.')
    .map((name) => (isIdentifier(name) ? `.${name}` : `[${JSON.stringify(name)}]`));
  return `tools${members.join('')}`;
}

/**
 * 'sendMail2Go' gives send, mail2 and go. Characters outside a-z and digits separate words.
 */
function tokenize(text: string): string[] {
  return (
    text
      .replaceAll(/([a-z\d])([A-Z])/g, '$1 $2')
      .toLowerCase()
      .match(/[a-z\d]+/g) ?? []
  );
}

function termForms(word: string): string[] {
  // 'boxes' gives boxes, box and boxe, since either ending may be the plural. The length check
  // leaves at least two letters, so 'is' stays whole.
  const endings = ['es', 's'].filter((ending) => word.endsWith(ending) && word.length > ending.length + 1);
  return [word, ...endings.map((ending) => word.slice(0, -ending.length))];
}

export function toSearchEntry(
  path: string,
  { options }: Tool,
  namespaces: readonly Namespace[],
): SearchEntry {
  const { description, output } = options;
  const input = jsonSchemaOf(options.input);
  const groups = namespaces.flatMap((namespace) => namespace.description ?? []);
  return {
    path,
    description,
    signature: once(() => {
      // An input that renders as {} has no fields to show, so the signature has an empty parameter
      // list.
      const parameter = typeText(input, false) === '{}' ? '' : typeText(input, true);
      return `${toolExpression(path)}(${parameter}): Promise<${output ? typeText(jsonSchemaOf(output), true) : 'void'}>`;
    }),
    pathWords: tokenize(path),
    searchText: [path, description, ...groups, ...propertyTexts(input)].join('\n').toLowerCase(),
  };
}

function scoreOf(entry: SearchEntry, forms: readonly string[]): number {
  const path = entry.path.toLowerCase();
  const description = entry.description.toLowerCase();
  // An amount counts once per term, however many of its forms match. For 'send' against the path
  // mail.send, the path alone earns 20 + 12 + 8 + 2 = 42, and a description with the word adds 4.
  const points = (amount: number, holds: (form: string) => boolean) => (forms.some(holds) ? amount : 0);
  return (
    points(20, (form) => path === form || path.endsWith(`.${form}`)) +
    points(12, (form) => entry.pathWords.includes(form)) +
    points(8, (form) => path.includes(form)) +
    points(4, (form) => description.includes(form)) +
    points(2, (form) => entry.searchText.includes(form))
  );
}

/** Entries of equal score keep their order. */
export function rank(entries: readonly SearchEntry[], query: string): SearchEntry[] {
  const terms = tokenize(query).map(termForms);
  return entries
    .map((entry) => ({ entry, score: terms.reduce((sum, forms) => sum + scoreOf(entry, forms), 0) }))
    .filter(({ score }) => score > 0 || terms.length === 0)
    .sort((left, right) => right.score - left.score)
    .map(({ entry }) => entry);
}

function within(index: readonly SearchEntry[], namespace: string | undefined): readonly SearchEntry[] {
  if (namespace === undefined) return index;
  // If some path really starts with 'tools.', the prefix is part of the name and must not be
  // stripped.
  const rootIsName = index.some(({ path }) => path.startsWith('tools.'));
  if (namespace === 'tools' && !rootIsName) return index;
  const name = rootIsName ? namespace : namespace.replace(/^tools\./, '');
  // The added dot keeps 'mail' from matching 'mailbox.open'.
  return index.filter(({ path }) => path === name || path.startsWith(`${name}.`));
}

function search(index: readonly SearchEntry[], input: SearchInput) {
  const { query = '', namespace, limit = DEFAULT_SEARCH_LIMIT, offset = 0 } = input;
  const entries = within(index, namespace);
  const wanted = query.trim();
  // An exact path, with or without the tools prefix, or the printed expression gives that one tool
  // and skips the ranking.
  const exact = entries.find(
    ({ path }) => path === wanted.replace(/^tools\./, '') || toolExpression(path) === wanted,
  );
  const ranked = exact ? [exact] : rank(entries, query);
  // Slicing comes first, so signatures are rendered for this page alone.
  const items = ranked.slice(offset, offset + limit).map(({ path, description, signature }) => ({
    path: toolExpression(path),
    description,
    signature: signature(),
  }));
  // With 25 matches and a limit of 10, offset 0 leaves 15 and next is offset 10; offset 20 leaves
  // 0 and next is null. An offset past the end would go negative without the max.
  const remaining = Math.max(0, ranked.length - offset - items.length);
  return { items, remaining, next: remaining > 0 ? { offset: offset + items.length } : null };
}

// By hand, because a schema library would take a third of the runner's start.
function decodeSearchInput(input: unknown): SearchInput {
  if (!isPlainRecord(input)) throw new Error('Expected an object such as { query: "mail" }.');
  for (const name of ['query', 'namespace']) {
    if (input[name] !== undefined && typeof input[name] !== 'string')
      throw new Error(`Expected "${name}" to be a string.`);
  }
  for (const [name, least] of Object.entries({ limit: 1, offset: 0 })) {
    if (input[name] !== undefined && !isWholeNumberWithin(input[name], least, Infinity)) {
      throw new Error(`Expected "${name}" to be a whole number of at least ${least}.`);
    }
  }
  // Keys other than these four pass through unchecked, and search does not read them.
  return input;
}

/**
 * The index is asked for at each search, not when the tool is made. The empty output schema still
 * counts as one; without it decodeOutput would drop the result.
 */
export function makeSearchTool(index: () => readonly SearchEntry[]): Tool {
  return new Tool({
    description: 'Search available tools',
    input: new Validator({ type: 'object' }, decodeSearchInput),
    output: {},
    execute: (input) => search(index(), input as SearchInput),
  });
}
