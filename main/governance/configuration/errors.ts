const MESSAGES = {
  incompatible_runtime: 'The pinned OpenCode runtime cannot enforce the required governance boundary.',
  invalid_configuration: 'The managed OpenCode configuration is invalid.',
  unresolved_policy_reference: 'The managed policy references an unavailable catalog item.',
} as const;

export class GovernedConfigurationError extends Error {
  override readonly name = 'GovernedConfigurationError';
  readonly code: keyof typeof MESSAGES;

  constructor(code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
    this.code = code;
  }
}

export function refuse(code: keyof typeof MESSAGES): never {
  throw new GovernedConfigurationError(code);
}
