// What the organization's policy lets one member's agents use.
export { ManagedDesktopHarnessCatalog } from './catalogue/catalogue.ts';
export { connectorNames } from './catalogue/connector-names.ts';
export type { SkillVersion } from './catalogue/skills.ts';
export type * from './catalogue/types.ts';
export type { ChatCatalog } from './catalogue/views/chat.ts';
export type { IntegrationCatalogEntry } from './catalogue/views/integrations.ts';
