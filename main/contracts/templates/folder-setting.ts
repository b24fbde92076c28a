/** Fields of a former folder setting, still in saved templates: agents never see them, and no comparison reads them. */
export const RETIRED_TEMPLATE_FOLDER_FIELDS = ['workspace', 'unified_workspace'] as const;

/** Said wherever an agent may expect to choose a folder. */
export const TEMPLATE_FOLDER_GUIDANCE =
  "Templates and tasks have no folder setting: an agent works in the folder of the task's project.";
