export { executeSkillAuthoring } from './authoring/agent-tools.ts';
export { NativeDesktopSkillPackageChooser } from './authoring/chooser.ts';
export { computerSkillRoots, LocalSkillDiscoveryService } from './authoring/discovery.ts';
export { CloudEditableSkillPackageResolver } from './authoring/editable.ts';
export { AgentSkillEdits } from './authoring/agent-edits.ts';
export { SkillPublisher } from './authoring/publisher.ts';
export { NativeSkillPackageService } from './authoring/service.ts';
export { SupabaseSkillPackageTransport } from './authoring/transport.ts';
export { SkillWorkspaces } from './authoring/workspaces.ts';
