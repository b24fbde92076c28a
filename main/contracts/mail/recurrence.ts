type RecurrenceFrequency = 'daily' | 'weekly' | 'monthly' | 'none';

const FREQUENCIES = [
  ['daily', 'every day'],
  ['weekly', 'every week'],
  ['monthly', 'every month'],
] as const;

/** How often an event comes back, from an iCalendar rule or from a provider's sentence. */
export function recurrenceFrequency(recurrence: string | null | undefined): RecurrenceFrequency {
  const text = recurrence?.toLowerCase() ?? '';
  const named = /freq=(daily|weekly|monthly)/.exec(text)?.[1];
  const found = FREQUENCIES.find(([name, phrase]) =>
    named === undefined ? text.includes(name) || text.includes(phrase) : name === named,
  );
  return found?.[0] ?? 'none';
}
