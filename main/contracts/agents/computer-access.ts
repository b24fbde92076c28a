/** These driver tools work, and help, while the system denies access to other apps. */
export const COMPUTER_ACCESS_FREE_TOOLS: ReadonlySet<string> = new Set([
  'computer_check_permissions',
  'computer_health_report',
  'computer_get_guide',
]);

export const COMPUTER_ACCESSIBILITY_OFF =
  "Accessibility is off for Ostrel on this Mac, so computer use can't read or control apps: windows would read as empty. Ask the user to allow Ostrel under Accessibility in Ostrel's Settings, Permissions, and try again after they confirm.";

/** The error of a call without the member's consent. The chat tells a refusal from a failure by it. */
export const COMPUTER_NOT_APPROVED = 'Computer use was not approved.';
