export { withLocalLogin, type IntegrationPorts } from './integrations/ports.ts';
