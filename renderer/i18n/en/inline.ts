/** The small interfaces that an agent shows in a chat. */
export const inline = {
  send: 'Send',
  sent: 'Sent as your message',
  required: 'Fill this in.',
  requiredLabel: '{label} (required)',
  yes: 'Yes',
  no: 'No',
  unreadable: 'This version of Ostrel cannot show what the agent put here.',
} as const;
