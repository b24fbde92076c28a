/** The SKILL.md of a skill that is written in the window. */
export function newSkillDocument(
  name: string,
  { description, instructions }: Readonly<Record<'description' | 'instructions', string>>,
): string {
  // A JSON string is a valid YAML scalar, whatever quotes and line breaks it holds.
  const header = [`name: ${JSON.stringify(name)}`, `description: ${JSON.stringify(description.trim())}`];
  return ['---', ...header, '---', '', instructions.trim(), ''].join('\n');
}
