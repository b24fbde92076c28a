/*
 * Builds harness events with schema version 1 filled in, where harnessEvent throws if the fields
 * do not fit the zod schema and sessionUpserted skips that check.
 */
import type { z } from 'zod';
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import { HarnessEventSchema, type HarnessEvent } from '../../../contracts/harness/events.ts';
import { toSession } from '../session-records.ts';

type Unchecked<Value> = Value extends string | number | boolean | null | undefined
  ? Value
  : { readonly [Key in keyof Value]: Unchecked<Value[Key]> };
/**
 * The conditional spreads over the union, so each kind of event keeps its own fields.
 */
type WithoutVersion<Event> = Event extends unknown ? Unchecked<Omit<Event, 'schemaVersion'>> : never;

/** Validates an event once, where it is made. */
export function harnessEvent(fields: WithoutVersion<z.input<typeof HarnessEventSchema>>): HarnessEvent {
  return HarnessEventSchema.parse({ schemaVersion: 1, ...fields });
}

export function sessionUpserted(binding: HarnessSessionBinding): HarnessEvent {
  return { schemaVersion: 1, kind: 'session.upserted', session: toSession(binding) };
}
