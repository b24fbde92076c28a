/** The columns of each table read, as the backend is asked for them. */
const columns = (list: string): readonly string[] => Object.freeze(list.split(/\s+/));

/**
 * There is no `id` here, so a paged read has to name another `idColumn`, such as `user_id`; the
 * default of `readPage` would order by a column that is not selected.
 */
export const PROFILE_COLUMNS = columns('avatar_path created_at display_name revision updated_at user_id');

/**
 * Any run of whitespace separates two names, so a line break with its indent counts like one
 * space. A blank at either end of the text would add an empty name to the list. Rows here have no
 * `id` either.
 */
export const MEMBERSHIP_COLUMNS = columns(
  `capability_revocation_epoch created_at department_label job_title manager_user_id onboarded_at
  organization_id revision role status team_label updated_at user_id`,
);

export const ORGANIZATION_COLUMNS = columns(
  `capability_revocation_epoch created_at creator_email_domain website_domain id managed_policy_epoch
  name revision slug status updated_at`,
);

export const INVITE_COLUMNS = columns(
  `delivery_status delivery_attempted_at email_sent_at opened_at account_created_at onboarding_finished_at
  download_started_at completed_at accepted_at created_at department_label display_name email expires_at id
  invited_by job_title manager_user_id organization_id policy_group_ids role status team_label updated_at`,
);

export const WORKFLOW_COLUMNS = columns(
  `archived_at archived_by completed_at completed_by created_at description graph_revision id organization_id
  project_id revision source_content_hash source_library_branch_id source_lineage_root_id source_revision title
  updated_at`,
);

/**
 * `revision` and `source_revision` are separate columns, as are `output_hash` and
 * `reviewed_output_hash`. Whoever reads a task must take care which of the pair is meant.
 */
export const TASK_COLUMNS = columns(
  `feedback_required archived_at assignment_status run_id run_status sharing_recipient_id sharing_sender_id
  agent_configuration canvas_position created_at created_by description due_on execution_type execution_error
  intended_launch_at guide_storage_reference id input_connections instructions organization_id outcome_key
  output_hash owner_id priority project_id result_data result_text review_comment review_idempotency_key
  review_idempotency_payload_hash review_score reviewed_at reviewed_by reviewed_output_hash reviewer_id revision
  retry_at retry_reason scheduled_for source_content_hash source_library_branch_id source_lineage_root_id
  source_revision status title updated_at workflow_id workflow_node_id superseded_by_task_id rerun_from_state_id
  skipped_at skip_reason`,
);

/**
 * Without `updated_at`, pages of comments need another order column, for which `created_at` is at
 * hand.
 */
export const COMMENT_COLUMNS = columns(
  'session_name attachments author_user_id automated_kind body created_at id is_automated organization_id task_id',
);

export const PROJECT_COLUMNS = columns(
  `id organization_id kind name icon memory_enabled brief workspace created_by revision created_at updated_at`,
);

/**
 * Has neither `id` nor `updated_at`. A row is told apart by project and user together, so
 * `user_id` can break ties in a paged read only if that read is filtered to one project.
 */
export const PROJECT_MEMBER_COLUMNS = columns('project_id organization_id user_id role created_at');

/**
 * `organization_id` and `owner_organization_id` are both read, so a filter has to choose the right
 * one. `CONNECTION_COLUMNS` has the same pair.
 */
export const BRANCH_COLUMNS = columns(
  `branch_kind component_type container_branch_id container_node_id content_hash created_at deleted_at id
  lineage_root_id organization_id owner_organization_id owner_user_id parent_branch_id parent_content_hash_at_fork
  parent_revision_at_fork revision standardized_at standardized_by updated_at`,
);

/**
 * Another list without `updated_at`. Columns such as `accepted_at` make a poor order: a cursor
 * needs a non-empty string from the last row of a full page, and a null there cannot give one.
 */
export const SHARE_COLUMNS = columns(
  `shared_title shared_component_type copied_branch_id accepted_at branch_id created_at expires_at id ignored_at
  organization_id recipient_user_id revision revoked_at shared_by_user_id status`,
);

