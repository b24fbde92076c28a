// The portable skill package: a folder with SKILL.md, its manifest and hash, and its ZIP form.
export { DESKTOP_SKILL_PACKAGE_LIMITS, NATIVE_SKILL_PACKAGE_LIMITS } from './package/limits.ts';
export { isSameSkillJson } from './package/manifest.ts';
export { sourceOfFiles, type SkillDiagnostic, type ValidatedSkillPackage } from './package/model.ts';
export { readSkillPackageDirectory } from './package/read-folder.ts';
export { decodeSkillPackageZip } from './package/read-zip.ts';
export { validateSkillPackage } from './package/validate.ts';
export { materializeSkillPackage } from './package/write-folder.ts';
export { planSkillPackageZip } from './package/write-zip.ts';
