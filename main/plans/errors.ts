/** A plan's tool is missing or, where the message says "signed out", its account. */
export class PlanCliUnavailableError extends Error {
  override readonly name = 'PlanCliUnavailableError';
}