export const TASK_TEMPLATE_COLUMNS = columns(
  `agent_configuration content_hash created_at description execution_type guide_storage_reference id instructions
  library_branch_id organization_id owner_id priority revision title updated_at`,
);

export const WORKFLOW_TEMPLATE_COLUMNS = columns(
  'content_hash created_at definition description id library_branch_id organization_id owner_id revision title updated_at',
);

/**
 * `library_branch_id` is selected but no `id`, so code that pages or looks up by `id` has to be
 * given its column.
 */
export const SKILL_COLUMNS = columns(
  `compatibility created_at description display_name library_branch_id organization_id package_hash
  package_manifest slug status storage_object_path updated_at`,
);

export const ACHIEVEMENT_COLUMNS = columns(
  'achievement_key id organization_id source_event unlocked_at user_id',
);

export const PROVIDER_COLUMNS = columns(
  `authentication_mode base_url created_at display_name id organization_id provider_key provider_kind revision
  status trusted_reported_cost_ceiling_usd updated_at validation_checked_at validation_status`,
);

/**
 * Only what is needed to tell a provider's kind. It has no time column to order by, so it does not
 * suit the newest-first order of `readPage`.
 */
export const PROVIDER_RUNTIME_COLUMNS = columns('id provider_kind');

export const MODEL_COLUMNS = columns(
  `updated_at cached_input_read_per_million_usd cached_input_write_per_million_usd capability_overrides
  capabilities_checked_at capabilities_expire_at context_token_limit display_name id input_modalities
  input_per_million_usd organization_id output_modalities output_per_million_usd pricing_revision pricing_source
  pricing_version provider_id revision status upstream_model_id`,
);

/**
 * The `active_` and `draft_` columns come in five matching pairs, beside the row's own `revision`.
 * A column added to one side usually needs its partner on the other.
 */
export const MCP_COLUMNS = columns(
  `active_definition_hash active_manifest_hash active_revision active_source_definition active_tool_manifest
  archived_at archived_by created_at display_name draft_definition_hash draft_manifest_hash draft_revision
  draft_source_definition draft_tool_manifest execution_location gateway_route_id id organization_id revision
  risk_metadata server_key source_kind status supported_authentication_strategies updated_at`,
);

export const CONNECTION_COLUMNS = columns(
  `authentication_strategy created_at external_account_label id mcp_server_id organization_id
  owner_organization_id owner_user_id revision scopes status updated_at`,
);

export const POLICY_GROUP_COLUMNS = columns(
  `created_at default_model_id id kind name organization_id permitted_library_branch_ids permitted_mcp_server_ids
  permitted_mcp_tool_ids permitted_model_ids personal_skills reasoning_model_id revision small_model_id
  ui_capabilities updated_at writing_model_id weekly_quotas`,
);

export const POLICY_MEMBER_COLUMNS = columns('created_at organization_id policy_group_id user_id');

export const POLICY_COLUMNS = columns(
  `activated_at archived_at content_hash created_at id organization_id payload revision schema_version status
  version`,
);

/**
 * Describes a credential without reading its secret: only `secret_schema_version` is selected.
 * Keep it so, since each name added here is asked for by every read that uses the list.
 */
export const MODEL_CREDENTIAL_COLUMNS = columns(
  `created_at expires_at id last_validated_at last_validation_model_id organization_id provider_id revision
  rotated_at secret_schema_version status updated_at`,
);

/**
 * Used for live clients and for drafts alike, so both tables must have all of these columns.
 * `mapOAuthClient` reads from them, and paging depends on `id` and `updated_at`.
 */
export const OAUTH_CLIENT_COLUMNS = columns(
  `client_id client_name created_at id issuer mcp_server_id organization_id redirect_uris registration_metadata
  registration_mode revision status token_endpoint_auth_method updated_at`,
);

export const BUG_REPORT_COLUMNS = columns(
  `category classification_code created_at description diagnostic_metadata evidence_references id organization_id
  resolved_at revision status submitted_by summary updated_at`,
);
