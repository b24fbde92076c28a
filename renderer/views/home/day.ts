import type { HomeMeeting } from '../../../main/contracts/product-api/home/calendar.ts';

/** The hours that the horizon spans. */
export const FIRST_HOUR = 8;
export const LAST_HOUR = 18;
const HORIZON = 560;
const HIGHEST = 180;

/** Where a moment lies on the horizon: 0 at its start, 1 at its end. */
export function shareOfDay(moment: Date): number {
  const hour = moment.getHours() + moment.getMinutes() / 60;
  return (hour - FIRST_HOUR) / (LAST_HOUR - FIRST_HOUR);
}

/** How deep the sun stands in the picture at a share of the day: it rises, stands high and sets. */
export function discDepth(share: number): number {
  return HORIZON - HIGHEST * Math.sin(Math.PI * share) ** 3;
}

export function partOfDay(now: Date): 'night' | 'morning' | 'afternoon' | 'evening' {
  const hour = now.getHours();
  return hour < 5 ? 'night' : hour < 12 ? 'morning' : hour < 18 ? 'afternoon' : 'evening';
}

/** The meeting that is going on or comes next. */
export function nextMeeting(meetings: readonly HomeMeeting[], now: Date): HomeMeeting | undefined {
  return meetings.find(({ endsAt }) => Date.parse(endsAt) > now.getTime());
}
