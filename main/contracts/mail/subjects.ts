const SUBJECT_PREFIXES = /^(?:\s*(?:re|fwd?|aw|wg|rv|tr|antw|doorst|enc)\s*:)+/i;

/** A subject without the prefixes of replies and forwards. */
export const topicOf = (subject: string) => subject.replace(SUBJECT_PREFIXES, '').trim();
