/** An answer that refuses the call. The fields a caller reads differ between the four services. */
export class Refusal extends Error {
  /**
   * The server copies these three fields into its reply when a handler throws this error.
   */
  readonly status: number;
  readonly body: Readonly<Record<string, unknown>>;
  /**
   * Laid over the server's default JSON content type, so an entry with that same lowercase name
   * replaces it.
   */
  readonly headers: Readonly<Record<string, string>>;

  constructor(
    status: number,
    body: Readonly<Record<string, unknown>>,
    headers: Readonly<Record<string, string>> = {},
  ) {
    // This text is for logs and stack traces; the caller receives `body` instead. A refusal with
    // status 401 and one message reads `401 {"message":"Invalid API key"}`.
    super(`${status} ${JSON.stringify(body)}`);
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

/**
 * `details` and `hint` are null rather than undefined, because JSON drops undefined fields and the
 * caller would then miss the keys.
 */
const data = (status: number, code: string, message: string, details: string | null = null) =>
  new Refusal(status, { code, message, details, hint: null });

/** Refusals of table reads and procedures. The hosted service answers some of them as if it had failed itself. */
export const refuse = {
  missingProcedure: (name: string) =>
    data(404, 'PGRST202', `Could not find the function public.${name} in the schema cache`),
  missingTable: (name: string) =>
    data(404, 'PGRST205', `Could not find the table 'public.${name}' in the schema cache`),
  missingColumn: (table: string, column: string) =>
    data(400, '42703', `column ${table}.${column} does not exist`),
  notUuid: (text: string) => data(400, '22P02', `invalid input syntax for type uuid: "${text}"`),
  nulCharacter: () => data(400, '22P05', 'unsupported Unicode escape sequence'),
  badQuery: (message: string) => data(400, 'PGRST100', message),
  argument: (reason: string) => data(400, '22023', reason),
  state: (reason: string) => data(400, '23514', reason),
  exists: (reason: string) => data(409, '23505', reason),
  // Shares its status with `notFound`, so a caller has to look at `code` or `message` to tell the
  // two apart.
  stale: (reason = 'revision_conflict') => data(500, '40001', reason),
  notFound: (reason: string) => data(500, 'P0002', reason),
  notAllowed: (reason = 'not_allowed') => data(403, '42501', reason),
  // When `details` is left out, undefined is passed on and the default of `data` turns it into
  // null.
  conflict: (reason: string, details?: string) => data(409, 'PT409', reason, details),
  positionGone: () => data(410, 'PT410', 'feed_position_gone'),
  anonymous: () => data(401, 'PGRST302', 'Anonymous access is disabled'),
  // Built without `data`, since this body has a message and no other field.
  unknownKey: () => new Refusal(401, { message: 'Invalid API key' }),
  tokenInvalid: () => data(401, 'PGRST301', 'The access token is not valid'),
  tokenExpired: () => data(401, 'PGRST303', 'JWT expired'),
};

/** A refusal of the authentication service. */
export const refuseSignIn = (
  status: number,
  errorCode: string,
  message: string,
  headers?: Readonly<Record<string, string>>,
) => new Refusal(status, { code: status, error_code: errorCode, msg: message }, headers);
