/** The folder rules that a new Private folder starts with. An untouched copy is told by comparing it with this text. */
export const PRIVATE_PROJECT_AGENTS_MD = `# Private project

This is the user's private, general-purpose project for quick and varied work: one-off questions, drafts, research and small tasks.

## Where to put files

- Never put files in the top level of this folder.
- For each new piece of work, create a folder named with today's date and a short description, in the form \`YYYY-MM-DD short-description\`, for example \`2026-03-14 supplier-comparison\`.
- Keep everything that belongs to that work in its folder, and reuse the folder when the work continues.
- Do not move, rename or delete existing folders unless the user asks you to.

## Privacy

Only the user can see this project. Do not assume that anyone else can read its files.
`;
