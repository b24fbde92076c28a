/** What the members of a group may use, which of the models they start with, and what they may spend. */
export const POLICY_GROUP_COLUMNS = {
  name: '',
  kind: 'custom',
  permitted_library_branch_ids: [] as readonly string[],
  permitted_mcp_server_ids: [] as readonly string[],
  permitted_mcp_tool_ids: [] as readonly string[],
  permitted_model_ids: [] as readonly string[],
  default_model_id: null as string | null,
  reasoning_model_id: null as string | null,
  small_model_id: null as string | null,
  writing_model_id: null as string | null,
  personal_skills: true as unknown,
  ui_capabilities: [] as unknown,
  weekly_quotas: [] as readonly object[],
};
