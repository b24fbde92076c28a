/*
 * Writes the XML that describes the entity sets to a client, derived from the same data sets that
 * answer the queries, so the two cannot drift apart. Both versions share one layout and differ in
 * namespaces, version number and the name of the date type.
 */
import { DATA_SETS, type DataSet } from './data.ts';
import type { Version } from './filter.ts';

function entityType({ type, key, fields }: DataSet, version: Version): string {
  const properties = Object.entries(fields).map(([name, kind]) => {
    // OData 4 has no Edm.DateTime.
    const edmType = kind === 'DateTime' && version === 4 ? 'DateTimeOffset' : kind;
    // Key fields identify a row and may not be null; other fields stay nullable by default.
    return `<Property Name="${name}" Type="Edm.${edmType}"${key.includes(name) ? ' Nullable="false"' : ''}/>`;
  });
  const references = key.map((name) => `<PropertyRef Name="${name}"/>`);
  return `<EntityType Name="${type}"><Key>${references.join('')}</Key>${properties.join('')}</EntityType>`;
}

export function metadataDocument(version: Version): string {
  const [edmx, edm] =
    version === 4
      ? ['http://docs.oasis-open.org/odata/ns/edmx', 'http://docs.oasis-open.org/odata/ns/edm']
      : ['http://schemas.microsoft.com/ado/2007/06/edmx', 'http://schemas.microsoft.com/ado/2008/09/edm'];
  // The prefix must equal the schema's Namespace below, or the sets would point to types that do
  // not exist.
  const sets = [...DATA_SETS].map(
    ([name, { type }]) => `<EntitySet Name="${name}" EntityType="Sales.${type}"/>`,
  );
  return `<?xml version="1.0" encoding="utf-8"?>
<edmx:Edmx Version="${version === 4 ? '4.0' : '1.0'}" xmlns:edmx="${edmx}">
<edmx:DataServices><Schema Namespace="Sales" xmlns="${edm}">
${[...DATA_SETS.values()].map((dataSet) => entityType(dataSet, version)).join('\n')}
<EntityContainer Name="Sales">${sets.join('')}</EntityContainer>
</Schema></edmx:DataServices></edmx:Edmx>`;
}
