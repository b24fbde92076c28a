/** The hosted connectors that give mailboxes and calendars. */
export const SERVER_KEYS: Readonly<Record<'mail' | 'calendar', readonly string[]>> = {
  mail: ['google-gmail', 'outlook-mail'],
  calendar: ['google-calendar', 'outlook-calendar'],
};
