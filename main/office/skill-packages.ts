/*
 * Joins embedded Python sources into one helper module and bundles embedded guides into three
 * skill packages, all while the module loads. A package is a description and a map from relative
 * paths to texts. The three share one runtime reference, which lies in the spreadsheet guide, and
 * the presentation package also carries the helper as a script, so the helper must be built before
 * the map.
 */
import { embeddedText } from '../support/embedded-text.ts';

/**
 * In the joined file no sibling module exists, so these imports have to go. Only an unindented
 * import on a single line is removed whole; of one that is wrapped in parentheses the first line
 * alone would vanish and leave broken Python.
 */
const SIBLING_IMPORT = /^from \.\w+ import .+\n/gm;

/**
 * The module `ostrel_office` of every chat's environment. It is installed and piped as one file, so its sources are
 * joined: each comes after those that it imports, and no two may define the same name.
 */
export const OFFICE_HELPER = [
  embeddedText(import.meta.url, './helper/__init__.py'),
  embeddedText(import.meta.url, './helper/results.py'),
  embeddedText(import.meta.url, './helper/package.py'),
  embeddedText(import.meta.url, './helper/inspection.py'),
  embeddedText(import.meta.url, './helper/libreoffice.py'),
  embeddedText(import.meta.url, './helper/runs.py'),
  embeddedText(import.meta.url, './helper/targets.py'),
  embeddedText(import.meta.url, './helper/edits.py'),
  embeddedText(import.meta.url, './helper/comparison.py'),
  embeddedText(import.meta.url, './helper/markdown.py'),
  embeddedText(import.meta.url, './helper/zooming.py'),
  embeddedText(import.meta.url, './helper/cli.py'),
]
  .join('\n\n')
  .replaceAll(SIBLING_IMPORT, '');

const RUNTIME_REFERENCE = embeddedText(import.meta.url, './guides/spreadsheet/references/runtime.md');

function skillPackage(document: string, workflow: string, further: Readonly<Record<string, string>> = {}) {
  const files: Readonly<Record<string, string>> = {
    'SKILL.md': document,
    'references/workflow.md': workflow,
    'references/runtime.md': RUNTIME_REFERENCE,
    ...further,
  };
  // The first line that starts with "description: " counts, and a document without one gets an
  // empty description.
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
