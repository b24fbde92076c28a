/** Each icon that a catalogue entry may name, and the file that serves it: some older names show newer artwork. */
const CATALOGUE_ICON_ASSETS: ReadonlyMap<unknown, string> = new Map([
  ...[
    'docx.v1.png',
    'excel.v1.png',
    'gamma.v1.png',
    'google-calendar.v1.png',
    'google-drive.v1.png',
    'google-meet.v1.png',
    'google-gmail.v2.png',
    'google-docs.v2.svg',
    'google-sheets.v2.svg',
    'google-slides.v2.svg',
    'hubspot.v1.svg',
    'microsoft-teams.v1.png',
    'onedrive.v1.png',
    'outlook-calendar.v1.png',
    'outlook-mail.v1.png',
    'outlook-mailboxes.v1.png',
    'powerbi-modeling.v1.png',
    'powerpoint.v1.png',
    'sharepoint.v1.svg',
    'zendesk.v1.png',
  ].map((name) => [name, name] as const),
  ['google-gmail.v1.png', 'google-gmail.v2.png'],
  ['google-docs.v1.png', 'google-docs.v2.svg'],
  ['google-sheets.v1.png', 'google-sheets.v2.svg'],
  ['google-slides.v1.png', 'google-slides.v2.svg'],
]);

/** The icon's address on the product's web origin; null for an unknown icon or an origin that is not trusted with it. */
export function catalogueIconUrl(asset: unknown, trustedOrigin: string | null): string | null {
  const file = CATALOGUE_ICON_ASSETS.get(asset);
  if (file === undefined || trustedOrigin === null || !URL.canParse(trustedOrigin)) return null;
  const { protocol, hostname, origin, username, password } = new URL(trustedOrigin);
  const isLocalPortal = protocol === 'http:' && (hostname === 'localhost' || hostname === '127.0.0.1');
  if ((protocol !== 'https:' && !isLocalPortal) || username !== '' || password !== '') return null;
  return `${origin}/catalogue-icons/${file}`;
}
