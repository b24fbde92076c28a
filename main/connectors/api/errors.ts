export type ApiConnectorErrorCode =
  | 'authentication_required'
  | 'credential_in_response'
  | 'credential_unavailable'
  | 'destination_denied'
  | 'empty_response'
  | 'invalid_arguments'
  | 'invalid_json'
  | 'provider_access_denied'
  | 'provider_rate_limited'
  | 'provider_request_failed'
  | 'request_too_large'
  | 'response_too_large'
  | 'unexpected_response';

/** A failed call of a service. It carries no text of the service. */
export class ApiConnectorError extends Error {
  override readonly name = 'ApiConnectorError';
  readonly code: ApiConnectorErrorCode;

  constructor(code: ApiConnectorErrorCode) {
    super(code);
    this.code = code;
  }
}

/** A refusal that the agent can act on, with the service's own reason where that is safe to show. */
export class ApiServiceRefusal extends Error {
  override readonly name = 'ApiServiceRefusal';
  readonly status: number;
  readonly serviceMessage: string | null;

  constructor(status: number, serviceMessage: string | null) {
    super('provider_request_failed');
    this.status = status;
    this.serviceMessage = serviceMessage;
  }
}

export class ApiImportError extends Error {
  override readonly name = 'ApiImportError';
  readonly code: 'document_too_large' | 'invalid_document' | 'no_operations' | 'unsupported_server';

  constructor(code: ApiImportError['code']) {
    super(code);
    this.code = code;
  }
}
