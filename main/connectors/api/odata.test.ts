/*
 * Runs the OData import from metadata text to tool definitions against one small document made of
 * awkward cases, then against endless ones. The parsed model feeds both the list tools and the
 * shared query tools, and the last step rebuilds a stored definition from them. No request is
 * sent, since the functions under test work on strings and plain objects.
 */
import { expect, test } from 'vitest';
import { importODataMetadata } from './odata/list-tools.ts';
import { describeODataEntitySet, readODataMetadataXml } from './odata/metadata.ts';
import { odataQuerySource, odataQueryTools, replaceODataQueryTools } from './odata/query-tools.ts';

const ROOT = 'https://erp.example/odata';
/**
 * Order and Base name each other as base type, so following base types has to stop at a cycle. The
 * sets in the comment and the CDATA section must not be counted, and Version 1.0 selects the
 * verbose format.
 */
const DOCUMENT = `<?xml version="1.0"?><!-- <EntitySet Name="InComment"/> -->
<edmx:Edmx Version="1.0"><Schema Namespace="Sales.Model" Alias="S">
  <EntityType Name="Base" BaseType="S.Order"><Key><PropertyRef Name="Id"/></Key>
    <Property Name="Id" Type="Edm.Guid" Nullable="false"/></EntityType>
  <EntityType Name='Order' BaseType="S.Base"><Property Name="Id" Type="Edm.String"/>
    <Property Name="A&amp;lt;B" Type="Edm.Decimal"/>
    <NavigationProperty Name="Lines" Relationship="S.Has" ToRole="Line"/>
    <NavigationProperty Name="Lost" Relationship="S.Has" ToRole="Nobody"/>
    <NavigationProperty Name="Parts" Type="Collection(S.Line)"/></EntityType>
  <EntityType Name="Line"><Key><PropertyRef Name="A"/><PropertyRef Name="B"/></Key>
    <Property Name="A" Type="Edm.Int32"/></EntityType>
  <EntityType Name="Size"><Key><PropertyRef Name="Größe"/></Key><Property Name="Größe" Type="Edm.Int32"/></EntityType>
  <Association Name="Has"><End Role="Line" Type="S.Line" Multiplicity="*"/></Association>
  <EntitySet Name="SalesOrders" EntityType="S.Order"/><EntitySet Name="Sales_Orders" EntityType="Sales.Model.Line"/>
  <EntitySet Name="Sizes" EntityType="S.Size"/><EntitySet Name="odd-name" EntityType="S.Line"/>
  <FunctionImport Name="Close"/><![CDATA[<EntitySet Name="InData"/>]]>
</Schema></edmx:Edmx>`;

test('a data set is described through aliases, base types and associations', () => {
  // Both Base and Order declare Id, and the Guid of Base wins over the String of Order. The name
  // with &amp;lt; is decoded once, to &lt;, not a second time to a bracket. Lost has no matching
  // association end, so it keeps its name but gets no data set.
  expect(describeODataEntitySet(DOCUMENT, 'SalesOrders')).toEqual({
    dataSet: 'SalesOrders',
    key: ['Id'],
    fields: [
      { name: 'Id', type: 'Edm.Guid', nullable: false },
      { name: 'A&lt;B', type: 'Edm.Decimal' },
    ],
    links: [
      { name: 'Lines', dataSet: 'Sales_Orders', many: true },
      { name: 'Lost', many: false },
      { name: 'Parts', dataSet: 'Sales_Orders', many: true },
    ],
  });
});

test('what cannot become a tool is skipped, and only a usable single key orders an export', () => {
  const model = readODataMetadataXml(DOCUMENT, ROOT);
  const { candidates, skipped } = importODataMetadata(model);
  // SalesOrders and Sales_Orders both reduce to list_sales_orders, so the second gets a suffix.
  expect([...candidates.values()].map(({ name }) => name)).toEqual([
    'list_sales_orders',
    'list_sales_orders_2',
    'list_sizes',
  ]);
  // One is the set odd-name, the other the function import Close.
  expect(skipped).toBe(2);
  const exporter = odataQueryTools(model, [...candidates.keys()]).find(
    ({ name }) => name === 'export_records',
  );
  // Sales_Orders has two key fields and the key of Sizes has letters outside ASCII, so neither can
  // be read in key order.
  expect(exporter?.response?.pagination?.keyOrder?.keys).toEqual({
    SalesOrders: { field: 'Id', type: 'Edm.Guid' },
  });
});

test('an update replaces the generated tools and keeps those written by hand', () => {
  const model = readODataMetadataXml(DOCUMENT, ROOT);
  const generated = odataQueryTools(model, ['Sizes']);
  const own = importODataMetadata(model).candidates.get('Sizes')!;
  // The retired tool has a name that no new tool takes, so only its list of data sets, equal to
  // that of the generated ones, can mark it for removal.
  const before = {
    formatVersion: 1 as const,
    origins: [],
    authentication: { kind: 'none' as const },
    tools: [own, ...generated, { ...generated[1]!, name: 'retired' }],
  };
  const after = replaceODataQueryTools(before, odataQueryTools(model, ['SalesOrders']));
  expect(after.tools.map(({ name }) => name)).toEqual([...generated.map(({ name }) => name), 'list_sizes']);
  expect(odataQuerySource(after)).toEqual({ serviceRoot: ROOT, dataSets: ['SalesOrders'] });
});

// A scan that started over at each of these would run for hours.
test.for([
  ['comments', () => '<!--'],
  ['tags', () => '<EntitySet '],
  ['closing tags', (index: number) => `<p${index}:Schema Namespace="n">`],
  ['white space', () => '        '],
] as const)('a document without end of %s is refused', ([, part]) => {
  const endless = Array.from({ length: 100_000 }, (_, index) => part(index)).join('');
  // The bare text fails for want of a root element. With Edmx in front it gets past that check and
  // fails because it names no entity set or function.
  for (const document of [endless, `<Edmx>${endless}`]) {
    expect(() => readODataMetadataXml(document, ROOT)).toThrow('invalid_document');
    expect(describeODataEntitySet(document, 'A')).toBeUndefined();
  }
});
