// What a failed model call says of itself in its headers. A value outside these sets is dropped, never passed on.

export const failureCodes: ReadonlySet<string> = new Set([
  'quota_exceeded',
  'admission_denied',
  'dependency_unavailable',
  'gateway_connection_failed',
  'invalid_capability',
  'invalid_request',
  'model_access_denied',
  'runtime_configuration_changed',
  'runtime_authority_changed',
  'provider_timeout',
  'provider_unavailable',
  'provider_account_unavailable',
  'provider_authorization_rejected',
  'provider_rate_limited',
  'provider_request_rejected',
  'request_too_large',
]);

/** Why the gateway turned a call away. */
export const admissionReasons: ReadonlySet<string> = new Set([
  'organization_rate_limit',
  'user_rate_limit',
  'model_rate_limit',
  'telemetry_backlog',
]);

/** Why the desktop no longer lets a run call its model. */
export const authorityReasons: ReadonlySet<string> = new Set([
  'policy-changed',
  'catalog-changed',
  'revoked',
  'authority-raced',
]);

/** The failures of a model that a chat shows, in the member's words. */
export const modelFailures = {
  quota_exceeded:
    "You've reached a weekly usage limit set by your organization. The note above the message box shows when it resets and what you can do.",
  gateway_connection_failed:
    'The app could not communicate with the model gateway. Please try again. If this continues, check your connection.',
  runtime_authority_changed:
    'This run can no longer continue with its current access. Send a new message to check access again.',
  provider_account_unavailable:
    'The model provider rejected this request because of an account or billing restriction. Ask your administrator to check the provider account and available credits.',
  gateway_busy: 'The model gateway is temporarily busy. Please try again later.',
  gateway_rate_limited: 'The model gateway request limit was reached. Please try again later.',
  model_rate_limited: 'The model request was rate limited. Please wait before trying again.',
  model_timeout: 'The model request timed out. Please try again.',
  model_unavailable: 'The model service is temporarily unavailable. Please try again.',
  provider_request_failed: 'The model provider request failed.',
  provider_authorization_rejected:
    'The model provider rejected the configured credential or model access. Ask your administrator to check the provider settings.',
} as const;
export type ModelFailureCode = keyof typeof modelFailures;

export function modelFailureText(code: string | null): string | undefined {
  return code !== null && Object.hasOwn(modelFailures, code)
    ? modelFailures[code as ModelFailureCode]
    : undefined;
}

/** True when trying the same model again at once would be no use. */
export function modelUnreachable(failure: { readonly code: string; readonly retryable: boolean }): boolean {
  return (
    !failure.retryable ||
    failure.code === 'gateway_connection_failed' ||
    failure.code === 'gateway_unavailable'
  );
}
