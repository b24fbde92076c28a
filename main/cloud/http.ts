// The rules of a request to the backend, for those who send one past the transport.
export { readBoundedResponseText, readRefusalStatus } from './http/bounded-body.ts';
export { assertUnprivilegedSupabaseCredential } from './http/credential.ts';
export { normalizeBaseUrl } from './http/origin.ts';
export { base64Json, encodeObjectPath } from './http/storage-path.ts';
export { failedBeforeSubmission } from './http/submission.ts';
