/**
 * Gives every gateway failure the same message and tells them apart by `code`; the underlying
 * error, where there is one, travels in `cause`.
 */
type GatewayCapabilityErrorCode =
  | 'gateway_configuration_invalid'
  | 'authentication_unavailable'
  | 'capability_rejected'
  | 'gateway_response_invalid';

export class DesktopGatewayCapabilityError extends Error {
  override readonly name = 'DesktopGatewayCapabilityError';
  readonly code: GatewayCapabilityErrorCode;

  constructor(code: GatewayCapabilityErrorCode, options?: ErrorOptions) {
    super('The governed gateway capability is unavailable.', options);
    this.code = code;
  }
}
