import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';

export function parseColour(text: string): { r: number; g: number; b: number; a: number } {
  const [r = 255, g = 255, b = 255, a = 255] = (text.slice(1).match(/../g) ?? []).map((part) =>
    Number.parseInt(part, 16),
  );
  return { r, g, b, a: a / 255 };
}

/**
 * A browser shows a window at once, and where the page has drawn nothing yet it shows the background of its own start
 * page, which only a theme can change. Writes such a theme and returns its folder.
 */
export async function writeTheme(parent: string, colour: string): Promise<string> {
  const { r, g, b } = parseColour(colour);
  const manifest = {
    manifest_version: 3,
    name: 'Ostrel',
    version: '1',
    theme: { colors: { ntp_background: [r, g, b] } },
  };
  const folder = path.join(parent, `theme-${colour.slice(1)}`);
  await mkdir(folder, { recursive: true });
  await writeFile(path.join(folder, 'manifest.json'), JSON.stringify(manifest));
  return folder;
}
