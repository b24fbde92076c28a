/*
 * Reads an OData metadata document in two ways: as a compact model for building tools, and as a
 * description of one entity set. Both paths first check the size, drop comments and CDATA, and
 * require an Edmx root; they then use a SchemaIndex to resolve types. The model path throws on an
 * unusable document, while the description path returns undefined, except that an oversized
 * document throws in both.
 */
import {
  ODATA_KEY_TYPES,
  type EntityKey,
  type ODataFormat,
} from '../../../contracts/connectors/definition-shape.ts';
import { ApiImportError } from '../errors.ts';
import { attribute, edmxRoot, openingTags, withoutCommentsAndCdata } from './markup.ts';
import { SchemaIndex, type EntityType } from './schema-index.ts';

export const MAXIMUM_ODATA_METADATA_CHARACTERS = 20_000_000;
/** The most that the setup can offer. */
const MAX_ENTITY_SETS = 5000;

export interface ODataModel {
  readonly serviceRoot: string;
  readonly format: ODataFormat;
  /** `key` only where a single field can order the set. */
  readonly entitySets: readonly { readonly name: string; readonly key?: EntityKey }[];
  readonly functionImports: readonly string[];
}

/**
 * The length is checked before any scan, so an oversized document costs no parsing.
 */
function metadataText(text: string): string {
  if (text.length > MAXIMUM_ODATA_METADATA_CHARACTERS) throw new ApiImportError('document_too_large');
  return withoutCommentsAndCdata(text);
}

function singleKey(chain: readonly EntityType[]): EntityKey | undefined {
  // The set merges a key field repeated along the chain. Keys A and B leave a second name, and
  // such a set gets no key.
  const [field, second] = new Set(chain.flatMap(({ keys }) => keys.slice(0, 2)));
  if (field === undefined || second !== undefined) return undefined;
  const property = chain.find(({ properties }) => properties.has(field))?.properties.get(field);
  const written = attribute(property ?? '', 'Type');
  // A key whose type is missing or not in the known list is dropped too, leaving the set without
  // key order.
  const type = ODATA_KEY_TYPES.find((known) => known === written);
  return type && { field, type };
}

export function readODataMetadataXml(document: string, serviceRoot: string): ODataModel {
  const text = metadataText(document);
  const root = edmxRoot(text);
  if (root === undefined) throw new ApiImportError('invalid_document');
  // Tags with a missing or empty Name are left out, since the empty array adds nothing to the
  // result.
  const namesOf = (element: string) =>
    openingTags(text, element).flatMap((tag) => attribute(tag, 'Name') || []);
  const names = namesOf('EntitySet');
  const functionImports = namesOf('FunctionImport');
  // A document with functions but no entity sets passes, so the importer can still report those
  // functions as skipped.
  if (names.length + functionImports.length === 0) throw new ApiImportError('invalid_document');
  if (names.length > MAX_ENTITY_SETS) throw new ApiImportError('document_too_large');

  const index = new SchemaIndex(text);
  const entitySets = names.map((name) => {
    const key = singleKey(index.typeChain(name));
    return key ? { name, key } : { name };
  });
  // Versions 4, 4.0 and 4.01 give value; 1.0, 40 or a missing version give verbose.
  const format = /^4(?:\.|$)/.test(attribute(root, 'Version') ?? '') ? 'value' : 'verbose';
  return { serviceRoot, format, entitySets, functionImports };
}

/**
 * Newer documents put the target in Type, where Collection(S.Line) means many of S.Line. Older
 * ones name an association and a role, and the matching end holds the type and a multiplicity of *
 * for many. Without a matching end the type is undefined and many is false.
 */
function linkTarget(navigation: string, index: SchemaIndex): { type: string | undefined; many: boolean } {
  const type = attribute(navigation, 'Type');
  if (type !== undefined) {
    const inner = /^Collection\((.+)\)$/.exec(type)?.[1];
    return { type: inner ?? type, many: inner !== undefined };
  }
  const relationship = attribute(navigation, 'Relationship') ?? '';
  const end = index.associationEnd(relationship, attribute(navigation, 'ToRole') ?? '') ?? '';
  return { type: attribute(end, 'Type'), many: attribute(end, 'Multiplicity') === '*' };
}

/** What an agent is told of one data set. Undefined when the document does not describe it. */
export function describeODataEntitySet(document: string, dataSet: string) {
  const text = metadataText(document);
  if (edmxRoot(text) === undefined) return undefined;
  const index = new SchemaIndex(text);
  const chain = index.typeChain(dataSet);
  if (chain.length === 0) return undefined;

  const fields: { name: string; type: string; nullable?: false }[] = [];
  const links: { name: string; dataSet?: string; many: boolean }[] = [];
  // Shared by fields and links over the whole chain, so the first declaration of a name wins.
  const seen = new Set<string>();
  for (const { properties, navigations } of chain) {
    for (const [name, property] of properties) {
      const type = attribute(property, 'Type');
      // A property without a type is passed over before its name is recorded, so a later
      // declaration in the chain can still supply the field.
      if (type === undefined || seen.has(name)) continue;
      seen.add(name);
      fields.push({ name, type, ...(attribute(property, 'Nullable') === 'false' && { nullable: false }) });
    }
    for (const [name, navigation] of navigations) {
      if (seen.has(name)) continue;
      seen.add(name);
      const { type, many } = linkTarget(navigation, index);
      const target = type && index.entitySetOf(type);
      links.push({ name, ...(target && { dataSet: target }), many });
    }
  }
  // Unlike the model's key, this lists each field of a compound key.
  return { dataSet, key: [...new Set(chain.flatMap(({ keys }) => keys))], fields, links };
}
