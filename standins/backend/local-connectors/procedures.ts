/*
 * Defines the procedures through which administrators create, change, check and activate
 * connectors, and through which members' computers report statuses and tool calls. A draft goes
 * from saving through a check to activation, and the revision and hashes that the check returns
 * must come back unchanged to activate it. Administrative calls on an existing connector pass
 * through administered, which loads the row and guards it. The members' reports are guarded by
 * permission or membership instead.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { leadsOrganization } from '../library/branches.ts';
import { assertMember, command, type Context, procedure, uuid } from '../procedures/procedure.ts';
import { activateDraft, draftProblems, permittedServers, saveDraft, type Server } from './servers.ts';
import { sharedLoginOf } from './shared-logins.ts';

/**
 * Both the name given to command and the input field it refers to, so the two cannot drift apart.
 */
const KEY = 'command_idempotency_key';
const object = z.record(z.string(), z.unknown());
const target = { target_server_id: uuid };
/**
 * Input shared by the commands that change an existing connector. The revision is the one the
 * client last read, and administered compares it with the row.
 */
const change = { [KEY]: uuid, ...target, expected_revision: z.int() };
/**
 * Create and update share these fields, and all three are required, so an update replaces the
 * three columns together. A client that changes just the name must send the other two again.
 */
const settings = {
  target_display_name: z.string().min(1).max(160),
  target_risk_metadata: object,
  target_supported_authentication_strategies: z
    .array(z.enum(['basic', 'none', 'static_api_key', 'static_bearer', 'windows']))
    .min(1),
};

/**
 * The five fields are checked, while a loose object also keeps unknown keys. These end up in the
 * stored JSON of the event.
 */
const ToolCallSchema = z.looseObject({
  runtimeEventId: uuid,
  mcpServerId: uuid,
  mcpToolId: uuid,
  terminalStatus: z.enum(['cancelled', 'completed', 'failed', 'rejected', 'timeout']),
});

/**
 * Loads the connector before it checks rights, because the organization to check against stands on
 * the row and not in the input. Callers should use the returned row, which is the one that passed
 * the checks.
 */
function administered(context: Context, input: { target_server_id: string; expected_revision?: number }) {
  const server = context.store.find('mcp_servers', input.target_server_id);
  if (!server) throw refuse.notFound('connector_not_found');
  if (!leadsOrganization(context, server.organization_id)) throw refuse.notAllowed();
  // Without an expected revision the row's own is compared with itself and passes, which suits the
  // reads. With one, a client that read revision 4 is refused when the row stands at 5, so it
  // cannot overwrite a change it has not seen.
  if ((input.expected_revision ?? server.revision) !== server.revision) throw refuse.stale();
  return server;
}

function settingColumns(input: z.infer<z.ZodObject<typeof settings>>, location: string): Partial<Server> {
  const strategies = input.target_supported_authentication_strategies;
  // Windows sign-in is accepted just for a connector that runs on members' computers. A new
  // connector is checked as a cloud one, so it must first be moved to local and can then be given
  // this strategy by an update.
  if (strategies.includes('windows') && location !== 'local') throw refuse.state('windows_requires_local');
  return {
    display_name: input.target_display_name,
    risk_metadata: input.target_risk_metadata,
    supported_authentication_strategies: strategies,
  };
}

