export { DesktopSkillPackageResolver } from './install/resolver.ts';
export { SkillPackageScopeLifetime } from './install/scope-lifetime.ts';
