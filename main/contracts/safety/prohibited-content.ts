import { isPlainRecord } from '../values/records.ts';
import { containsCredentialLikeValue, MAX_CONTENT_DEPTH } from './credentials.ts';

/** "telemetry" guards what goes to the backend as telemetry, "renderer_ipc" what a page sends or receives. */
export type ContentProfile = 'telemetry' | 'renderer_ipc';

type ProhibitedContentReason =
  | 'non_cloneable_value'
  | 'credential_like_value'
  | 'filesystem_path'
  | 'sidecar_endpoint'
  | 'non_plain_object'
  | 'prohibited_field';

type ProhibitedContent = {
  readonly path: readonly (string | number)[];
  readonly reason: ProhibitedContentReason;
};

// prettier-ignore
const telemetryKeys: ReadonlySet<string> = new Set([
  'accesstoken', 'apikey', 'authorization', 'authorizationheader', 'completion', 'completions', 'content',
  'credential', 'credentials', 'generatedcontent', 'headers', 'input', 'localpath', 'message', 'messages', 'output',
  'prompt', 'prompts', 'providerpayload', 'rawpayload', 'rawrequest', 'rawresponse', 'reasoning', 'refreshtoken',
  'requestbody', 'responsebody', 'result', 'secret', 'secrets', 'skillbody', 'taskbody', 'thinking', 'toolarguments',
  'toolargs', 'toolresult', 'toolresults', 'workspacepath',
]);

// prettier-ignore
const rendererKeys: ReadonlySet<string> = new Set([
  'accesstoken', 'apikey', 'authorization', 'credential', 'credentials', 'endpoint', 'environment', 'env',
  'filesystempath', 'headers', 'ipc', 'ipcrenderer', 'localpath', 'nodeapi', 'opencodeclient', 'path', 'refreshtoken',
  'secret', 'sessiontoken', 'sidecarcredential', 'sidecarendpoint', 'sidecarpassword', 'sidecarurl', 'supabasesession',
  'url', 'workspacepath',
]);

export function isFilesystemPath(text: string): boolean {
  return /^(?:\/|[A-Za-z]:[\\/]|\\\\)/.test(text);
}

export function isSidecarEndpoint(text: string): boolean {
  return /^https?:\/\/(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?(?:\/|$)/i.test(text);
}

/** "accessToken", "access_token" and "Access-Token" are one name. */
export function normalizeKey(key: string): string {
  return key.toLowerCase().replaceAll(/[^a-z\d]/g, '');
}

/** Everything in a value that must not cross the boundary of the profile; an empty list lets the value pass. */
export function findProhibitedContent(value: unknown, profile: ContentProfile): ProhibitedContent[] {
  const forRenderer = profile === 'renderer_ipc';
  const prohibitedKeys = forRenderer ? rendererKeys : telemetryKeys;
  const found: ProhibitedContent[] = [];
  const visited = new Set<object>();
  const path: (string | number)[] = [];
  const report = (reason: ProhibitedContentReason) => void found.push({ path: [...path], reason });

  const visitText = (text: string, field: string) => {
    if (containsCredentialLikeValue(text)) report('credential_like_value');
    if (!forRenderer) return;
    if (field.includes('path') && isFilesystemPath(text)) report('filesystem_path');
    if ((field.includes('endpoint') || field.includes('url')) && isSidecarEndpoint(text))
      report('sidecar_endpoint');
  };

  /** `field` is the normalised key that holds the value, empty for the root and for list elements. */
  const visit = (held: unknown, field: string) => {
    if (typeof held === 'string') return visitText(held, field);
    if (held === null || typeof held === 'boolean' || typeof held === 'number') return;
    if (typeof held !== 'object' || visited.has(held) || path.length > MAX_CONTENT_DEPTH) {
      return report('non_cloneable_value');
    }
    visited.add(held);
    if (Array.isArray(held)) {
      for (let index = 0; index < held.length; index += 1) {
        path.push(index);
        visit(held[index], '');
        path.pop();
      }
    } else if (isPlainRecord(held)) {
      for (const key of Object.keys(held)) {
        const name = normalizeKey(key);
        path.push(key);
        if (prohibitedKeys.has(name)) report('prohibited_field');
        visit(held[key], name);
        path.pop();
      }
    } else report('non_plain_object');
  };

  visit(value, '');
  return found;
}
