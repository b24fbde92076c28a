/**
 * Three fixed sets of names, one for each kind of build, and a lookup that picks one from the
 * environment it is given. The sets differ in scheme, storage name and data folder, which keeps
 * the data of one build apart from that of another. In each of them the callback address starts
 * with the scheme of the same set, so the two must change together.
 */
type DesktopBuildFlavor = 'release' | 'staging' | 'semilocal';

export interface DesktopIdentity {
  readonly applicationId: string;
  readonly authCallbackUrl: string;
  readonly buildFlavor: DesktopBuildFlavor;
  readonly productName: string;
  readonly protocolScheme: string;
  readonly safeStorageName: string;
  readonly userDataDirectoryName: string;
}

const release: DesktopIdentity = Object.freeze({
  applicationId: 'app.ostrel.runtime',
  authCallbackUrl: 'ostrel://auth/callback',
  buildFlavor: 'release',
  productName: 'Ostrel',
  protocolScheme: 'ostrel',
  safeStorageName: 'Ostrel',
  userDataDirectoryName: 'Ostrel Runtime',
});

/**
 * Staging spreads the release set, so its product name stays "Ostrel"; semilocal spells out each
 * field itself.
 */
const identities: Readonly<Record<DesktopBuildFlavor, DesktopIdentity>> = {
  release,
  staging: Object.freeze({
    ...release,
    applicationId: 'app.ostrel.runtime.staging',
    authCallbackUrl: 'ostrel-staging://auth/callback',
    buildFlavor: 'staging',
    protocolScheme: 'ostrel-staging',
    safeStorageName: 'Ostrel Staging',
    userDataDirectoryName: 'Ostrel Staging',
  }),
  semilocal: Object.freeze({
    applicationId: 'app.ostrel.runtime.semilocal',
    authCallbackUrl: 'ostrel-staging-local://auth/callback',
    buildFlavor: 'semilocal',
    productName: 'Ostrel Staging Local',
    protocolScheme: 'ostrel-staging-local',
    safeStorageName: 'Ostrel Staging Local',
    userDataDirectoryName: 'Ostrel Staging Local',
  }),
};

/** An unknown flavour is a release build: only a named one may carry the development sign-in. */
export function readDesktopIdentity(
  environment: Readonly<Record<string, string | undefined>>,
): DesktopIdentity {
  const flavor = environment['OSTREL_DESKTOP_BUILD_FLAVOR'];
  // Compared by exact name before the lookup, so "Staging", an empty text or a missing variable
  // gives the release set.
  return flavor === 'staging' || flavor === 'semilocal' ? identities[flavor] : release;
}
