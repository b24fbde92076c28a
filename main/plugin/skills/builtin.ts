/*
 * Supplies the text of the built-in skills: a summary for the model to choose from, the full body
 * of one skill by name, and a pointer to the template guide's reference files. Some skills are
 * plain text held in memory, while the Office skills also need a folder on disk, which may be
 * missing. Each function deals with that in its own way: the summary marks the skill, reading it
 * throws, and the template pointer gives a substitute text.
 */
import path from 'node:path';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { GUIDE_SKILL_NAME, TEMPLATE_GUIDE_SKILL_NAME } from '../../governance/records.ts';
import { COMPUTER_GUIDE, EXCEL_GUIDE } from '../../office/guides.ts';
import { OFFICE_SKILL_PACKAGES } from '../../office/skill-packages.ts';
import { SUMMARIZED_SKILLS } from '../builtin-skills.ts';
import { ARTIFACT_PREVIEW_STATE_GUIDE, ARTIFACTS_SKILL_BODY } from './texts/artifacts.ts';
import { GUIDE_SKILL_BODY } from './texts/guide.ts';
import { PROJECT_SETUP_SKILL_BODY, PROJECT_SETUP_SKILL_NAME } from './texts/project-setup.ts';
import {
  DAILY_BRIEF_BODY,
  LONG_PDF_BODY,
  WORKFLOW_DEBUGGING_BODY,
  WORKFLOW_REVIEW_BODY,
} from './texts/routines.ts';
import { SKILL_CREATOR_BODY } from './texts/skill-creator.ts';

/** Where the engine runtime wrote the skills that have files. One that is missing could not be prepared. */
export type BuiltinFolders = Readonly<Partial<Record<string, string>>> | undefined;

const NOT_PREPARED =
  'unavailable because its local package could not be prepared. Other skills and ordinary chat remain available.';
const OFFICE_NOTE =
  'Office skills check their dependencies when used. Read references from the returned base directory; run the Office helper as python -I -B -m ostrel_office through the governed shell.';

/**
 * These need no folder, so reading them works even when no package could be prepared.
 */
const BODIES: ReadonlyMap<string, string> = new Map([
  ['artifacts', `${ARTIFACTS_SKILL_BODY}\n${ARTIFACT_PREVIEW_STATE_GUIDE}`],
  [GUIDE_SKILL_NAME, GUIDE_SKILL_BODY],
  ['ostrel-workflow-review', WORKFLOW_REVIEW_BODY],
  ['ostrel-long-pdf', LONG_PDF_BODY],
  [PROJECT_SETUP_SKILL_NAME, PROJECT_SETUP_SKILL_BODY],
  ['ostrel-daily-brief', DAILY_BRIEF_BODY],
  ['ostrel-workflow-debugging', WORKFLOW_DEBUGGING_BODY],
]);

export function builtinSkillSummary(folders: BuiltinFolders, computerUse = false): string {
  // A skill is marked as not prepared only if there is a folder map that lacks it. Without any map
  // the normal description stays.
  const office = [...OFFICE_SKILL_PACKAGES].map(
    ([name, { description }]) => [name, folders && !folders[name] ? NOT_PREPARED : description] as const,
  );
  return [
    'Built-in skills (always available; load them with load_capabilities({ids:[id]}) without searching):',
    ...[...Object.entries(SUMMARIZED_SKILLS), ...office].map(([name, text]) => `- skill:${name}: ${text}`),
    `- toolset:ostrel.excel: ${EXCEL_GUIDE.description} Load it directly for .xlsx/.xlsm workbooks.`,
    ...(computerUse ? [`- toolset:ostrel.computer: ${COMPUTER_GUIDE.description}`] : []),
    OFFICE_NOTE,
  ].join('\n');
}

/** Undefined for a name that is no built-in skill. */
export function readBuiltinSkill(name: string, folders: BuiltinFolders): string | undefined {
  // Returned as it is, without the `Skill:` heading that the other bodies get.
  if (name === 'skill-creator') return SKILL_CREATOR_BODY;
  // Looked up before the Office packages, so a name present in both would give this text.
  const body = BODIES.get(name);
  if (body !== undefined) return `Skill: ${name}\n\n${body}`;
  const files = OFFICE_SKILL_PACKAGES.get(name)?.files;
  if (!files) return undefined;
  const folder = folders?.[name];
  // A known skill without its folder is an error, unlike an unknown name, which gives undefined. A
  // missing map ends here too, since the instructions below are useless without a base directory.
  if (folder === undefined) throw new CapabilityFailure('skill_package_unavailable');
  return [
    `Skill: ${name}`,
    `Base directory: ${folder}`,
    'Relative file references resolve from this directory. Keep generated outputs in the task workspace.',
    'Installed package files:',
    ...Object.keys(files).map((file) => `- ${file}`),
    'Read these files with read, using their paths under the base directory. Execute the packaged helper as python -I -B -m ostrel_office; do not rewrite the installed helper or copy its source.',
    '',
    files['SKILL.md'],
  ].join('\n');
}

export function templateGuideReferences(folders: BuiltinFolders): string {
  const folder = folders?.[TEMPLATE_GUIDE_SKILL_NAME];
  if (folder === undefined) {
    return "The template guide's reference files are unavailable in this session. Work from the guide above, and tell the user when a step needs a detail that only a reference holds.";
  }
  const references = path.join(folder, 'references');
  // Quoted as JSON so that the example call stays valid with Windows paths:
  // `C:\g\references\discovery.md` appears with each backslash doubled.
  const example = JSON.stringify(path.join(references, 'discovery.md'));
  return `Template guide reference folder: ${references}\nOpen a reference with read, for example read({filePath:${example}}).`;
}
