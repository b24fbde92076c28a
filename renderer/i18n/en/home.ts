/**
 * Holds the English texts of a day view: a greeting by time of day, meetings and due tasks.
 * Counted texts keep both plural forms even where English words them alike, since other languages
 * may differ.
 */
export const home = {
  greetings: {
    night: 'Hello, {name}',
    morning: 'Good morning, {name}',
    afternoon: 'Good afternoon, {name}',
    evening: 'Good evening, {name}',
  },
  day: 'Your day',
  calendarFailed: 'Not shown, because it could not be read: {names}',
  noMeetings: 'No meetings today',
  join: 'Join',
  startsIn: { one: 'in {count} min', other: 'in {count} min' },
  now: 'now',
  moreMeetings: { one: '{count} more today', other: '{count} more today' },
  tasks: { one: '{count} task', other: '{count} tasks' },
  firstTasks: 'the first {count}',
  allTasks: 'All tasks',
  nothingDue: 'Nothing is due today',
} as const;
