// Kept apart from the services, so that reporting a failure loads none of them.
export { skillPackageFailureMessage } from './authoring/failure-messages.ts';
export { SkillPackageAdapterError } from './package/error.ts';
