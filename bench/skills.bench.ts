/*
 * Measures reading and checking a zipped skill package of 200 files against bare inflating and
 * SHA-256 hashing of the same contents. Both sides are built beforehand from one list of generated
 * entries, so making the text, the archive and the deflated streams is no part of either call. The
 * text depends only on each file's index, so the package is the same in every process.
 */
import { hash } from 'node:crypto';
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import {
  decodeSkillPackageZip,
  NATIVE_SKILL_PACKAGE_LIMITS as LIMITS,
  validateSkillPackage,
} from '../main/skills/package.ts';
import { rawZip, skillDocument } from '../main/skills/testing/packages.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

const FILES = 200;
const WORDS =
  'the grower sends a sample of each lot before we agree on price weight and the day of shipping'.split(' ');

/** Between 1 and 8 kB of text, as references and scripts are. */
function prose(seed: number): string {
  // Starts at seed + 1, because a state of 0 would stay 0 under the multiplication and repeat one
  // word.
  let state = seed + 1;
  const word = () => WORDS[(state = (state * 48_271) % 2_147_483_647) % WORDS.length];
  // Seed 1 gives 200 + 131 = 331 words; the remainder keeps the count between 200 and 1,599.
  return Array.from({ length: 200 + ((seed * 131) % 1400) }, word).join(' ');
}

function preparePackage(): Prepared {
  const entries = Array.from({ length: FILES }, (_, index) =>
    index === 0
      ? { name: 'demo/SKILL.md', content: skillDocument('demo', prose(index)) }
      : { name: `demo/references/part-${index % 10}/chapter-${index}.md`, content: prose(index) },
  );
  const archive = rawZip(entries);
  const streams = entries.map(({ content }) => deflateRawSync(content));
  return {
    plain: () => streams.map((stream) => hash('sha256', inflateRawSync(stream))),
    ours() {
      const checked = validateSkillPackage(decodeSkillPackageZip(archive, 'demo', LIMITS), LIMITS);
      // Without this check a quick refusal would count as a fast read.
      if (!checked.ok || checked.package.files.length !== FILES) throw new Error('The package was refused.');
    },
  };
}

export const rows: readonly Row[] = [
  {
    name: 'reading and checking a skill package of 200 files, against inflating and hashing',
    limit: 2,
    prepare: preparePackage,
  },
];
