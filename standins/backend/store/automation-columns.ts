/** An automation. Each member's copy of one that all members run is a row of its own, which names its original. */
export const AUTOMATION_COLUMNS = {
  project_id: null as string | null,
  template_branch_id: '',
  template_kind: 'task_template' as 'task_template' | 'workflow_template',
  title: '',
  owner_id: '',
  reviewer_id: null as string | null,
  active: true,
  schedule: {} as Readonly<Record<string, unknown>>,
  time_zone: 'Europe/Stockholm',
  anchor_date: '',
  /** When its schedule last changed or it was switched on; null for when it was made. */
  effective_at: null as string | null,
  due_after_days: null as number | null,
  due_day_kind: 'calendar' as 'calendar' | 'business',
  run_mode: 'one_person' as 'one_person' | 'each_member',
  copy_of: null as string | null,
  /** Whether its runner agreed to run it. */
  runner_state: 'approved' as 'approved' | 'declined' | 'waiting',
  /** Who last changed what the runner is to approve. */
  set_up_by: null as string | null,
  decided_at: null as string | null,
  /** What was due earlier never runs. */
  runs_from: null as string | null,
};
