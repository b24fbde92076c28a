export { failedWith, ConnectorDiscoveryFailure, type ConnectorFailureCode } from './gateway/failures.ts';
