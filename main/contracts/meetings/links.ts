/** The domains of video meeting services, with a name for those that the reminder card names. */
const MEETING_HOSTS: readonly (readonly [domain: string, name?: string])[] = [
  ['teams.microsoft.com', 'Microsoft Teams'],
  ['teams.live.com', 'Microsoft Teams'],
  ['meet.google.com', 'Google Meet'],
  ['zoom.us', 'Zoom'],
  ['zoomgov.com', 'Zoom'],
  ['webex.com', 'Webex'],
  ['whereby.com'],
  ['gotomeeting.com'],
  ['meet.jit.si'],
  ['chime.aws'],
  ['bluejeans.com'],
];

/** The normalized link when it is HTTPS and carries no login; otherwise null. */
export function safeMeetingUrl(link: string | null): string | null {
  const url = link === null ? null : URL.parse(link);
  return url?.protocol === 'https:' && url.username === '' && url.password === '' ? url.href : null;
}

export function isMeetingLink(link: string | null): boolean {
  return meetingHost(link) !== undefined;
}

export function meetingProvider(link: string | null): string | null {
  return meetingHost(link)?.[1] ?? null;
}

function meetingHost(link: string | null) {
  const safe = safeMeetingUrl(link);
  if (safe === null) return undefined;
  const { hostname } = new URL(safe);
  return MEETING_HOSTS.find(([domain]) => hostname === domain || hostname.endsWith(`.${domain}`));
}
