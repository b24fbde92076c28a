import type { PracticeCommand } from '../command.ts';
import { AUTOMATION_COMMANDS } from './automations.ts';
import { CONNECTOR_COMMANDS } from './connectors.ts';
import { BROWSER_COMMANDS } from './browser.ts';
import { CONVERSATION_COMMANDS } from './conversation.ts';
import { DATA_COMMANDS } from './data.ts';
import { FILE_COMMANDS } from './files.ts';
import { INLINE_UI_COMMANDS } from './inline-ui.ts';
import { LOCAL_CONNECTOR_COMMANDS } from './local-connectors.ts';
import { MEETING_COMMANDS } from './meetings.ts';
import { OFFICE_COMMANDS } from './office.ts';
import { PEOPLE_COMMANDS } from './people.ts';
import { PROJECT_COMMANDS } from './projects.ts';
import { RESEARCH_COMMANDS } from './research.ts';
import { SKILL_COMMANDS } from './skills.ts';
import { SUBAGENT_COMMANDS } from './subagents.ts';
import { TASK_COMMANDS } from './tasks.ts';
import { TEMPLATE_COMMANDS } from './templates.ts';
import { WORKFLOW_COMMANDS } from './workflows.ts';

/** The first that matches is followed, so the file commands with their short words come last. */
export const PRACTICE_COMMANDS: readonly PracticeCommand[] = [
  ...CONVERSATION_COMMANDS,
  ...SUBAGENT_COMMANDS,
  ...AUTOMATION_COMMANDS,
  ...CONNECTOR_COMMANDS,
  ...LOCAL_CONNECTOR_COMMANDS,
  ...MEETING_COMMANDS,
  ...DATA_COMMANDS,
  ...TEMPLATE_COMMANDS,
  ...SKILL_COMMANDS,
  ...BROWSER_COMMANDS,
  ...RESEARCH_COMMANDS,
  ...INLINE_UI_COMMANDS,
  ...TASK_COMMANDS,
  ...WORKFLOW_COMMANDS,
  ...PEOPLE_COMMANDS,
  ...PROJECT_COMMANDS,
  ...OFFICE_COMMANDS,
  ...FILE_COMMANDS,
];
