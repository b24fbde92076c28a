/**
 * Tells an agent how to write, save and update a skill package. The first line is fixed by a test
 * that compares it with the opened text. The update section describes a comparison of three
 * versions, with `after` checked first: if the current bytes already equal it, the change counts
 * as applied, even when `before` differs. That makes a repeated call harmless, and it is why the
 * snapshot must stay unchanged as the source of `before`. The braces in the JSON examples are
 * plain text, since no dollar sign stands before them.
 */
export const SKILL_CREATOR_BODY = `# Ostrel skill creator

Write focused skills. A skill holds what changes an agent's decisions: local context, constraints that are not obvious, and procedures that are known to work. Leave out generic advice.

## Author a complete package

- A skill is a folder, named with lower-case letters, digits and single hyphens, at most 64 characters.
- SKILL.md lies at its root and begins with YAML front matter: name (identical to the folder's name) and description (not empty, at most 1,024 characters; say what the skill does and when to load it). Markdown instructions follow.
- The only other fields are license, compatibility and metadata (a map from strings to strings). There is no allowed-tools: a skill never grants tool, connector, network or file permissions.
- Put supporting material in references/, scripts/ and assets/, and only when it is needed.
- Add no empty scaffolds, README files, changelogs or credentials.

## Make the package self-contained and portable

The skill will run on other people's computers. Everything it needs lives inside the folder and is referenced by relative paths. Copy outside resources in: only the bytes needed, never credentials or unrelated files. Before validating, search every file for absolute or machine-specific paths and fix them.

## Create

1. Infer from the request what the skill is for. Ask only for missing information that has consequences.
2. Write the complete folder with the ordinary file and shell tools, never into the runtime's managed skill cache.
3. Check for placeholders and broken links, and run new scripts when you are authorized to.
4. Call ostrel_skills_create with the folder's absolute path. When a check fails it saves nothing; otherwise it saves a personal Library skill that is not shared. Report success only after a confirmed saved result.

## Update

First call ostrel_skills_get with the exact skill:<UUID> id. Its result gives the branch id and an independent local snapshot of the latest editable package. Leave the snapshot unchanged: it is the source of your before values.

Then call ostrel_skills_update with the branch id and explicit file changes:

- Add: {"path":"references/terms.md","before":null,"after":{"text":"…"}}
- Edit a non-text asset: {"path":"assets/logo.png","before":{"file_path":"<snapshot>/assets/logo.png"},"after":{"file_path":"<absolute path of the new file>"}}
- Delete: {"path":"references/old.md","before":{"file_path":"<snapshot>/references/old.md"},"after":null}

How changes are merged:

- Only the requested files change. Files that others added stay.
- Current bytes equal to after: already applied. Current bytes equal to before: after is taken. Anything else is a conflict.
- Deleting an absent file succeeds. An addition (before null) succeeds over identical bytes and conflicts over different ones.
- Complete bytes are compared; text is never merged.
- The merged package must validate. Any conflict or an invalid package rejects every change.

No revision tokens are needed. Never rewrite before to force a save: read the skill again and reconcile. Received and organization-owned skills cannot be overwritten. Publishing creates a new immutable version, while active runs keep their pinned versions. After an uncertain result the same call is redelivered; never answer it with a fresh create.

## Results and recovery

- Validation errors mean that nothing was saved. Fix them and call again.
- A saved result stays successful while the Library refresh is pending.
- Report an uncertain result as uncertain, and inspect the Library before any new change.
- New skills reach chats through the normal catalogue reconciliation, on a later prompt.`;
