/*
 * Turns the text of an OData metadata document into lookups for entity types, entity sets and
 * associations. The constructor collects raw blocks under names qualified by their namespace; a
 * type's members or an association's ends are parsed on first request and then kept. Type and
 * association names pass through `#qualify`, so that an alias and its namespace lead to the same
 * entry, which is why the schemas are read before the entity sets.
 */
import { attribute, blocks, openingTags } from './markup.ts';

/**
 * Bounds the walk up the base types. Ancestors beyond the sixteenth type are left out without an
 * error.
 */
const MAXIMUM_TYPE_DEPTH = 16;

/** What an entity type declares itself, without its ancestors. */
export interface EntityType {
  /**
   * Already qualified, so it can be looked up among the type blocks as it stands.
   */
  readonly base: string | undefined;
  readonly keys: readonly string[];
  /** The attribute text of each member, by name. */
  readonly properties: ReadonlyMap<string, string>;
  readonly navigations: ReadonlyMap<string, string>;
}

/** The attribute text of the first tag for each value of one attribute. */
function tagsBy(body: string, element: string, key: string): Map<string, string> {
  const found = new Map<string, string>();
  for (const tag of openingTags(body, element)) {
    const name = attribute(tag, key);
    if (name !== undefined && !found.has(name)) found.set(name, tag);
  }
  return found;
}

/** The entity types, associations and entity sets of a metadata document. Each is parsed at most once. */
export class SchemaIndex {
  readonly #aliases = new Map<string, string>();
  readonly #typeBlocks = new Map<string, { attributes: string; body: string }>();
  readonly #types = new Map<string, EntityType>();
  readonly #associationBodies = new Map<string, string>();
  readonly #associations = new Map<string, ReadonlyMap<string, string>>();
  readonly #typeOfSet = new Map<string, string>();
  readonly #setOfType = new Map<string, string>();

  constructor(text: string) {
    for (const schema of blocks(text, 'Schema')) {
      const namespace = attribute(schema.attributes, 'Namespace');
      // Types are stored under their namespace, so a schema without one adds no types,
      // associations or alias.
      if (namespace === undefined) continue;
      const alias = attribute(schema.attributes, 'Alias');
      if (alias !== undefined) this.#aliases.set(alias, namespace);
      for (const block of blocks(schema.body, 'EntityType')) {
        const name = attribute(block.attributes, 'Name');
        // A later block of the same qualified name replaces the earlier one, whereas for entity
        // sets the first entry stays.
        if (name !== undefined) this.#typeBlocks.set(`${namespace}.${name}`, block);
      }
      for (const { attributes, body } of blocks(schema.body, 'Association')) {
        const name = attribute(attributes, 'Name');
        if (name !== undefined) this.#associationBodies.set(`${namespace}.${name}`, body);
      }
    }
    // Has to follow the loop above: `#qualify` needs the aliases, and a set in one schema may name
    // a type through the alias of another.
    for (const tag of openingTags(text, 'EntitySet')) {
      const name = attribute(tag, 'Name');
      const written = attribute(tag, 'EntityType');
      if (name === undefined || written === undefined) continue;
      const type = this.#qualify(written);
      if (!this.#typeOfSet.has(name)) this.#typeOfSet.set(name, type);
      // Several sets can share a type; the first in the document is the one that `entitySetOf`
      // returns.
      if (!this.#setOfType.has(type)) this.#setOfType.set(type, name);
    }
  }

  /** An entity set's type with its ancestors, the most basic first. Empty when the set or its type is unknown. */
  typeChain(entitySet: string): EntityType[] {
    const chain: EntityType[] = [];
    let type = this.#type(this.#typeOfSet.get(entitySet));
    // Ends at an unknown base, at the depth limit or when a type recurs. `includes` compares
    // identity, which works because `#type` hands out one cached object per name.
    while (type && chain.length < MAXIMUM_TYPE_DEPTH && !chain.includes(type)) {
      chain.unshift(type);
      type = this.#type(type.base);
    }
    return chain;
  }

  entitySetOf(type: string): string | undefined {
    return this.#setOfType.get(this.#qualify(type));
  }

  /** The attribute text of an association's end. */
  associationEnd(relationship: string, role: string): string | undefined {
    const name = this.#qualify(relationship);
    const ends =
      this.#associations.get(name) ?? tagsBy(this.#associationBodies.get(name) ?? '', 'End', 'Role');
    // An unknown association is kept as an empty map, so its roles give undefined.
    this.#associations.set(name, ends);
    return ends.get(role);
  }

  #qualify(name: string): string {
    // With alias `S` for `Shop.Model`, `S.Order` has its last dot at 1 and becomes
    // `Shop.Model.Order`. A name without a dot or with an unknown prefix comes back unchanged.
    const dot = name.lastIndexOf('.');
    const namespace = dot > 0 ? this.#aliases.get(name.slice(0, dot)) : undefined;
    return namespace === undefined ? name : namespace + name.slice(dot);
  }

  #type(name: string | undefined): EntityType | undefined {
    const block = name === undefined ? undefined : this.#typeBlocks.get(name);
    if (name === undefined || !block) return undefined;
    let type = this.#types.get(name);
    if (!type) {
      const base = attribute(block.attributes, 'BaseType');
      type = {
        base: base && this.#qualify(base),
        keys: [...tagsBy(block.body, 'PropertyRef', 'Name').keys()],
        properties: tagsBy(block.body, 'Property', 'Name'),
        navigations: tagsBy(block.body, 'NavigationProperty', 'Name'),
      };
      this.#types.set(name, type);
    }
    return type;
  }
}
