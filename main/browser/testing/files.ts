import { writeFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { ACME, TestDevice } from '../../harness-state/testing/device.ts';
import { zip, type Parts } from '../../office/text/testing/packages.ts';

export const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

/** One page with a blue square. */
export const PDF = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R>>endobj
4 0 obj<</Length 27>>stream
0 0 1 rg 50 50 100 100 re f
endstream endobj
trailer<</Root 1 0 R>>`;

/** A workbook of one sheet, unless `more` says otherwise. */
export function workbook(rows: string, more: Parts = {}, alter?: Parameters<typeof zip>[1]): Buffer {
  const parts = {
    '[Content_Types].xml': '<Types/>',
    'xl/workbook.xml': '<workbook><sheets><sheet name="Prices" r:id="a"/></sheets></workbook>',
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
  };
  return zip({ ...parts, ...more }, alter);
}

/** A member's computer with the real registry, and a folder in which an agent works. */
export async function testWorkspace() {
  const device = new TestDevice();
  const resources = device.registry();
  await resources.resolveWorkspace({
    organizationId: ACME,
    workspaceHandleId: await device.workspace('work'),
  });
  /** Writes a file as an agent would, and returns its handle. */
  const write = async (name: string, content: string | Uint8Array) => {
    const file = device.write(`work/${name}`);
    writeFileSync(file, content);
    const found = await resources.resolveOutputAttachment({
      organizationId: ACME,
      uri: pathToFileURL(file).href,
    });
    return found?.attachmentHandleId ?? '';
  };
  return { device, resources, write };
}
