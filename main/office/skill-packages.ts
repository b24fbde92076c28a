import { embeddedText } from '../support/embedded-text.ts';

/** The module `ostrel_office` of every chat's environment. */
export const OFFICE_HELPER = embeddedText(import.meta.url, './guides/presentation/scripts/office.py');

const RUNTIME_REFERENCE = embeddedText(import.meta.url, './guides/spreadsheet/references/runtime.md');

function skillPackage(document: string, workflow: string, further: Readonly<Record<string, string>> = {}) {
  const files: Readonly<Record<string, string>> = {
    'SKILL.md': document,
    'references/workflow.md': workflow,
    'references/runtime.md': RUNTIME_REFERENCE,
    ...further,
  };
  return { description: /^description: (.+)$/m.exec(document)?.[1] ?? '', files };
}

export const OFFICE_SKILL_PACKAGES: ReadonlyMap<string, ReturnType<typeof skillPackage>> = new Map(
  Object.entries({
    spreadsheet: skillPackage(
      embeddedText(import.meta.url, './guides/spreadsheet/SKILL.md'),
      embeddedText(import.meta.url, './guides/spreadsheet/references/workflow.md'),
    ),
    presentation: skillPackage(
      embeddedText(import.meta.url, './guides/presentation/SKILL.md'),
      embeddedText(import.meta.url, './guides/presentation/references/workflow.md'),
      { 'scripts/office.py': OFFICE_HELPER },
    ),
    document: skillPackage(
      embeddedText(import.meta.url, './guides/document/SKILL.md'),
      embeddedText(import.meta.url, './guides/document/references/workflow.md'),
    ),
  }),
);
