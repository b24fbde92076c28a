export type { IntegrationPorts } from './integrations/ports.ts';