export const LOCAL_CONNECTOR_PROCEDURES = {
  create_mcp_server: command(
    KEY,
    {
      [KEY]: uuid,
      ...settings,
      target_organization_id: uuid,
      target_server_key: z.string().regex(/^[a-z0-9][a-z0-9._-]{0,95}$/),
      target_source_kind: z.enum(['api_connector', 'remote']),
    },
    (context, input) => {
      const { store } = context;
      const place = { organization_id: input.target_organization_id, server_key: input.target_server_key };
      if (!leadsOrganization(context, place.organization_id)) throw refuse.notAllowed();
      // A server key must be unique within its organization, but two organizations may use the
      // same one.
      if (store.list('mcp_servers', place).length > 0) throw refuse.exists('server_key_taken');
      // The location given here matches the column's default, since the new row sets no
      // execution_location itself.
      const columns = { ...place, ...settingColumns(input, 'cloud'), source_kind: input.target_source_kind };
      return store.save('mcp_servers', { id: randomUUID(), ...columns });
    },
  ),

  update_mcp_server: command(KEY, { ...change, ...settings }, (context, input) => {
    // The location comes from the stored row and not from the input, so the Windows rule is judged
    // by where the connector runs now.
    const { id, execution_location: location } = administered(context, input);
    return context.store.save('mcp_servers', { id, ...settingColumns(input, location) });
  }),

  set_mcp_server_execution_location: command(
    KEY,
    { ...change, target_location: z.enum(['cloud', 'local']) },
    (context, input) => {
      const { id } = administered(context, input);
      const { revision } = context.store.save('mcp_servers', {
        id,
        execution_location: input.target_location,
      });
      // The cast widens the literal false, so that the function below can return the same shape
      // with replayed set to true.
      return { id, executionLocation: input.target_location, revision, replayed: false as boolean };
    },
    (reply) => ({ ...reply, replayed: true }),
  ),

  save_custom_connector_draft: command(
    KEY,
    { ...change, target_source_definition: object, target_tool_manifest: object },
    (context, input) =>
      saveDraft(
        context.store,
        administered(context, input),
        input.target_source_definition,
        input.target_tool_manifest,
      ),
  ),

  check_custom_connector_draft: procedure(target, (context, input) => {
    // The revision and hashes go back with the verdict so that the client can name exactly this
    // draft when it activates. A connector without a draft is reported as manifest_invalid, with
    // nulls for all three.
    const server = administered(context, input);
    const diagnostics = draftProblems(server);
    return {
      serverId: server.id,
      draftRevision: server.draft_revision,
      checkedDraftHash: server.draft_definition_hash,
      checkedManifestHash: server.draft_manifest_hash,
      valid: diagnostics.length === 0,
      diagnostics,
    };
  }),

  activate_custom_connector_draft: command(
    KEY,
    {
      ...change,
      checked_draft_revision: z.int(),
      checked_draft_hash: z.string(),
      checked_manifest_hash: z.string(),
    },
    (context, input) => {
      const server = administered(context, input);
      // All three must match, so that what goes live is what was checked. If revision 3 was
      // checked and the draft was then saved again as 4, the activation is refused. A connector
      // without a draft fails here too, as its nulls equal no accepted input.
      const isChecked =
        server.draft_revision === input.checked_draft_revision &&
        server.draft_definition_hash === input.checked_draft_hash &&
        server.draft_manifest_hash === input.checked_manifest_hash;
      if (!isChecked) throw refuse.stale('draft_changed');
      return activateDraft(context.store, server);
    },
  ),

  get_local_connector_shared_login: procedure(target, (context, input) => {
    // Gives administrators the whole metadata, with who set the login and when, but not the
    // secret.
    const { id, revision } = administered(context, input);
    return { serverId: id, revision, sharedLogin: sharedLoginOf(context.store, id) };
  }),

  report_local_connector_status: procedure(
    {
      ...target,
      target_organization_id: uuid,
      target_device_id: uuid,
      reported_status: z.enum(['credentials_rejected', 'not_configured', 'reachable', 'unreachable']),
      observed_server_revision: z.int().positive(),
    },
    ({ store, caller }, input) => {
      // A status comes from a member, not an administrator, so the right to use the connector
      // decides. The list holds active local connectors of the named organization, which means
      // that one from another organization is refused as well.
      const permitted = permittedServers(store, input.target_organization_id, caller.id);
      if (!permitted.some(({ id }) => id === input.target_server_id)) throw refuse.notAllowed();
      // The key is connector, member and device, so a new report replaces the previous one from
      // the same device. The values go in by position and must follow the column order of the
      // table.
      store.database.run(
        `INSERT OR REPLACE INTO local_connector_statuses
         VALUES (:target_server_id, :user, :target_device_id, :reported_status, :observed_server_revision, :now)`,
        { ...input, user: caller.id, now: timestamp(store.now) },
      );
    },
  ),

  list_local_connector_statuses: procedure(target, (context, input) =>
    context.store.database.all(
      `SELECT user_id, device_id, status, server_revision, reported_at FROM local_connector_statuses
       WHERE server_id = :id ORDER BY reported_at DESC LIMIT 500`,
      { id: administered(context, input).id },
    ),
  ),

  record_local_mcp_tool_calls: procedure(
    { target_organization_id: uuid, events: z.array(ToolCallSchema).min(1).max(100) },
    (context, { target_organization_id: organizationId, events }) => {
      assertMember(context, organizationId);
      const { caller, store } = context;
      let recorded = 0;
      for (const event of events) {
        // An unknown connector gives undefined here and is refused just like one of another
        // organization. Permission to use it is not asked for, so a call can still be recorded
        // after the connector was withdrawn from the member.
        if (store.find('mcp_servers', event.mcpServerId)?.organization_id !== organizationId) {
          throw refuse.argument('connector_unknown');
        }
        const row = { id: event.runtimeEventId, user: caller.id, event: JSON.stringify(event) };
        // The event's own id is the primary key. When a computer sends a batch again, rows already
        // stored are skipped and keep their first content.
        recorded += store.database.run(
          'INSERT OR IGNORE INTO local_tool_calls VALUES (:id, :user, :event)',
          row,
        );
      }
      return recorded;
    },
  ),
};
