/**
 * Holds the English texts of a list of things waiting for the user, with its group headings and
 * empty state.
 */
export const pending = {
  title: 'Pending',
  groups: {
    questions: 'Questions and approvals',
    reviews: 'Reviews',
    failures: 'Failures',
    turns: 'Your turn',
    declined: 'Declined by others',
    shares: 'Shared with you',
  },
  empty: 'Nothing is waiting for you',
  emptyText: 'Questions, reviews and approvals land here.',
  allTasks: 'See all tasks',
  showEach: 'Show each',
} as const;
