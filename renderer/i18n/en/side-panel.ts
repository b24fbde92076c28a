/**
 * Holds the English labels for resizing, closing and leaving a side panel.
 */
export const sidePanel = {
  enlarge: 'Enlarge',
  shrink: 'Make smaller',
  close: 'Close the panel',
  backTo: 'Back to {name}',
} as const;
