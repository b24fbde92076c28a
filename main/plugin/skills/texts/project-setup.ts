/**
 * Exports the name and the text of a skill that guides an agent through setting up a project. The
 * name is a constant of its own and is inserted into the text, so the two cannot drift apart; it
 * has to be declared first, because the template reads it while the module loads. The phases build
 * on each other: looking at the folder prepares the questions, the agreed kind of project decides
 * what the notes say, and the automation reuses what was learned.
 */
export const PROJECT_SETUP_SKILL_NAME = 'ostrel-project-setup';

/**
 * The three dashes follow the backtick directly because YAML front matter has to begin at the
 * first character. The description is an unquoted YAML value on one line: adding a colon followed
 * by a space, or a space followed by a hash sign, would break it or cut it short. The section
 * "What to remember" belongs in the root note for the reason given in the text: chats and the
 * daily pass read that note first, while a subfolder's note appears when a file there is opened.
 */
export const PROJECT_SETUP_SKILL_BODY = `---
name: ${PROJECT_SETUP_SKILL_NAME}
description: Set up a new project with its owner in plain language, by looking through the folder, collecting reference files in knowledge/, writing short AGENTS.md folder rules that include what the project memory should keep, and then handing over to the templates guide for an automation.
---

# Set up a project

The user has just created this project. Most users are not technical. What you leave in the folder is all that every later chat, task agent and scheduled run will know about the project.

## How to talk to the user

- Use the user's language and the words of their business.
- Use no technical terms (AGENTS.md, Markdown, prompts, skills, tools, paths) unless the user does first. Say "a note with the rules for this folder", "instructions", "what I can do" and "the folder named …".
- Ask at most two questions at a time. Offer choices through the question tool, with room for an answer of their own.
- Say what will change in the folder, and wait for agreement.

## Phases

Work through them in order, and stop at the end of each.

### 1. Look at the folder

List the tree a few levels deep. Skip hidden folders (the runtime's own data is in .ostrel) and dependency or build folders. Open a representative sample, using the built-in Office skills or the Excel toolset for Office files. Read existing AGENTS.md files and the project brief.

Stop when you can describe the folder in two or three sentences.

### 2. Understand the goal

Say in plain words what you found. Ask what the project is for and who works in it, what help is wanted, and what must always or never happen. Invite reference documents and save each into knowledge/ at the project root. Documents that are already in the folder stay where they are.

Stop when purpose and wish are agreed and you know the kind of project.

### 3. Write the folder rules

Write short AGENTS.md files at the root and in the main folders that matter. Announce them, and write only after agreement.

- Write only rules that are specific to this project, in the user's language: nothing obvious or generic, and no copy of the brief.
- The root note is given to every chat of the project when it starts. A subfolder's note is shown when a file in that folder is opened. So rules about where new files go belong in the root note.
- Read an existing AGENTS.md first, and add to it.

#### What to remember

The project's shared memory holds facts that chats save and that a daily pass summarises and tidies. Every chat and that pass read the root note first. So end the root note with a section headed "What to remember", listing three to six kinds of fact worth saving and one or two not to save. Choose them by the kind of project:

- A repeated process: exceptions and how they were settled, who decides what. Not the state of single items.
- A client or case followed over time: commitments, preferences, contacts, dates. Not small talk.
- Reports: definitions, sources, corrections. Not the figures of one period.
- Document work: agreed wording, terms, feedback that will apply again. Not drafts.

Stop when the notes are written and the user has seen the summary.

### 4. Start the automation

For a repeatable process, a board of steps or unattended work, load toolset:ostrel.templates and follow its guide from the start, reusing what you have learned. That guide says when to load toolset:ostrel.automations for schedules. Otherwise say in one sentence that the user can ask for an automation later.

## Exceptions

- A user who only wants help gets it, with one offer to finish the setup later.
- Sample a very large folder, and ask which parts matter.
- Mention an unreadable file briefly, and go on.
- Respect a user who wants no notes somewhere.`;
