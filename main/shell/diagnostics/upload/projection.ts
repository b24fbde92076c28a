import {
  desktopDiagnosticEventSchema,
  DIAGNOSTIC_UPLOAD_ATTRIBUTES,
  type DesktopDiagnosticEvent,
} from '../../../contracts/diagnostics/upload-report.ts';
import type { DiagnosticEvent, DiagnosticAttributes } from '../../../contracts/diagnostics/events.ts';
import { sha256 } from '../../../support/digest.ts';

const ATTRIBUTES = Object.entries(DIAGNOSTIC_UPLOAD_ATTRIBUTES);

/** The same failure gives the same text in every run and version, so this list never changes. */
const FINGERPRINTED = [
  ...(['errorcode', 'errorname', 'failurecode', 'errorlocations', 'frame0', 'surface', 'stage'] as const),
  ...(['operation', 'sourcekind', 'reason', 'httpstatus', 'exitcode', 'targetversion'] as const),
  ...(['cause1code', 'cause2code', 'cause3code'] as const),
];

/** What may leave the computer of a recorded event. Nothing when the event itself does not fit. */
export function projectDiagnosticEvent(event: DiagnosticEvent): DesktopDiagnosticEvent | undefined {
  const { recordedAt: occurredAt, level, component, code } = event;
  const attributes = withFramesAsLocations(event.attributes ?? {});
  const allowed = ATTRIBUTES.filter(
    ([name, form]) => Object.hasOwn(attributes, name) && form.safeParse(attributes[name]).success,
  );
  return desktopDiagnosticEventSchema.safeParse({
    occurredAt,
    level,
    component,
    code,
    attributes: Object.fromEntries(allowed.map(([name]) => [name, attributes[name]])),
  }).data;
}

/** The page names a frame's bundle by its hash alone; the backend takes only locations with a file ending. */
function withFramesAsLocations(attributes: DiagnosticAttributes): DiagnosticAttributes {
  return Object.fromEntries(
    Object.entries(attributes).map(([name, value]) => [
      name,
      /^frame\d$/.test(name) && typeof value === 'string' ? value.replace(/^([\w-]{8}):/, '$1.js:') : value,
    ]),
  );
}

export function fingerprintOf({ attributes, code, component }: DesktopDiagnosticEvent): string {
  const facts = [component, code, ...FINGERPRINTED.map((name) => attributes[name] ?? null)];
  return sha256(JSON.stringify(attributes.area === undefined ? facts : [...facts, attributes.area]));
}
