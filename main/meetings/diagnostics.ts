/** Takes the code of a warning. Neither code nor attributes ever hold a title or what was said. */
export interface MeetingDiagnostics {
  record(code: string, attributes?: Readonly<Record<string, string | number | boolean>>): void;
}
