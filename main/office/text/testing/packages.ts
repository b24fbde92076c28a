// Small Office packages for tests. Prefixes are left out where the readers ignore them.
import { crc32, deflateRawSync } from 'node:zlib';

export type Parts = Readonly<Record<string, string | Buffer>>;

function record(
  signature: number,
  bytes: number,
  fields: readonly (readonly [at: number, width: number, value: number])[],
) {
  const buffer = Buffer.alloc(bytes);
  buffer.writeUInt32LE(signature);
  for (const [at, width, value] of fields) buffer.writeUIntLE(value, at, width);
  return buffer;
}

/** `alter` may change each central directory record before it is written. */
export function zip(parts: Parts, alter?: (central: Buffer, name: string) => unknown): Buffer {
  const [files, directory]: [Buffer[], Buffer[]] = [[], []];
  let offset = 0;
  for (const [name, given] of Object.entries(parts)) {
    const [nameBytes, content] = [Buffer.from(name), Buffer.from(given)];
    const data = deflateRawSync(content, { level: 1 });
    const shared = (at: number) =>
      [
        [at, 2, 8],
        [at + 6, 4, crc32(content)],
        [at + 10, 4, data.length],
        [at + 14, 4, content.length],
        [at + 18, 2, nameBytes.length],
      ] as const;
    const central = record(0x02014b50, 46, [...shared(10), [42, 4, offset]]);
    alter?.(central, name);
    files.push(record(0x04034b50, 30, shared(8)), nameBytes, data);
    directory.push(central, nameBytes);
    offset += 30 + nameBytes.length + data.length;
  }
  const [list, count] = [Buffer.concat(directory), directory.length / 2];
  return Buffer.concat([
    ...files,
    list,
    record(0x06054b50, 22, [
      [8, 2, count],
      [10, 2, count],
      [12, 4, list.length],
      [16, 4, offset],
    ]),
  ]);
}

/** The ids are "r0", "r1" and so on. */
export function related(...targets: readonly (readonly [type: string, target: string])[]): string {
  const list = targets.map(
    ([type, target], index) => `<Relationship Id="r${index}" Type="x/${type}" Target="${target}"/>`,
  );
  return `<Relationships>${list.join('')}</Relationships>`;
}

const main = (content: string) => ({
  '_rels/.rels': related(['officeDocument', '/o/main.xml']),
  'o/main.xml': content,
});

export function wordParts(body: string, { styles = '', comments = '' } = {}): Parts {
  return {
    ...main(`<w:document><w:body>${body}</w:body></w:document>`),
    'o/_rels/main.xml.rels': related(['styles', 'my%20styles.xml'], ['comments', '../comments.xml']),
    'o/My Styles.xml': `<w:styles>${styles}</w:styles>`,
    'comments.xml': `<w:comments>${comments}</w:comments>`,
  };
}

/** `sheets` refers to the rows as "r0" and to a chart sheet as "r1". */
export function workbookParts(
  rows: string,
  { strings = '', styles = '', sheets = '<sheet name="S" r:id="r0"/>', more = '' } = {},
): Parts {
  return {
    ...main(`<workbook>${more}<sheets>${sheets}</sheets></workbook>`),
    'o/_rels/main.xml.rels': related(
      ['worksheet', 's.xml'],
      ['chartsheet', 's.xml'],
      ['sharedStrings', 't.xml'],
      ['styles', 'f.xml'],
    ),
    'o/s.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
    'o/t.xml': `<sst>${strings}</sst>`,
    'o/f.xml': `<styleSheet>${styles}</styleSheet>`,
  };
}

/** The slide is the second of two; the first one's part is missing. */
export function deckParts(shapes: string, { layout = '', master = '', notes = '', show = '1' } = {}): Parts {
  return {
    ...main(
      '<presentation><sldIdLst><sldId id="9" r:id="r0"/><sldId id="8" r:id="r1"/></sldIdLst></presentation>',
    ),
    'o/_rels/main.xml.rels': related(['slide', 'gone.xml'], ['slide', 's.xml']),
    'o/s.xml': `<sld show="${show}"><spTree>${shapes}</spTree></sld>`,
    'o/_rels/s.xml.rels': related(['slideLayout', 'l.xml'], ['notesSlide', 'n.xml']),
    'o/l.xml': `<sldLayout><spTree>${layout}</spTree></sldLayout>`,
    'o/_rels/l.xml.rels': related(['slideMaster', 'm.xml']),
    'o/m.xml': `<sldMaster><txStyles>${master}</txStyles></sldMaster>`,
    'o/n.xml': `<notes><spTree>${notes}</spTree></notes>`,
  };
}
