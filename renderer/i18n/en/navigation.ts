/**
 * Holds the English labels for four destinations in the window's navigation.
 */
export const navigation = {
  monitor: 'Monitor',
  email: 'Email',
  calendar: 'Calendar',
  map: 'Map',
} as const;
