/**
 * English wording for the approval status in an automation's row, split by who is meant: the
 * reader, one person by {name}, or a number of people by {count}. The counted entries hold one and
 * other, so 1 gives “1 person declined” and 3 gives “3 people declined”.
 */
export const automations = {
  runnerApproval: {
    row: {
      waitingYou: 'Waits for your approval',
      declinedYou: 'You declined',
      waitingOne: 'Waits for the approval of {name}',
      waitingMany: {
        one: 'Waits for the approval of {count} person',
        other: 'Waits for the approval of {count} people',
      },
      declinedOne: '{name} declined',
      declinedMany: { one: '{count} person declined', other: '{count} people declined' },
      approvedOne: '{name} approved',
      approvedMany: { one: '{count} person approved', other: '{count} people approved' },
    },
  },
} as const;
