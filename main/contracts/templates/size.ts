/** The longest JSON text of a template. */
export const MAX_TEMPLATE_BYTES = 32 * 1024 * 1024;
/** A draft is kept, and travels, with the version that it began from. */
export const MAX_TEMPLATE_EDIT_BYTES = 2 * MAX_TEMPLATE_BYTES;
