const SHAPE = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
const SHAPE_LENGTH = 36;

/** Less than a UUID: any version counts, and two that differ in letter case are two. */
export function isUuidShaped(value: unknown): value is string {
  return typeof value === 'string' && value.length === SHAPE_LENGTH && SHAPE.test(value);
}
