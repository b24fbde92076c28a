/**
 * Holds the sales data in memory as four entity sets, computed once when the module loads and
 * without randomness, so that the same query finds the same rows in every run. Int64 fields hold
 * bigints and DateTime fields hold Dates, which is what the filter's literals are compared with.
 */
export type Value = string | number | bigint | Date | null;
export type Row = Readonly<Record<string, Value>>;

export interface DataSet {
  readonly type: string;
  readonly key: readonly string[];
  readonly fields: Readonly<Record<string, string>>;
  readonly rows: readonly Row[];
}

/**
 * One name holds an apostrophe, which a filter must write doubled.
 */
const CUSTOMERS = ['Bakery Lund', 'Café Aurora', 'Harbour Hotel', "O'Neil & Daughters", 'Station Kiosk'];
/** Far beyond what a double can count. */
const FIRST_ORDER = 4_611_686_018_427_387_001n;
const DAY = 86_400_000;

/**
 * Index 1 gives Café Aurora, Delivered, 40 + 37 + 0.5 = 77.5, 2 January 2026 and the note "=1+1".
 * The dates start over after 300 orders.
 */
const orders = Array.from({ length: 1234 }, (_, index) => ({
  Id: FIRST_ORDER + BigInt(index),
  Customer: CUSTOMERS[index % CUSTOMERS.length] ?? null,
  Status: index % 4 === 0 ? 'Open' : 'Delivered',
  Total: 40 + ((index * 37) % 900) + 0.5,
  Created: new Date(Date.UTC(2026, 0, 1) + (index % 300) * DAY),
  Note: index === 1 ? '=1+1' : index % 50 === 0 ? 'Ring twice, "back door"' : null,
}));

/**
 * Cut after 30 characters in the Documents set. That is no multiple of four, so the parts must be
 * joined in the order of Sequence before decoding, and the rows stand in the opposite order.
 */
const terms = Buffer.from('Terms of delivery\n\nWe deliver on weekdays before nine.\n').toString('base64');

export const DATA_SETS: ReadonlyMap<string, DataSet> = new Map<string, DataSet>([
  [
    'Customers',
    {
      type: 'Customer',
      key: ['Name'],
      fields: { Name: 'String', Discount: 'Int32' },
      rows: CUSTOMERS.map((name, index) => ({ Name: name, Discount: index * 2 })),
    },
  ],
  [
    'Orders',
    {
      type: 'Order',
      key: ['Id'],
      fields: {
        Id: 'Int64',
        Customer: 'String',
        Status: 'String',
        Total: 'Double',
        Created: 'DateTime',
        Note: 'String',
      },
      rows: orders,
    },
  ],
  [
    'OrderLines',
    {
      type: 'OrderLine',
      key: ['OrderId', 'Position'],
      fields: { OrderId: 'Int64', Position: 'Int32', Quantity: 'Int32' },
      rows: orders
        .slice(0, 125)
        .flatMap(({ Id }, index) =>
          [1, 2].map((Position) => ({ OrderId: Id, Position, Quantity: 1 + (index % 9) })),
        ),
    },
  ],
  [
    'Documents',
    {
      type: 'DocumentPart',
      key: ['Name', 'Sequence'],
      fields: { Name: 'String', Sequence: 'Int32', Content: 'String' },
      rows: [
        { Name: 'terms', Sequence: 2, Content: terms.slice(30) },
        { Name: 'terms', Sequence: 1, Content: terms.slice(0, 30) },
      ],
    },
  ],
]);
