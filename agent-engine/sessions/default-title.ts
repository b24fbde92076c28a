/**
 * Depends only on its arguments, so `hasDefaultTitle` can rebuild and compare it.
 */
export function defaultTitle(created: number, parentID: string | undefined): string {
  return `${parentID ? 'Child' : 'New'} session - ${new Date(created).toISOString()}`;
}
