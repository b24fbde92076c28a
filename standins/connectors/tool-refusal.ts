/** Thrown in a tool, it becomes the tool's error result. */
export class ToolRefusal extends Error {}
