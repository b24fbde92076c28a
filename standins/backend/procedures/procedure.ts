import { z } from 'zod';
import type { PlainRecord } from '../../../main/contracts/values/records.ts';
import { sha256 } from '../../../main/support/digest.ts';
import type { Clock } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import type { Account } from '../sign-in/accounts.ts';
import type { RowStore } from '../store/rows.ts';
import type { Sight } from '../tables/sight.ts';

/** What one call works with: who asks, what they see, and the rows. */
export interface Context {
  readonly caller: Account;
  readonly sight: Sight;
  readonly store: RowStore;
  readonly clock: Clock;
  /** Differs for each database that was ever made, so that a copy of an older one is recognised. */
  readonly databaseId: string;
  /** Of the real model behind the gateway; without one the practice model answers. */
  readonly modelName?: string | undefined;
}

export interface Procedure {
  readonly run: (context: Context, name: string, input: PlainRecord) => unknown;
}

export function assertMember({ sight }: Context, organizationId: string): void {
  const organizations = JSON.parse(sight.organizations) as string[];
  if (!organizations.includes(organizationId)) throw refuse.notAllowed('not_a_member');
}

/** Identifiers are kept and compared in lower case. */
export const uuid = z
  .string()
  .toLowerCase()
  .regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);

function reader<Shape extends z.core.$ZodLooseShape>(shape: Shape) {
  const schema = z.strictObject(shape);
  return (input: PlainRecord) => {
    const result = schema.safeParse(input);
    if (result.success) return result.data;
    const issue = result.error.issues[0];
    throw refuse.argument(`${issue?.path.join('.') || 'arguments'}: ${issue?.message}`);
  };
}

type Arguments<Shape extends z.core.$ZodLooseShape> = z.output<z.ZodObject<Shape, z.core.$strict>>;

export function procedure<Shape extends z.core.$ZodLooseShape>(
  shape: Shape,
  run: (context: Context, input: Arguments<Shape>) => unknown,
): Procedure {
  const parse = reader(shape);
  return { run: (context, _name, input) => run(context, parse(input)) };
}

/**
 * A change that is made once however often it is sent: its reply is stored with it in one transaction, and the same key
 * gets that reply again. `replay` adapts it for those who must learn that nothing was done this time.
 */
export function command<Shape extends z.core.$ZodLooseShape, Reply>(
  keyName: keyof Shape & string,
  shape: Shape,
  run: (context: Context, input: Arguments<Shape>) => Reply,
  replay: (reply: Reply, context: Context) => Reply = (reply) => reply,
): Procedure {
  const parse = reader(shape);
  return {
    run(context, name, input) {
      const values = parse(input);
      const { database } = context.store;
      const place = { account: context.caller.id, name, key: String((values as PlainRecord)[keyName]) };
      const digest = sha256(JSON.stringify(values));
      const known = database.get<{ digest: string; reply: string }>(
        'SELECT digest, reply FROM commands WHERE account_id = :account AND procedure = :name AND key = :key',
        place,
      );
      if (known && known.digest !== digest) throw refuse.argument('command_key_reused');
      if (known) return replay(JSON.parse(known.reply) as Reply, context);
      const reply = run(context, values);
      database.run('INSERT INTO commands VALUES (:account, :name, :key, :digest, :reply)', {
        ...place,
        digest,
        reply: JSON.stringify(reply ?? null),
      });
      return reply;
    },
  };
}
