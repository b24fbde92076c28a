/*
 * Runs a whole backend with two signed-in desktops, suspends one member over the control channel
 * and then tries seven calls as that member. Everything those calls need, such as the share, the
 * automation's fingerprint and the snapshot token, is gathered before the suspension. Comparing
 * exact refusal messages makes a call that fails for some other reason break the test too.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { BackendControl, type ControlAddress } from '../control/listener.ts';
import { startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

test('whoever is suspended reaches nothing of the organization, neither as its administrator nor by what is theirs', async () => {
  const backend = await startBackend({ control: true });
  const mara = await Desktop.signedIn(backend, 'mara');
  const jonas = await Desktop.signedIn(backend, 'jonas');
  const userId = backend.members.find(({ email }) => email.startsWith('jonas@'))?.id ?? '';
  const organizationId = await mara.organizationId();
  const place = { target_organization_id: organizationId };
  // Makes a new key at each use, so that no command is taken for a repeat of an earlier one.
  const key = () => ({ command_key: randomUUID() });

  const [invitation] = await mara.rows('organization_invites', {
    select: 'id',
    email: 'eq.sam@northfold.example',
  });
  const [template] = await mara.rows('library_branches', {
    select: 'id',
    component_type: 'eq.task_template',
    container_branch_id: 'is.null',
    owner_organization_id: `eq.${organizationId}`,
    limit: '1',
  });
  // Addressed to the member who is suspended later, so that the answer to it below concerns a
  // share that exists.
  const [share] = await mara.rpc('share_library_branch', {
    ...key(),
    recipient_user_ids: [userId],
    share_expires_at: null,
    target_branch_id: template.id,
  });
  // Read while the membership is still active, because the decision below has to send the
  // fingerprint found here.
  const [automation] = await jonas.rpc('list_template_automations_v3_page', {
    ...place,
    after_automation_id: null,
    page_limit: 1,
    template_branch_id: null,
  });
  const { snapshotToken } = await jonas.rpc('check_cache_refresh_revisions_v5', place);
  // A second organization, created by the suspended member, which the last call below names
  // together with a token taken from the first one.
  const own = await jonas.rpc('create_organization', {
    command_idempotency_key: randomUUID(),
    organization_name: 'Okafor',
    organization_slug: 'okafor',
  });
  await new BackendControl(backend.control as ControlAddress).change({
    change: 'suspend_member',
    organizationId,
    userId,
    suspended: true,
  });

  // Turns a success into the word 'accepted' instead of throwing, so a call that gets through
  // shows up at its own place in the compared list.
  const refusal = async (path: string, input: object) => {
    const { status, body } = await jonas.call('POST', path, input);
    return status < 300 ? 'accepted' : body.message;
  };
  const procedure = (name: string, input: object) => refusal(`/rest/v1/rpc/${name}`, input);
  // The calls run one after another, and each message is compared by position: the first must give
  // 'administrator_required', the seventh 'feed_position_gone'.
  expect([
    await procedure('create_policy_group', {
      ...place,
      command_idempotency_key: randomUUID(),
      group_name: 'Friends',
    }),
    await refusal('/functions/v1/organization-invitation', {
      inviteId: invitation.id,
      inviteToken: invitation.id,
    }),
    await refusal('/functions/v1/achievement-sync', {
      operation: 'sync',
      protocolVersion: 2,
      organizationId,
      items: [],
      pull: true,
    }),
    await procedure('respond_to_library_share', { accept: true, target_share_id: share.id }),
    await procedure('decide_template_automation', {
      ...key(),
      target_automation_id: automation.id,
      expected_fingerprint: automation.approval.fingerprint,
      decision: 'approved',
      run_missed: false,
    }),
    await procedure('list_template_automation_checks_v2_page', {
      ...place,
      after_automation_id: null,
      page_limit: 1,
    }),
    await procedure('read_cache_refresh_page', {
      target_organization_id: own.id,
      target_snapshot_token: snapshotToken,
      target_collection: 'tasks',
      target_remote_revision: 1,
      base_remote_revision: 0,
      page_limit: 1,
    }),
  ]).toEqual([
    'administrator_required',
    'not_allowed',
    'not_allowed',
    'share_not_found',
    'automation_access_denied',
    'not_a_member',
    'feed_position_gone',
  ]);
  await backend.close();
});
