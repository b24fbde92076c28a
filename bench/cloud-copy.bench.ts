/*
 * Measures two costs of copying a project from the cloud. A pass over unchanged files is set
 * against replaying the same listings and walking the copied folder, which is about the least such
 * a pass can do. A large download is set against a small one by the number that a separate program
 * prints. Both work in a scratch folder of their own, which `end` removes.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { lstat, mkdtemp, readdir, realpath, rm, stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { ProjectCopyState } from '../main/projects/cloud/copy-state.ts';
import { ProjectCloudCopy } from '../main/projects/cloud/copy.ts';
import { deviceAccess, practiceDrive, PROJECT_ID, writeFiles } from '../main/projects/cloud/testing/drive.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

const PROGRAM = path.join(import.meta.dirname, 'support/download-program.ts');
const MIB = 1024 * 1024;

const scratchFolder = async () => realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-bench-')));

/**
 * Looks at each file once. The files of one folder are taken together, the subfolders one after
 * another.
 */
async function walk(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true });
  await Promise.all(
    entries.filter((entry) => entry.isFile()).map(({ name }) => lstat(path.join(folder, name))),
  );
  for (const entry of entries) if (entry.isDirectory()) await walk(path.join(folder, entry.name));
}

/** The drive's answers are replayed from memory, so that its own slowness hides nothing. */
async function preparePass(brief: boolean): Promise<Prepared> {
  const folder = await scratchFolder();
  const drive = await practiceDrive(path.join(folder, 'drives'), 'sharepoint');
  const count = brief ? 500 : 5000;
  // Spreads the files evenly over 50 folders, 100 in each for 5,000: index 123 becomes 23/123.txt.
  writeFiles(
    drive.folder,
    Object.fromEntries(Array.from({ length: count }, (_, index) => [`${index % 50}/${index}.txt`, 'x'])),
  );
  const root = path.join(folder, 'copy');
  const copy = new ProjectCloudCopy({
    root,
    remote: drive.remote,
    state: new ProjectCopyState(deviceAccess(), PROJECT_ID),
  });
  if ((await copy.sync(Infinity)).downloaded.length !== count) throw new Error('The copy is incomplete.');

  // Keeps the real method before it is replaced below. Without this the replacement would call
  // itself without end.
  const call = drive.connector.call.bind(drive.connector);
  const answers = new Map<string, string>();
  drive.connector.call = async (...request) => {
    // Only the first three arguments tell requests apart. Calls that differ in a later one share
    // an answer.
    const key = JSON.stringify(request.slice(0, 3));
    // Answers are kept as text and parsed for each call, so every caller gets an object of its own
    // and both ways pay for the parsing.
    if (!answers.has(key)) answers.set(key, JSON.stringify(await call(...request)));
    return JSON.parse(answers.get(key) ?? '');
  };
  // This pass fills `answers` with what a pass over unchanged files asks for. It has to run before
  // the listings are taken from the keys.
  await copy.sync(Infinity);
  const listings = [...answers.keys()].map((key) => JSON.parse(key) as Parameters<typeof call>);
  return {
    async plain() {
      for (const request of listings) await drive.connector.call(...request);
      await walk(root);
    },
    async ours() {
      // Any entry in any list of the result means that the pass found work, and its time would
      // then not be that of an unchanged copy.
      if (Object.values(await copy.sync(Infinity)).flat().length > 0)
        throw new Error('The copy has changed.');
    },
    end: () => rm(folder, { recursive: true }),
  };
}

async function prepareDownload(brief: boolean): Promise<Prepared> {
  const folder = await scratchFolder();
  // One piece is sent again and again, so the server needs no gigabyte of its own.
  const piece = Buffer.alloc(MIB, 7);
  const server = createServer((request, response) => {
    // The path is the size in bytes: /67108864 gives 64 pieces. Sizes must be whole mebibytes for
    // the length to come out right.
    Readable.from(Array.from({ length: Number(request.url?.slice(1)) / MIB }, () => piece)).pipe(response);
  }).listen(0, '127.0.0.1');
  // The port is chosen by the system and known only once the server listens.
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const memoryFor = (mebibytes: number) => async () => {
    const [file, size] = [path.join(folder, 'film.mov'), mebibytes * MIB];
    // Each run gets a fresh process, so memory left over from one download cannot show in the
    // next.
    const { stdout } = await promisify(execFile)(process.execPath, [PROGRAM, origin, String(size), file]);
    if ((await stat(file)).size !== size) throw new Error('The download is incomplete.');
    return Number(stdout);
  };
  return {
    plain: memoryFor(64),
    ours: memoryFor(brief ? 256 : 1024),
    async end() {
      server.close();
      await rm(folder, { recursive: true });
    },
  };
}

export const rows: readonly Row[] = [
  {
    name: 'cloud copy: a pass over 5,000 unchanged files, against its listings and a walk',
    limit: 3,
    prepare: preparePass,
  },
  {
    name: 'cloud copy: memory for a SharePoint download of 1 GiB, against 64 MiB',
    unit: 'MB',
    limit: 1.25,
    prepare: prepareDownload,
  },
];
