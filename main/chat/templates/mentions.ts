/*
 * Turns mentions in task instructions into lists of skill and connector ids, and reports what was
 * and wasn't recognized. The constructor builds the table of mention texts from the catalogue, and
 * `attach` walks the arguments and adds the ids to each task it finds. On the way it gathers
 * matched and unmatched texts in the instance, which `warnings` then reads, so `attach` has to
 * come first. Since these sets are not cleared, one instance belongs to one command.
 */
import type { TemplateDependencyMentions } from '../../contracts/templates/task-fields.ts';
import type { TemplateToolName } from '../../contracts/templates/tools.ts';
import { fieldsOf, isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';

/**
 * The most ids attached to one task for each kind; the keys also define `Kind`.
 */
const MAX_MENTIONED = { skills: 32, connectors: 64 } as const;
const MAX_KNOWN = 2000;
const MAX_UNMATCHED = 20;
const MAX_WARNING_LENGTH = 1000;

/**
 * The sign must open the text or follow white space, so "and/or" and "name@host" start no mention.
 */
const MENTION_START = /(?<=^|\s)[/@]/g;
/**
 * Tests the one character after a mention. At the end of the text that character is "", which
 * passes.
 */
const MENTION_END = /^[\s.,!?;:)]?$/;
/**
 * The last character can't be a full stop, so "/plan." gives "/plan". "/usr/bin" gives nothing,
 * because a slash may not follow the name.
 */
const MENTION_LIKE = /(?<=^|\s)[/@][A-Za-z\d](?:[\w.-]*[\w-])?(?=$|[\s.,!?;:)])/g;

type Kind = keyof typeof MAX_MENTIONED;
interface Reference {
  readonly id: string;
  readonly kind: Kind;
  readonly text: string;
}

type MentionCatalogue = Pick<
  ResolvedHarnessCatalog,
  'skills' | 'runtimeMcpServers' | 'connectorServerIds' | 'localConnectors'
>;

/** Finds the skills ("/name") and connectors ("@key") that the instructions of one command name. */
export class TemplateMentions {
  /** Longest first, and without the texts that could mean two things. */
  readonly #references: readonly Reference[];
  readonly #known: Readonly<Record<Kind, string[]>>;
  readonly #found = { skills: new Set<string>(), connectors: new Set<string>() };
  readonly #unmatched = new Set<string>();

  constructor({ skills, runtimeMcpServers, connectorServerIds, localConnectors }: MentionCatalogue) {
    const connectors = [
      ...runtimeMcpServers.filter(({ id }) => connectorServerIds.has(id)),
      ...[...(localConnectors?.values() ?? [])].map(({ server }) => server),
    ];
    const references: Reference[] = [
      ...skills
        .filter(({ superseded }) => !superseded)
        .map(({ id, name }) => ({ id, kind: 'skills' as const, text: `/${name}` })),
      ...connectors.map(({ id, serverKey }) => ({ id, kind: 'connectors' as const, text: `@${serverKey}` })),
    ];
    // Two skills named "plan" drop each other, so "/plan" then matches neither and is reported as
    // unmatched. Length order matters for names with spaces: "/plan" would otherwise win over
    // "/plan trip", since a space may end a mention.
    this.#references = [...Map.groupBy(references, ({ text }) => text).values()]
      .flatMap((same) => (same.length === 1 ? same : []))
      .toSorted((left, right) => right.text.length - left.text.length);
    const ids = (items: readonly { readonly id: string }[]) =>
      [...new Set(items.map(({ id }) => id))].slice(0, MAX_KNOWN);
    // These ids come from the full lists, so superseded skills and those with ambiguous names are
    // known although they can't be mentioned.
    this.#known = { skills: ids(skills), connectors: ids(connectors) };
  }

  /** Adds `dependency_mentions` to each task of the backend-form arguments whose instructions are set. */
  attach(tool: TemplateToolName, args: PlainRecord): PlainRecord {
    if (tool !== 'ostrel_templates_workflow_validate') return this.#attach(args);
    const proposal = fieldsOf(args['proposal']);
    return { ...args, proposal: { ...proposal, arguments: this.#attach(fieldsOf(proposal['arguments'])) } };
  }

  warnings(): string[] {
    const saved = [...this.#found.skills, ...this.#found.connectors].join(', ');
    const unmatched = [...this.#unmatched].slice(0, MAX_UNMATCHED).join(', ');
    return [
      saved && `Saved as this template's skills and connectors (they travel with it when shared): ${saved}.`,
      unmatched &&
        `Not a skill or connector available to you, so not saved as one: ${unmatched}. Copy the exact mention from search_capabilities, or ignore this if the text is not meant as one.`,
    ]
      .filter(Boolean)
      .map((warning) => cutWhole(warning, MAX_WARNING_LENGTH));
  }

  /** A command, a node and an operation all hold their task as `definition` or `patch`. */
  #attach(holder: PlainRecord): PlainRecord {
    const { definition, patch } = holder;
    const result = { ...holder };
    if (isPlainRecord(definition) && typeof definition['instructions'] === 'string') {
      result['definition'] = {
        ...definition,
        dependency_mentions: this.#mentionsIn(definition['instructions']),
      };
    }
    // Only a change in before/after form is seen here, so text edits must have been expanded
    // earlier.
    const { after } = fieldsOf(fieldsOf(patch)['instructions']);
    if (isPlainRecord(patch) && typeof after === 'string') {
      result['patch'] = { ...patch, dependency_mentions: { before: null, after: this.#mentionsIn(after) } };
    }
    for (const key of ['nodes', 'operations']) {
      const list = holder[key];
      // Each item is itself a holder, so the same method handles it; a key that is absent stays
      // absent.
      if (Array.isArray(list)) result[key] = list.map((item) => this.#attach(fieldsOf(item)));
    }
    return result;
  }

  #mentionsIn(text: string): TemplateDependencyMentions {
    const matches = new Map<number, Reference>();
    for (const { index } of text.matchAll(MENTION_START)) {
      // The references are sorted longest first, so the first hit is the longest one.
      const reference = this.#references.find(
        (one) => text.startsWith(one.text, index) && MENTION_END.test(text.charAt(index + one.text.length)),
      );
      if (reference) matches.set(index, reference);
    }
    for (const token of text.matchAll(MENTION_LIKE)) {
      // Positions are compared, not texts: for a skill "plan trip" the token is only "/plan", but
      // it starts where the match does and isn't unmatched.
      if (!matches.has(token.index)) this.#unmatched.add(token[0]);
    }
    const ofKind = (kind: Kind) => {
      // Matches are kept in text order, so repeats collapse into the first one and the cap keeps
      // the earliest mentions.
      const mentioned = [...new Set(matches.values())]
        .filter((one) => one.kind === kind)
        .slice(0, MAX_MENTIONED[kind]);
      // Recorded after the cap, so the warning doesn't list a mention that was left out of every
      // task.
      for (const reference of mentioned) this.#found[kind].add(reference.text);
      return { mentioned: mentioned.map(({ id }) => id), known: this.#known[kind] };
    };
    return { skills: ofKind('skills'), connectors: ofKind('connectors') };
  }
}
