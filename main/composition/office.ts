/*
 * Builds the parts of the engine runtime's options that concern Office work and computer use. The
 * Python base is wrapped so that its start depends on the platform and its events reach the
 * diagnostics. The computer-use driver gets its paths from the same options, and the built-in
 * skills are put together when the runtime asks for them.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import type { DiagnosticLevel, RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { ArtifactPlatform, OpenCodeDesktopResourcePaths } from '../engine/resources.ts';
import type { DesktopOpenCodeRuntimeOptions } from '../engine/runtime.ts';
import { TEMPLATE_SKILL_BODY, TEMPLATE_SKILL_RESOURCES } from '../governance/prompts.ts';
import { TEMPLATE_GUIDE_SKILL_NAME } from '../governance/records.ts';
import { bundledCuaDriver } from '../office/computer-driver.ts';
import { AppPythonBase, type PythonBaseEvent } from '../office/python-base.ts';

/**
 * Holds just the exceptions: a code that is not listed is recorded as `info`.
 */
const LEVELS: Partial<Record<PythonBaseEvent['code'], DiagnosticLevel>> = {
  'python-base-failed': 'error',
  'python-base-stop-expired': 'warning',
  'python-cleanup-failed': 'warning',
};

export interface OfficeOptions {
  readonly artifactPlatform: ArtifactPlatform;
  readonly harnessResourcePaths: OpenCodeDesktopResourcePaths;
  readonly userDataPath: string;
  readonly applicationId: string;
  readonly accessibilityTrusted: () => boolean;
  readonly record: RecordDiagnostic;
}

/** What the engine runtime gets of Office work and computer use. Starts nothing. */
export function createOfficePorts(options: OfficeOptions) {
  const { artifactPlatform, harnessResourcePaths, userDataPath, record } = options;
  const base = new AppPythonBase({
    root: path.join(userDataPath, 'harness', 'python'),
    engines: harnessResourcePaths.runtimeRootDirectory,
    // Spreading `false` adds nothing, so an event without an error keeps its attributes alone.
    // With one, the error's details come last and win over attributes of the same name.
    onDiagnostic: ({ code, attributes, error }) =>
      record({
        level: LEVELS[code] ?? 'info',
        component: 'python-base',
        code,
        attributes: { ...attributes, ...(error !== undefined && safeErrorDetails(error)) },
      }),
  });
  return {
    pythonBase: {
      root: base.root,
      folderName: (runtime) => base.folderName(runtime),
      keepAccountBases: () => base.keepAccountBases(),
      start(runtime) {
        // Development builds get new data folders all the time, so there the first chat that needs a base builds it.
        const isDevelopment = artifactPlatform.startsWith('linux-');
        // On a `linux-` target the start goes ahead just when this runtime's folder already
        // exists; elsewhere it goes ahead at once. `ready` does not pass through this test, so it
        // still works when the start was skipped.
        if (!isDevelopment || existsSync(path.join(base.root, base.folderName(runtime)))) base.start(runtime);
      },
      ready: (runtime, signal) => base.ready(runtime, signal),
      stop: base.stop,
    },
    computerUse: bundledCuaDriver({
      artifactsDirectory: harnessResourcePaths.artifactsDirectory,
      userDataPath,
      target: artifactPlatform,
      bundleId: options.applicationId,
      accessibilityTrusted: options.accessibilityTrusted,
    }),
    async builtinSkills(skillsRoot, signal) {
      // Imported on demand, so that the skill packages cost nothing at startup. Later calls get
      // the modules already loaded.
      const [{ prepareBuiltinSkillPackages }, { OFFICE_SKILL_PACKAGES }] = await Promise.all([
        import('../skills/builtin.ts'),
        import('../office/skill-packages.ts'),
      ]);
      const files = { 'SKILL.md': TEMPLATE_SKILL_BODY, ...TEMPLATE_SKILL_RESOURCES };
      // A Map keeps the last value for a repeated key, so the template guide would replace an
      // Office package of the same name.
      const packages = new Map<string, { files: Record<string, string> }>([
        ...OFFICE_SKILL_PACKAGES,
        [TEMPLATE_GUIDE_SKILL_NAME, { files }],
      ]);
      return prepareBuiltinSkillPackages(packages, skillsRoot, signal);
    },
  } satisfies Partial<DesktopOpenCodeRuntimeOptions>;
}
