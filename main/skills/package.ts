// The portable skill package: a folder with SKILL.md, its manifest and hash, and its ZIP form.
export { NATIVE_SKILL_PACKAGE_LIMITS } from './package/limits.ts';
export { isSameSkillJson } from './package/manifest.ts';
export { sourceOfFiles, type SkillDiagnostic } from './package/model.ts';
export { decodeSkillPackageZip } from './package/read-zip.ts';
export { validateSkillPackage } from './package/validate.ts';
export { planSkillPackageZip } from './package/write-zip.ts';
