/*
 * Builds small Mach-O and PE images by hand and checks that signing keeps their content digest,
 * while changed code, filled padding and extra bytes do not get through. The second test puts the
 * same PE images into a managed Python folder, loads it, and then breaks it step by step. Its
 * steps share one folder and build on each other, so their order matters.
 */
import { mkdir, symlink, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sha256 } from '../../support/digest.ts';
import { never, scratchFolder } from '../testing/folders.ts';
import { normalizeMachO } from './mach-o.ts';
import { normalizePe } from './pe.ts';
import { loadPythonRuntime } from './python.ts';
import { digestArtifact, type ContentRule } from './verifier.ts';

/** Not a multiple of either format's alignment. */
const UNSIGNED_BYTES = 513;
/**
 * Beyond the headers of both images and below 513, so that the four bytes written here lie in the
 * hashed content.
 */
const CODE_OFFSET = 500;

/** With a padding it is signed as the system's tool does it: one more load command, a longer last segment. */
function machO(padding?: Buffer): Buffer {
  // A signed image is the same 513 bytes, then the padding, then 40 bytes of 9 in the place of a
  // signature.
  const image = Buffer.concat([
    Buffer.alloc(UNSIGNED_BYTES),
    ...(padding ? [padding, Buffer.alloc(40, 9)] : []),
  ]);
  image.write('code', CODE_OFFSET);
  const words = (offset: number, ...values: number[]) =>
    values.forEach((value, index) => image.writeUInt32LE(value, offset + 4 * index));
  // The load commands start at 32. The segment command takes 72 bytes and the signature command
  // 16, hence 88 in total when signed, and the second command starts at 32 + 72 = 104.
  words(0, 0xfeedfacf, 0, 0, 0, padding ? 2 : 1, padding ? 88 : 72);
  words(32, 25, 72);
  image.write('__LINKEDIT', 40);
  // Each 64-bit field is written as a low word and a zero high word. The segment starts at 256 and
  // reaches the end of the image, so unsigned it is 513 - 256 = 257 bytes long.
  words(64, image.length, 0, 256, 0, image.length - 256);
  if (padding) words(104, 29, 16, UNSIGNED_BYTES + padding.length, 40);
  return image;
}

function pe(padding?: Buffer): Buffer {
  const image = Buffer.concat([
    Buffer.alloc(UNSIGNED_BYTES),
    ...(padding ? [padding, Buffer.alloc(40, 9)] : []),
  ]);
  image.write('code', CODE_OFFSET);
  image.write('MZ');
  // The PE header starts at 64, so the optional header starts at 64 + 24 = 88 and its size is
  // stored at 64 + 20 = 84. The 240 bytes are 112 of fixed fields and 16 directories of 8.
  image.writeUInt32LE(64, 60);
  image.write('PE', 64);
  image.writeUInt16LE(240, 84);
  image.writeUInt16LE(0x20b, 88);
  image.writeUInt32LE(16, 88 + 108);
  if (!padding) return image;
  const table = UNSIGNED_BYTES + padding.length;
  // Signing fills in a checksum, the directory entry and one certificate. Its length of 37 is
  // rounded up to 40, which is exactly the size of the table.
  for (const [value, offset] of [
    [0xc0ffee, 88 + 64],
    [table, 88 + 144],
    [40, 88 + 148],
    [37, table],
  ] as const) {
    image.writeUInt32LE(value, offset);
  }
  return image;
}

/**
 * The content size stays 513 for each image, so bytes beyond it never reach the hash and only the
 * layout checks can refuse them.
 */
async function digest(image: Buffer, normalize: ContentRule['normalize']): Promise<string> {
  const filePath = path.join(await scratchFolder(), 'program');
  await writeFile(filePath, image);
  return digestArtifact({ filePath, content: { byteSize: UNSIGNED_BYTES, normalize } }, never);
}

