/*
 * Holds the sample skills and turns each into a stored archive. The path runs from the short entry
 * to a `SKILL.md` with its extra files, through validation, to a zip in object storage.
 * `storeSkill` returns the columns that describe the archive but does not save them: the caller
 * adds them to the library. The archive is kept before the row is returned, so a saved row already
 * has its object.
 */
import {
  NATIVE_SKILL_PACKAGE_LIMITS as LIMITS,
  planSkillPackageZip,
  sourceOfFiles,
  validateSkillPackage,
} from '../../../main/skills/package.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { ZIP_TYPE } from '../skills/bucket.ts';
import { objectPathOf, SKILL_BUCKET } from '../skills/uploads.ts';
import type { Objects } from '../storage/objects.ts';
import type { Person } from './work.ts';

/**
 * `slug` names the package as well as the skill in its front matter, while `name` is the display
 * name and the heading. Keys of `files` are paths inside the package.
 */
interface SeededSkill {
  readonly name: string;
  readonly slug: string;
  readonly description: string;
  /** Nobody for what comes with the product, and "all" for the organization's own. */
  readonly owner: Person | 'all' | null;
  readonly instructions: string;
  readonly files?: Readonly<Record<string, string>>;
}

/**
 * The instructions point to extra files by path, such as `references/words.md`. Such a path must
 * stay the same as the key under `files`.
 */
export const SKILLS: readonly SeededSkill[] = [
  {
    name: 'Meeting notes',
    slug: 'meeting-notes',
    description: 'Turns the notes of a meeting into decisions, open questions and tasks with names.',
    owner: null,
    instructions: `1. Read all of the notes before you write.
2. List what was decided, then what is still open, then who does what by when.
3. Give a task a name or a date only when the notes do. Otherwise write "open".`,
  },
  {
    name: 'House style',
    slug: 'house-style',
    description: 'How Northfold writes: short, warm, no superlatives, prices with the unit.',
    owner: 'all',
    instructions: `- Keep sentences short, and speak to the reader as "you".
- Use no superlatives. Say what the coffee tastes of.
- Give every price with its unit: "€9.50 per 250 g".
- Check your draft against references/words.md.`,
    files: {
      'references/words.md': `| We write | Not |
|---|---|
| grower | producer |
| roastery | facility |
| bag | unit |
`,
    },
  },
  {
    name: 'Cupping report',
    slug: 'cupping-report',
    description: 'Brings the score sheets of a tasting into one report with a recommendation.',
    owner: 'henrik',
    instructions: `1. Average the scores of each lot, and note where two tasters are more than three points apart.
2. Fill in assets/report.md, the best lot first.
3. Recommend buying from 84 points, and a second cupping from 82.`,
    files: {
      'assets/report.md': `# Cupping of DATE

| Lot | Score | Taste | Recommendation |
|---|---|---|---|
`,
    },
  },
  {
    name: 'Supplier letters',
    slug: 'supplier-letters',
    description: 'Writes to growers in Spanish or Portuguese, with the English text beside it.',
    owner: 'mara',
    instructions: `Write to growers in Brazil in Portuguese, and to all others in Spanish.

Put the English text beside each paragraph. Name the lot in the first sentence, and give weights in kilograms.`,
  },
];

/** Stores the skill's archive, and returns its row. */
export function storeSkill(objects: Objects, organizationId: string, seeded: SeededSkill) {
  const { name, slug, description, instructions } = seeded;
  // The description is written as a JSON string, because it may hold a colon. "How Northfold
  // writes: short, warm" would not be a valid plain value in YAML, but is one within double
  // quotes.
  const document = `---\nname: ${slug}\ndescription: ${JSON.stringify(description)}\n---\n\n# ${name}\n\n${instructions}\n`;
  // `SKILL.md` comes first. An entry of the same name in `files` would replace the generated
  // document.
  const files = Object.entries({ 'SKILL.md': document, ...seeded.files }).map(([path, text]) => ({
    path,
    content: Buffer.from(text),
  }));
  // The generated files pass the same validation and limits that are then used to plan the zip.
  const checked = validateSkillPackage(sourceOfFiles(slug, files), LIMITS);
  // A mistake in a sample ends the seeding with an error that names the skill, before anything of
  // it is stored.
  if (!checked.ok) throw new Error(`The sample skill ${slug} is invalid: ${checked.diagnostics[0]?.message}`);
  const archive = Buffer.concat(planSkillPackageZip(checked.package, LIMITS).pieces);
  // The path is derived from the hash of the zip bytes, so a changed file leads to another path.
  // `package_hash` below is a separate value, which comes from the validated package.
  const path = objectPathOf(organizationId, sha256(archive));
  objects.keep(SKILL_BUCKET, path, ZIP_TYPE, archive);
  return {
    display_name: name,
    slug,
    description,
    status: 'ready',
    package_hash: checked.package.packageHash,
    package_manifest: checked.package.manifest,
    storage_object_path: path,
  };
}
