/*
 * Defines the home calendar row. Where the method is lacking, the answer is a successful but
 * disabled calendar without meetings, not an error.
 */
import { productOk } from '../../product/result.ts';
import { parseHomeCalendarRange, parseHomeCalendarView } from '../home/calendar.ts';
import { optionalOperation } from './operation.ts';

export const homeOperations = {
  'home.calendar': optionalOperation(parseHomeCalendarRange, {
    method: 'loadHomeCalendar',
    args: (range, signal) => [range, signal],
    value: parseHomeCalendarView,
    unserved: () => productOk({ enabled: false, meetings: [] }),
  }),
};
