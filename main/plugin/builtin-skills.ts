// The skills that ship with the runtime, as agents are told of them. Their texts stand in skills/texts.
import { GUIDE_SKILL_DESCRIPTION, GUIDE_SKILL_NAME } from '../governance/records.ts';
import { OFFICE_SKILL_PACKAGES } from '../office/skill-packages.ts';

/** These stand in every chat's system prompt. */
export const SUMMARIZED_SKILLS = {
  artifacts:
    "Use when creating or editing HTML files (Artifacts). Load before writing HTML so artifact sizing and default design rules are followed (Unless it's already loaded in context).",
  'skill-creator':
    'Create Ostrel Library skills from local folders and edit them with explicit file changes, including scripts, references and binary assets.',
  [GUIDE_SKILL_NAME]: GUIDE_SKILL_DESCRIPTION,
};

const SEARCHED_SKILLS = {
  'ostrel-workflow-review':
    'Review a finished workflow run and propose improvements to its template. Load when a task asks you to review a run.',
  'ostrel-long-pdf':
    'Read a PDF that is too long to attach whole, in page ranges and with notes. Load when a note says that a PDF was left out.',
};

/** What capability search offers. */
export const BUILTIN_SKILL_DISCOVERY = [
  ...Object.entries({ ...SUMMARIZED_SKILLS, ...SEARCHED_SKILLS }),
  ...[...OFFICE_SKILL_PACKAGES].map(([name, { description }]) => [name, description] as const),
].map(([name, description]) => ({ id: `skill:${name}`, name, description }));
