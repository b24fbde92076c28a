// The media parser's libraries load WebAssembly, native code and data by path, so they travel as files.
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { ROOT } from './tool.ts';

const CODE = /\.(?:[cm]?js|node)$/;

/** What each package needs at run time, beside its manifest and licences. */
const LIBRARIES: Readonly<Record<string, RegExp>> = {
  'pdfjs-dist':
    /^legacy\/build\/pdf(?:\.worker|\.renderer)?\.mjs$|^(?:cmaps|iccs|standard_fonts)\/|^wasm\/(?!quickjs)/,
  '@napi-rs/canvas': CODE,
  [`@napi-rs/canvas-linux-${process.arch}-gnu`]: CODE,
  'tesseract.js': /^src\/.*\.js$/,
  'tesseract.js-core': /^tesseract-core[a-z-]*\.(?:js|wasm)$/,
  '@tesseract.js-data/eng': /^4\.0\.0_best_int\//,
  'bmp-js': CODE,
  'is-url': CODE,
  'regenerator-runtime': CODE,
  'wasm-feature-detect': CODE,
};

export const isMediaLibrary = (id: string) =>
  Object.keys(LIBRARIES).some((name) => id === name || id.startsWith(`${name}/`));

/** By path below the workers' folder. */
export function mediaLibraryFiles(): Record<string, Buffer> {
  const files = Object.entries(LIBRARIES).flatMap(([name, needed]) => {
    const folder = path.join(ROOT, 'node_modules', name);
    return readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((file) => needed.test(file) || /^(?:package\.json|LICENSE.*)$/.test(file))
      .toSorted()
      .map((file) => [`node_modules/${name}/${file}`, readFileSync(path.join(folder, file))] as const);
  });
  return Object.fromEntries(files);
}
