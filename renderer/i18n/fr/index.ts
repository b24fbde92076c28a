/*
 * Joins the French text modules into one object, with one property per area of the interface. Each
 * area is imported as a value from its sibling module, so loading this module loads them too. The
 * English catalogue is imported as a type only and supplies the shape to check against without
 * adding its text at run time. A lookup therefore goes from fr to an area and then to a key inside
 * it.
 */
import type { en } from '../en/index.ts';
import type { Translation } from '../message.ts';
import { common } from './common.ts';
import { shell } from './shell.ts';
import { signIn } from './sign-in.ts';
import { start } from './start.ts';
import { settings } from './settings.ts';
import { home } from './home.ts';
import { pending } from './pending.ts';
import { tasks } from './tasks.ts';
import { taskAgent } from './task-agent.ts';
import { attachments } from './attachments.ts';
import { navigation } from './navigation.ts';
import { browser } from './browser.ts';
import { previews } from './previews.ts';
import { sidePanel } from './side-panel.ts';
import { chats } from './chats.ts';
import { inline } from './inline.ts';
import { receipts } from './receipts.ts';
import { automations } from './automations.ts';
import { boards } from './boards.ts';
import { workflows } from './workflows.ts';
import { workflowFlow } from './workflow-flow.ts';
import { templates } from './templates.ts';
import { library } from './library.ts';
import { skills } from './skills.ts';
import { steps } from './steps.ts';
import { updates } from './updates.ts';
import { notifications } from './notifications.ts';
import { folders } from './folders.ts';
import { people } from './people.ts';
import { projects } from './projects.ts';
import { files } from './files.ts';
import { connectorSetup } from './connector-setup.ts';
import { connectors } from './connectors.ts';
import { mail } from './mail.ts';
import { calendar } from './calendar.ts';
import { meetings } from './meetings.ts';
import { achievements } from './achievements.ts';
import { plans } from './plans.ts';
import { brief } from './brief.ts';
import { voice } from './voice.ts';
import { learning } from './learning.ts';

/**
 * Shorthand properties make each imported binding's name its key, so renaming an export such as
 * taskAgent would rename the property that callers read, unless the key is written out. A new area
 * needs both an import above and an entry here; the import alone adds nothing to the object. The
 * entries are in a slightly different order from the imports, which has no effect on lookup by
 * name. Each module is checked against its own English counterpart, and this annotation checks the
 * assembled set against the English whole.
 */
export const fr: Translation<typeof en> = {
  common,
  shell,
  signIn,
  start,
  settings,
  home,
  pending,
  tasks,
  taskAgent,
  attachments,
  navigation,
  chats,
  previews,
  sidePanel,
  browser,
  inline,
  receipts,
  automations,
  boards,
  workflows,
  workflowFlow,
  templates,
  library,
  skills,
  steps,
  updates,
  notifications,
  folders,
  people,
  projects,
  files,
  connectors,
  connectorSetup,
  mail,
  calendar,
  meetings,
  achievements,
  plans,
  brief,
  voice,
  learning,
};