// The gap is the padding up to the format's alignment: 513 + 15 = 528 is a multiple of 16, and 513
// + 7 = 520 a multiple of 8.
test.each([
  ['Mach-O', machO, normalizeMachO, 15],
  ['PE', pe, normalizePe, 7],
])(
  'signing a %s image keeps its digest, and nothing else can be slipped in',
  async (_name, make, normalize, gap) => {
    const unsigned = await digest(make(), normalize);
    expect(await digest(make(Buffer.alloc(gap)), normalize)).toBe(unsigned);

    const patched = make(Buffer.alloc(gap));
    patched.write('evil', CODE_OFFSET);
    expect(await digest(patched, normalize)).not.toBe(unsigned);
    await expect(digest(make(Buffer.alloc(gap, 1)), normalize)).rejects.toThrow(
      'alignment contains non-zero content',
    );
    // Sixteen more zeros keep the alignment, at 544 and 536, so the length of the gap is what is
    // wrong here.
    await expect(digest(make(Buffer.alloc(gap + 16)), normalize)).rejects.toThrow('layout is invalid');
    // The appended bytes lie behind the signature, which then no longer ends with the file.
    await expect(
      digest(Buffer.concat([make(Buffer.alloc(gap)), Buffer.from('evil')]), normalize),
    ).rejects.toThrow('layout is invalid');
    await expect(digest(Buffer.concat([make(), Buffer.from('evil')]), normalize)).rejects.toThrow(
      'is invalid',
    );
    // 600 bytes are more than the content size, so the script is refused for its missing signature
    // and not for being short.
    await expect(digest(Buffer.alloc(600, '#!/bin/sh\n'), normalize)).rejects.toThrow(/^(Mach-O|PE) content/);
  },
);

test('a managed Python is verified where there is one, and its absence elsewhere is no failure', async () => {
  const folder = await scratchFolder();
  const location = {
    manifestsDirectory: folder,
    artifactsDirectory: folder,
    platform: 'windows-x64',
  } as const;
  // No manifest has been written yet, so this also shows that such a platform does not need one.
  expect(await loadPythonRuntime({ ...location, platform: 'darwin-x64' }, never)).toBeUndefined();

  const files = {
    python: 'python/python.exe',
    uv: 'bin/uv.exe',
    uvx: 'bin/uvx.exe',
    library: 'python/python313.dll',
  };
  const put = async (name: string, content: string | Buffer) => {
    await mkdir(path.dirname(path.join(folder, name)), { recursive: true });
    await writeFile(path.join(folder, name), content);
  };
  for (const file of Object.values(files)) await put(`py/${file}`, pe(Buffer.alloc(7)));
  await put('py/office/requirements.txt', 'openpyxl');
  // The files on disk are signed, but the digests are those of the unsigned image. Its checksum
  // and directory entry are zero already, so its plain SHA-256 equals its content digest.
  const pinned = { sha256: sha256(pe()), pe_content: { sha256: sha256(pe()), byteSize: UNSIGNED_BYTES } };
  const manifest = {
    schema_version: 1,
    platform: 'windows-x64',
    python_version: '3.13.17',
    uv_version: '0.11.16',
    directory: 'py',
    executables: Object.fromEntries(
      Object.entries(files).map(([name, file]) => [name, { path: file, ...pinned }]),
    ),
    office_requirements_sha256: sha256('openpyxl'),
  };
  await put('python-runtime-windows-x64.json', JSON.stringify(manifest));
  expect(await loadPythonRuntime(location, never)).toMatchObject({
    python: path.join(folder, 'py', files.python),
  });

  await put('py/office/requirements.txt', 'evil');
  await expect(loadPythonRuntime(location, never)).rejects.toThrow(
    'Packaged Office requirements did not match',
  );
  // The requirements are still altered at this point, but the executables are checked first, so
  // the link is what gets reported. Its target is an intact `uv.exe`, so the link itself is the
  // reason.
  await rm(path.join(folder, 'py', files.uvx));
  await symlink('uv.exe', path.join(folder, 'py', files.uvx));
  await expect(loadPythonRuntime(location, never)).rejects.toThrow('executable is unavailable');
});
