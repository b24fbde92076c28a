const MAX_VIRTUAL_PATH_CHARS = 1024;
/** Names that hold keys or an agent's settings. */
const PROTECTED_NAME =
  /^(?:\.env(?:\..*)?|\.(?:git|ssh|gnupg|aws|azure|kube|docker|codex|opencode|npmrc|netrc)|opencode\.jsonc?)$/is;

/** Whether a file of a page's snapshot may be served under this relative path. */
export function validVirtualPath(path: string): boolean {
  return (
    path.length <= MAX_VIRTUAL_PATH_CHARS &&
    !/[\\\0-\x1f\x7f]/.test(path) &&
    path.split('/').every((name) => !/^\.{0,2}$/.test(name) && !PROTECTED_NAME.test(name))
  );
}

/** The path as it stands in an address. */
export function encodeVirtualPath(path: string): string {
  return `/${path.split('/').map(encodeURIComponent).join('/')}`;
}
